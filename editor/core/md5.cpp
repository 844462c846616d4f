// The MD5 message digest of strings and buffer text (RFC 1321).

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/features.hpp"
#include "core/start_up.hpp"
#include "text/buffer.hpp"
#include "text/positions.hpp"
#include "text/text.hpp"

#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>

class md5_state {
    uint32_t words[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint32_t sines[64];

public:
    md5_state()
    {
        for (int i = 0; i < 64; ++i)
            sines[i] = uint32_t(int64_t(std::fabs(std::sin(i + 1.0)) * 4294967296.0));
    }

    void add_block(const unsigned char* bytes)
    {
        constexpr int shifts[4][4] = {
            {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
        uint32_t x[16];
        std::memcpy(x, bytes, sizeof x);
        uint32_t a = words[0], b = words[1], c = words[2], d = words[3];
        for (int i = 0; i < 64; ++i) {
            uint32_t f;
            int k;
            switch (i / 16) {
            case 0:
                f = (b & c) | (~b & d);
                k = i;
                break;
            case 1:
                f = (b & d) | (c & ~d);
                k = (5 * i + 1) % 16;
                break;
            case 2:
                f = b ^ c ^ d;
                k = (3 * i + 5) % 16;
                break;
            default:
                f = c ^ (b | ~d);
                k = 7 * i % 16;
            }
            uint32_t next = b + std::rotl(a + f + x[k] + sines[i], shifts[i / 16][i % 4]);
            a = d;
            d = c;
            c = b;
            b = next;
        }
        words[0] += a;
        words[1] += b;
        words[2] += c;
        words[3] += d;
    }

    const unsigned char* digest() const { return reinterpret_cast<const unsigned char*>(words); }
};

static Lisp_Object digest_of(const char* data, size_t size)
{
    auto* bytes = reinterpret_cast<const unsigned char*>(data);
    md5_state state;
    size_t at = 0;
    for (; size - at >= 64; at += 64)
        state.add_block(bytes + at);
    // The message ends with its remaining bytes, one set bit, zeros, and its length in bits.
    unsigned char last[128] = {};
    size_t rest = size - at, padded = rest < 56 ? 64 : 128;
    if (rest > 0)
        std::memcpy(last, bytes + at, rest);
    last[rest] = 0x80;
    uint64_t bits = uint64_t(size) * 8;
    std::memcpy(last + padded - 8, &bits, sizeof bits);
    for (size_t i = 0; i < padded; i += 64)
        state.add_block(last + i);

    char text[33];
    for (int i = 0; i < 16; ++i)
        std::snprintf(text + 2 * i, 3, "%02x", state.digest()[i]);
    return string_from_bytes(text, 32);
}

// (md5 OBJECT &optional START END)
// Return the MD5 digest of OBJECT, a string or a buffer, as 32 hexadecimal digits.
// START and END delimit the part to digest.
static Lisp_Object md5(Lisp_Object object, Lisp_Object start, Lisp_Object end)
{
    if (object == nil)
        return digest_of("", 0);
    int from, to;
    if (is<buffer>(object)) {
        buffer* b = buffer_from_arg(object, false);
        buffer_range_from_args(b, start, end, &from, &to, position_nil_is_bound);
        object = buffer_range_to_string(b, from, to - from);
        return digest_of(as_string(object).data, size_t(as_string(object).size));
    }
    check_string(object);
    string_range_from_args(object, start, end, &from, &to,
                           position_nil_is_bound | position_negative_from_end);
    return digest_of(as_string(object).data + from, size_t(to - from));
}

constinit primitive md5_primitives[] = {{"md5", md5, required(1)}};

static constinit struct {
    symbol_global md5{"md5"};
} symbols;

void register_symbols_md5()
{
    define_symbol_globals(symbols);
    define_primitives(md5_primitives);
}

void register_variables_md5()
{
    provide(symbols.md5);
}
