// The start-up steps of system/.
#pragma once

void register_variables_call_process();
void register_symbols_file_io();
void register_variables_file_io();
void register_symbols_time();
void register_symbols_users();
void register_variables_users();
void startup_editing(); // at every start: the machine may be another one
