#pragma once

void register_symbols_call_process();
void register_symbols_database();
void register_symbols_directory();
void register_symbols_file_io();
void register_symbols_file_lock();
void register_symbols_process();
void register_symbols_profiling();
void register_symbols_signal();
void register_symbols_sound();
void register_symbols_time();
void register_symbols_users();
void register_variables_call_process();
void register_variables_database();
void register_variables_directory();
void register_variables_file_io();
void register_variables_file_lock();
void register_variables_process();
void register_variables_profiling();
void register_variables_sound();
void register_variables_users();
void startup_editing(); // at every start: forgets the host name, which may have changed
void process_init();    // at every start

// The functions above call these.
void define_auto_save_primitives();
void define_auto_save_variables();
void define_environment_primitives();
void define_file_attribute_primitives();
void define_file_completion_primitives();
void define_file_errors();
void define_file_name_handler_primitives();
void define_file_name_handler_variables();
void define_file_name_primitives();
void define_file_operation_primitives();
void define_process_io_primitives();
void define_process_status_primitives();
void define_network_primitives();
void define_reading_primitives();
void define_reading_variables();
void define_visited_file_primitives();
void define_writing_primitives();
void define_writing_variables();
