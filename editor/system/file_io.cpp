// The start-up steps for the modules that work on single files.

#include "system/start_up_steps.hpp"

void register_symbols_file_io()
{
    define_file_errors();
    define_file_name_handler_primitives();
    define_file_name_primitives();
    define_file_attribute_primitives();
    define_file_operation_primitives();
    define_reading_primitives();
    define_writing_primitives();
    define_visited_file_primitives();
    define_auto_save_primitives();
}

void register_variables_file_io()
{
    define_file_name_handler_variables();
    define_reading_variables();
    define_writing_variables();
    define_auto_save_variables();
}
