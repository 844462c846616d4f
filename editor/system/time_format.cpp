// Formatting a broken-down time, with English names in every locale.

#include "core/services.hpp"

#include <ctime>

static constexpr const char* weekdays[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                           "Thursday", "Friday", "Saturday"};
static constexpr const char* months[] = {"January",   "February", "March",    "April",
                                         "May",       "June",     "July",     "August",
                                         "September", "October",  "November", "December"};

static int twelve_hour(int hour)
{
    return hour % 12 ? hour % 12 : 12;
}

// Week 1 is the first week that begins after 1 January; the days before it are in week 0.
static int week_of_year(const tm& time, int weekday)
{
    int first_day = time.tm_yday - weekday;
    return first_day <= 0 ? 0 : (first_day + 6) / 7;
}

static const char* zone_name(const tm& time)
{
    return tzname[time.tm_isdst > 0 && tzname[1][0] != 0];
}

static std::string number(int value, size_t width, char fill)
{
    std::string digits = std::to_string(value);
    if (fill && digits.size() < width)
        digits.insert(0, width - digits.size(), fill);
    return digits;
}

static std::string conversion(char code, char fill, const tm& time)
{
    auto all = [&](const char* format) { return format_time_engine(format, time); };
    auto two = [fill](int value) { return number(value, 2, fill); };
    switch (code) {
    case 'a':
        return std::string(weekdays[time.tm_wday], 3);
    case 'A':
        return weekdays[time.tm_wday];
    case 'b':
    case 'h':
        return std::string(months[time.tm_mon], 3);
    case 'B':
        return months[time.tm_mon];
    case 'c':
        return all("%a %b %d %H:%M:%S %Z %Y");
    case 'C':
        return two((time.tm_year + 1900) / 100);
    case 'd':
        return two(time.tm_mday);
    case 'D':
    case 'x':
        return all("%m/%d/%y");
    case 'e':
        return number(time.tm_mday, 2, ' ');
    case 'H':
        return two(time.tm_hour);
    case 'I':
        return two(twelve_hour(time.tm_hour));
    case 'j':
        return number(time.tm_yday + 1, 3, fill);
    case 'k':
        return number(time.tm_hour, 2, ' ');
    case 'l':
        return number(twelve_hour(time.tm_hour), 2, ' ');
    case 'm':
        return two(time.tm_mon + 1);
    case 'M':
        return two(time.tm_min);
    case 'n':
        return "\n";
    case 'p':
        return time.tm_hour < 12 ? "AM" : "PM";
    case 'r':
        return all("%I:%M:%S %p");
    case 'R':
        return all("%H:%M");
    case 's': {
        tm copy = time;
        return std::to_string(mktime(&copy));
    }
    case 'S':
        return two(time.tm_sec);
    case 't':
        return "\t";
    case 'T':
    case 'X':
        return all("%H:%M:%S");
    case 'U':
        return two(week_of_year(time, time.tm_wday));
    case 'w':
        return std::to_string(time.tm_wday);
    case 'W':
        return two(week_of_year(time, (time.tm_wday + 6) % 7));
    case 'y':
        return two((time.tm_year + 1900) % 100);
    case 'Y':
        return number(time.tm_year + 1900, 4, '0');
    case 'Z':
        return zone_name(time);
    default:
        return std::string(1, code);
    }
}

std::string format_time_engine(std::string_view format, const tm& time)
{
    std::string result;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%' || i + 1 == format.size()) {
            result += format[i];
            continue;
        }
        char fill = '0', next = format[i + 1];
        if ((next == '-' || next == '_') && i + 2 < format.size()) {
            fill = next == '_' ? ' ' : '\0';
            ++i;
        }
        result += conversion(format[++i], fill, time);
    }
    return result;
}
