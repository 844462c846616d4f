// The program's state, how it ends, and the phases of start-up.
//
// Each program has a table of its modules' start-up steps, in order (start_up_tables.hpp). The steps that
// build the Lisp world run only in the undumped program; a dumped one already has the results in its data.
#pragma once

#include "core/object.hpp"

#include <span>

extern int initialized;                  // 1 after start-up, and therefore in every dumped image
extern bool noninteractive;              // batch mode
extern int preparing_for_armageddon;     // the program is ending: no Lisp hooks and no collections
extern const char* initial_console_type; // "stream", "tty" or "x"
extern bool display_arg_given;

[[noreturn]] void exit_with_fatal_message(const char* format, ...)
    __attribute__((format(printf, 1, 2)));
void print_to_stderr(const char* format, ...) __attribute__((format(printf, 1, 2)));
void print_to_stdout(const char* format, ...) __attribute__((format(printf, 1, 2)));
// Whether the program can write a dump. It cannot if it comes from a dump itself, or was restarted.
bool is_undumped();
Lisp_Object kill_quill(Lisp_Object status);
void prepare_for_exit(int signal_number, Lisp_Object message, bool has_saved = false);
void fatal_signal_handler(int signal_number);  // ends the program at once
void ending_signal_handler(int signal_number); // ends it at the next quit check
void prepare_ending_signals();                 // call before installing ending_signal_handler
void end_if_signalled();

using start_up_step = void (*)();
struct start_up_table {
    std::span<const start_up_step> first;    // at every start, before Lisp is used
    std::span<const start_up_step> undumped; // builds the Lisp world
    std::span<const start_up_step> dumped;   // uses the Lisp world in the dump
    std::span<const start_up_step> last;     // at every start
    bool supports_displays = false;          // the program can use a window system
};
[[noreturn]] void run_editor(const start_up_table& table, int argc, char** argv);

// Splits the environment variable NAME at its colons; empty parts become nil. If it is not set, splits
// DEFAULT_TEXT.
Lisp_Object path_list_from_env(const char* name, const char* default_text);
void sort_command_line_args(int argc, char** argv);

// ---- The steps of core/; the other layers have their own start_up_steps.hpp

void startup_value_stack();
void startup_mark_stack();
void early_setup_alloc();
void early_setup_symbols();
void define_standard_errors();
void reinit_after_dump_alloc();
void set_command_line_args();
void set_invocation_names();

void register_symbols_alloc();
void register_symbols_data();
void register_symbols_elhash();
void register_symbols_floats();
void register_symbols_fns();
void register_symbols_general();
void register_symbols_md5();
void register_symbols_message_catalog();
void register_symbols_quill();
void register_symbols_ralloc();
void register_symbols_rangetab();
void register_symbols_symbols();
void register_structure_types_rangetab();

void register_variables_alloc();
void register_variables_data();
void register_variables_elhash();
void register_variables_floats();
void register_variables_fns();
void register_variables_md5();
void register_variables_quill();
void register_variables_ralloc();
void register_variables_symbols();

// The steps above call these functions.
void remember_invocation(Lisp_Object name, Lisp_Object directory);
void define_exit_primitives();
void define_exit_variables();
void define_dump_primitives();
void define_allocation_primitives();
void define_arithmetic_primitives();
void define_weak_list_primitives();
void define_equality_primitives();
void define_property_list_primitives();
void define_feature_primitives();
