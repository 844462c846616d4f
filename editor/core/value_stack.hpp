// A stack of Lisp values, for arrays whose size depends on user data. The collector marks them.
#pragma once

#include "core/object.hpp"

extern Lisp_Object* value_stack_base;
extern Lisp_Object* value_stack_top;
extern Lisp_Object* value_stack_limit;

[[noreturn]] void value_stack_overflow();
void cut_value_stack(Lisp_Object* top); // call after a throw

// Returns COUNT values, all nil. The caller releases them by restoring value_stack_top;
// value_stack_scope does that at the end of a scope.
inline Lisp_Object* value_stack_take(int count)
{
    Lisp_Object* first = value_stack_top;
    if (count > value_stack_limit - first)
        value_stack_overflow();
    value_stack_top = first + count;
    for (int i = 0; i < count; ++i)
        first[i] = nil;
    return first;
}

class value_stack_scope {
    Lisp_Object* saved = value_stack_top;

public:
    value_stack_scope() = default;
    ~value_stack_scope()
    {
        // A throw may have shortened the stack further already.
        if (value_stack_top > saved)
            value_stack_top = saved;
    }
    value_stack_scope(const value_stack_scope&) = delete;
    value_stack_scope& operator=(const value_stack_scope&) = delete;
};
