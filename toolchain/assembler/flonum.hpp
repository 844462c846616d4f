// Floating-point literals, converted without the host's floating-point arithmetic.
//
// A FLONUM is an integer of 16-bit littlenums times a power of 65536.
#pragma once

#include "expressions.hpp"

struct FLONUM_TYPE {
    LITTLENUM_TYPE* low;    // least significant littlenum
    LITTLENUM_TYPE* high;   // last littlenum of the storage
    LITTLENUM_TYPE* leader; // most significant littlenum that is not 0; below `low`: the value is 0
    long exponent;          // in littlenums
    char sign;              // '+', '-'; 'P', 'N': infinite; 0: not a number
};

extern FLONUM_TYPE generic_floating_point_number;

enum { ERROR_EXPONENT_OVERFLOW = 2 };

// Reads a decimal number and moves *TEXT past it. Returns 0 or ERROR_EXPONENT_OVERFLOW.
int atof_generic(const char** text, FLONUM_TYPE* result);

void flonum_multip(const FLONUM_TYPE* a, const FLONUM_TYPE* b, FLONUM_TYPE* product);

// Reads a number of kind f (2 words), d (4) or x (5) into IEEE words, the most significant first.
// Returns the text after it, or nullptr after reporting an error.
const char* atof_ieee(const char* text, char kind, LITTLENUM_TYPE* words);
