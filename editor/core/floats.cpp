// Floating-point numbers and the mathematical functions.

#include "core/floats.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/features.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/printer.hpp"

#include <cerrno>
#include <cfenv>
#include <cmath>

// ---- The record type

static bool float_equal(Lisp_Object a, Lisp_Object b, int)
{
    return float_value(a) == float_value(b);
}

static uint32_t float_hash(Lisp_Object x, int)
{
    double rest = std::fmod(float_value(x), 4.0e9);
    return std::isfinite(rest) ? uint32_t(int64_t(rest)) : 0;
}

constinit record_type_pair lisp_float::type{{.type_name = "float",
                                             .print_method = print_float,
                                             .equal_method = float_equal,
                                             .hash_method = float_hash,
                                             .fixed_size = sizeof(lisp_float),
                                             .is_basic = true}};

double number_to_double(Lisp_Object x)
{
    if (is_float(x))
        return float_value(x);
    if (!is_integer(x))
        signal_wrong_type(predicates.numberp, x);
    return unbox_int(x);
}

// ---- Calling the math library

[[noreturn]] static void signal_math_error(Lisp_Object condition, const char* name,
                                           Lisp_Object first, Lisp_Object second)
{
    Lisp_Object operation = string_from_zstring(name);
    signal_condition_noreturn(condition, second == nil ? list_of_two(operation, first)
                                                       : list_of_three(operation, first, second));
}

static Lisp_Object math_condition()
{
    if (errno == EDOM)
        return errors.domain_error;
    if (errno != ERANGE)
        return errors.arith_error;
    if (std::fetestexcept(FE_DIVBYZERO))
        return errors.singularity_error;
    return std::fetestexcept(FE_OVERFLOW) ? errors.overflow_error : errors.underflow_error;
}

// Returns the value of CALL, which calls the library function NAME. If it fails, signals a condition with
// NAME and the operands as floats.
template <class Call>
static double computed(const char* name, Call call, double first, const double* second = nullptr)
{
    errno = 0;
    std::feclearexcept(FE_ALL_EXCEPT);
    double value = call();
    if (errno == 0)
        return value;
    Lisp_Object condition = math_condition();
    signal_math_error(condition, name, box_float(first), second ? box_float(*second) : nil);
}

template <double (*function)(double)> static double applied(const char* name, double x)
{
    return computed(name, [x] { return function(x); }, x);
}

static double acos_of(double x)
{
    return std::acos(x);
}
static double asin_of(double x)
{
    return std::asin(x);
}
static double atan_of(double x)
{
    return std::atan(x);
}
static double cos_of(double x)
{
    return std::cos(x);
}
static double sin_of(double x)
{
    return std::sin(x);
}
static double tan_of(double x)
{
    return std::sin(x) / std::cos(x);
}
static double exp_of(double x)
{
    return std::exp(x);
}
static double log10_of(double x)
{
    return std::log10(x);
}
static double sqrt_of(double x)
{
    return std::sqrt(x);
}
static double cbrt_of(double x)
{
    return std::cbrt(x);
}
static double acosh_of(double x)
{
    return std::acosh(x);
}
static double asinh_of(double x)
{
    return std::asinh(x);
}
static double atanh_of(double x)
{
    return std::atanh(x);
}
static double cosh_of(double x)
{
    return std::cosh(x);
}
static double sinh_of(double x)
{
    return std::sinh(x);
}
static double tanh_of(double x)
{
    return std::tanh(x);
}
static double ceil_of(double x)
{
    return std::ceil(x);
}
static double floor_of(double x)
{
    return std::floor(x);
}
static double rint_of(double x)
{
    return std::rint(x);
}
static double trunc_of(double x)
{
    return std::trunc(x);
}

template <double (*function)(double)> constexpr const char* library_name = "";
template <> constexpr const char* library_name<acos_of> = "acos";
template <> constexpr const char* library_name<asin_of> = "asin";
template <> constexpr const char* library_name<atan_of> = "atan";
template <> constexpr const char* library_name<cos_of> = "cos";
template <> constexpr const char* library_name<sin_of> = "sin";
template <> constexpr const char* library_name<tan_of> = "tan";
template <> constexpr const char* library_name<exp_of> = "exp";
template <> constexpr const char* library_name<log10_of> = "log10";
template <> constexpr const char* library_name<sqrt_of> = "sqrt";
template <> constexpr const char* library_name<cbrt_of> = "cbrt";
template <> constexpr const char* library_name<acosh_of> = "acosh";
template <> constexpr const char* library_name<asinh_of> = "asinh";
template <> constexpr const char* library_name<atanh_of> = "atanh";
template <> constexpr const char* library_name<cosh_of> = "cosh";
template <> constexpr const char* library_name<sinh_of> = "sinh";
template <> constexpr const char* library_name<tanh_of> = "tanh";

template <double (*function)(double)> static Lisp_Object real_function(Lisp_Object x)
{
    return box_float(applied<function>(library_name<function>, number_to_double(x)));
}

// ---- Powers, logarithms, angles

// (atan Y &optional X)
// Return the arc tangent of Y, or the angle of the point (X, Y) if X is given.
static Lisp_Object atan(Lisp_Object y, Lisp_Object x)
{
    if (x == nil)
        return real_function<atan_of>(y);
    double first = number_to_double(y), second = number_to_double(x);
    return box_float(computed("atan2", [=] { return std::atan2(first, second); }, first, &second));
}

static Lisp_Object integer_power(int x, int y)
{
    if (y < 0)
        return box_int(x == 1 ? 1 : x == -1 ? (y % 2 ? -1 : 1) : 0);
    uint32_t result = 1;
    for (uint32_t square = uint32_t(x); y > 0; y /= 2, square *= square)
        if (y % 2)
            result *= square;
    return box_int(int32_t(result));
}

// (expt X Y)
// Return X to the power Y.
// The result is an integer if both are.
static Lisp_Object expt(Lisp_Object x, Lisp_Object y)
{
    if (is_integer(x) && is_integer(y))
        return integer_power(unbox_int(x), unbox_int(y));
    double base = number_to_double(x), exponent = number_to_double(y);
    return box_float(computed("pow", [=] { return std::pow(base, exponent); }, base, &exponent));
}

// (log NUMBER &optional BASE)
// Return the logarithm of NUMBER to BASE, by default the natural logarithm.
static Lisp_Object log(Lisp_Object number, Lisp_Object base)
{
    double x = number_to_double(number);
    if (base == nil)
        return box_float(computed("log", [x] { return std::log(x); }, x));
    double b = number_to_double(base);
    return box_float(computed(
        "log", [=] { return b == 10.0 ? std::log10(x) : std::log(x) / std::log(b); }, x, &b));
}

// (abs NUMBER)
// Return the absolute value of NUMBER.
static Lisp_Object abs(Lisp_Object x)
{
    if (is_integer(x))
        return box_int(std::abs(unbox_int(x)));
    return box_float(std::fabs(number_to_double(x)));
}

// (float NUMBER)
// Return NUMBER as a floating-point number.
static Lisp_Object to_float(Lisp_Object x)
{
    return is_float(x) ? x : box_float(number_to_double(x));
}

// ---- Rounding

static Lisp_Object checked_integer(double value, const char* name, Lisp_Object first,
                                   Lisp_Object second = nil)
{
    // NaN fails both comparisons.
    if (!(value < 134217728.0 && value > -134217729.0))
        signal_math_error(errors.range_error, name, first, second);
    return box_int(int64_t(value));
}

// (logb NUMBER)
// Return the largest integer that is not above the base 2 logarithm of NUMBER's absolute value.
static Lisp_Object logb(Lisp_Object number)
{
    double x = number_to_double(number);
    return x == 0 ? box_int(most_negative_integer) : checked_integer(std::logb(x), "logb", number);
}

template <double (*function)(double)> static Lisp_Object rounded(const char* name, Lisp_Object x)
{
    double value = number_to_double(x);
    return is_integer(x) ? x : checked_integer(function(value), name, x);
}

// (truncate NUMBER)
// Return NUMBER rounded to an integer toward zero.
Lisp_Object truncate(Lisp_Object x)
{
    return rounded<trunc_of>("truncate", x);
}

// (ceiling NUMBER)
// Return the smallest integer that is not below NUMBER.
static Lisp_Object ceiling(Lisp_Object x)
{
    return rounded<ceil_of>("ceiling", x);
}

// (round NUMBER)
// Return the integer nearest to NUMBER; of two equally near ones, the even one.
static Lisp_Object round(Lisp_Object x)
{
    return rounded<rint_of>("round", x);
}

static int64_t floor_division(int64_t number, int64_t divisor)
{
    int64_t quotient = number / divisor;
    return quotient - (number % divisor != 0 && (number < 0) != (divisor < 0));
}

// (floor NUMBER &optional DIVISOR)
// Return the largest integer that is not above NUMBER.
// If DIVISOR is given, first divide NUMBER by it.
static Lisp_Object floor(Lisp_Object number, Lisp_Object divisor)
{
    if (divisor == nil)
        return rounded<floor_of>("floor", number);
    double x = number_to_double(number), d = number_to_double(divisor);
    if (d == 0)
        signal_condition_noreturn(errors.arith_error, nil);
    if (is_integer(number) && is_integer(divisor))
        return box_int(floor_division(unbox_int(number), unbox_int(divisor)));
    return checked_integer(std::floor(x / d), "floor", number, divisor);
}

constinit primitive float_primitives[] = {
    // (acos NUMBER)
    // Return the arc cosine of NUMBER.
    {"acos", real_function<acos_of>},
    // (asin NUMBER)
    // Return the arc sine of NUMBER.
    {"asin", real_function<asin_of>},
    {"atan", atan, required(1)},
    // (cos NUMBER)
    // Return the cosine of NUMBER.
    {"cos", real_function<cos_of>},
    // (sin NUMBER)
    // Return the sine of NUMBER.
    {"sin", real_function<sin_of>},
    // (tan NUMBER)
    // Return the tangent of NUMBER.
    {"tan", real_function<tan_of>},
    // (exp NUMBER)
    // Return e to the power NUMBER.
    {"exp", real_function<exp_of>},
    // (log10 NUMBER)
    // Return the base 10 logarithm of NUMBER.
    {"log10", real_function<log10_of>},
    // (sqrt NUMBER)
    // Return the square root of NUMBER.
    {"sqrt", real_function<sqrt_of>},
    // (cube-root NUMBER)
    // Return the cube root of NUMBER.
    {"cube-root", real_function<cbrt_of>},
    // (acosh NUMBER)
    // Return the inverse hyperbolic cosine of NUMBER.
    {"acosh", real_function<acosh_of>},
    // (asinh NUMBER)
    // Return the inverse hyperbolic sine of NUMBER.
    {"asinh", real_function<asinh_of>},
    // (atanh NUMBER)
    // Return the inverse hyperbolic tangent of NUMBER.
    {"atanh", real_function<atanh_of>},
    // (cosh NUMBER)
    // Return the hyperbolic cosine of NUMBER.
    {"cosh", real_function<cosh_of>},
    // (sinh NUMBER)
    // Return the hyperbolic sine of NUMBER.
    {"sinh", real_function<sinh_of>},
    // (tanh NUMBER)
    // Return the hyperbolic tangent of NUMBER.
    {"tanh", real_function<tanh_of>},
    {"expt", expt},
    {"log", log, required(1)},
    {"logb", logb},
    {"abs", abs},
    {"float", to_float},
    {"truncate", truncate},
    {"ceiling", ceiling},
    {"round", round},
    {"floor", floor, required(1)},
    // (fceiling NUMBER)
    // Return the smallest integer that is not below NUMBER, as a float.
    {"fceiling", real_function<ceil_of>},
    // (ffloor NUMBER)
    // Return the largest integer that is not above NUMBER, as a float.
    {"ffloor", real_function<floor_of>},
    // (fround NUMBER)
    // Return the integer nearest to NUMBER, as a float.
    {"fround", real_function<rint_of>},
    // (ftruncate NUMBER)
    // Return NUMBER rounded to an integer toward zero, as a float.
    {"ftruncate", real_function<trunc_of>},
};

void register_symbols_floats()
{
    define_primitives(float_primitives);
}
void register_variables_floats()
{
    provide(intern_zstring("lisp-float-type"));
}
