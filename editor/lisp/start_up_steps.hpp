// The start-up steps of lisp/, and the functions they call.
#pragma once

#include "core/object.hpp"

void startup_native_stack_limit();
void register_symbols_bytecode();
void late_setup_bytecode(); // after all primitives are defined
void register_symbols_documentation();
void register_variables_documentation();
void register_symbols_eval();
void register_symbols_interactive();
void register_variables_interactive();
void register_variables_eval();

void setup_binding_stack();
void define_special_forms();
void define_signal_primitives();
void define_call_primitives();
void define_call_variables();

void opaque_pointer_list_create();
void register_variables_lstream();
void begin_stream_run();
void structure_type_registry_create();
void register_symbols_print();
void register_variables_print();
void register_symbols_lread();
void register_variables_lread();
void lread_init_load_path(); // at every start

void define_reader_primitives();
void define_reader_variables();
