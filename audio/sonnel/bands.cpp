#include "bands.hpp"

#include <cmath>
#include <cstdio>

// Returns the sample for a coded number, multiplied by `steps`. emit_samples() divides by `steps`.
static constexpr float requantize(int number, int steps)
{
    return static_cast<float>(2 * number - (steps - 1));
}

// Three samples with few steps share a codeword: first + steps * second + steps * steps * third.
// Codewords beyond the last combination are silent.
template <int steps, int bits> struct GroupTable {
    float values[1 << bits][3]{};

    constexpr GroupTable()
    {
        for (int code = 0; code < steps * steps * steps; ++code) {
            values[code][0] = requantize(code % steps, steps);
            values[code][1] = requantize(code / steps % steps, steps);
            values[code][2] = requantize(code / steps / steps, steps);
        }
    }
};

constexpr GroupTable<3, 5> groups_of_3;
constexpr GroupTable<5, 7> groups_of_5;
constexpr GroupTable<9, 10> groups_of_9;

constexpr Quantizer q3{3, 5, groups_of_3.values};
constexpr Quantizer q5{5, 7, groups_of_5.values};
constexpr Quantizer q9{9, 10, groups_of_9.values};

// With plain[n], each codeword is one sample of n bits.
constexpr std::array<Quantizer, 17> plain = [] {
    std::array<Quantizer, 17> result{};
    for (int bits = 2; bits <= 16; ++bits)
        result[bits] = {(1 << bits) - 1, bits, nullptr};
    return result;
}();

// The quantizers for the allocations 1, 2, ... of a subband.
struct AllocationTable {
    int width; // of the allocation field, in bits
    std::array<const Quantizer*, 15> quantizers;
};

constexpr const Quantizer* p(int bits)
{
    return &plain[bits];
}

// The last quantizer stays null, because layer I does not allow allocation 15.
constexpr AllocationTable layer1 = {
    4, {p(2), p(3), p(4), p(5), p(6), p(7), p(8), p(9), p(10), p(11), p(12), p(13), p(14), p(15)}};

struct AllocationRange {
    int end; // the first subband after this range
    AllocationTable table;
};

constexpr AllocationRange high_rate[] = {
    {3,
     {4,
      {&q3, p(3), p(4), p(5), p(6), p(7), p(8), p(9), p(10), p(11), p(12), p(13), p(14), p(15),
       p(16)}}},
    {11,
     {4,
      {&q3, &q5, p(3), &q9, p(4), p(5), p(6), p(7), p(8), p(9), p(10), p(11), p(12), p(13),
       p(16)}}},
    {23, {3, {&q3, &q5, p(3), &q9, p(4), p(5), p(16)}}},
    {30, {2, {&q3, &q5, p(16)}}},
};

constexpr AllocationRange low_rate[] = {
    {2,
     {4,
      {&q3, &q5, &q9, p(4), p(5), p(6), p(7), p(8), p(9), p(10), p(11), p(12), p(13), p(14),
       p(15)}}},
    {12, {3, {&q3, &q5, &q9, p(4), p(5), p(6), p(7)}}},
};

static const AllocationTable& allocation_table(const FrameHeader& header, int subband)
{
    if (header.layer == 1)
        return layer1;
    const AllocationRange* range = header.low_rate ? low_rate : high_rate;
    while (subband >= range->end)
        ++range;
    return range->table;
}

static float scalefactor(std::uint32_t index)
{
    static const std::array<float, 64> table = [] {
        std::array<float, 64> result{};
        for (int i = 0; i < 63; ++i)
            result[i] = std::exp2(1 - i / 3.0);
        return result;
    }();
    return table[index];
}

static std::uint32_t take_protected(Ibitstream& stream, CrcRegister* crc, int bits)
{
    const std::uint32_t value = stream.get_bits(bits);
    if (crc)
        crc->feed_bits(value, bits);
    return value;
}

template <int layer, int sets, int channels>
void Band<layer, sets, channels>::take_allocation(Ibitstream& stream, const FrameHeader& header,
                                                  CrcRegister* crc)
{
    const AllocationTable& table = allocation_table(header, subband);
    bool illegal = false;
    for (const Quantizer*& quantizer : quantizers) {
        const std::uint32_t allocation = take_protected(stream, crc, table.width);
        quantizer = allocation ? table.quantizers[allocation - 1] : nullptr;
        illegal |= allocation && !quantizer;
    }
    if (illegal)
        std::fputs("WARNING: stream contains an illegal allocation!\n", stderr);
}

template <int layer, int sets, int channels>
void Band<layer, sets, channels>::take_selection(Ibitstream& stream, CrcRegister* crc)
{
    if constexpr (layer == 2)
        for (int channel = 0; channel < channels; ++channel)
            if (quantizer_of(channel))
                selections[channel] = take_protected(stream, crc, 2);
}

template <int layer, int sets, int channels>
void Band<layer, sets, channels>::take_scalefactors(Ibitstream& stream)
{
    for (int channel = 0; channel < channels; ++channel) {
        if (!quantizer_of(channel))
            continue;
        auto& factors = scalefactors[channel];
        factors[0] = scalefactor(stream.get_bits(6));
        if constexpr (layer == 2) {
            // own[selection][row]: whether the row has its own factor. If not, it uses the factor
            // of the previous row.
            constexpr bool own[4][3] = {{1, 1, 1}, {1, 0, 1}, {1, 0, 0}, {1, 1, 0}};
            for (int i = 1; i < row_count; ++i)
                factors[i] =
                    own[selections[channel]][i] ? scalefactor(stream.get_bits(6)) : factors[i - 1];
        }
    }
}

template <int layer, int sets, int channels>
void Band<layer, sets, channels>::take_samples(Ibitstream& stream)
{
    for (int set = 0; set < sets; ++set) {
        const Quantizer* quantizer = quantizers[set];
        if (!quantizer)
            continue;
        float* group = samples[set] + position;
        if (quantizer->groups) {
            const float* values = quantizer->groups[stream.get_bits(quantizer->bits)];
            for (int i = 0; i < group_size; ++i)
                group[i] = values[i];
        } else {
            for (int i = 0; i < group_size; ++i)
                group[i] = requantize(stream.get_bits(quantizer->bits), quantizer->steps);
        }
    }
    position += group_size;
}

template <int layer, int sets, int channels>
void Band<layer, sets, channels>::emit_samples(const Outputs& outputs)
{
    for (int channel = 0; channel < channels; ++channel)
        if (const Quantizer* quantizer = quantizer_of(channel); quantizer && outputs[channel])
            outputs[channel]->put_samples(subband, samples[sets == 1 ? 0 : channel],
                                          scalefactors[channel][row] / quantizer->steps);
    position = 0;
    ++row;
}

template <int layer>
static BandDecoder* make_band_of(BandStorage& storage, const FrameHeader& header, int subband)
{
    if (header.mode == single_channel)
        return &storage.emplace<Band<layer, 1, 1>>(subband);
    if (subband >= header.intensity_stereo_bound)
        return &storage.emplace<Band<layer, 1, 2>>(subband);
    return &storage.emplace<Band<layer, 2, 2>>(subband);
}

BandDecoder* make_band(BandStorage& storage, const FrameHeader& header, int subband)
{
    return header.layer == 1 ? make_band_of<1>(storage, header, subband)
                             : make_band_of<2>(storage, header, subband);
}
