// Keymaps: tables from keys to bindings. A key is a keysym and modifier bits; one with modifiers
// stands in a keymap of its own, stored under the integer (bits * 65536).
#pragma once

#include "console/event.hpp"

struct keymap : lcrecord_head {
    Lisp_Object parents; // searched after this one
    Lisp_Object prompt;
    Lisp_Object table, inverse_table;
    Lisp_Object default_binding;
    Lisp_Object sub_keymap_cache; // t: stale
    Lisp_Object name;
    int32_t fullness;
    static record_type_pair type;
};

struct key_data {
    Lisp_Object keysym;
    int modifiers;
};

Lisp_Object make_keymap(Lisp_Object name = {0});
Lisp_Object make_sparse_keymap(Lisp_Object name = {0});
Lisp_Object define_key(Lisp_Object keymap, Lisp_Object keys, Lisp_Object definition);
Lisp_Object keymapp(Lisp_Object object);
// The keymap that OBJECT is or leads to; autoloads it when asked to. Nil, or an error, when it is
// none.
Lisp_Object coerce_to_keymap(Lisp_Object object, bool error, bool autoload);
void keymap_store(Lisp_Object keymap, const key_data& key, Lisp_Object binding);
Lisp_Object keymap_lookup(Lisp_Object keymap, const key_data& key, bool accept_default);

// The binding of the events of a chain in the maps that are active for it, or nil; an integer tells
// that the keys are too long by that.
Lisp_Object event_binding(Lisp_Object event_chain, bool accept_default);
void key_description_to_event(Lisp_Object description, Lisp_Object event);
void define_key_parser(Lisp_Object spec, key_data* key);
Lisp_Object key_description(Lisp_Object keys);
Lisp_Object single_key_description(Lisp_Object key);
Lisp_Object where_is_internal(Lisp_Object definition, Lisp_Object keymaps, Lisp_Object first_only,
                              Lisp_Object no_indirect, Lisp_Object event_or_keys);
void insert_keymap_tree_description(Lisp_Object keymap, bool partial, Lisp_Object shadow,
                                    Lisp_Object prefix, bool mice_only);

extern Lisp_Object global_keymap;
