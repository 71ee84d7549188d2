/*
 * Sorts the files of an install folder into present, changed and missing by comparing them with
 * the marks in two lists. The constructor gathers the marks by name, looks at each file once and
 * lets Recognize decide, first by size and time and only then by checksum. Without a mark in the
 * installed list, the names and the time of the install record serve instead. MarkFile writes the
 * kind of mark that IsSame reads, so their formats must change together.
 */
#include "Client/BuildFiles.h"

#include "Client/InstallPlan.h"
#include "Client/InstallRecord.h"
#include "Client/Settings.h"
#include "Files/Buffer.h"
#include "Files/Lookup.h"
#include "Platform/FileSystem.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <functional>

namespace Hub
{

namespace
{

using Marks = BuildFiles::Marks;

constexpr int64_t SECOND = 1'000'000'000; // in the nanoseconds of file times

/// What the tool "cksum" tells of a file.
uint32_t ComputeChecksum(const std::string& path)
{
    static constexpr auto TABLE = []
    {
        std::array<uint32_t, 256> table{};
        for (uint32_t i = 0; i < 256; ++i)
        {
            table[i] = i << 24;
            // Shifts the byte out bit by bit and applies the polynomial for each 1 that leaves.
            // Entry 1 reaches the top bit after seven steps, and the eighth leaves 0x04C11DB7.
            for (int bit = 0; bit < 8; ++bit) table[i] = (table[i] << 1) ^ (table[i] >> 31 ? 0x04C11DB7 : 0);
        }
        return table;
    }();
    uint32_t sum = 0;
    const auto add = [&sum](uint8_t byte) { sum = (sum << 8) ^ TABLE[(sum >> 24) ^ byte]; };
    const Platform::File file(path, Platform::File::READ);
    std::vector<uint8_t> piece(1 << 16);
    uint64_t size = 0;
    // Reads on at offset size, so the total length is known at the end. An empty file ends with ~0
    // = 4294967295.
    while (const uint64_t count = file ? file.Read(piece.data(), piece.size(), size) : 0)
    {
        std::for_each_n(piece.begin(), count, add);
        size += count;
    }
    // The length belongs to the sum, lowest byte first and without leading zeros: 300 adds 44,
    // then 1.
    for (; size > 0; size >>= 8) add(static_cast<uint8_t>(size));
    return ~sum;
}

/// Hands over each mark of a list and its name. Ends early when the function gives true, and then gives that too.
bool FindMark(const WString& path, const std::function<bool(std::string_view mark, std::string_view name)>& use)
{
    const String text = LoadString(path);
    const std::string_view list = text;
    // Only marks closed by a zero count. A last one that was cut off is passed over.
    for (size_t start = 0, end; (end = list.find('\0', start)) != list.npos; start = end + 1)
    {
        const std::string_view mark = list.substr(start, end - start);
        // The first " ./" parts them, so a name may contain the same characters again. The three
        // are not part of the name.
        const size_t name = mark.find(" ./");
        if (name != mark.npos && use(mark, mark.substr(name + 3))) return true;
    }
    return false;
}

/// Whether a mark of the first kind tells of this very file.
bool IsSame(std::string_view mark, const Platform::FileInfo& info)
{
    uint64_t size = 0;
    int64_t seconds = 0, fraction = 0;
    const char* const end = mark.data() + mark.size();
    const char* place = std::from_chars(mark.data(), end, size).ptr;
    if (place < end) place = std::from_chars(place + 1, end, seconds).ptr;
    // A checksum's mark has a space after its second number and fails here. "120
    // 1700000000.500000000 ./a" passes with size 120.
    if (place == end || *place != '.') return false;
    std::from_chars(place + 1, end, fraction);
    return size == info.size && seconds * SECOND + fraction == info.time;
}

/// Those of its marks that a file has now. None when it has changed.
Marks Recognize(const std::string& path, const std::string& name, const Platform::FileInfo& info, const Marks& marks)
{
    const std::string ending = " " + std::to_string(info.size) + " ./" + name; // of a checksum's mark
    // The first space must be where the ending begins, so just one number precedes it: "4038471504
    // 75 ./x" has it at 10, and 10 + 7 is its length of 17.
    const auto isfitting = [&](const std::string& mark)
    { return mark.find(' ') + ending.size() == mark.size() && mark.ends_with(ending); };
    // The file's current first mark leads, even if the match comes from a checksum and the time in
    // the list is outdated.
    Marks now = { MarkFile(info, name) };
    std::ranges::copy_if(marks, std::back_inserter(now), isfitting);
    const auto isknown = [&]
    {
        // More than one mark means that a checksum for this very size is listed. Otherwise there
        // is no point in reading the file.
        const bool canread = now.size() > 1 && info.kind == Platform::FileKind::FILE;
        return canread && std::ranges::count(now, std::to_string(ComputeChecksum(path)) + ending) > 0;
    };
    const bool issame = std::ranges::any_of(marks, [&](const std::string& mark) { return IsSame(mark, info); });
    // The order saves time: the file is read only if no mark has its size and time.
    return issame || isknown() ? now : Marks();
}

/// Earlier clients have made no marks. Their file is the build's unless it is newer than their record.
int64_t GetLastTime(const InstallRecord& record)
{
    constexpr int64_t ROUNDING = 2 * SECOND; // some disks keep every other second only
    // Without a time in the record no file counts as newer.
    if (!record.GetTime()) return INT64_MAX;
    const int64_t placed = Platform::GetFileInfo(Core::GetDiskPath(InstallRecord::GetPath())).time;
    // The cap has to come before the multiplication, which overflows for more than about 9.2
    // thousand million seconds.
    return std::max(placed, static_cast<int64_t>(std::min(*record.GetTime(), LAST_TIME)) * SECOND) + ROUNDING;
}

}

BuildFiles::BuildFiles(const InstallRecord& record, const std::string& folder)
{
    std::map<std::string, Marks> known;
    const auto add = [&](std::string_view mark, std::string_view name)
    {
        known[std::string(name)].emplace_back(mark);
        // Goes on to the end of the list.
        return false;
    };
    FindMark(GetPath(), add);
    // Asked between the two lists, because marks in the next one do not show that the installed
    // build had a list.
    const bool isearlier = known.empty();
    FindMark(GetNextPath(), add); // of a script that waits for the user or was broken off
    while (!known.empty())
    {
        // Taking the node out allows its name to be moved. Names come in sorted order, so the end
        // is the right hint for the insertions below.
        auto file = known.extract(known.begin());
        const std::string path = folder + "/" + file.key();
        const Platform::FileInfo info = Platform::GetLinkInfo(path);
        if (!info)
            missing.insert(missing.end(), std::move(file.key()));
        else if (Marks marks = Recognize(path, file.key(), info, file.mapped()); !marks.empty())
            present.emplace_hint(present.end(), std::move(file.key()), std::move(marks));
        else
            changed.insert(changed.end(), std::move(file));
    }
    if (!isearlier || record.GetFolder().empty()) return;
    const int64_t last = GetLastTime(record);
    for (const std::string& name : record.GetNames())
    {
        const Platform::FileInfo info = Platform::GetLinkInfo(folder + "/" + name);
        const std::string mark = MarkFile(info, name);
        // Leaves an entry alone that the marks of the next list have already made.
        if (!mark.empty() && info.time <= last) present.try_emplace(name, 1, mark);
    }
}

bool BuildFiles::IsAnyMissing(const std::string& folder)
{
    std::string path = folder + "/";
    const auto ismissing = [&](std::string_view mark, std::string_view name)
    {
        // In a checksum's mark the first dot is the one of "./", two before the name, and the
        // comparison fails. A time's dot comes earlier.
        const bool hastime = mark.find('.') + 2 < mark.size() - name.size(); // one look at each file is enough
        path.replace(folder.size() + 1, std::string::npos, name);
        return hastime && !Platform::GetLinkInfo(path);
    };
    return FindMark(GetPath(), ismissing) || FindMark(GetNextPath(), ismissing);
}

WString BuildFiles::GetPath()
{
    return GetProductFolder() + u"/uninstall.list";
}

WString BuildFiles::GetNextPath()
{
    return GetProductFolder() + u"/Temp/Update/uninstall.list";
}

bool BuildFiles::SaveNext(std::string marks)
{
    return CreateStaticBuffer(marks.data(), marks.size())->Save(GetNextPath());
}

std::string MarkFile(const Platform::FileInfo& info, const std::string& name)
{
    if (!info || info.kind == Platform::FileKind::FOLDER) return {};
    // Adding a whole second keeps the leading zeros: 5000 becomes 1000005000, and without its
    // first digit "000005000".
    const std::string fraction = std::to_string(SECOND + info.time % SECOND).substr(1);
    return std::to_string(info.size) + " " + std::to_string(info.time / SECOND) + "." + fraction + " ./" + name;
}

}
