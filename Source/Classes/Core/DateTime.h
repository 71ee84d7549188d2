#pragma once

#include <compare>
#include <cstdint>

namespace Corvane
{

/// A moment to the second, as a calendar shows it. The fields hold UTC.
struct DateTime
{
    explicit DateTime(uint64_t seconds = 0); ///< since 1970; moments before are negative numbers
    DateTime(int year, int month, int day, int hour, int minute, int second);

    static DateTime Now();

    /// 0 when the fields are no date from 1601 on.
    uint64_t GetUnixTime() const;

    /// Reads the fields as local time, with the daylight saving rule of that date. 1970 when they are no date.
    DateTime LocalToUtc() const;

    auto operator<=>(const DateTime& other) const { return Seconds() <=> other.Seconds(); }
    bool operator==(const DateTime& other) const { return Seconds() == other.Seconds(); }

    int32_t year, month, day, hour, minute, second;

private:
    int64_t Seconds() const { return static_cast<int64_t>(GetUnixTime()); }
};

/// Seconds since 1970 of a time in units of 100 nanoseconds since 1601.
uint64_t FileTimeToUnixTime(uint64_t filetime);

}
