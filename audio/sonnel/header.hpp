// The header of a frame, and the checksum of the header and the most important fields after it.

#pragma once

#include "bitstream.hpp"

#include <cstdint>

// CRC-16 with the polynomial 0x8005.
class CrcRegister {
public:
    void feed_bits(std::uint32_t value, unsigned n)
    {
        for (std::uint32_t mask = 1u << n >> 1; mask; mask >>= 1) {
            const bool differs = !(crc & 0x8000) != !(value & mask);
            crc = static_cast<std::uint16_t>(crc << 1) ^ (differs ? 0x8005 : 0);
        }
    }

    std::uint16_t take()
    {
        const std::uint16_t result = crc;
        crc = 0xFFFF;
        return result;
    }

private:
    std::uint16_t crc = 0xFFFF;
};

enum Mode { stereo, joint_stereo, dual_channel, single_channel };

class FrameHeader {
public:
    // Reads the next frame. Returns false at the end of the input, and at anything that is not a
    // frame. Ends the program if the frame can't be played. Sets crc to the checksum so far, or to
    // nullptr if the frame has none.
    bool parse(Ibitstream& stream, CrcRegister*& crc);

    int layer = 0;
    bool is_protected = false;
    Mode mode = stereo;
    bool copyright = false;
    bool original = false;
    int subbands = 0;
    int intensity_stereo_bound = 0; // the first subband whose samples both channels share
    bool low_rate = false;          // a layer II stream with the short allocation tables
    std::uint16_t stored_checksum = 0;

    int frequency() const; // in Hz
    const char* layer_name() const;
    const char* bitrate_name() const;
    const char* frequency_name() const;
    const char* mode_name() const;

private:
    int bitrate() const; // in bit/s
    int frame_bytes() const;
    void check_layer2_bitrate() const;
    void find_subbands(int mode_extension);

    int bitrate_index = 0;
    int frequency_index = 0;
    bool padding = false;
    CrcRegister crc_register;
};
