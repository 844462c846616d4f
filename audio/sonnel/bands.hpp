// The subbands of a frame. Each reads its part of the frame, and passes its samples to the
// synthesis filters, twelve at a time for each channel.

#pragma once

#include "bitstream.hpp"
#include "header.hpp"
#include "synth.hpp"

#include <array>
#include <variant>

// The filter for each channel of the stream; null if the channel is not played.
using Outputs = std::array<PolySynth*, 2>;

class BandDecoder {
public:
    virtual ~BandDecoder() = default;
    // These read the subband's fields. Call them in this order.
    virtual void take_allocation(Ibitstream& stream, const FrameHeader& header,
                                 CrcRegister* crc) = 0;
    virtual void take_selection(Ibitstream& stream, CrcRegister* crc) = 0;
    virtual void take_scalefactors(Ibitstream& stream) = 0;
    // Reads one group of samples.
    virtual void take_samples(Ibitstream& stream) = 0;
    // Passes the twelve samples just read for each channel to the filters.
    virtual void emit_samples(const Outputs& outputs) = 0;

    // In a layer I frame, each subband has one row of twelve samples, read one by one. In layer II,
    // it has three such rows, read in groups of three samples. Each row has a scale factor.
    static int rows(const FrameHeader& header) { return header.layer == 1 ? 1 : 3; }
    static int groups_in_row(const FrameHeader& header) { return row_length / rows(header); }
};

// How samples are coded: a number n from 0 to steps - 1 means (2 * n - (steps - 1)) / steps. The
// division by `steps` is left to emit_samples().
struct Quantizer {
    int steps;
    int bits;                 // of a codeword
    const float (*groups)[3]; // the three samples of each codeword; null: each has one sample
};

// A subband with one or two sets of samples, for one or two channels. Two channels that share a set
// differ only in their scale factors.
template <int layer, int sets, int channels> class Band final : public BandDecoder {
public:
    explicit Band(int number) : subband(number) {}
    void take_allocation(Ibitstream& stream, const FrameHeader& header, CrcRegister* crc) override;
    void take_selection(Ibitstream& stream, CrcRegister* crc) override;
    void take_scalefactors(Ibitstream& stream) override;
    void take_samples(Ibitstream& stream) override;
    void emit_samples(const Outputs& outputs) override;

private:
    static constexpr int group_size = layer == 1 ? 1 : 3;
    static constexpr int row_count = layer == 1 ? 1 : 3;

    const Quantizer* quantizer_of(int channel) const { return quantizers[sets == 1 ? 0 : channel]; }

    int subband;
    int row = 0;                                     // the row being read
    int position = 0;                                // of the next sample in the row
    std::array<const Quantizer*, sets> quantizers{}; // null: no samples are coded
    float samples[sets][row_length];
    std::array<int, channels> selections;
    std::array<std::array<float, row_count>, channels> scalefactors;
};

using BandL1Mono = Band<1, 1, 1>;
using BandL1Stereo = Band<1, 2, 2>;
using BandL1Joint = Band<1, 1, 2>;
using BandL2Mono = Band<2, 1, 1>;
using BandL2Stereo = Band<2, 2, 2>;
using BandL2Joint = Band<2, 1, 2>;

// Memory for one subband, reused for every frame.
using BandStorage = std::variant<std::monostate, BandL1Mono, BandL1Stereo, BandL1Joint, BandL2Mono,
                                 BandL2Stereo, BandL2Joint>;

BandDecoder* make_band(BandStorage& storage, const FrameHeader& header, int subband);
