// Arithmetic on 28-bit integers, which wrap, and on doubles. A marker counts as its position.

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/start_up.hpp"
#include "lisp/catch.hpp"
#include "lisp/number_syntax.hpp"
#include "lisp/printer.hpp"
#include "text/marker.hpp"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>

static Lisp_Object number_or_position(Lisp_Object x)
{
    for (;;) {
        if (is_integer(x) || is_float(x))
            return x;
        if (is_marker(x))
            return box_int(marker_char_pos(as<marker>(x)));
        x = signal_wrong_type_continuable(predicates.number_or_marker_p, x);
    }
}

static double as_double(Lisp_Object x)
{
    return is_float(x) ? float_value(x) : unbox_int(x);
}

[[noreturn]] static void divide_by_zero()
{
    signal_condition_noreturn(errors.arith_error, nil);
}

static bool is_bitwise(operation code)
{
    return code == operation::logand || code == operation::logior || code == operation::logxor;
}

// ---- Accumulating operations

static Lisp_Object accumulate_float(double total, int i, operation code, int count,
                                    Lisp_Object* arguments)
{
    for (; i < count; ++i) {
        double next = as_double(number_or_position(arguments[i]));
        switch (code) {
        case operation::add:
            total += next;
            break;
        case operation::subtract:
            total = i == 0 ? (count == 1 ? -next : next) : total - next;
            break;
        case operation::multiply:
            total *= next;
            break;
        case operation::divide:
            if (i == 0) {
                total = next;
            } else {
                if (next == 0)
                    signal(errors.arith_error, nil);
                total /= next;
            }
            break;
        case operation::max:
            if (i == 0 || (!std::isnan(total) && (std::isnan(next) || next > total)))
                total = next;
            break;
        case operation::min:
            if (i == 0 || (!std::isnan(total) && (std::isnan(next) || next < total)))
                total = next;
            break;
        default:
            lisp_assert(!"bitwise operations take no floats");
        }
    }
    return box_float(total);
}

Lisp_Object arith_accumulate(operation code, int count, Lisp_Object* arguments)
{
    // Lisp integers wrap around: box_int() keeps only the lower 28 bits. TOTAL is unsigned because
    // signed overflow is undefined in C++.
    uint32_t total = code == operation::multiply ? 1 : code == operation::logand ? ~0U : 0;
    for (int i = 0; i < count; ++i) {
        Lisp_Object x = number_or_position(arguments[i]);
        if (is_float(x)) {
            if (!is_bitwise(code)) {
                arguments[i] = x; // x can be a debugger's value for a wrong argument
                return accumulate_float(int32_t(total), i, code, count, arguments);
            }
            x = box_int(integer_or_position(x)); // signals an error for a float
        }
        uint32_t next = uint32_t(unbox_int(x));
        switch (code) {
        case operation::add:
            total += next;
            break;
        case operation::subtract:
            total = i == 0 ? (count == 1 ? -next : next) : total - next;
            break;
        case operation::multiply:
            total *= next;
            break;
        case operation::divide:
            if (i == 0) {
                total = next;
            } else {
                if (next == 0)
                    divide_by_zero();
                total = uint32_t(int64_t(int32_t(total)) / int32_t(next));
            }
            break;
        case operation::logand:
            total &= next;
            break;
        case operation::logior:
            total |= next;
            break;
        case operation::logxor:
            total ^= next;
            break;
        case operation::max:
            if (i == 0 || int32_t(next) > int32_t(total))
                total = next;
            break;
        case operation::min:
            if (i == 0 || int32_t(next) < int32_t(total))
                total = next;
            break;
        }
    }
    return box_int(int32_t(total));
}

template <operation code> static Lisp_Object accumulate(int count, Lisp_Object* arguments)
{
    return arith_accumulate(code, count, arguments);
}

// ---- Remainder and modulus

// (% DIVIDEND DIVISOR)
// Return the remainder of DIVIDEND by DIVISOR, with the sign of DIVIDEND.
// Both are integers or markers.
Lisp_Object remainder(Lisp_Object a, Lisp_Object b)
{
    int dividend = integer_or_position(a), divisor = integer_or_position(b);
    if (divisor == 0)
        divide_by_zero();
    return box_int(dividend % divisor);
}

// (mod DIVIDEND DIVISOR)
// Return DIVIDEND modulo DIVISOR, with the sign of DIVISOR.
// Both are numbers or markers.
static Lisp_Object modulus(Lisp_Object a, Lisp_Object b)
{
    a = number_or_position(a);
    b = number_or_position(b);
    if (is_integer(a) && is_integer(b)) {
        int64_t divisor = unbox_int(b);
        if (divisor == 0)
            divide_by_zero();
        int64_t r = unbox_int(a) % divisor;
        if (divisor < 0 ? r > 0 : r < 0)
            r += divisor;
        return box_int(r);
    }
    double divisor = as_double(b);
    if (divisor == 0)
        signal(errors.arith_error, nil);
    double r = std::fmod(as_double(a), divisor);
    if (divisor < 0 ? r > 0 : r < 0)
        r += divisor;
    return box_float(r);
}

// ---- Single bits and steps

// (lognot INTEGER)
// Return the bitwise complement of INTEGER.
static Lisp_Object lognot(Lisp_Object x)
{
    check_integer(x);
    return box_int(~unbox_int(x));
}

static int shifted_value(Lisp_Object* value, Lisp_Object count)
{
    while (!is_integer(*value))
        *value = signal_wrong_type_continuable(predicates.integerp, *value);
    check_integer(count);
    return unbox_int(*value);
}

// (ash VALUE COUNT)
// Return VALUE shifted left by COUNT bits, or right if COUNT is negative; the sign is kept.
// Only the remainder of COUNT by 32 is used.
static Lisp_Object ash(Lisp_Object value, Lisp_Object count)
{
    int x = shifted_value(&value, count), distance = unbox_int(count);
    return box_int(distance > 0 ? int32_t(uint32_t(x) << (distance & 31)) : x >> (-distance & 31));
}

// (lsh VALUE COUNT)
// Return VALUE shifted left by COUNT bits, or right if COUNT is negative; zeros are shifted in.
// Only the remainder of COUNT by 32 is used.
static Lisp_Object lsh(Lisp_Object value, Lisp_Object count)
{
    uint32_t x = uint32_t(shifted_value(&value, count)) & value_mask;
    int distance = unbox_int(count);
    return box_int(distance > 0 ? x << (distance & 31) : x >> (-distance & 31));
}

static Lisp_Object step(Lisp_Object x, int by)
{
    x = number_or_position(x);
    return is_float(x) ? box_float(float_value(x) + by) : box_int(unbox_int(x) + by);
}

// (1+ NUMBER)
// Return NUMBER plus one.
Lisp_Object plus_one(Lisp_Object x)
{
    return step(x, 1);
}

// (1- NUMBER)
// Return NUMBER minus one.
Lisp_Object minus_one(Lisp_Object x)
{
    return step(x, -1);
}

// ---- Comparing

bool arith_compare(Lisp_Object a, Lisp_Object b, comparison code)
{
    a = number_or_position(a);
    b = number_or_position(b);
    auto holds = [code](auto x, auto y) {
        switch (code) {
        case comparison::equal:
            return x == y;
        case comparison::not_equal:
            return x != y;
        case comparison::less:
            return x < y;
        case comparison::greater:
            return x > y;
        case comparison::less_or_equal:
            return x <= y;
        case comparison::greater_or_equal:
            return x >= y;
        }
        lisp_assert(!"unknown comparison");
        return false;
    };
    if (is_integer(a) && is_integer(b))
        return holds(unbox_int(a), unbox_int(b));
    return holds(as_double(a), as_double(b));
}

template <comparison code> static Lisp_Object compare(Lisp_Object a, Lisp_Object b)
{
    return box_bool(arith_compare(a, b, code));
}

// (zerop NUMBER)
// Return t if NUMBER is zero.
static Lisp_Object zerop(Lisp_Object x)
{
    if (is_float(x))
        return box_bool(float_value(x) == 0);
    if (!is_integer(x))
        signal_wrong_type(predicates.numberp, x);
    return box_bool(x == box_int(0));
}

// ---- Text

// (number-to-string NUMBER)
// Return NUMBER as a string in decimal.
Lisp_Object number_to_string(Lisp_Object x)
{
    char text[350];
    if (is_float(x)) {
        float_to_text(text, float_value(x));
    } else {
        if (!is_integer(x))
            signal_wrong_type(predicates.numberp, x);
        const char* end = std::to_chars(text, text + sizeof text, unbox_int(x)).ptr;
        return string_from_bytes(text, int(end - text));
    }
    return string_from_zstring(text);
}

// (string-to-number STRING)
// Return the number at the start of STRING, after blanks; 0 if there is none.
// A float must end at a blank or at the end of STRING: "1.5x" gives 1.
Lisp_Object string_to_number(Lisp_Object string)
{
    check_string(string);
    const char* text = as_string(string).data;
    text += std::strspn(text, " \t");
    if (text_is_float_syntax(text))
        return box_float(text_to_double(text));
    return box_int(std::strtol(text, nullptr, 10));
}

constinit primitive arithmetic_primitives[] = {
    // (+ &rest NUMBERS)
    // Return the sum of the arguments, numbers or markers.
    {"+", accumulate<operation::add>},
    // (- &optional NUMBER &rest MORE)
    // Return NUMBER minus the other arguments; with one argument, its negation.
    {"-", accumulate<operation::subtract>},
    // (* &rest NUMBERS)
    // Return the product of the arguments, numbers or markers.
    {"*", accumulate<operation::multiply>},
    // (/ DIVIDEND DIVISOR &rest DIVISORS)
    // Return the first argument divided by each of the others.
    // The quotient of integers is an integer, rounded toward zero.
    {"/", accumulate<operation::divide>, required(2)},
    {"%", remainder},
    {"mod", modulus},
    // (max NUMBER &rest NUMBERS)
    // Return the largest argument.
    {"max", accumulate<operation::max>, required(1)},
    // (min NUMBER &rest NUMBERS)
    // Return the smallest argument.
    {"min", accumulate<operation::min>, required(1)},
    // (logand &rest INTEGERS)
    // Return the bitwise and of the arguments.
    {"logand", accumulate<operation::logand>},
    // (logior &rest INTEGERS)
    // Return the bitwise or of the arguments.
    {"logior", accumulate<operation::logior>},
    // (logxor &rest INTEGERS)
    // Return the bitwise exclusive or of the arguments.
    {"logxor", accumulate<operation::logxor>},
    {"lognot", lognot},
    {"ash", ash},
    {"lsh", lsh},
    {"1+", plus_one},
    {"1-", minus_one},
    // (= NUMBER1 NUMBER2)
    // Return t if the two numbers or markers are equal.
    {"=", compare<comparison::equal>},
    // (/= NUMBER1 NUMBER2)
    // Return t if the two numbers or markers are not equal.
    {"/=", compare<comparison::not_equal>},
    // (< NUMBER1 NUMBER2)
    // Return t if the first number or marker is less than the second.
    {"<", compare<comparison::less>},
    // (> NUMBER1 NUMBER2)
    // Return t if the first number or marker is greater than the second.
    {">", compare<comparison::greater>},
    // (<= NUMBER1 NUMBER2)
    // Return t if the first number or marker is not greater than the second.
    {"<=", compare<comparison::less_or_equal>},
    // (>= NUMBER1 NUMBER2)
    // Return t if the first number or marker is not less than the second.
    {">=", compare<comparison::greater_or_equal>},
    {"zerop", zerop},
    {"number-to-string", number_to_string},
    {"string-to-number", string_to_number},
};

void define_arithmetic_primitives()
{
    define_primitives(arithmetic_primitives);
}
