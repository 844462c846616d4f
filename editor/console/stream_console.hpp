// The editor on plain streams: its own standard ones, or a terminal that it opens.
#pragma once

#include "console/console.hpp"

#include <cstdio>

struct stream_console_data {
    FILE *input, *output, *error;
};

inline stream_console_data* stream_data(const console* c)
{
    return static_cast<stream_console_data*>(c->data);
}

// CONNECTION is the name of a file or terminal. nil and "stdio" mean the standard streams.
Lisp_Object stream_connection_semicanonical(Lisp_Object connection, errb_mode errb);
Lisp_Object stream_connection_canonical(Lisp_Object connection, errb_mode errb);
bool is_stdio_connection(Lisp_Object connection);
