// The filter works in steps. Each step takes 32 inputs x[k] and makes 32 PCM samples, output[j]. It
// first computes 64 values from the inputs:
//     v[i] = sum over k of cos((16 + i)(2k + 1) pi / 64) x[k]
// Each PCM sample is a sum over 16 steps: this one and the 15 before it. Here w is the window, v'
// is the v of the previous step, v'' that of the step before, and so on:
//     output[j] = w[j] v[j] + w[32 + j] v'[32 + j]
//               + w[64 + j] v''[j] + w[96 + j] v'''[32 + j] + ...
//
// The code doesn't compute v. A fast transform (DCT-II) of the inputs gives 32 values d, and each
// v[i] is one of them, sometimes negated, or 0:
//     v[i] = d[16 + i]    for i < 16
//     v[16] = 0
//     v[i] = -d[48 - i]   for i from 17 to 48
//     v[i] = -d[i - 48]   for i > 48

#include "synth.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

// The values of one variable in four successive steps of the filter.
using four = float __attribute__((vector_size(16)));

static four load(const float* from)
{
    four result;
    std::memcpy(&result, from, sizeof result);
    return result;
}

static void store(float* to, four values)
{
    std::memcpy(to, &values, sizeof values);
}

constexpr int window_half[257] = {
#include "window.inc"
};

// The outputs are computed from d, not from v (see the top of this file). So factors[j][age] is the
// window's coefficient for output j, negated where v is -d, and 0 where v is 0.
struct Window {
    float factors[32][16];
};

static const Window window = [] {
    Window result;
    for (int i = 0; i < 512; ++i) {
        const int output = i % 32, age = i / 32;
        int value = window_half[std::min(i, 512 - i)];
        if (i > 256 && i % 64 != 0)
            value = -value;
        if (age % 2 == 1 || output > 16)
            value = -value;
        else if (output == 16)
            value = 0;
        result.factors[output][age] = value / 65536.0f;
    }
    return result;
}();

// 1 / (2 cos((2i + 1) pi / 2n)): factors for the transform of n values.
template <int n>
static const std::array<float, n / 2> half_secants = [] {
    std::array<float, n / 2> result;
    for (int i = 0; i < n / 2; ++i)
        result[i] = 0.5 / std::cos((2 * i + 1) * std::numbers::pi / (2 * n));
    return result;
}();

// x[j] becomes the sum over k of cos(j (2k + 1) pi / 2n) x[k].
template <int n> static inline void transform(four* x)
{
    if constexpr (n > 1) {
        four even[n / 2], odd[n / 2];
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

void PolySynth::transform_inputs()
{
    for (int step = 0; step < row_length; step += 4) {
        four d[32];
        for (int k = 0; k < 32; ++k)
            d[k] = load(inputs[k] + step);
        transform<32>(d);
        for (int k = 0; k < 32; ++k)
            store(transformed[k] + past + step, d[k]);
    }
    std::memset(inputs, 0, sizeof inputs);
}

void PolySynth::window_out(float (&output)[32][row_length]) const
{
    // Outputs j and 32 - j use the same values of d.
    for (int j = 0; j <= 16; ++j) {
        const float *even = transformed[(16 + j) % 32] + past, *odd = transformed[16 - j] + past;
        const int mirrored = (32 - j) % 32;
        const float *factors = window.factors[j], *mirrored_factors = window.factors[mirrored];
        for (int step = 0; step < row_length; step += 4) {
            four sum{}, mirrored_sum{};
            for (int age = 0; age < 16; ++age) {
                const four d = load((age % 2 ? odd : even) + step - age);
                sum += d * factors[age];
                mirrored_sum += d * mirrored_factors[age];
            }
            store(output[j] + step, sum);
            if (mirrored != j)
                store(output[mirrored] + step, mirrored_sum);
        }
    }
}

void PolySynth::make_pcm(PcmSink& sink)
{
    transform_inputs();
    float output[32][row_length];
    window_out(output);
    for (auto& row : transformed)
        std::memmove(row, row + row_length, past * sizeof(float)); // the ranges overlap

    std::int16_t* next = sink.room(channel, 32 * row_length);
    for (int step = 0; step < row_length; ++step)
        for (int j = 0; j < 32; ++j) {
            *next = clip(output[j][step]);
            next += sink.channel_count();
        }
    written += 32 * row_length;
}

// Compares the value before the conversion, because an integer could overflow.
int PolySynth::clip(float sample)
{
    const float value = sample * scalefactor;
    if (value > -32769 && value < 32768)
        return static_cast<int>(value);
    ++violations;
    largest = std::max(largest, std::abs(sample));
    return value < 0 ? -32768 : 32767;
}
