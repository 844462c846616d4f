// Converts decimal text to a FLONUM. The digits form an integer, which is multiplied by a power of
// ten built from a table of 10^(2^n). All steps truncate; flonum_to_ieee.cpp rounds the result.
#include "flonum.hpp"
#include "messages.hpp"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <strings.h>
#include <vector>

static FLONUM_TYPE number_in(LITTLENUM_TYPE* low, LITTLENUM_TYPE* high)
{
    return {low, high, low - 1, 0, '+'};
}

// Its digits are in generic_bignum, which the next big integer overwrites.
FLONUM_TYPE generic_floating_point_number =
    number_in(&generic_bignum[6], &generic_bignum[SIZE_OF_LARGE_NUMBER + 5]);

// Stores COUNT littlenums. If there is no room for all, the least significant ones are dropped.
static void store(const LITTLENUM_TYPE* littlenums, std::ptrdiff_t count, long exponent,
                  FLONUM_TYPE* result)
{
    while (count > 0 && littlenums[count - 1] == 0)
        --count;
    std::ptrdiff_t lost = std::max<std::ptrdiff_t>(0, count - (result->high - result->low + 1));
    while (lost < count && littlenums[lost] == 0)
        ++lost;
    std::copy(littlenums + lost, littlenums + count, result->low);
    result->leader = result->low + (count - lost) - 1;
    result->exponent = exponent + long(lost);
}

void flonum_multip(const FLONUM_TYPE* a, const FLONUM_TYPE* b, FLONUM_TYPE* product)
{
    auto is_number = [](const FLONUM_TYPE* n) { return n->sign == '+' || n->sign == '-'; };
    if (!is_number(a) || !is_number(b)) {
        product->sign = 0;
        return;
    }
    auto a_size = size_t(a->leader - a->low + 1);
    auto b_size = size_t(b->leader - b->low + 1);
    std::vector<LITTLENUM_TYPE> columns(a_size + b_size);
    for (size_t i = 0; i < a_size; ++i) {
        uint32_t carry = 0;
        for (size_t j = 0; j < b_size; ++j) {
            carry += uint32_t(a->low[i]) * b->low[j] + columns[i + j];
            columns[i + j] = LITTLENUM_TYPE(carry);
            carry >>= LITTLENUM_NUMBER_OF_BITS;
        }
        columns[i + b_size] = LITTLENUM_TYPE(carry);
    }
    product->sign = a->sign == b->sign ? '+' : '-';
    store(columns.data(), std::ptrdiff_t(columns.size()), a->exponent + b->exponent, product);
}

constexpr int table_size_of_flonum_powers_of_ten = 13;

// 10^(2^n) or 10^-(2^n) for n from 0 to 12. Each is the square of the one before. Truncation errors
// add up, but most of the thirty littlenums stay correct.
struct powers_of_ten {
    struct entry {
        std::array<LITTLENUM_TYPE, 30> storage;
        FLONUM_TYPE value;
    };
    std::array<entry, table_size_of_flonum_powers_of_ten> entries;

    explicit powers_of_ten(bool negative)
    {
        for (entry& e : entries)
            e.value = number_in(&e.storage.front(), &e.storage.back());
        entry& first = entries[0];
        if (negative) {
            uint32_t remainder = 1;
            for (size_t i = first.storage.size(); i-- > 0; remainder %= 10) {
                remainder <<= LITTLENUM_NUMBER_OF_BITS;
                first.storage[i] = LITTLENUM_TYPE(remainder / 10);
            }
            first.value.leader = first.value.high;
            first.value.exponent = -long(first.storage.size());
        } else {
            first.storage[0] = 10;
            first.value.leader = first.value.low;
        }
        for (size_t i = 1; i < entries.size(); ++i)
            flonum_multip(&entries[i - 1].value, &entries[i - 1].value, &entries[i].value);
    }
};

static bool is_word(const char* text, const char* word)
{
    return strncasecmp(text, word, strlen(word)) == 0;
}

static bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

// A number: the integer with these decimal digits, times 10^exponent.
struct decimal {
    std::vector<LITTLENUM_TYPE> digits;
    long exponent = 0;

    void add(char c, bool fraction, size_t most)
    {
        bool counts = (c != '0' || !digits.empty()) && digits.size() < most;
        if (counts)
            digits.push_back(LITTLENUM_TYPE(c - '0'));
        if (fraction && (counts || digits.empty()))
            --exponent;
        else if (!fraction && !counts && !digits.empty())
            ++exponent;
    }
};

static void read_exponent(const char** text, decimal& number)
{
    const char* p = *text + 1;
    bool negative = *p == '-';
    if (*p == '+' || *p == '-')
        ++p;
    long exponent = 0;
    for (; is_digit(*p); ++p)
        exponent = std::min(exponent * 10 + (*p - '0'), 1000000000L);
    number.exponent += negative ? -exponent : exponent;
    *text = p;
}

static std::vector<LITTLENUM_TYPE> integer_of(const std::vector<LITTLENUM_TYPE>& digits)
{
    std::vector<LITTLENUM_TYPE> result;
    for (uint32_t carry : digits) {
        for (LITTLENUM_TYPE& littlenum : result) {
            carry += littlenum * 10u;
            littlenum = LITTLENUM_TYPE(carry);
            carry >>= LITTLENUM_NUMBER_OF_BITS;
        }
        if (carry)
            result.push_back(LITTLENUM_TYPE(carry));
    }
    return result;
}

int atof_generic(const char** text, FLONUM_TYPE* result)
{
    const char* p = *text;
    char sign = '+';
    if (*p == '+' || *p == '-')
        sign = *p++;
    *result = number_in(result->low, result->high);
    result->sign = sign;
    if (is_word(p, "nan") || is_word(p, "inf")) {
        result->sign = is_word(p, "nan") ? 0 : sign == '+' ? 'P' : 'N';
        *text = p + (is_word(p, "infinity") ? 8 : 3);
        return 0;
    }

    auto precision = size_t(result->high - result->low);
    size_t most = (precision - 1) * LITTLENUM_NUMBER_OF_BITS * 1000000 / 3321928 + 2;
    decimal number;
    for (; is_digit(*p); ++p)
        number.add(*p, false, most);
    if (*p == '.')
        for (++p; is_digit(*p); ++p)
            number.add(*p, true, most);
    if (*p == 'e' || *p == 'E')
        read_exponent(&p, number);
    *text = p;
    if (number.digits.empty())
        return 0;
    // Negative powers of ten are not exact, so drop zeros at the end: 5.0 is 5, not 50/10.
    for (; number.exponent < 0 && number.digits.back() == 0; ++number.exponent)
        number.digits.pop_back();

    static const powers_of_ten positive(false), negative(true);
    const powers_of_ten& table = number.exponent < 0 ? negative : positive;
    auto bits = static_cast<unsigned long>(std::abs(number.exponent));
    if (bits >> table_size_of_flonum_powers_of_ten)
        return ERROR_EXPONENT_OVERFLOW;

    std::vector<LITTLENUM_TYPE> integer = integer_of(number.digits);
    FLONUM_TYPE digits = number_in(integer.data(), integer.data() + integer.size() - 1);
    digits.leader = digits.high;
    std::array<LITTLENUM_TYPE, 30> storage = {1};
    FLONUM_TYPE power = number_in(&storage.front(), &storage.back());
    power.leader = power.low;
    for (size_t i = 0; bits; ++i, bits >>= 1)
        if (bits & 1)
            flonum_multip(&power, &table.entries[i].value, &power);
    flonum_multip(&digits, &power, result);
    result->sign = sign;
    return 0;
}
