// The start-up steps of text/.
#pragma once

void register_symbols_buffer();
void register_symbols_marker();
void register_symbols_undo();
void register_variables_buffer();
void register_variables_insdel();
void register_variables_undo();
void late_setup_buffer();
void startup_buffer(); // at every start

// Parts of these steps.
void define_buffer_list_primitives();
void define_buffer_list_variables();
void define_buffer_slot_primitives();
void define_buffer_slot_hooks();
void define_buffer_slot_variables();
void define_change_primitives();
void define_kill_buffer_primitives();
void define_kill_buffer_variables();
