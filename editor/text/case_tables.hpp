// Case tables: how characters change case, and which ones are equal when case is ignored.
#pragma once

#include "core/object.hpp"

// Strings of 256 bytes each, indexed by character.
extern Lisp_Object standard_down_table, standard_up_table, standard_canonical_table,
    standard_equivalence_table;
