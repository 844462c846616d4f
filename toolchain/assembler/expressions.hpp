// Expressions: parsed at the reader's position, folded as far as the parts are known.
//
// What depends on places that are not settled yet stays a tree. Its inner nodes are symbols
// without a name that anyone could write.
#pragma once

#include "object_library.hpp"

#include <array>

struct symbolS;

enum operatorT : uint8_t {
    O_illegal,
    O_absent,     // no expression there
    O_constant,   // X_add_number
    O_symbol,     // X_add_symbol + X_add_number
    O_symbol_rva, // the same, relative to the start of the image
    O_register,   // register number X_add_number
    O_big,        // X_add_number > 0: that many littlenums of generic_bignum; else a floating
                  // number whose kind is the letter -X_add_number
    // Operators on X_add_symbol, the binary ones also on X_op_symbol; X_add_number is added.
    O_uminus,
    O_bit_not,
    O_logical_not,
    O_multiply,
    O_divide,
    O_modulus,
    O_left_shift,
    O_right_shift,
    O_bit_inclusive_or,
    O_bit_or_not,
    O_bit_exclusive_or,
    O_bit_and,
    O_add,
    O_subtract,
    O_eq,
    O_ne,
    O_lt,
    O_le,
    O_ge,
    O_gt,
    O_logical_and,
    O_logical_or,
    O_max
};

struct expressionS {
    symbolS* X_add_symbol;
    symbolS* X_op_symbol;
    offsetT X_add_number;
    operatorT X_op;
    // For constants stored in more than 32 bits: X_unsigned values continue with zero bits,
    // X_negative ones with one bits, others as the sign of X_add_number says.
    bool X_unsigned;
    bool X_negative;
};

using LITTLENUM_TYPE = uint16_t;
constexpr int LITTLENUM_NUMBER_OF_BITS = 16;
constexpr int SIZE_OF_LARGE_NUMBER = 20; // littlenums of the widest integer
extern std::array<LITTLENUM_TYPE, SIZE_OF_LARGE_NUMBER + 6> generic_bignum;

segT expr(int rank, expressionS* result); // only operators that bind tighter than RANK
inline segT expression(expressionS* result)
{
    return expr(0, result);
}
// The same, but the distance between two labels stays a difference even where it is known.
void expression_of_distances(expressionS* result);

// The value continues with its sign when it is stored in more than 32 bits.
void set_constant(expressionS* result, int64_t value);

// A symbol that stands for the value of an expression, and where it was written.
symbolS* make_expr_symbol(const expressionS* expression);
bool expr_symbol_where(const symbolS* symbol, const char** file, unsigned* line);

// The value of a binary operator (not a sum) on 32-bit numbers. Constants are shifted right
// without their sign, values that come out late with it.
offsetT operate(operatorT op, offsetT left, offsetT right);

offsetT get_single_number(); // the value of one operand

// Cuts off the name at the reader's position with a NUL in place of the byte after it, which is
// returned: whoever is done with the name puts it back.
char get_symbol_end();
