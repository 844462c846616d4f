// The native arguments of a formatted message, each with its type. Passing a value that cannot be
// printed is a compile error.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>

struct format_argument {
    enum { integer, real, text } kind;
    union {
        int64_t integer_value;
        double real_value;
        const char* text_value;
    };

    format_argument(std::integral auto value) : kind(integer), integer_value(int64_t(value)) {}
    format_argument(std::floating_point auto value) : kind(real), real_value(double(value)) {}
    format_argument(const char* value) : kind(text), text_value(value) {}
};

using format_arguments = std::span<const format_argument>;

// The values that a format_arguments refers to. Create them within a call, as in
// `f(packed_arguments{1, "x"})', so that they exist until the call returns.
template <size_t N> struct packed_arguments {
    format_argument values[N];
    template <class... T> packed_arguments(const T&... args) : values{format_argument(args)...} {}
    operator format_arguments() const { return values; }
};
template <> struct packed_arguments<0> {
    operator format_arguments() const { return {}; }
};
template <class... T> packed_arguments(const T&...) -> packed_arguments<sizeof...(T)>;
