// Keymaps, and storing bindings in them.

#include "console/keymap.hpp"

#include "console/console.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/define.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/eval.hpp"
#include "lisp/printer.hpp"

#include <algorithm>
#include <vector>

Lisp_Object global_keymap, key_translation_map;
Lisp_Object meta_prefix_char, mouse_grabbed_buffer, overriding_local_map;
static int keymap_tick;

static constinit struct {
    symbol_global keymapp{"keymapp"}, keymap{"keymap"}, autoload{"autoload"},
        esc_prefix{"ESC-prefix"}, key_translation_map{"key-translation-map"},
        minor_mode_map_alist{"minor-mode-map-alist"},
        character_set_property{"character-set-property"};
} symbols;

static keymap* as_keymap(Lisp_Object x)
{
    return as<keymap>(x);
}

// ---- The record

static Lisp_Object keymap_mark_method(Lisp_Object object, mark_function mark)
{
    const keymap* map = as_keymap(object);
    for (Lisp_Object field : {map->parents, map->prompt, map->inverse_table, map->sub_keymap_cache,
                              map->default_binding, map->name})
        mark(field);
    return map->table;
}

static Lisp_Object keymap_fullness(Lisp_Object map);

static void keymap_print_method(Lisp_Object object, Lisp_Object target, bool)
{
    const keymap* map = as_keymap(object);
    refuse_to_print_readably("keymap", map);
    print_c_text("#<keymap ", target);
    if (map->name != nil)
        prin1(map->name, target);
    int count = unbox_int(keymap_fullness(object));
    char rest[80];
    std::snprintf(rest, sizeof rest, "%s%d entr%s", map->name != nil ? " " : "", count,
                  count == 1 ? "y" : "ies");
    print_c_text(rest, target);
    print_end_with_id(map, target);
}

constinit record_type_pair keymap::type{{.type_name = "keymap",
                                         .mark_method = keymap_mark_method,
                                         .print_method = keymap_print_method,
                                         .fixed_size = sizeof(keymap)}};

static Lisp_Object new_keymap(Lisp_Object name, int size, int inverse_size)
{
    keymap* map = new_lcrecord_of<keymap>();
    map->parents = map->prompt = map->default_binding = map->table = map->inverse_table = nil;
    map->sub_keymap_cache = nil;
    map->name = name;
    map->table = new_hashtable(size, hash_weakness::none, hash_test::eq);
    map->inverse_table = new_hashtable(inverse_size, hash_weakness::none, hash_test::eq);
    return to_lisp(map);
}

// (make-keymap &optional NAME)
// Return a new keymap with room for many keys.
// NAME is shown where the keymap is printed.
static Lisp_Object make_keymap(Lisp_Object name)
{
    return new_keymap(name, 60, 45);
}

// (make-sparse-keymap &optional NAME)
// Return a new keymap for a few keys.
// NAME is shown where the keymap is printed.
Lisp_Object make_sparse_keymap(Lisp_Object name)
{
    return new_keymap(name, 8, 6);
}

// ---- Objects that stand for keymaps

static bool is_keymap_autoload(Lisp_Object definition)
{
    return is_cons(definition) && car_of(definition) == symbols.autoload &&
           nth(box_int(4), definition) == symbols.keymap;
}

Lisp_Object coerce_to_keymap(Lisp_Object object, bool error, bool autoload)
{
    gc_protect guard(object);
    for (;;) {
        Lisp_Object definition =
            is_symbol(object) ? follow_function_indirection(object, false) : object;
        if (is<keymap>(definition))
            return definition;
        if (autoload && is_symbol(object) && is_keymap_autoload(definition)) {
            load_autoload_definition(definition, object);
            continue;
        }
        if (!error)
            return nil;
        object = signal_wrong_type_continuable(symbols.keymapp, object);
    }
}

bool is_keymap(Lisp_Object object)
{
    return coerce_to_keymap(object, false, false) != nil;
}

// (keymapp OBJECT)
// Return t if OBJECT is a keymap or a symbol that names one.
Lisp_Object keymapp(Lisp_Object object)
{
    return box_bool(is_keymap(object));
}

static keymap* keymap_from_arg(Lisp_Object& argument)
{
    argument = coerce_to_keymap(argument, true, true);
    return as_keymap(argument);
}

// ---- Ancestors

Lisp_Object keymap_map_parents(Lisp_Object start, Lisp_Object (*function)(keymap* map, void* data),
                               void* data)
{
    // Lists of parents that are still to be visited. The list added last comes first.
    Lisp_Object pending = nil;
    Lisp_Object map = start;
    gc_protect guard(pending, map, start);
    for (;;) {
        Lisp_Object result = function(as_keymap(map), data);
        if (result != nil)
            return result;
        quit_check();
        if (as_keymap(map)->parents != nil)
            pending = cons(as_keymap(map)->parents, pending);
        while (pending != nil && car_of(pending) == nil)
            pending = cdr_of(pending);
        if (pending == nil)
            return nil;
        map = coerce_to_keymap(car(car_of(pending)), true, true);
        car_of(pending) = cdr(car_of(pending));
        if (map == start)
            signal_error_with_object("Cyclic keymap indirection", start);
    }
}

// (keymap-parents KEYMAP)
// Return the parents of KEYMAP, in the order in which they are searched.
static Lisp_Object keymap_parents(Lisp_Object map)
{
    return copy_sequence(keymap_from_arg(map)->parents);
}

// (set-keymap-parents KEYMAP PARENTS)
// Make PARENTS, a keymap or a list of keymaps, the parents of KEYMAP, which are searched after it.
// Return PARENTS.
static Lisp_Object set_keymap_parents(Lisp_Object map, Lisp_Object parents)
{
    keymap* record = keymap_from_arg(map);
    Lisp_Object value = parents;
    if (is_keymap(parents))
        parents = list_of_one(parents);
    gc_protect guard(map, parents, value);
    if (parents != nil) {
        check_cons(parents);
        parents = copy_sequence(parents);
        Lisp_Object rest = parents;
        for (; is_cons(rest); rest = cdr_of(rest)) {
            car_of(rest) = coerce_to_keymap(car_of(rest), true, true);
            for_keymap_and_parents(car_of(rest), [&](keymap* ancestor) {
                if (ancestor == record)
                    signal_error_with_object("Cyclic keymap indirection", map);
                return nil;
            });
        }
        if (rest != nil)
            check_cons(rest);
    }
    record->parents = parents;
    ++keymap_tick;
    return value;
}

// (keymap-name KEYMAP)
// Return the name that is shown where KEYMAP is printed, or nil.
static Lisp_Object keymap_name(Lisp_Object map)
{
    return keymap_from_arg(map)->name;
}

// (set-keymap-name KEYMAP NAME)
// Show NAME where KEYMAP is printed.
static Lisp_Object set_keymap_name(Lisp_Object map, Lisp_Object name)
{
    return keymap_from_arg(map)->name = name;
}

// (keymap-prompt KEYMAP &optional USE-INHERITED)
// Return the text that is shown while a key of KEYMAP is awaited, or nil.
// With USE-INHERITED, look for a text in the parents of KEYMAP, too.
Lisp_Object keymap_prompt(Lisp_Object map, Lisp_Object use_inherited)
{
    Lisp_Object prompt = keymap_from_arg(map)->prompt;
    if (prompt != nil || use_inherited == nil)
        return prompt;
    return for_keymap_and_parents(map, [](keymap* ancestor) { return ancestor->prompt; });
}

// (set-keymap-prompt KEYMAP PROMPT)
// Show the string PROMPT while a key of KEYMAP is awaited.
static Lisp_Object set_keymap_prompt(Lisp_Object map, Lisp_Object prompt)
{
    if (prompt != nil)
        check_string(prompt);
    return keymap_from_arg(map)->prompt = prompt;
}

// (keymap-default-binding KEYMAP)
// Return the binding of keys that KEYMAP does not bind itself.
static Lisp_Object keymap_default_binding(Lisp_Object map)
{
    return keymap_from_arg(map)->default_binding;
}

// (set-keymap-default-binding KEYMAP COMMAND)
// Make COMMAND the binding of keys that KEYMAP does not bind itself.
static Lisp_Object set_keymap_default_binding(Lisp_Object map, Lisp_Object command)
{
    return keymap_from_arg(map)->default_binding = command;
}

// ---- The table and its inverse

// Removes KEY from KEYS, which is one key or (K1 K2 . K3).
static Lisp_Object without_key(Lisp_Object keys, Lisp_Object key)
{
    if (!is_cons(keys)) {
        lisp_assert(keys == key);
        return unbound_marker;
    }
    if (car_of(keys) == key)
        return cdr_of(keys);
    Lisp_Object* rest = &cdr_of(keys);
    while (is_cons(*rest) && car_of(*rest) != key)
        rest = &cdr_of(*rest);
    if (is_cons(*rest)) {
        *rest = cdr_of(*rest);
        return keys;
    }
    lisp_assert(*rest == key);
    // The list ends with (BEFORE . KEY). Replace this pair with BEFORE.
    Lisp_Object* cell = &keys;
    while (is_cons(cdr_of(*cell)))
        cell = &cdr_of(*cell);
    *cell = car_of(*cell);
    return keys;
}

static Lisp_Object with_key(Lisp_Object keys, Lisp_Object key)
{
    if (!is_cons(keys))
        return cons(keys, key);
    Lisp_Object last = keys;
    while (is_cons(cdr_of(last)))
        last = cdr_of(last);
    cdr_of(last) = cons(cdr_of(last), key);
    return keys;
}

static void forget_inverse(keymap* map, Lisp_Object keysym, Lisp_Object binding)
{
    Lisp_Object keys = gethash(binding, map->inverse_table, unbound_marker);
    lisp_assert(keys != unbound_marker);
    keys = without_key(keys, keysym);
    if (keys == unbound_marker)
        remhash(binding, map->inverse_table);
    else
        puthash(binding, keys, map->inverse_table);
}

static void store_keymap_binding(Lisp_Object keysym, keymap* map, Lisp_Object binding)
{
    Lisp_Object old = gethash(keysym, map->table, nil);
    if (old == binding)
        return;
    if (old != nil)
        forget_inverse(map, keysym, old);
    if (binding == nil) {
        lisp_assert(map->fullness > 0);
        --map->fullness;
        remhash(keysym, map->table);
    } else {
        if (old == nil)
            ++map->fullness;
        puthash(keysym, binding, map->table);
        Lisp_Object keys = gethash(binding, map->inverse_table, unbound_marker);
        puthash(binding, keys == unbound_marker ? keysym : with_key(keys, keysym),
                map->inverse_table);
    }
    map->sub_keymap_cache = t;
    ++keymap_tick;
}

static Lisp_Object modifier_keymap(const keymap* map, int modifiers)
{
    return gethash(box_int(modifiers * modifier_keymap_unit), map->table, nil);
}

static Lisp_Object make_modifier_keymap(Lisp_Object map, int modifiers)
{
    Lisp_Object found = modifier_keymap(as_keymap(map), modifiers);
    if (found != nil)
        return found;
    // The new keymap's name is a list of the modifiers and MAP, such as (control MAP).
    found = make_sparse_keymap(key_to_lisp({map, modifiers}, false));
    store_keymap_binding(box_int(modifiers * modifier_keymap_unit), as_keymap(map), found);
    return found;
}

static void keymap_store_with_modifiers(Lisp_Object map, const key_data& key, Lisp_Object binding)
{
    lisp_assert(key.modifiers >= 0 && key.modifiers < 64);
    gc_protect guard(binding);
    if (key.modifiers & modifier_meta)
        map = make_modifier_keymap(map, modifier_meta);
    if (int others = key.modifiers & ~modifier_meta)
        map = make_modifier_keymap(map, others);
    store_keymap_binding(key.keysym, as_keymap(map), binding);
}

Lisp_Object resolve_keymap_binding(Lisp_Object binding)
{
    if (!is_cons(binding))
        return binding;
    check_native_stack(); // (KEYMAP . KEY) may lead back to itself
    gc_protect guard(binding);
    while (is_cons(binding)) {
        Lisp_Object first = car_of(binding), rest = cdr_of(binding);
        if (is_string(first)) { // the name of a menu item
            binding = rest;
            continue;
        }
        Lisp_Object map = coerce_to_keymap(first, false, true);
        if (map == nil)
            break;
        key_data key = is_cons(rest) && is_integer(cdr_of(rest))
                           ? key_data{car_of(rest), unbox_int(cdr_of(rest))}
                           : key_data{rest, 0};
        binding = for_keymap_and_parents(
            map, [&](keymap* m) { return keymap_lookup_one(to_lisp(m), key, false); });
    }
    return binding;
}

Lisp_Object keymap_lookup_one(Lisp_Object object, const key_data& key, bool accept_default)
{
    const keymap* map = as_keymap(object);
    Lisp_Object default_binding = accept_default ? map->default_binding : nil;
    Lisp_Object found = object;
    if (key.modifiers & modifier_meta)
        found = modifier_keymap(map, modifier_meta);
    if (int others = key.modifiers & ~modifier_meta; others && found != nil)
        found = modifier_keymap(as_keymap(found), others);
    if (found != nil)
        found = gethash(key.keysym, as_keymap(found)->table, nil);
    return found == nil ? default_binding : resolve_keymap_binding(found);
}

// ---- Lists of entries

Lisp_Object keymap_entries(const keymap* map)
{
    Lisp_Object entries = nil;
    hashtable_map_c(
        [](Lisp_Object key, Lisp_Object value, void* data) {
            Lisp_Object& list = *static_cast<Lisp_Object*>(data);
            list = cons(cons(key, value), list);
        },
        map->table, &entries);
    return entries;
}

// Returns -1 if KEY has no character.
static int character_for_sorting(Lisp_Object key)
{
    if (is_integer(key))
        return unbox_int(key);
    Lisp_Object property = symbol_value_or_nil(symbols.character_set_property);
    Lisp_Object code = property != nil && is_symbol(key) ? get(key, property, nil) : nil;
    return is_integer(code) ? unbox_int(code) : -1;
}

bool keymap_sort_compare(Lisp_Object a, Lisp_Object b)
{
    if (a == b)
        return false;
    int code_a = character_for_sorting(a), code_b = character_for_sorting(b);
    if (code_a >= 0 && code_b >= 0)
        return code_a != code_b ? code_a < code_b : is_integer(a) && !is_integer(b);
    if (code_a >= 0 || code_b >= 0)
        return code_a >= 0;
    if (!is_symbol(a) || !is_symbol(b))
        return is_symbol(a);
    return std::strcmp(as_symbol(a).name->data, as_symbol(b).name->data) < 0;
}

Lisp_Object sort_keymap_entries(Lisp_Object entries)
{
    std::vector<Lisp_Object> sorted;
    for (; is_cons(entries); entries = cdr_of(entries))
        sorted.push_back(car_of(entries));
    std::sort(sorted.begin(), sorted.end(), [](Lisp_Object a, Lisp_Object b) {
        return keymap_sort_compare(car_of(a), car_of(b));
    });
    return list(int(sorted.size()), sorted.data());
}

// An undefined symbol, or a keymap to be autoloaded.
static bool may_become_keymap(Lisp_Object binding)
{
    if (!is_symbol(binding))
        return false;
    Lisp_Object definition = follow_function_indirection(binding, false);
    return definition == unbound_marker || is_keymap_autoload(definition);
}

Lisp_Object sub_keymaps(keymap* map)
{
    if (map->sub_keymap_cache != t)
        return map->sub_keymap_cache;
    struct {
        Lisp_Object entries = nil;
        bool may_change = false;
    } found;
    hashtable_map_c(
        [](Lisp_Object key, Lisp_Object value, void* data) {
            auto& result = *static_cast<decltype(found)*>(data);
            if (is_keymap(value))
                result.entries = cons(cons(key, value), result.entries);
            else
                result.may_change |= may_become_keymap(value);
        },
        map->table, &found);
    Lisp_Object entries = sort_keymap_entries(found.entries);
    if (!found.may_change)
        map->sub_keymap_cache = entries;
    return entries;
}

// (keymap-fullness KEYMAP)
// Return how many keys are bound in KEYMAP.
// This does not count keys of its parents and of the keymaps of prefix keys.
static Lisp_Object keymap_fullness(Lisp_Object object)
{
    keymap* map = keymap_from_arg(object);
    int count = map->fullness;
    for (Lisp_Object rest = sub_keymaps(map); is_cons(rest); rest = cdr_of(rest)) {
        Lisp_Object entry = car_of(rest);
        if (modifiers_of_sub_keymap(car_of(entry)))
            count += unbox_int(keymap_fullness(cdr_of(entry))) - 1;
    }
    return box_int(count);
}

// ---- Copying

static void copy_inverse_entry(Lisp_Object binding, Lisp_Object keys, void* data)
{
    Lisp_Object copy = keys, *rest = &copy;
    for (; is_cons(*rest); rest = &cdr_of(*rest))
        *rest = cons(car_of(*rest), cdr_of(*rest));
    puthash(binding, copy, *static_cast<Lisp_Object*>(data));
}

static Lisp_Object copy_keymap_record(const keymap* map)
{
    Lisp_Object copy = make_sparse_keymap(map->name);
    gc_protect guard(copy);
    keymap* record = as_keymap(copy);
    record->parents = copy_sequence(map->parents);
    record->prompt = map->prompt;
    record->default_binding = map->default_binding;
    record->fullness = map->fullness;
    record->sub_keymap_cache = t;
    hashtable_map_c([](Lisp_Object key, Lisp_Object value,
                       void* data) { puthash(key, value, *static_cast<Lisp_Object*>(data)); },
                    map->table, &record->table);
    hashtable_map_c(copy_inverse_entry, map->inverse_table, &record->inverse_table);
    return copy;
}

// (copy-keymap KEYMAP)
// Return a copy of KEYMAP; the keymaps of its prefix keys are copied too.
static Lisp_Object copy_keymap(Lisp_Object map)
{
    check_native_stack(); // a prefix key may lead back to the keymap
    Lisp_Object copy = copy_keymap_record(keymap_from_arg(map));
    Lisp_Object entries = keymap_entries(as_keymap(copy));
    gc_protect guard(copy, entries);
    for (; is_cons(entries); entries = cdr_of(entries)) {
        Lisp_Object sub = coerce_to_keymap(cdr_of(car_of(entries)), false, true);
        if (sub != nil)
            store_keymap_binding(car_of(car_of(entries)), as_keymap(copy), copy_keymap(sub));
    }
    return copy;
}

// ---- define-key

// TAB and C-i, for example, send the same character. Returns the other key of such a pair, or a nil keysym.
static key_data alternate_of(const key_data& key)
{
    int meta = key.modifiers & modifier_meta, others = key.modifiers & ~modifier_meta;
    if (others == modifier_control && key.keysym == box_int('@'))
        return {event_symbol.space, key.modifiers};
    if (others == modifier_control && key.keysym == event_symbol.space)
        return {box_int('@'), key.modifiers};
    for (const named_key& row : named_keys) {
        if (row.character >= ' ')
            continue;
        int capital = row.character + '@';
        Lisp_Object letter = box_int(capital == '[' ? capital : capital + 'a' - 'A');
        if (others == modifier_control && key.keysym == letter)
            return {row.keysym, meta};
        if (others == 0 && key.keysym == row.keysym)
            return {letter, meta | modifier_control};
    }
    return {nil, 0};
}

static Lisp_Object element_of_keys(Lisp_Object keys, int index)
{
    if (is_string(keys))
        return box_char(static_cast<unsigned char>(as_string(keys).data[index]));
    Lisp_Object element = as_vector(keys).contents[index];
    if (is_integer(element) && (unbox_int(element) < 32 || unbox_int(element) > 127))
        signal_condition_noreturn(errors.args_out_of_range,
                                  list_of_three(element, box_int(32), box_int(127)));
    return element;
}

// M-x can also be typed as ESC x. So it cannot be bound if ESC is bound to a command.
static void check_meta_prefix_is_free(Lisp_Object map, Lisp_Object keys, int index)
{
    if (is_integer(meta_prefix_char) && unbox_int(meta_prefix_char) < 0)
        return; // there is no meta prefix
    key_data prefix = parse_key_spec(meta_prefix_char);
    Lisp_Object binding = keymap_lookup_one(map, prefix, false);
    if (binding == nil || is_keymap(binding))
        return;
    Lisp_Object all = key_description(keys), meta = single_key_description(meta_prefix_char);
    if (index == 0)
        signal_error_formatted_with_object(binding, "can't bind %s: %s has a non-keymap binding",
                                           as_string(all).data, as_string(meta).data);
    Lisp_Object before = key_description(subseq(keys, box_int(0), box_int(index)));
    signal_error_formatted_with_object(binding, "can't bind %s: %s %s has a non-keymap binding",
                                       as_string(all).data, as_string(before).data,
                                       as_string(meta).data);
}

// The keymap of a prefix key, a new one if the key is unbound.
static Lisp_Object enter_prefix(Lisp_Object map, const key_data& key, const key_data& alternate,
                                Lisp_Object keys)
{
    Lisp_Object prefix = keymap_lookup_one(map, key, false);
    if (prefix == nil) {
        prefix = make_sparse_keymap(list_of_two(key_to_lisp(key, false), map));
        keymap_store_with_modifiers(map, key, prefix);
    }
    Lisp_Object inner = coerce_to_keymap(prefix, false, true);
    if (inner == nil)
        signal_error_with_object("invalid prefix keys in sequence",
                                 list_of_two(key_to_lisp(key, false), keys));
    if (alternate.keysym != nil && keymap_lookup_one(map, alternate, false) == nil)
        keymap_store_with_modifiers(map, alternate, prefix);
    return inner;
}

// (define-key KEYMAP KEYS DEFINITION)
// Let KEYS run DEFINITION in KEYMAP.
// DEFINITION is a command, a keyboard macro (a string or vector), a keymap (KEYS
// become a prefix), or nil for nothing.
//
// KEYS is a string or a vector of keys, or one key. A key is a character, a
// symbol such as `f1' or `button1', or a list of modifiers and one of these,
// as in (control f1) or (meta shift up). In a string, a character after
// ESC counts as a meta character, and some characters mean two keys: C-h and BS,
// C-i and TAB, C-j and LFD, C-m and RET, C-[ and ESC, C-@ and C-SPC.
Lisp_Object define_key(Lisp_Object map, Lisp_Object keys, Lisp_Object definition)
{
    if (is_integer(keys) || is_symbol(keys) || is_cons(keys))
        keys = vector_of_one(is_cons(keys) ? keys : list_of_one(keys));
    while (!is_vector(keys) && !is_string(keys))
        keys = signal_wrong_type_continuable(predicates.sequencep, keys);
    int count = unbox_int(length(keys));
    if (count == 0)
        return nil;
    map = coerce_to_keymap(map, true, true);
    gc_protect guard(map, keys, definition);

    bool ascii = is_string(keys);
    int pending_meta = 0;
    for (int i = 0; i < count; ++i) {
        key_data key = parse_key_spec(element_of_keys(keys, i));
        if (ascii && !pending_meta && is_meta_prefix(key)) {
            if (i + 1 < count) {
                pending_meta = modifier_meta;
                continue;
            }
            Lisp_Object meta = modifier_keymap(as_keymap(map), modifier_meta);
            if (meta != nil && as_keymap(meta)->fullness > 0)
                signal_error_with_two_objects("Map contains meta-bindings, can't bind",
                                              single_key_description(meta_prefix_char), map);
        }
        bool stated_by_prefix = pending_meta != 0;
        key.modifiers |= pending_meta;
        pending_meta = 0;
        key_data alternate = ascii ? alternate_of(key) : key_data{nil, 0};
        if (key.modifiers & modifier_meta)
            check_meta_prefix_is_free(map, keys, i - (stated_by_prefix ? 1 : 0));
        if (i + 1 < count) {
            map = enter_prefix(map, key, alternate, keys);
            continue;
        }
        keymap_store_with_modifiers(map, key, definition);
        if (alternate.keysym != nil)
            keymap_store_with_modifiers(map, alternate, definition);
    }
    return definition;
}

// ---- Start-up

constinit primitive keymap_primitives[] = {
    {"make-keymap", make_keymap, required(0)},
    {"make-sparse-keymap", make_sparse_keymap, required(0)},
    {"keymapp", keymapp},
    {"keymap-parents", keymap_parents},
    {"set-keymap-parents", set_keymap_parents},
    {"keymap-name", keymap_name},
    {"set-keymap-name", set_keymap_name},
    {"keymap-prompt", keymap_prompt, required(1)},
    {"set-keymap-prompt", set_keymap_prompt},
    {"keymap-default-binding", keymap_default_binding},
    {"set-keymap-default-binding", set_keymap_default_binding},
    {"keymap-fullness", keymap_fullness},
    {"copy-keymap", copy_keymap},
    {"define-key", define_key},
};

constinit forwarded_variable keymap_variables[] = {
    // The key that gives the next key the meta modifier.
    {"meta-prefix-char", meta_prefix_char},
    // The buffer whose keymaps are searched first for mouse events, or nil.
    {"mouse-grabbed-buffer", mouse_grabbed_buffer},
    // If non-nil, this keymap replaces all others except `overriding-terminal-local-map' and the global keymap.
    {"overriding-local-map", overriding_local_map},
    // A keymap that replaces typed keys by others.
    // The binding of a key is a string or vector of the keys that replace it, or a function that returns one.
    {"key-translation-map", key_translation_map},
    // A counter that grows whenever the keys or parents of a keymap change.
    {"keymap-tick", keymap_tick},
};

void register_symbols_keymap()
{
    define_symbol_globals(symbols);
    define_key_symbols();
    define_primitives(keymap_primitives);
    define_key_lookup_primitives();
    define_key_description_primitives();
}

void register_variables_keymap()
{
    meta_prefix_char = box_int(27);
    mouse_grabbed_buffer = overriding_local_map = key_translation_map = nil;
    keymap_tick = 0;
    define_forwarded_variables(keymap_variables);
    set(symbols.minor_mode_map_alist, nil);
}

void keymap_create_global_maps()
{
    register_static_root(&global_keymap);
    global_keymap = make_keymap(nil);
    // `ESC-prefix' names the keymap that holds the global meta keys.
    Lisp_Object escape = make_keymap(symbols.esc_prefix);
    fset(symbols.esc_prefix, escape);
    keymap_store_with_modifiers(global_keymap, {box_int(modifier_meta * modifier_keymap_unit), 0},
                                escape);
    key_translation_map = make_sparse_keymap(symbols.key_translation_map);
}
