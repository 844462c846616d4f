// The start-up steps of console/.
#pragma once

void register_symbols_batch_input();
void register_symbols_minibuffer();
void register_variables_minibuffer();
void minibuffer_create_buffers();
void define_echo_area_symbols();
void register_symbols_command_loop();
void register_variables_command_loop();
void register_symbols_keymap();
void register_variables_keymap();
void keymap_create_global_maps();
