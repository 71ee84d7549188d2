#pragma once

#include <cstring>
#include <string>
#include <vector>

/// What `String` and `WString` do alike, for characters of either width.
namespace Corvane::Text
{

template<class C>
using Chars = std::basic_string<C>;

template<class C>
int Find(const Chars<C>& text, const Chars<C>& what, int start)
{
    if (start < 0) return -1;
    const size_t position = text.find(what, static_cast<size_t>(start));
    return position == Chars<C>::npos ? -1 : static_cast<int>(position);
}

template<class C>
Chars<C> Mid(const Chars<C>& text, int64_t start, int64_t count)
{
    if (start < 0)
    {
        count -= start;
        start = 0;
    }
    if (count < 1 || start >= static_cast<int64_t>(text.size())) return {};
    return text.substr(static_cast<size_t>(start), static_cast<size_t>(count));
}

template<class C>
Chars<C> Right(const Chars<C>& text, int count)
{
    if (count < 1) return {};
    return text.size() <= static_cast<size_t>(count) ? text : text.substr(text.size() - static_cast<size_t>(count));
}

template<class C>
Chars<C> Lower(Chars<C> text)
{
    for (C& character : text)
        if (character >= 'A' && character <= 'Z') character += 'a' - 'A';
    return text;
}

template<class C>
Chars<C> Upper(Chars<C> text)
{
    for (C& character : text)
        if (character >= 'a' && character <= 'z') character -= 'a' - 'A';
    return text;
}

/// Whether the text fits a pattern with "*" and "?". Works backwards through both: each cell tells whether the rest of
/// the pattern matches the rest of the text, so that no pattern takes longer than the product of the lengths. With
/// `literal` a "*" that meets one of the text stands for just that.
template<class C>
bool Match(const Chars<C>& pattern, const Chars<C>& text, bool literal = false)
{
    const size_t end = text.size();
    std::vector<char> behind(end + 1, false), row(end + 1);
    behind[end] = true; // the empty pattern matches the empty text
    for (size_t i = pattern.size(); i-- > 0;)
    {
        const C unit = pattern[i];
        const bool star = unit == '*', last = i + 1 == pattern.size();
        row[end] = star && last && behind[end];
        for (size_t j = end; j-- > 0;)
        {
            if (star && !(literal && text[j] == '*'))
                row[j] = behind[j] || row[j + 1];
            else
                row[j] = (unit == '?' || unit == text[j]) && behind[j + 1];
        }
        std::swap(row, behind);
    }
    return behind[0];
}

template<class C, class Test>
Chars<C> Trim(const Chars<C>& text, Test isblank)
{
    size_t first = 0, last = text.size();
    while (first < last && isblank(text[first])) ++first;
    while (last > first && isblank(text[last - 1])) --last;
    return text.substr(first, last - first);
}

/// One pass from left to right; what is put in is not searched again.
template<class C>
Chars<C> Replace(const Chars<C>& text, const Chars<C>& find, const Chars<C>& with)
{
    if (find.empty() || find == with) return text;
    Chars<C> result;
    size_t done = 0;
    for (size_t next; (next = text.find(find, done)) != Chars<C>::npos; done = next + find.size())
    {
        result.append(text, done, next - done);
        result += with;
    }
    return result.append(text, done);
}

/// Tabs as blanks, runs of blanks as one.
template<class C>
Chars<C> CollapseBlanks(const Chars<C>& text)
{
    Chars<C> result;
    for (C character : text)
    {
        if (character == '\t') character = ' ';
        if (character != ' ' || result.empty() || result.back() != ' ') result += character;
    }
    return result;
}

template<class T, class C>
std::vector<T> Split(const Chars<C>& text, const Chars<C>& separator)
{
    if (separator.empty()) return Split<T, C>(CollapseBlanks(text), Chars<C>(1, ' '));
    std::vector<T> pieces;
    size_t done = 0;
    for (size_t next; (next = text.find(separator, done)) != Chars<C>::npos; done = next + separator.size())
        pieces.emplace_back(text.substr(done, next - done));
    pieces.emplace_back(text.substr(done));
    return pieces;
}

template<class C>
Chars<C> Xor(Chars<C> text, const Chars<C>& key)
{
    if (key.empty()) return text;
    for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<C>(text[i] ^ key[i % key.size()]);
    return text;
}

template<class C>
void Wipe(Chars<C>& text)
{
    text.resize(text.capacity());
    explicit_bzero(text.data(), text.size() * sizeof(C));
    text.clear();
}

}
