// What the layers below are told while there are no subprocesses, locks or auto-save files.

#include "core/services.hpp"

void hang_up_buffer_processes(Lisp_Object) {}
void mark_profiling_table(mark_function) {}
Lisp_Object do_auto_save(Lisp_Object, Lisp_Object) { return nil; }
void take_file_lock(Lisp_Object) {}
void release_file_lock(Lisp_Object) {}
void unlock_buffer_if_modified(buffer*) {}
void unlock_all_buffer_files() {}
