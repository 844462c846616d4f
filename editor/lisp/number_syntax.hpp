// The syntax of numbers, for the reader and for string-to-number. It does not depend on the locale.
#pragma once

// Whether the text up to its end or its first blank is a float: an optional sign, and digits with a fraction,
// an exponent or both.
bool text_is_float_syntax(const char* text);
double text_to_double(const char* text);
