// With d = the DCT-II of the 32 inputs, the 64 values of a block are
//     cos((16 + i)(2k + 1) pi / 64) summed over the inputs k  =  d[16 + i], 0, -d[48 - i] or -d[i -
//     48],
// so one fast transform replaces the matrix. The output is a windowed sum over sixteen blocks, of
// which those of even age take part with their first half, those of odd age with their second.

#include "synth.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

constexpr int window_half[257] = {
#include "window.inc"
};

// The window's coefficients for the blocks by age, a row of 32 outputs each.
struct Window {
    alignas(32) float rows[16][32];
};

static const Window window = [] {
    Window result;
    for (int i = 0; i < 512; ++i) {
        int value = window_half[std::min(i, 512 - i)];
        if (i > 256 && i % 64 != 0)
            value = -value;
        result.rows[i / 32][i % 32] = value / 65536.0f;
    }
    return result;
}();

// 1 / (2 cos((2i + 1) pi / 2n)): what the transform of n values needs.
template <int n>
static const std::array<float, n / 2> half_secants = [] {
    std::array<float, n / 2> result;
    for (int i = 0; i < n / 2; ++i)
        result[i] = 0.5 / std::cos((2 * i + 1) * std::numbers::pi / (2 * n));
    return result;
}();

// x[j] becomes the sum over k of cos(j (2k + 1) pi / 2n) x[k].
template <int n> static inline void transform(float* x)
{
    if constexpr (n > 1) {
        float even[n / 2], odd[n / 2];
        for (int i = 0; i < n / 2; ++i) {
            even[i] = x[i] + x[n - 1 - i];
            odd[i] = (x[i] - x[n - 1 - i]) * half_secants<n>[i];
        }
        transform<n / 2>(even);
        transform<n / 2>(odd);
        for (int i = 0; i < n / 2; ++i) {
            x[2 * i] = even[i];
            x[2 * i + 1] = i + 1 < n / 2 ? odd[i] + odd[i + 1] : odd[i];
        }
    }
}

static void new_v(const float* inputs, float* v)
{
    float d[32];
    std::copy_n(inputs, 32, d);
    transform<32>(d);
    for (int i = 0; i < 16; ++i)
        v[i] = d[16 + i];
    v[16] = 0;
    for (int i = 17; i <= 48; ++i)
        v[i] = -d[48 - i];
    for (int i = 49; i < 64; ++i)
        v[i] = -d[i - 48];
}

// One variant for each position of the newest block, so that every address is a constant.
template <int newest> static void window_out(const float (&history)[16][64], float* output)
{
    const auto sum = [&]<int... age>(int j, std::integer_sequence<int, age...>)
    {
        return (... + (history[(newest + age) % 16][age % 2 * 32 + j] * window.rows[age][j]));
    };
    for (int j = 0; j < 32; ++j)
        output[j] = sum(j, std::make_integer_sequence<int, 16>());
}

using WindowFunction = void (*)(const float (&)[16][64], float*);

constexpr auto window_variants = []<int... newest>(std::integer_sequence<int, newest...>)
{
    return std::array<WindowFunction, 16>{window_out<newest>...};
}
(std::make_integer_sequence<int, 16>());

// A value is compared before it becomes an integer, which could not hold it.
int PolySynth::clip(float sample)
{
    const float value = sample * scalefactor;
    if (value > -32769 && value < 32768)
        return static_cast<int>(value);
    ++violations;
    largest = std::max(largest, std::abs(sample));
    return value < 0 ? -32768 : 32767;
}

void PolySynth::make_pcm(PcmSink& sink)
{
    write_position = (write_position + 15) % 16;
    new_v(inputs, history[write_position]);
    alignas(32) float output[32];
    window_variants[write_position](history, output);
    for (float sample : output)
        sink.push_sample(channel, clip(sample));
    written += 32;
    std::fill_n(inputs, 32, 0.0f);
}
