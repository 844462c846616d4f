#include "header.hpp"

#include "failure.hpp"

#include <cinttypes>

struct bitrate_entry {
    int rate;
    const char* name;
};

// By layer and bitrate index. Keep the misspelt "kbis/s": programs may compare the output.
constexpr bitrate_entry bitrates[2][16] = {
    {{0, "free format"},
     {32000, "32 kbis/s"},
     {64000, "64 kbit/s"},
     {96000, "96 kbit/s"},
     {128000, "128 kbit/s"},
     {160000, "160 kbit/s"},
     {192000, "192 kbit/s"},
     {224000, "224 kbit/s"},
     {256000, "256 kbit/s"},
     {288000, "288 kbit/s"},
     {320000, "320 kbit/s"},
     {352000, "352 kbit/s"},
     {384000, "384 kbit/s"},
     {416000, "416 kbit/s"},
     {448000, "448 kbit/s"},
     {0, "forbidden"}},
    {{0, "free format"},
     {32000, "32 kbis/s"},
     {48000, "48 kbit/s"},
     {56000, "56 kbit/s"},
     {64000, "64 kbit/s"},
     {80000, "80 kbit/s"},
     {96000, "96 kbit/s"},
     {112000, "112 kbit/s"},
     {128000, "128 kbit/s"},
     {160000, "160 kbit/s"},
     {192000, "192 kbit/s"},
     {224000, "224 kbit/s"},
     {256000, "256 kbit/s"},
     {320000, "320 kbit/s"},
     {384000, "384 kbit/s"},
     {0, "forbidden"}},
};

struct frequency_entry {
    int hertz;
    const char* name;
};

constexpr frequency_entry frequencies[] = {
    {44100, "44.1 kHz"},
    {48000, "48 kHz"},
    {32000, "32 kHz"},
};

int FrameHeader::bitrate() const
{
    return bitrates[layer - 1][bitrate_index].rate;
}

int FrameHeader::frequency() const
{
    return frequencies[frequency_index].hertz;
}

const char* FrameHeader::layer_name() const
{
    return layer == 1 ? "I" : "II";
}

const char* FrameHeader::bitrate_name() const
{
    return bitrates[layer - 1][bitrate_index].name;
}

const char* FrameHeader::frequency_name() const
{
    return frequencies[frequency_index].name;
}

const char* FrameHeader::mode_name() const
{
    constexpr const char* names[] = {"stereo", "joint stereo", "dual channel", "single channel"};
    return names[mode];
}

// The length of the frame without the four bytes of the header.
int FrameHeader::frame_bytes() const
{
    // Only 44.1 kHz uses the padding; at other frequencies the bit has no meaning.
    const int slot = padding && frequency() == 44100;
    if (layer == 1)
        return (12 * bitrate() / frequency() + slot) * 4 - 4;
    return 144 * bitrate() / frequency() + slot - 4;
}

void FrameHeader::check_layer2_bitrate() const
{
    const bool only_single = bitrate_index <= 3 || bitrate_index == 5;
    const bool never_single = bitrate_index >= 11;
    if (mode == single_channel ? never_single : only_single)
        fail("illegal combination of mode and bitrate in a layer II stream:\n"
             "  mode: %s\n  bitrate: %s\n",
             mode_name(), bitrate_name());
}

void FrameHeader::find_subbands(int mode_extension)
{
    subbands = 32;
    low_rate = false;
    if (layer == 2) {
        const int channel_bitrate = mode == single_channel ? bitrate() : bitrate() / 2;
        low_rate = channel_bitrate <= 48000;
        if (low_rate)
            subbands = frequency() == 32000 ? 12 : 8;
        else
            subbands = frequency() == 48000 || channel_bitrate <= 80000 ? 27 : 30;
    }
    intensity_stereo_bound = mode == joint_stereo ? mode_extension * 4 + 4 : 32;
}

bool FrameHeader::parse(Ibitstream& stream, CrcRegister*& crc)
{
    std::uint32_t word;
    if (!stream.fetch_header(word))
        return false;
    const auto field = [word](int lowest, int bits) { return word >> lowest & ((1 << bits) - 1); };

    if (field(19, 13) != 0x1FFF) {
        std::fprintf(stderr, "invalid syncword 0x%08" PRIx32 " found at fileoffset %" PRIu64 "\n",
                     word, stream.offset() - 4);
        return false;
    }
    layer = 4 - field(17, 2);
    if (layer == 4)
        fail("unknown layer identifier found!\n");
    if (layer == 3)
        fail("Sorry, Layer III not implemented!\n");
    bitrate_index = field(12, 4);
    if (bitrate_index == 15)
        fail("unknown bitrate index found!\n");
    if (bitrate_index == 0)
        fail("free format not yet implemented!\n");
    frequency_index = field(10, 2);
    if (frequency_index == 3)
        fail("unknown sample frequency!\n");
    is_protected = !field(16, 1);
    padding = field(9, 1);
    mode = static_cast<Mode>(field(6, 2));
    copyright = field(3, 1);
    original = field(2, 1);
    if (layer == 2)
        check_layer2_bitrate();
    find_subbands(field(4, 2));

    if (!stream.fetch_frame(frame_bytes()))
        return false;
    crc = nullptr;
    if (is_protected) {
        stored_checksum = stream.get_bits(16);
        crc_register.feed_bits(word, 16);
        crc = &crc_register;
    }
    return true;
}
