// Converts a FLONUM to the words of IEEE single, double and x87 extended numbers.
#include "flonum.hpp"
#include "messages.hpp"

#include <algorithm>
#include <bit>

using wide = unsigned __int128;

struct ieee_format {
    const char* kinds;
    int precision; // the size of a stored number, in 16-bit words
    int exponent_bits;
    bool explicit_one; // the leading one of the significand is stored
    uint64_t nan[2];   // the first word, and the rest
};

static constexpr ieee_format formats[] = {
    {"fF", 2, 8, false, {0x7fff, 0xffff}},
    {"dD", 4, 11, false, {0x7fff, 0xffffffffffff}},
    {"xX", 5, 15, true, {0xffff, 0xc000000000000000}},
};

static void put_words(wide bits, int precision, LITTLENUM_TYPE* words)
{
    for (int i = precision; i-- > 0; bits >>= LITTLENUM_NUMBER_OF_BITS)
        words[i] = LITTLENUM_TYPE(bits);
}

static bool invalid(int precision, LITTLENUM_TYPE* words)
{
    koda_bad("cannot create floating-point number");
    std::fill_n(words, precision, 0xffff);
    words[0] = 0x7fff;
    return false;
}

// The first bits of the number, from its highest set bit on. The value of that bit is 2 to the
// power of *EXPONENT.
static wide leading_bits(const FLONUM_TYPE& number, long* exponent)
{
    constexpr int littlenums = sizeof(wide) * 8 / LITTLENUM_NUMBER_OF_BITS;
    wide bits = 0;
    const LITTLENUM_TYPE* p = number.leader;
    for (int i = 0; i < littlenums; ++i, --p)
        bits = bits << LITTLENUM_NUMBER_OF_BITS | (p >= number.low ? *p : 0);
    int zeros = std::countl_zero(*number.leader);
    *exponent =
        (number.exponent + (number.leader - number.low) + 1) * LITTLENUM_NUMBER_OF_BITS - zeros - 1;
    return bits << zeros;
}

static bool gen_to_words(const FLONUM_TYPE& number, const ieee_format& format,
                         LITTLENUM_TYPE* words)
{
    int width = format.precision * LITTLENUM_NUMBER_OF_BITS;
    int significand_bits = width - 1 - format.exponent_bits; // as stored
    wide negative = wide(1) << (width - 1);
    wide largest_exponent = (wide(1) << format.exponent_bits) - 1;

    if (number.sign == 0) {
        put_words(wide(format.nan[0]) << (width - LITTLENUM_NUMBER_OF_BITS) | format.nan[1],
                  format.precision, words);
        return true;
    }
    if (number.sign == 'P' || number.sign == 'N') {
        wide bits = largest_exponent << significand_bits;
        if (format.explicit_one)
            bits |= wide(1) << (significand_bits - 1);
        put_words(bits | (number.sign == 'N' ? negative : 0), format.precision, words);
        return true;
    }
    wide sign = number.sign == '-' ? negative : 0;
    if (number.leader < number.low) {
        put_words(sign, format.precision, words);
        return true;
    }

    long exponent;
    wide bits = leading_bits(number, &exponent);
    exponent += long(largest_exponent >> 1);
    if (exponent >= long(largest_exponent))
        return invalid(format.precision, words);

    // The number of leading bits that fit: fewer for a denormal number.
    long room = significand_bits + !format.explicit_one;
    if (exponent <= 0)
        room += exponent - 1;
    if (room < 0)
        return invalid(format.precision, words);
    wide significand = room ? bits >> (128 - room) : 0;
    bool round = bits >> (127 - room) & 1;
    wide result;
    if (exponent <= 0) {
        // Don't round a denormal number up to a normal one.
        bool full = (significand + 1) >> (significand_bits - format.explicit_one) != 0;
        result = significand + (round && !full);
    } else if (format.explicit_one) {
        significand += round;
        if (significand >> significand_bits) {
            significand >>= 1;
            ++exponent;
        }
        result = wide(exponent) << significand_bits | significand;
    } else {
        // The leading 1 bit is not stored. If rounding up overflows the other bits, the carry
        // increments the exponent, as it should.
        significand -= wide(1) << significand_bits;
        result = (wide(exponent) << significand_bits) + significand + round;
    }
    put_words(result | sign, format.precision, words);
    return true;
}

const char* atof_ieee(const char* text, char kind, LITTLENUM_TYPE* words)
{
    for (const ieee_format& format : formats) {
        if (kind != format.kinds[0] && kind != format.kinds[1])
            continue;
        LITTLENUM_TYPE bits[12] = {};
        LITTLENUM_TYPE* low = bits + 5;
        // The number has two littlenums more than the format, for rounding.
        FLONUM_TYPE number = {low, low + format.precision + 1, low - 1, 0, '+'};
        if (atof_generic(&text, &number) != 0) {
            invalid(format.precision, words);
            return nullptr;
        }
        return gen_to_words(number, format, words) ? text : nullptr;
    }
    invalid(2, words);
    return nullptr;
}
