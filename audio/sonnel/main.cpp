// sonnel FILE: plays an MPEG-1 audio stream of layer I or II, or writes its samples.

#include "bands.hpp"
#include "failure.hpp"
#include "header.hpp"
#include "sinks.hpp"
#include "standard_streams.hpp"
#include "synth.hpp"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <cstring>
#include <optional>

enum ChannelChoice { both, left_only, right_only };

struct settings {
    bool verbose = false;
    bool check_range = false;
    bool to_stdout = false;
    ChannelChoice channels = both;
    float scalefactor = 32768;
    const char* filename = nullptr;

    bool from_stdin() const { return std::strcmp(filename, "-") == 0; }
};

struct option {
    char letter;
    const char* argument; // the argument's name in the usage text; "": the option has no argument
    const char* help;
    void (*apply)(settings&, const char* argument);
    const char* wanted = ""; // what the error message asks for if no number follows
};

constexpr option options[] = {
    {'v', "", "verbose mode", [](settings& s, const char*) { s.verbose = true; }},
    {'s', "", "write pcm samples to stdout", [](settings& s, const char*) { s.to_stdout = true; }},
    {'l', "", "decode only the left channel",
     [](settings& s, const char*) { s.channels = left_only; }},
    {'r', "", "decode only the right channel",
     [](settings& s, const char*) { s.channels = right_only; }},
    {'c', "", "check for filter range violations",
     [](settings& s, const char*) { s.check_range = true; }},
    {'f', "ushort", "use this scalefactor instead of the default value 32768",
     [](settings& s, const char* text) { s.scalefactor = std::strtof(text, nullptr); },
     "a new scalefactor"},
};

[[noreturn]] static void usage(const char* name)
{
    std::fprintf(stderr, "\nusage: %s", name);
    for (const option& o : options)
        std::fprintf(stderr, " [-%c%s%s]", o.letter, *o.argument ? " " : "", o.argument);
    std::fputs(" filename\n  filename   filename of a MPEG audio stream or - for stdin\n", stderr);
    for (const option& o : options)
        std::fprintf(stderr, "  -%c %-6s  %s\n", o.letter, o.argument, o.help);
    std::fputs("\nsonnel 1.0, a player for MPEG-1 audio streams of layer I and II\n", stderr);
    std::exit(0);
}

static bool is_number(const char* text)
{
    char* end;
    std::strtof(text, &end);
    return end != text && !*end;
}

static settings parse_arguments(int argc, char** argv)
{
    settings result;
    if (argc < 2 || std::strncmp(argv[1], "-h", 2) == 0)
        usage(argv[0]);
    for (int i = 1; i < argc; ++i) {
        const char* argument = argv[i];
        if (argument[0] != '-' || argument[1] == '\0') {
            if (result.filename)
                usage(argv[0]);
            result.filename = argument;
            continue;
        }
        // Only the first letter is read: -right means -r.
        const option* found =
            std::find_if(std::begin(options), std::end(options),
                         [&](const option& o) { return o.letter == argument[1]; });
        if (found == std::end(options))
            usage(argv[0]);
        if (*found->argument && (++i == argc || !is_number(argv[i])))
            fail("please specify %s after the -%c option!\n", found->wanted, found->letter);
        found->apply(result, argv[i]);
    }
    if (!result.filename)
        usage(argv[0]);
    return result;
}

static void describe(const char* filename, const FrameHeader& header)
{
    const char* slash = std::strrchr(filename, '/');
    std::fprintf(stderr,
                 "%s is a layer %s %s MPEG audio stream with%s checksums.\n"
                 "The sample frequency is %s at a bitrate of %s.\n"
                 "This stream is %s and is %scopyright protected.\n",
                 slash ? slash + 1 : filename, header.layer_name(), header.mode_name(),
                 header.is_protected ? "" : "out", header.frequency_name(), header.bitrate_name(),
                 header.original ? "an original" : "a copy", header.copyright ? "" : "not ");
}

// The filters of the played channels, and the sink that they feed.
class Output {
public:
    Output(const settings& s, const FrameHeader& header)
        : first(0, s.scalefactor),
          sink(s.to_stdout ? std::make_unique<StdoutPcmSink>(channel_count(s, header))
                           : open_audio_sink(channel_count(s, header), header.frequency()))
    {
        if (channel_count(s, header) == 2)
            second.emplace(1, s.scalefactor);
        if (s.channels == right_only && header.mode != single_channel)
            by_channel = {nullptr, &first};
        else
            by_channel = {&first, second ? &*second : nullptr};
    }

    void play_frame(Ibitstream& stream, const FrameHeader& header, CrcRegister* crc);
    void report_violations(bool to_stdout) const;
    void report_time(int frequency) const;
    void close() { sink.reset(); }

private:
    static int channel_count(const settings& s, const FrameHeader& header)
    {
        return header.mode == single_channel || s.channels != both ? 1 : 2;
    }

    PolySynth first;
    std::optional<PolySynth> second;
    Outputs by_channel;
    std::unique_ptr<PcmSink> sink;
    std::array<BandStorage, 32> storage;
    std::array<BandDecoder*, 32> bands;
};

void Output::play_frame(Ibitstream& stream, const FrameHeader& header, CrcRegister* crc)
{
    for (int i = 0; i < header.subbands; ++i)
        bands[i] = make_band(storage[i], header, i);
    const auto each_band = [&](auto operation) {
        for (int i = 0; i < header.subbands; ++i)
            operation(*bands[i]);
    };

    each_band([&](BandDecoder& band) { band.take_allocation(stream, header, crc); });
    each_band([&](BandDecoder& band) { band.take_selection(stream, crc); });
    if (crc && crc->take() != header.stored_checksum) {
        std::fputs("WARNING: frame contains wrong crc checksum! (throwing frame away)\n", stderr);
        return;
    }
    each_band([&](BandDecoder& band) { band.take_scalefactors(stream); });
    for (int row = 0; row < BandDecoder::rows(header); ++row) {
        for (int group = 0; group < BandDecoder::groups_in_row(header); ++group)
            each_band([&](BandDecoder& band) { band.take_samples(stream); });
        each_band([&](BandDecoder& band) { band.emit_samples(by_channel); });
        first.make_pcm(*sink);
        if (second)
            second->make_pcm(*sink);
    }
    sink->flush_frame();
}

void Output::report_violations(bool to_stdout) const
{
    std::uint64_t count = first.range_violations();
    float largest = first.largest_violation();
    if (second) {
        count += second->range_violations();
        largest = std::max(largest, second->largest_violation());
    }
    if (count > 0)
        std::fprintf(stderr,
                     "%" PRIu64 " range violations have occured!\n"
                     "If you %s these violations,\n"
                     "please use the -f option with the value %.0f\n"
                     "or a greater value up to 32768 and try again.\n",
                     count, to_stdout ? "notice" : "have noticed", std::trunc(32768 / largest));
}

void Output::report_time(int frequency) const
{
    const std::uint64_t hundredths = first.samples_written() * 100 / frequency;
    std::fprintf(stderr, "end of stream, playtime: %" PRIu64 ":%02d.%02d\n", hundredths / 6000,
                 static_cast<int>(hundredths / 100 % 60), static_cast<int>(hundredths % 100));
}

static void play(const settings& s)
{
    Ibitstream stream = s.from_stdin() ? Ibitstream() : Ibitstream(s.filename);
    FrameHeader header;
    CrcRegister* crc;
    if (!header.parse(stream, crc))
        fail("no header found!\n");
    const bool single = header.mode == single_channel;
    const int frequency = header.frequency();
    int layer = header.layer;

    Output output(s, header);
    if (s.verbose)
        describe(s.filename, header);
    do {
        if (header.layer != layer) {
            layer = header.layer;
            if (s.verbose)
                std::fprintf(stderr, "switching to layer %s.\n", header.layer_name());
        }
        if ((header.mode == single_channel) != single)
            fail("illegal switch from single channel to stereo or vice versa!\n");
        if (header.frequency() != frequency)
            fail("sorry, can't switch the sample frequency in the middle of the stream!\n");
        output.play_frame(stream, header, crc);
    } while (header.parse(stream, crc));

    output.close();
    if (s.check_range)
        output.report_violations(s.to_stdout);
    if (s.verbose)
        output.report_time(frequency);
}

int main(int argc, char** argv)
{
    protect_standard_streams();
    try {
        play(parse_arguments(argc, argv));
        return 0;
    } catch (failure) {
        return 1;
    }
}
