// Keymaps: tables from keys to bindings.
//
// A key has modifier bits and a keysym: a character, or a symbol such as `f1'. The table maps the keysyms of keys
// without modifiers to their bindings. For keys with modifiers, it maps the integer (bits * 65536) to another keymap,
// which contains their keysyms. Meta is looked up first: C-M-x is x in the control keymap of the meta keymap.
#pragma once

#include "console/event.hpp"

#include <vector>

struct buffer;

struct keymap : lcrecord_head {
    Lisp_Object parents; // searched after this one, in order
    Lisp_Object prompt;
    Lisp_Object table;
    Lisp_Object inverse_table; // binding -> its key, or its keys: (KEY KEY . KEY)
    Lisp_Object default_binding;
    Lisp_Object sub_keymap_cache; // ((KEY . KEYMAP) ...), sorted; t: stale
    Lisp_Object name;
    int32_t fullness;
    static record_type_pair type;
};

struct key_data {
    Lisp_Object keysym;
    int modifiers;
};

extern Lisp_Object global_keymap;
extern Lisp_Object key_translation_map;
extern Lisp_Object meta_prefix_char, mouse_grabbed_buffer, overriding_local_map;

Lisp_Object make_sparse_keymap(Lisp_Object name);
bool is_keymap(Lisp_Object object); // is one, or the name of one
Lisp_Object define_key(Lisp_Object keymap, Lisp_Object keys, Lisp_Object definition);
Lisp_Object keymap_prompt(Lisp_Object keymap, Lisp_Object use_inherited);

// ---- Keys

key_data parse_key_spec(Lisp_Object specification);
key_data key_of_event(const event* e);
// Returns a list such as (control x), or only the keysym if KEY has no modifiers.
Lisp_Object key_to_lisp(const key_data& key, bool characters_as_symbols);
void key_description_to_event(Lisp_Object specification, Lisp_Object event, bool menu_selections);
bool event_matches_key(event* e, Lisp_Object specification);
void fill_key_event(event* e, const key_data& key); // a key-press event of the selected console
bool is_meta_prefix(const key_data& key);
// Whether FIRST_KEY comes before SECOND_KEY. Characters come first, then the integers that stand for
// modifiers, then all other keys.
bool keymap_sort_compare(Lisp_Object first_key, Lisp_Object second_key);

// ---- One keymap

Lisp_Object resolve_keymap_binding(Lisp_Object binding);
Lisp_Object keymap_lookup_one(Lisp_Object keymap, const key_data& key, bool accept_default);
Lisp_Object keymap_entries(const keymap* map); // a new list ((KEY . BINDING) ...)
Lisp_Object sort_keymap_entries(Lisp_Object entries);
Lisp_Object sub_keymaps(keymap* map); // a cached, sorted list of (KEY . KEYMAP)

constexpr int modifier_keymap_unit = 65536;
inline int modifiers_of_sub_keymap(Lisp_Object key) // 0: an ordinary key
{
    return is_integer(key) ? unbox_int(key) / modifier_keymap_unit : 0;
}

// Calls FUNCTION with the keymap and then its ancestors, until a call returns a non-nil value.
Lisp_Object keymap_map_parents(Lisp_Object start, Lisp_Object (*function)(keymap* map, void* data),
                               void* data);
template <class Function> Lisp_Object for_keymap_and_parents(Lisp_Object map, Function function)
{
    return keymap_map_parents(
        map, [](keymap* m, void* data) { return (*static_cast<Function*>(data))(m); }, &function);
}

// ---- Looking keys up (key_lookup.cpp)

// Returns the active keymaps, the global one last. The argument is an event chain, a vector of keys, or nil.
std::vector<Lisp_Object> all_relevant_keymaps(Lisp_Object event_or_keys);
Lisp_Object lookup_key_events(Lisp_Object event_chain, bool accept_default);
Lisp_Object lookup_in_translation_map(Lisp_Object event_chain, bool use_key_translation_map);
// If fewer than COUNT keys are already a complete sequence, returns their number instead of a binding.
Lisp_Object lookup_keys_in_keymap(Lisp_Object keymap, const key_data* keys, int count,
                                  bool accept_default);
// SEQUENCE is a string, a vector or a single key.
std::vector<key_data> keys_from_arg(Lisp_Object sequence);
Lisp_Object key_binding(Lisp_Object keys, Lisp_Object accept_default);

// ---- Descriptions (key_description.cpp)

Lisp_Object key_description(Lisp_Object keys);
Lisp_Object single_key_description(Lisp_Object key);
Lisp_Object where_is_internal(Lisp_Object definition, Lisp_Object keymaps, Lisp_Object first_only,
                              Lisp_Object no_indirect, Lisp_Object event_or_keys);
// The keys of COMMAND, empty when it has none.
void first_key_for_command_text(Lisp_Object command, char* text, int size);

void define_key_symbols();
void define_key_lookup_primitives();
void define_key_description_primitives();
