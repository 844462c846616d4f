// What code that holds Lisp values owes the collector, and what it may ask of it.
//
// Only `eval', `funcall', `garbage-collect', the pure-space report and dumping collect; objects are
// marked, never moved. A native function that keeps a Lisp value across a call that may run Lisp
// protects it:
//
//     Lisp_Object tail = list, result = nil;
//     gc_protect guard(tail, result);
//
// Arguments of a primitive are held by its caller; arrays taken from the value stack
// (value_stack.hpp) and static roots need nothing.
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

// For a run of values; set `count' as they get valid.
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
    int& count() { return frame.count; }
};

// The value this variable holds at each collection is kept.
void register_static_root(Lisp_Object* variable);

extern int bytes_consed_since_gc;
extern int gc_cons_threshold;
extern int gc_extra_distance; // beyond the threshold, as the heap's size and room want it
inline bool collection_is_due()
{
    return bytes_consed_since_gc - gc_extra_distance > gc_cons_threshold;
}
void make_collection_due();
extern int gc_in_progress;
extern int gc_forbidden;                             // no collection starts while it is set
Lisp_Object restore_gc_forbidden(Lisp_Object saved); // an unwind handler

void collect_garbage();
// Also while collections are forbidden, but only when very much was allocated since the last one.
void collect_in_spite_if_pressing();
Lisp_Object garbage_collect(); // and tell what there is
void mark_lisp_value(Lisp_Object x);
void mark_list_conses_only(Lisp_Object list);
bool object_is_marked(Lisp_Object x); // the liveness test of weak structures
bool object_is_dead(Lisp_Object x);   // a killed buffer, a deleted frame, ...
