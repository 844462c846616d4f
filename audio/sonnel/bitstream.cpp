#include "bitstream.hpp"

#include "failure.hpp"

#include <fcntl.h>
#include <unistd.h>

Ibitstream::Ibitstream(const char* filename) : descriptor(open(filename, O_RDONLY))
{
    if (descriptor < 0)
        fail("can't open file \"%s\" for reading!\n", filename);
}

Ibitstream::~Ibitstream()
{
    close(descriptor);
}

bool Ibitstream::read_whole(void* data, std::size_t bytes)
{
    auto* next = static_cast<unsigned char*>(data);
    while (bytes > 0) {
        const ssize_t size = read(descriptor, next, bytes);
        if (size < 0)
            fail_with_error("read");
        if (size == 0)
            return false;
        next += size;
        bytes -= size;
        bytes_read += size;
    }
    return true;
}

bool Ibitstream::fetch_header(std::uint32_t& word)
{
    if (!read_whole(&word, sizeof word))
        return false;
    word = __builtin_bswap32(word);
    return true;
}

bool Ibitstream::fetch_frame(std::size_t bytes)
{
    if (bytes > capacity)
        fail("Internal error: framelength > bufferlength?!\n");
    if (!read_whole(buffer, bytes))
        return false;
    std::memset(buffer + bytes, 0, sizeof(std::uint32_t));
    position = 0;
    end = (bytes + 3) / 4 * 32;
    return true;
}

void Ibitstream::fail_at_end()
{
    fail("Ibitstream::get_bits(): no more bits in buffer!\n");
}
