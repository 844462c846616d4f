// Protecting Lisp values from the collector, and starting or preventing collections.
//
// Collections start only in the evaluator, the byte-code interpreter, `garbage-collect' and `primitive-undo', and
// before a dump or restart. They mark objects and never move them. A native function that keeps a Lisp value across a
// call that may run Lisp protects the value:
//
//     Lisp_Object tail = list, result = nil;
//     gc_protect guard(tail, result);
//
// The caller of a primitive protects its arguments. Arrays on the value stack (value_stack.hpp) and
// static roots need no protection.
#pragma once

#include "core/object.hpp"

#include <cstddef>

struct gc_protect_frame {
    gc_protect_frame* next;
    Lisp_Object* variables;
    int count;
};

extern gc_protect_frame* gc_protect_chain; // innermost first; a throw restores it

template <size_t N> class gc_protect {
    gc_protect_frame frames[N];

public:
    template <class... Variable>
    explicit gc_protect(Variable&... variable) : frames{{nullptr, &variable, 1}...}
    {
        for (gc_protect_frame& frame : frames) {
            frame.next = gc_protect_chain;
            gc_protect_chain = &frame;
        }
    }
    ~gc_protect() { gc_protect_chain = frames[0].next; }
    gc_protect(const gc_protect&) = delete;
    gc_protect& operator=(const gc_protect&) = delete;
};
template <class... Variable> gc_protect(Variable&...) -> gc_protect<sizeof...(Variable)>;

class gc_protect_array {
    gc_protect_frame frame;

public:
    gc_protect_array(Lisp_Object* first, int count) : frame{gc_protect_chain, first, count}
    {
        gc_protect_chain = &frame;
    }
    ~gc_protect_array() { gc_protect_chain = frame.next; }
    gc_protect_array(const gc_protect_array&) = delete;
    gc_protect_array& operator=(const gc_protect_array&) = delete;
};

// At each collection, protects the current value of a global variable.
void register_static_root(Lisp_Object* variable);

extern int bytes_consed_since_gc;
extern int gc_cons_threshold;
extern int gc_extra_distance; // makes collections of a large heap rarer
inline bool collection_is_due()
{
    return bytes_consed_since_gc - gc_extra_distance > gc_cons_threshold;
}
void make_collection_due();
extern int gc_in_progress;
extern int gc_forbidden;                             // if set, collect_garbage() does nothing
Lisp_Object restore_gc_forbidden(Lisp_Object saved); // an unwind handler

void collect_garbage();
Lisp_Object garbage_collect(); // returns the storage statistics
void mark_lisp_value(Lisp_Object x);
void mark_list_conses_only(Lisp_Object list);
bool object_is_marked(Lisp_Object x);
bool object_is_dead(Lisp_Object x); // a killed buffer, a deleted frame, ...
