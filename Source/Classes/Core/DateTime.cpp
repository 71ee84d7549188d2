/*
 * Converts between calendar fields, Unix seconds and file times, without leap seconds. Seconds
 * before 1970 travel as negative numbers wrapped into unsigned ones, which the constructor and
 * GetUnixTime both understand.
 */
#include "Core/DateTime.h"

#include <algorithm>
#include <chrono>
#include <ctime>

namespace Corvane
{

namespace
{

using namespace std::chrono;

constexpr int64_t EPOCH_FILE_TIME = 116444736000000000; // 1970 in units of 100 ns since 1601
constexpr int64_t FILE_TIME_PER_SECOND = 10000000;
constexpr int64_t FIRST_SECOND = -EPOCH_FILE_TIME / FILE_TIME_PER_SECOND;
// The last second whose file time still fits into a signed 64-bit number.
constexpr int64_t LAST_SECOND = (INT64_MAX - EPOCH_FILE_TIME) / FILE_TIME_PER_SECOND;

// The plain ranges are tested first, because the chrono types store narrower numbers. The calendar
// check then refuses days such as 30 February.
bool IsMoment(const DateTime& time)
{
    const auto within = [](int value, int first, int last) { return value >= first && value <= last; };
    return within(time.year, 1601, 30827) && within(time.month, 1, 12) && within(time.day, 1, 31) &&
           year_month_day(year(time.year), month(time.month), day(time.day)).ok() && within(time.hour, 0, 23) &&
           within(time.minute, 0, 59) && within(time.second, 0, 59);
}

}

DateTime::DateTime(uint64_t value)
{
    const sys_seconds moment{ seconds(std::clamp(static_cast<int64_t>(value), FIRST_SECOND, LAST_SECOND)) };
    // Rounds down, so the time of day is never negative: -1 gives the day before 1970 and
    // 23:59:59.
    const auto midnight = floor<days>(moment);
    const year_month_day date(midnight);
    const hh_mm_ss time(moment - midnight);
    year = static_cast<int>(date.year());
    month = static_cast<int32_t>(static_cast<unsigned>(date.month()));
    day = static_cast<int32_t>(static_cast<unsigned>(date.day()));
    hour = static_cast<int32_t>(time.hours().count());
    minute = static_cast<int32_t>(time.minutes().count());
    second = static_cast<int32_t>(time.seconds().count());
}

DateTime::DateTime(int year, int month, int day, int hour, int minute, int second)
    : year(year), month(month), day(day), hour(hour), minute(minute), second(second)
{
}

DateTime DateTime::Now()
{
    return DateTime(static_cast<uint64_t>(floor<seconds>(system_clock::now()).time_since_epoch().count()));
}

// An impossible date gives 0, the same as midnight on 1 January 1970.
uint64_t DateTime::GetUnixTime() const
{
    if (!IsMoment(*this)) return 0;
    const year_month_day date{ std::chrono::year(year), std::chrono::month(month), std::chrono::day(day) };
    const auto moment = sys_days(date) + hours(hour) + minutes(minute) + seconds(second);
    return static_cast<uint64_t>(moment.time_since_epoch().count());
}

DateTime DateTime::LocalToUtc() const
{
    if (!IsMoment(*this)) return DateTime(0);
    std::tm local{};
    local.tm_year = year - 1900;
    local.tm_mon = month - 1;
    local.tm_mday = day;
    local.tm_hour = hour;
    local.tm_min = minute;
    local.tm_sec = second;
    // Lets the library decide whether daylight saving time applies on that date.
    local.tm_isdst = -1;
    local.tm_wday = -1; // stays when the conversion fails
    const std::time_t result = std::mktime(&local);
    // The result itself cannot show a failure, because -1 is also the valid second before 1970.
    return DateTime(local.tm_wday == -1 ? 0 : static_cast<uint64_t>(result));
}

// The count 116444736010000000 lies 10000000 units after 1970 and gives 1.
uint64_t FileTimeToUnixTime(uint64_t filetime)
{
    return static_cast<uint64_t>((static_cast<int64_t>(filetime) - EPOCH_FILE_TIME) / FILE_TIME_PER_SECOND);
}

}
