// What the modules of consoles and devices share.
#pragma once

#include "console/console.hpp"

#include <span>

extern console* console_defaults; // the values that consoles begin with

inline std::span<Lisp_Object> slots_of(console* c)
{
    return {&c->name, sizeof(console_slots) / sizeof(Lisp_Object)};
}

// Prints a record in a form such as "#<tty-console on CONNECTION 0x1f>".
void print_connected_record(const char* kind, const lcrecord_head* record,
                            const console_type_ops* ops, Lisp_Object name, Lisp_Object connection,
                            Lisp_Object target);

// Parts of the start-up step of consoles.
void define_console_type_primitives();
void define_console_suspension_primitives();
