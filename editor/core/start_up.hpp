// The state of the run, the ways it ends, and the phases of start-up.
//
// Each program has a table of the steps that its modules take (tquill.cpp). Steps that build the Lisp
// world run in the undumped program only; a dumped one finds their results in its data.
#pragma once

#include "core/object.hpp"

extern int initialized;    // 1 once start-up is over, and so in every dumped image
extern bool noninteractive; // batch mode
extern int preparing_for_armageddon; // the program is ending: no Lisp hooks, no collection

[[noreturn]] void exit_with_fatal_message(const char* format, ...)
    __attribute__((format(printf, 1, 2)));
void print_to_stderr(const char* format, ...) __attribute__((format(printf, 1, 2)));
void print_to_stdout(const char* format, ...) __attribute__((format(printf, 1, 2)));

struct start_up_table {
    void (*const* undumped)(); // the steps that build the Lisp world, ended by a null pointer
};
[[noreturn]] void run_editor(const start_up_table& table, int argc, char** argv, char** environment);

// The environment variable NAME split at its colons, an empty part being nil; DEFAULT_TEXT when it is
// not set.
Lisp_Object path_list_from_env(const char* name, const char* default_text);

// The steps of core/; the other layers have their own phases.hpp.
void startup_value_stack();
void early_setup_alloc();
void early_setup_symbols();
void define_standard_errors();
void reinit_after_dump_alloc();
void register_symbols_alloc();
void register_variables_alloc();
void register_symbols_symbols();
void register_variables_symbols();
void register_symbols_general();
void register_symbols_message_catalog();
void register_symbols_data();

// Parts of these steps.
void define_allocation_primitives();
void define_arithmetic_primitives();
void define_weak_list_primitives();
void register_symbols_fns();
void define_equality_primitives();
void define_feature_primitives();
