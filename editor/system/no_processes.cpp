// What the layers below are told while there are no subprocesses.

#include "core/services.hpp"

void hang_up_buffer_processes(Lisp_Object) {}
void mark_profiling_table(mark_function) {}
std::string_view buffer_process_status(const buffer*)
{
    return {};
}
