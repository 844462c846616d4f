// Lists that do not keep their elements alive.
#pragma once

#include "core/object.hpp"

enum class weak_list_kind : int32_t { simple, assoc, key_assoc, value_assoc };

struct weak_list {
    lcrecord_head header;
    Lisp_Object list;
    weak_list_kind kind;
    Lisp_Object next; // in the chain of all weak lists
    static record_type_pair type;
};

Lisp_Object new_weak_list(weak_list_kind kind);

// For the collector: marks the elements that weak lists must keep. Returns whether it marked anything.
bool weak_lists_mark_reachable(bool (*is_marked)(Lisp_Object), mark_function mark);
// For the collector: removes all unmarked elements from weak lists.
void weak_lists_prune(bool (*is_marked)(Lisp_Object));
