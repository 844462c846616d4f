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
void register_symbols_event();
void register_symbols_event_stream();
void register_symbols_kbd_macro();
void register_variables_event();
void register_variables_event_stream();
void register_variables_kbd_macro();
void register_late_variables_event_stream();
void signal_event_pipe_create(); // at every start
void tty_event_source_install(); // at every start
void kbd_macro_init();           // at every start

void console_type_registry_create();
void stream_console_type_create();
void tty_console_type_create();
void register_symbols_console();
void register_symbols_device();
void register_symbols_tty_console();
void register_symbols_tty_objects();
void register_variables_console();
void register_variables_device();
void register_variables_stream_console();
void register_variables_tty_console();
void register_variables_tty_frame();
void register_variables_tty_objects();
void register_local_variables_console();
void tty_device_init_signals();
void create_terminal_console();

// Only tessel.cpp uses these.
void register_symbols_menubar();
void register_variables_menubar();
void register_variables_dialog();
void register_variables_window_system();
void register_specifier_variables_menubar();
void menubar_create_pointer_glyph();
