// What texts are numbers, for the reader and for string-to-number. The locale has no say in it.
#pragma once

// The whole text: a sign, digits with a point and/or an exponent.
bool text_is_float_syntax(const char* text);
double text_to_double(const char* text);
