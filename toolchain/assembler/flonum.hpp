// Floating-point literals, converted without the arithmetic of the machine we run on.
//
// A FLONUM is an integer of 16-bit littlenums times a power of 65536, as exact as its storage.
#pragma once

#include "expressions.hpp"

struct FLONUM_TYPE {
    LITTLENUM_TYPE* low;    // least significant littlenum
    LITTLENUM_TYPE* high;   // last littlenum of the storage
    LITTLENUM_TYPE* leader; // most significant littlenum that is not 0; below `low`: the value is 0
    long exponent;          // counts littlenums
    char sign;              // '+', '-'; 'P', 'N': infinite; 0: not a number
};

extern FLONUM_TYPE generic_floating_point_number;

enum { ERROR_EXPONENT_OVERFLOW = 2 };

// Reads a decimal number. Returns 0 or ERROR_EXPONENT_OVERFLOW; *TEXT moves behind the number.
int atof_generic(const char** text, FLONUM_TYPE* result);

void flonum_multip(const FLONUM_TYPE* a, const FLONUM_TYPE* b, FLONUM_TYPE* product);

// Reads a number of a kind (f: 2 words, d: 4, x: 5) into IEEE words, the most significant first.
// Returns the text behind it, or nullptr after an error that was reported.
const char* atof_ieee(const char* text, char kind, LITTLENUM_TYPE* words);
