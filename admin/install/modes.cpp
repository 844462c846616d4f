#include "modes.hpp"

#include <cstdlib>
#include <sys/stat.h>

namespace {

constexpr mode_t all_bits = 07777;

long parse_octal(const std::string& text)
{
    if (text.empty() || text.find_first_not_of("01234567") != text.npos)
        return -1;
    return std::strtol(text.c_str(), nullptr, 8);
}

// The bits that the letters u, g, o and a affect; no letter means all.
mode_t parse_classes(const char*& at)
{
    mode_t affected = 0;
    for (;; ++at) {
        switch (*at) {
        case 'u':
            affected |= 04700;
            break;
        case 'g':
            affected |= 02070;
            break;
        case 'o':
            affected |= 01007;
            break;
        case 'a':
            affected |= all_bits;
            break;
        default:
            return affected != 0 ? affected : all_bits;
        }
    }
}

// Parses what follows the operator: permissions such as "rw", or a single u, g or o, which copies
// the permissions of that class. Returns false if the two are mixed.
bool parse_permissions(const char*& at, mode_step& step)
{
    const char* start = at;
    for (;; ++at) {
        mode_t bits;
        switch (*at) {
        case 'r':
            bits = 0444;
            break;
        case 'w':
            bits = 0222;
            break;
        case 'X':
            step.conditional = true;
            [[fallthrough]];
        case 'x':
            bits = 0111;
            break;
        case 's':
            bits = 06000;
            break;
        case 't':
            bits = 01000;
            break;
        case 'u':
        case 'g':
        case 'o':
            if (at != start)
                return false;
            step.copied_class = *at;
            continue;
        default:
            return true;
        }
        if (step.copied_class)
            return false;
        step.value |= bits & step.affected;
    }
}

mode_t copied_bits(mode_t mode, const mode_step& step)
{
    const int shift = step.copied_class == 'u' ? 6 : step.copied_class == 'g' ? 3 : 0;
    return (mode >> shift & 07) * 0111 & step.affected;
}

} // namespace

std::optional<std::vector<mode_step>> parse_mode_spec(const std::string& text)
{
    if (const long octal = parse_octal(text); octal >= 0) {
        if (octal > all_bits)
            return std::nullopt;
        return std::vector{mode_step{'=', false, all_bits, static_cast<mode_t>(octal)}};
    }
    std::vector<mode_step> steps;
    for (const char* at = text.c_str();; ++at) {
        const mode_t affected = parse_classes(at);
        while (*at == '=' || *at == '+' || *at == '-') {
            mode_step& step = steps.emplace_back(mode_step{*at++, false, affected, 0});
            if (!parse_permissions(at, step))
                return std::nullopt;
        }
        if (*at == '\0' && !steps.empty())
            return steps;
        if (*at != ',')
            return std::nullopt;
    }
}

mode_t apply_mode_changes(mode_t old, const std::vector<mode_step>& steps)
{
    mode_t mode = old & all_bits;
    for (const mode_step& step : steps) {
        mode_t value = step.copied_class ? copied_bits(mode, step) : step.value;
        if (step.conditional && !S_ISDIR(old) && (mode & 0111) == 0)
            value &= ~0111;
        if (step.operation == '=')
            mode = (mode & ~step.affected) | value;
        else if (step.operation == '+')
            mode |= value;
        else
            mode &= ~value;
    }
    return mode;
}
