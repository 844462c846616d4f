// One contiguous stack of Lisp values for argument arrays whose size the user's data decides. The
// collector marks all of it, a throw cuts it back, and its overflow is a Lisp error, not a crash.
#pragma once

#include "core/object.hpp"

extern Lisp_Object* value_stack_base;
extern Lisp_Object* value_stack_top;
extern Lisp_Object* value_stack_limit;

[[noreturn]] void value_stack_overflow();
void cut_value_stack(Lisp_Object* top); // after a throw; an overflow has been dealt with then

// COUNT values, all nil. The caller gives them back by restoring value_stack_top; value_stack_scope
// does it where a scope is at hand.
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
        // A throw has already cut it back further.
        if (value_stack_top > saved)
            value_stack_top = saved;
    }
    value_stack_scope(const value_stack_scope&) = delete;
    value_stack_scope& operator=(const value_stack_scope&) = delete;
};
