// Printf-style formatting, for Lisp and for native callers.
//
// If FORMAT_STRING is not nil, it is the format. Otherwise, the format is the first LENGTH bytes of FORMAT, or all
// of it if LENGTH is -1.
#pragma once

#include "core/format_arguments.hpp"
#include "core/object.hpp"

struct lstream;

int format_to_stream_va(lstream* stream, const char* format, Lisp_Object format_string, int length,
                        format_arguments arguments);
int format_to_stream_lisp_args(lstream* stream, const char* format, Lisp_Object format_string,
                               int length, int count, Lisp_Object* arguments);
Lisp_Object format_to_lisp_string_va(const char* format, Lisp_Object format_string, int length,
                                     format_arguments arguments);
Lisp_Object format_to_lisp_string_lisp_args(const char* format, Lisp_Object format_string,
                                            int length, int count, Lisp_Object* arguments);

template <class... T> Lisp_Object format_to_lisp_string(const char* format, const T&... arguments)
{
    return format_to_lisp_string_va(format, nil, -1, packed_arguments(arguments...));
}
template <class... T>
Lisp_Object format_to_lisp_string_lisp_values(const char* format, T... arguments)
{
    Lisp_Object values[] = {arguments...};
    return format_to_lisp_string_lisp_args(format, nil, -1, int(sizeof...(arguments)), values);
}
