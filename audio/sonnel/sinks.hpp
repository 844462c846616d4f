// Outputs for PCM samples: signed 16-bit integers in native byte order, channels interleaved.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

// Collects the samples of one frame. flush_frame writes or plays them.
class PcmSink {
public:
    explicit PcmSink(int channel_count) : channels(channel_count) { rewind(); }
    virtual ~PcmSink() = default;

    int channel_count() const { return channels; }

    // Reserves room for a channel's next samples. Returns the address of the first one. Each
    // further sample is `channels` elements after the one before.
    std::int16_t* room(int channel, int samples)
    {
        return std::exchange(next[channel], next[channel] + samples * channels);
    }
    virtual void flush_frame() = 0;

protected:
    std::size_t frame_bytes() const { return (next[0] - buffer) * sizeof *buffer; }
    void rewind()
    {
        next[0] = buffer;
        next[1] = buffer + 1;
    }

    int channels;
    std::int16_t buffer[2304]; // 1152 samples for each of two channels
    std::int16_t* next[2];
};

class StdoutPcmSink : public PcmSink {
public:
    using PcmSink::PcmSink;
    void flush_frame() override;
};

// Opens the sink that plays on this machine. Ends the program if there is none.
std::unique_ptr<PcmSink> open_audio_sink(int channels, int frequency);
