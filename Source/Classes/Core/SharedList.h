#pragma once

#include <memory>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <vector>

namespace Corvane::Core
{

/// A list of plain records whose copies share them until one is edited.
///
///     SharedList<int> list = std::vector{ 1, 2, 3 }, copy = list;
///     copy.Edit().push_back(4); // the first one keeps its three
///
/// For one thread, but a copy may end on another.
template<class T>
class SharedList
{
    static_assert(std::is_trivially_copyable_v<T>);
    using Records = std::vector<T>;

public:
    using value_type = T;
    using const_iterator = typename Records::const_iterator;

    SharedList(Records list = {}) : records(std::make_shared<Records>(std::move(list))) {}
    SharedList(const SharedList&) = default; // a move is a copy too, so there is always something to read
    SharedList& operator=(const SharedList&) = default;

    operator const Records&() const { return *records; }
    const T& operator[](size_t index) const { return (*records)[index]; }
    const T& front() const { return records->front(); }
    const T& back() const { return records->back(); }
    const T* data() const { return records->data(); }
    const_iterator begin() const { return records->begin(); }
    const_iterator end() const { return records->end(); }
    size_t size() const { return records->size(); }
    bool empty() const { return records->empty(); }

    /// The records as this list's own. The reference is good until the list is copied.
    Records& Edit()
    {
        if (records.use_count() > 1) records = std::make_shared<Records>(*records);
        return *records;
    }

    /// Bit for bit.
    bool operator==(const SharedList& other) const
    {
        return records == other.records || GetBytes(*records) == GetBytes(*other.records);
    }

    /// From now on this is a copy of an equal list that was united before, if one is left.
    void Unite()
    {
        static auto& known = *new std::unordered_map<size_t, std::weak_ptr<Records>>;
        static size_t limit = 64; // of the entries, before those without records are removed
        if (known.size() >= limit)
        {
            std::erase_if(known, [](const auto& entry) { return entry.second.expired(); });
            limit = 2 * known.size() + 64;
        }
        auto& entry = known[std::hash<std::string_view>()(GetBytes(*records))];
        const auto equal = entry.lock();
        if (equal && GetBytes(*equal) == GetBytes(*records)) // it may have been edited
            records = equal;
        else
            entry = records;
    }

private:
    static std::string_view GetBytes(const Records& list)
    {
        return { reinterpret_cast<const char*>(list.data()), list.size() * sizeof(T) };
    }

    std::shared_ptr<Records> records;
};

}
