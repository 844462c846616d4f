// The synthesis filter of one channel. It makes 384 PCM samples at once, from 12 values of each of
// the 32 subbands.

#pragma once

#include "sinks.hpp"

#include <cstdint>

constexpr int row_length = 12;

class PolySynth {
public:
    PolySynth(int output_channel, float scale) : channel(output_channel), scalefactor(scale) {}

    void put_samples(int subband, const float (&samples)[row_length], float factor)
    {
        for (int step = 0; step < row_length; ++step)
            inputs[subband][step] = samples[step] * factor;
    }

    // Writes 384 samples to the sink. Subbands without new values since the last call are silent.
    void make_pcm(PcmSink& sink);

    std::uint64_t range_violations() const { return violations; }
    // Of the samples that were clipped, the largest magnitude before scaling and clipping.
    float largest_violation() const { return largest; }
    std::uint64_t samples_written() const { return written; }

private:
    static constexpr int past = 16;

    void transform_inputs();
    void window_out(float (&output)[32][row_length]) const;
    int clip(float sample);

    float inputs[32][row_length]{};
    // The transformed inputs. Each row begins with `past` older values; the new ones follow.
    float transformed[32][past + row_length]{};
    int channel;
    float scalefactor;
    std::uint64_t violations = 0;
    float largest = 0;
    std::uint64_t written = 0;
};
