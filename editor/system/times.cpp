// Times in Lisp are the seconds since 1970 in two halves of 16 bits: (HIGH LOW) or (HIGH . LOW).

#include "system/times.hpp"
#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/services.hpp"
#include "system/start_up_steps.hpp"

#include <cstdlib>
#include <ctime>
#include <optional>
#include <string>
#include <sys/time.h>

static int high_part(Lisp_Object time)
{
    Lisp_Object high = car(time);
    check_integer(high);
    return unbox_int(high);
}
static int low_part(Lisp_Object time)
{
    Lisp_Object low = cdr(time);
    if (is_cons(low))
        low = car_of(low);
    check_integer(low);
    return unbox_int(low) & 0xffff;
}

uint32_t time_halves(Lisp_Object time)
{
    return uint32_t(high_part(time)) << 16 | uint32_t(low_part(time));
}

// Returns nothing if the high half of TIME does not fit in 16 bits.
static std::optional<time_t> time_from_lisp(Lisp_Object time)
{
    if (time == nil)
        return std::time(nullptr);
    int high = high_part(time), low = low_part(time);
    if (high != int16_t(high))
        return {};
    return time_t(high) * 0x10000 + low;
}

static time_t time_argument(Lisp_Object time)
{
    std::optional<time_t> seconds = time_from_lisp(time);
    if (!seconds)
        signal_error_formatted("Invalid time specification");
    return *seconds;
}

static Lisp_Object high_half(time_t seconds)
{
    return box_int(seconds >> 16 & 0xffff);
}
static Lisp_Object low_half(time_t seconds)
{
    return box_int(seconds & 0xffff);
}

Lisp_Object time_to_lisp_pair(int64_t seconds)
{
    return cons(high_half(seconds), low_half(seconds));
}
Lisp_Object time_to_lisp_list(int64_t seconds)
{
    return list_of_two(high_half(seconds), low_half(seconds));
}

static tm local_time(time_t seconds)
{
    tm time;
    localtime_r(&seconds, &time);
    return time;
}

// (current-time)
// Return the time as (HIGH LOW MICROSECONDS): the seconds since 1970 are HIGH * 65536 + LOW.
static Lisp_Object current_time()
{
    timeval now;
    gettimeofday(&now, nullptr);
    return list_of_three(high_half(now.tv_sec), low_half(now.tv_sec), box_int(now.tv_usec));
}

// (current-process-time)
// Return a list (USER SYSTEM REAL) of times in seconds.
// USER is the processor time of the program's own code, SYSTEM that of its system calls,
// and REAL the time since the program started.
static Lisp_Object current_process_time()
{
    double user, system, real;
    process_times_since_start(&user, &system, &real);
    return list_of_three(box_float(user), box_float(system), box_float(real));
}

// (format-time-string FORMAT-STRING &optional TIME)
// Return FORMAT-STRING with its %-sequences replaced by parts of TIME.
// If TIME is nil, it is the current time.
//   %Y year, %y without its century, %C century;  %B month, %b or %h abbreviated, %m number;
//   %d day, %e with a blank for a leading zero, %j day of the year;  %A weekday, %a abbreviated, %w number;
//   %U week of the year if weeks start on Sunday, %W if they start on Monday;
//   %H hour, %k with a blank for a leading zero, %I and %l on a 12-hour clock, %p AM or PM;  %M minute, %S second;
//   %Z time zone, %s seconds since 1970;  %n newline, %t tab, %% percent sign;
//   %D and %x are %m/%d/%y, %R is %H:%M, %T and %X are %H:%M:%S, %r is %I:%M:%S %p, %c is %a %b %d %H:%M:%S %Z %Y.
// Numbers are padded with zeros. After the %, `_' means padding with blanks, and
// `-' means no padding.
static Lisp_Object format_time_string(Lisp_Object format, Lisp_Object time)
{
    check_string(format);
    tm local = local_time(time_argument(time));
    const lisp_string& text = as_string(format);
    std::string result = format_time_engine({text.data, size_t(text.size)}, local);
    return string_from_bytes(result.data(), int(result.size()));
}

// (decode-time &optional SPECIFIED-TIME)
// Return the time as (SEC MINUTE HOUR DAY MONTH YEAR DOW DST ZONE).
// DOW is the day of the week, 0 for Sunday; DST is t in daylight saving time;
// ZONE is the number of seconds east of Greenwich.
static Lisp_Object decode_time(Lisp_Object specified)
{
    tm time = local_time(time_argument(specified));
    Lisp_Object parts[] = {
        box_int(time.tm_sec),  box_int(time.tm_min),        box_int(time.tm_hour),
        box_int(time.tm_mday), box_int(time.tm_mon + 1),    box_int(time.tm_year + 1900),
        box_int(time.tm_wday), box_bool(time.tm_isdst > 0), box_int(time.tm_gmtoff)};
    return list(int(std::size(parts)), parts);
}

// ---- Time zones

static void use_zone_rule(const char* rule)
{
    if (rule)
        setenv("TZ", rule, 1);
    else
        unsetenv("TZ");
    tzset();
}

// The rule for a zone argument; empty for local time.
static std::optional<std::string> zone_rule(Lisp_Object zone)
{
    if (is_cons(zone))
        zone = car_of(zone);
    if (zone == nil)
        return {};
    if (is_string(zone))
        return as_string(zone).data;
    if (!is_integer(zone))
        signal_error_formatted("Invalid time zone specification");
    int east = unbox_int(zone), size = std::abs(east);
    char rule[40];
    std::snprintf(rule, sizeof rule, "XXX%s%d:%02d:%02d", east >= 0 ? "-" : "", size / 3600,
                  size / 60 % 60, size % 60);
    return rule;
}

static time_t seconds_in_zone(tm time, const std::optional<std::string>& rule)
{
    if (!rule)
        return mktime(&time);
    const char* old = std::getenv("TZ");
    std::optional<std::string> saved;
    if (old)
        saved = old;
    use_zone_rule(rule->c_str());
    time_t seconds = mktime(&time);
    use_zone_rule(saved ? saved->c_str() : nullptr);
    return seconds;
}

// (encode-time SECOND MINUTE HOUR DAY MONTH YEAR &rest ZONE)
// Return the time as (HIGH LOW).
// ZONE is a rule as in the environment variable TZ, or the number of seconds
// east of Greenwich; without it the time is local. Of several arguments after
// YEAR, only the last one counts, so that a value of `decode-time' can be passed.
static Lisp_Object encode_time(int count, Lisp_Object* args)
{
    for (int i = 0; i < 6; ++i)
        check_integer(args[i]);
    tm time{};
    time.tm_sec = unbox_int(args[0]);
    time.tm_min = unbox_int(args[1]);
    time.tm_hour = unbox_int(args[2]);
    time.tm_mday = unbox_int(args[3]);
    time.tm_mon = unbox_int(args[4]) - 1;
    time.tm_year = unbox_int(args[5]) - 1900;
    time.tm_isdst = -1;
    time_t seconds = seconds_in_zone(time, zone_rule(count > 6 ? args[count - 1] : nil));
    if (seconds == -1 || seconds < INT32_MIN || seconds > UINT32_MAX)
        signal_error_formatted("Specified time is not representable");
    return time_to_lisp_list(seconds);
}

// (current-time-string &optional SPECIFIED-TIME)
// Return the time as a text of 24 characters, like "Sun Sep 16 01:03:52 1973".
static Lisp_Object current_time_string(Lisp_Object specified)
{
    tm local = local_time(time_from_lisp(specified).value_or(-1));
    char text[64];
    asctime_r(&local, text);
    return string_from_bytes(text, 24);
}

// (current-time-zone &optional SPECIFIED-TIME)
// Return (OFFSET NAME): the seconds east of Greenwich and the name of the time zone.
// Both are nil for an invalid time.
static Lisp_Object current_time_zone(Lisp_Object specified)
{
    std::optional<time_t> seconds = time_from_lisp(specified);
    if (!seconds)
        return list_of_two(nil, nil);
    tm local = local_time(*seconds);
    std::string name = format_time_engine("%Z", local);
    if (name.empty()) {
        char number[16];
        int minutes = int(std::labs(local.tm_gmtoff) / 60);
        std::snprintf(number, sizeof number, "%c%02d%02d", local.tm_gmtoff < 0 ? '-' : '+',
                      minutes / 60, minutes % 60);
        name = number;
    }
    return list_of_two(box_int(local.tm_gmtoff), string_from_external_text(name.c_str()));
}

// (set-time-zone-rule TZ)
// Use the time zone rule TZ, a string as in the environment variable TZ.
// With nil, use the system's rule.
static Lisp_Object set_time_zone_rule(Lisp_Object rule)
{
    if (rule != nil)
        check_string(rule);
    use_zone_rule(rule == nil ? nullptr : as_string(rule).data);
    return nil;
}

constinit primitive time_primitives[] = {
    {"current-time", current_time},
    {"current-process-time", current_process_time},
    {"format-time-string", format_time_string, required(1)},
    {"decode-time", decode_time, required(0)},
    {"encode-time", encode_time, required(6)},
    {"current-time-string", current_time_string, required(0)},
    {"current-time-zone", current_time_zone, required(0)},
    {"set-time-zone-rule", set_time_zone_rule},
};

void register_symbols_time()
{
    define_primitives(time_primitives);
}
