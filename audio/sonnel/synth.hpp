// The synthesis filter of one channel: 32 subband values in, 32 PCM samples out.

#pragma once

#include "sinks.hpp"

#include <cstdint>

class PolySynth {
public:
    PolySynth(int output_channel, float scale) : channel(output_channel), scalefactor(scale) {}

    void put_sample(int subband, float value) { inputs[subband] = value; }

    // Subbands that got no value since the last call are silent.
    void make_pcm(PcmSink& sink);

    std::uint64_t range_violations() const { return violations; }
    // The largest magnitude of a clipped sample, before scaling.
    float largest_violation() const { return largest; }
    std::uint64_t samples_written() const { return written; }

private:
    int clip(float sample);

    // The last sixteen blocks of 64 values each; the newest one is at write_position.
    alignas(32) float history[16][64]{};
    alignas(32) float inputs[32]{};
    int write_position = 0;
    int channel;
    float scalefactor;
    std::uint64_t violations = 0;
    float largest = 0;
    std::uint64_t written = 0;
};
