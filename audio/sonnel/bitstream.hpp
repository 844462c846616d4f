// The input: reads frame headers, and the bits of one frame at a time.

#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

class Ibitstream {
public:
    Ibitstream() = default; // standard input
    explicit Ibitstream(const char* filename);
    Ibitstream(const Ibitstream&) = delete;
    Ibitstream& operator=(const Ibitstream&) = delete;
    ~Ibitstream();

    // Reads the next frame's header. Returns false if the input ends.
    bool fetch_header(std::uint32_t& word);

    // Reads the rest of the frame, for get_bits(). Returns false if the input ends too early.
    bool fetch_frame(std::size_t bytes);

    // Returns the next n bits of the frame (0 to 16), the most significant first.
    std::uint32_t get_bits(unsigned n)
    {
        if (position + n > end)
            fail_at_end();
        std::uint32_t bytes;
        std::memcpy(&bytes, buffer + position / 8, sizeof bytes);
        const std::uint32_t aligned = __builtin_bswap32(bytes) << position % 8;
        position += n;
        return static_cast<std::uint64_t>(aligned) >> (32 - n);
    }

    std::uint64_t offset() const { return bytes_read; }

private:
    static constexpr std::size_t capacity = 1732;
    static_assert(std::endian::native == std::endian::little);

    bool read_whole(void* data, std::size_t bytes);
    [[noreturn]] static void fail_at_end();

    int descriptor = 0;
    std::uint64_t bytes_read = 0;
    unsigned position = 0; // of the next bit
    unsigned end = 0;      // number of bits in the frame, rounded up to whole 32-bit words
    unsigned char buffer[capacity + sizeof(std::uint32_t)];
};
