// Reserves address space for the value stack. Only the pages that are used take memory.

#include "core/value_stack.hpp"

#include "core/errors.hpp"
#include "core/start_up.hpp"

#include <sys/mman.h>

Lisp_Object* value_stack_base;
Lisp_Object* value_stack_top;
Lisp_Object* value_stack_limit;

constexpr size_t value_count = 16 << 20;
constexpr size_t reserve = 1 << 16; // for the handlers of an overflow

void startup_value_stack()
{
    void* memory = mmap(nullptr, value_count * sizeof(Lisp_Object), PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED)
        exit_with_fatal_message("Cannot reserve memory for arguments\n");
    value_stack_base = value_stack_top = static_cast<Lisp_Object*>(memory);
    value_stack_limit = value_stack_base + value_count - reserve;
}

void value_stack_overflow()
{
    constexpr int least_room = 1000;
    value_stack_limit = value_stack_base + value_count;
    if (value_stack_limit - value_stack_top < least_room)
        exit_with_fatal_message("Too many arguments while reporting too many arguments\n");
    signal_error_formatted("Too many arguments on the value stack");
}

void cut_value_stack(Lisp_Object* top)
{
    Lisp_Object* usual_limit = value_stack_base + value_count - reserve;
    value_stack_top = top;
    if (top < usual_limit)
        value_stack_limit = usual_limit;
}
