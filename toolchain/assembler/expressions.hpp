// Expressions: parsed at input_line_pointer, with known parts folded into numbers.
//
// An expression that depends on addresses not known yet stays a tree. Its inner nodes are symbols.
#pragma once

#include "object_library.hpp"

#include <array>

struct symbolS;

enum operatorT : uint8_t {
    O_illegal,
    O_absent,     // no expression there
    O_constant,   // X_add_number
    O_symbol,     // X_add_symbol + X_add_number
    O_symbol_rva, // X_add_symbol + X_add_number, relative to the start of the image
    O_register,   // register number X_add_number
    // X_add_number > 0: an integer of that many littlenums, in generic_bignum.
    // X_add_number < 0: a floating-point number, in generic_floating_point_number.
    O_big,

    // Operators. The operands are X_add_symbol and, if there are two, X_op_symbol. X_add_number is
    // added to the result.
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
    // How a constant is extended beyond 32 bits: with zeros if X_unsigned, with ones if X_negative,
    // otherwise with the sign of X_add_number.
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
// Like expression(), but does not fold a difference of two labels into a number.
void expression_of_distances(expressionS* result);

// Makes *RESULT a constant with the low 32 bits of VALUE. Also stores the sign of VALUE, which
// determines the upper bits if the constant is written to a wider field.
void set_constant(expressionS* result, int64_t value);

// Returns a symbol whose value is EXPRESSION. expr_symbol_where() finds the source line of that
// expression.
symbolS* make_expr_symbol(const expressionS* expression);
bool expr_symbol_where(const symbolS* symbol, const char** file, unsigned* line);

// Applies a binary operator to 32-bit numbers. Right shifts are arithmetic here, but logical for
// constants folded by the parser.
offsetT operate(operatorT op, offsetT left, offsetT right);

offsetT get_single_number();  // the value of one operand
unsigned digit_value(char c); // in any base up to 16; 99 if it is no digit

// Moves input_line_pointer to the end of the name and writes a NUL there. Returns the byte that was
// there; the caller must restore it.
char get_symbol_end();
