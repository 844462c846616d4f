// Keymaps and keys as text, and the keys that run a command.

#include "console/console.hpp"
#include "console/keymap.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/define.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/columns.hpp"
#include "text/insertion.hpp"

#include <algorithm>
#include <string>
#include <vector>

static constinit struct {
    symbol_global lambda{"lambda"}, suppress_keymap{"suppress-keymap"},
        character_set_property{"character-set-property"};
} symbols;

// ---- Keys as text

struct modifier_prefix {
    int bits;
    const char* name;
    const char* in_lists;    // for keys that are lists: (meta x) is shown as M-x
    const char* in_bindings; // for the table of bindings
};
static constexpr modifier_prefix modifier_prefixes[] = {
    {modifier_meta, "meta", "M-", "M-"},
    {modifier_control, "control", "C-", "C-"},
    {modifier_super, "super", "S-", "S-"},
    {modifier_hyper, "hyper", "H-", "H-"},
    {modifier_alt, "alt", "A-", "Alt-"},
    {modifier_shift, "shift", "Sh-", "Sh-"},
    {0, "ctrl", "C-", ""}, // another name of control
};

static std::string symbol_text(Lisp_Object symbol)
{
    return as_symbol(symbol).name->data;
}

static std::string event_text(event* e)
{
    char text[256];
    format_event_description(text, e, true);
    return text;
}

static const char* prefix_for(Lisp_Object symbol)
{
    for (const modifier_prefix& row : modifier_prefixes)
        if (symbol_text(symbol) == row.name)
            return row.in_lists;
    return nullptr;
}

static std::string key_list_text(Lisp_Object list)
{
    std::string text;
    Lisp_Object rest = list;
    for (int left = unbox_int(safe_length(list)); left > 0; --left, rest = cdr_of(rest)) {
        Lisp_Object element = car_of(rest);
        if (is_integer(element)) {
            text += char(unbox_int(element));
            continue;
        }
        check_symbol(element);
        if (const char* prefix = prefix_for(element))
            text += prefix;
        else if (cdr_of(rest) == nil)
            text += symbol_text(element);
        else
            signal_error_with_object("invalid key description", list);
    }
    return text;
}

static std::string single_key_text(Lisp_Object key)
{
    for (;;) {
        if (is<event>(key))
            return event_text(as<event>(key));
        if (is_cons(key))
            return key_list_text(key);
        if (is_symbol(key))
            return symbol_text(key);
        if (is_integer(key)) {
            event e;
            clear_event_record(&e);
            byte_to_key_event(unbox_int(key), &e, selected_console_or_null(), false);
            return event_text(&e);
        }
        key = signal_wrong_type_for_test(intern_zstring("char-or-event-p"), key);
    }
}

static Lisp_Object to_string(const std::string& text)
{
    return string_from_bytes(text.data(), int(text.size()));
}

// (single-key-description KEY)
// Return the name of one key, such as "C-x" or "RET".
Lisp_Object single_key_description(Lisp_Object key)
{
    return to_string(single_key_text(key));
}

// (key-description KEYS)
// Return the names of the keys of a string or vector, with blanks between them.
Lisp_Object key_description(Lisp_Object keys)
{
    if (is_integer(keys) || is_symbol(keys) || is_cons(keys) || is<event>(keys))
        return single_key_description(keys);
    while (!is_vector(keys) && !is_string(keys))
        keys = signal_wrong_type_continuable(predicates.sequencep, keys);
    std::string text;
    for (int i = 0, count = unbox_int(length(keys)); i < count; ++i)
        text.append(i ? " " : "").append(single_key_text(aref(keys, box_int(i))));
    return to_string(text);
}

// (text-char-description CHARACTER)
// Return CHARACTER as the current buffer shows it.
// Control characters are shown as ^X or in octal, depending on `ctl-arrow'.
static Lisp_Object text_char_description(Lisp_Object character)
{
    while (is<event>(character)) {
        int code = key_event_char_code(as<event>(character), true, false, false);
        character = code >= 0
                        ? box_int(code)
                        : signal_error_with_object_continuable("character has no ASCII equivalent",
                                                               copy_event(character, nil));
    }
    while (!is_integer(character))
        character = signal_wrong_type_continuable(predicates.characterp, character);
    int code = unbox_int(character) & 255;
    char text[8] = {char(code), 0};
    if (code >= first_printable_code(current_buffer_record))
        ;
    else if (code == 127)
        std::strcpy(text, "^?");
    else if (code < 32 && current_buffer_record->ctl_arrow != nil)
        std::snprintf(text, sizeof text, "^%c", code + 64);
    else if (code < 32 || code >= 128)
        std::snprintf(text, sizeof text, "\\%03o", code);
    return string_from_bytes(
        text, std::max(int(std::strlen(text)), 1)); // character 0 may stand for itself
}

// ---- Walking keymaps

// Calls FUNCTION(key, binding) for each key of the map, including keys with modifiers.
template <class Function>
static void for_each_key(Lisp_Object map, int modifiers, bool sorted, const Function& function)
{
    Lisp_Object entries = keymap_entries(as<keymap>(map));
    if (sorted)
        entries = sort_keymap_entries(entries);
    gc_protect guard(entries);
    for (; is_cons(entries); entries = cdr_of(entries)) {
        Lisp_Object key = car_of(car_of(entries)), binding = cdr_of(car_of(entries));
        int more = modifiers_of_sub_keymap(key);
        Lisp_Object inner = more ? coerce_to_keymap(binding, false, false) : nil;
        if (inner != nil)
            for_each_key(inner, modifiers | more, sorted, function);
        else
            function(key_data{key, modifiers}, binding);
    }
}

// (map-keymap FUNCTION KEYMAP &optional SORT-FIRST)
// For each key bound in KEYMAP, call FUNCTION with the key and its binding.
// With SORT-FIRST, sort the keys first.
static Lisp_Object map_keymap(Lisp_Object function, Lisp_Object map, Lisp_Object sort_first)
{
    if (is<keymap>(function) && !is<keymap>(map))
        std::swap(function, map);
    map = coerce_to_keymap(map, true, true);
    gc_protect guard(function, map);
    for_each_key(map, 0, sort_first != nil, [&](const key_data& key, Lisp_Object binding) {
        call_lisp(function, key_to_lisp(key, true), binding);
    });
    return nil;
}

static Lisp_Object with_element(Lisp_Object vector, Lisp_Object element)
{
    Lisp_Object parts[] = {vector, list_of_one(element)};
    return vconcat(2, parts);
}

static bool is_beginning(const lisp_vector& part, const lisp_vector& whole)
{
    for (int i = 0; i < part.size; ++i)
        if (i >= whole.size || equal(part.contents[i], whole.contents[i]) == nil)
            return false;
    return true;
}

static bool beginning_leads_to(Lisp_Object map, Lisp_Object keys, Lisp_Object all)
{
    for (; is_cons(all); all = cdr_of(all))
        if (cdr_of(car_of(all)) == map &&
            is_beginning(as_vector(car_of(car_of(all))), as_vector(keys)))
            return true;
    return false;
}

// Appends (KEYS . KEYMAP) to the list ALL for each prefix key of MAP. LAST is the list's last cons.
static void add_prefixes(keymap* map, int modifiers, Lisp_Object prefix, Lisp_Object all,
                         Lisp_Object* last)
{
    Lisp_Object entries = sub_keymaps(map);
    gc_protect guard(entries);
    for (; is_cons(entries); entries = cdr_of(entries)) {
        Lisp_Object key = car_of(car_of(entries));
        Lisp_Object inner =
            coerce_to_keymap(resolve_keymap_binding(cdr_of(car_of(entries))), false, false);
        if (inner == nil)
            continue;
        if (int more = modifiers_of_sub_keymap(key)) {
            add_prefixes(as<keymap>(inner), modifiers | more, prefix, all, last);
            continue;
        }
        Lisp_Object keys = with_element(prefix, key_to_lisp({key, modifiers}, true));
        // If C-x a leads back to the keymap of C-x, leave it out. Otherwise C-x a a and so on would follow.
        if (beginning_leads_to(inner, keys, all))
            continue;
        cdr_of(*last) = list_of_one(cons(keys, inner));
        *last = cdr_of(*last);
    }
}

static Lisp_Object keys_in_lisp_form(const std::vector<key_data>& keys)
{
    std::vector<Lisp_Object> elements;
    for (const key_data& key : keys)
        elements.push_back(key_to_lisp(key, true));
    return vector(int(elements.size()), elements.data());
}

// (accessible-keymaps KEYMAP &optional PREFIX)
// Return KEYMAP and the keymaps of its prefix keys as a list ((KEYS . MAP) ...).
// With PREFIX, a vector of keys, only return keymaps that these keys lead to.
static Lisp_Object accessible_keymaps(Lisp_Object map, Lisp_Object prefix)
{
    map = coerce_to_keymap(map, true, true);
    gc_protect guard(map, prefix);
    std::vector<key_data> parsed;
    if (prefix != nil) {
        while (!is_vector(prefix) && !is_string(prefix))
            prefix = signal_wrong_type_continuable(predicates.arrayp, prefix);
        parsed = keys_from_arg(prefix);
    }
    prefix = keys_in_lisp_form(parsed);
    if (!parsed.empty())
        map = coerce_to_keymap(lookup_keys_in_keymap(map, parsed.data(), int(parsed.size()), false),
                               false, true);
    if (map == nil)
        return nil;
    Lisp_Object result = list_of_one(cons(prefix, map)), last = result;
    gc_protect result_guard(result);
    for (Lisp_Object rest = result; is_cons(rest); rest = cdr_of(rest)) {
        quit_check();
        Lisp_Object keys = car_of(car_of(rest));
        for_keymap_and_parents(cdr_of(car_of(rest)), [&](keymap* m) {
            add_prefixes(m, 0, keys, result, &last);
            return nil;
        });
    }
    return result;
}

// ---- The keys of a command

struct where_is_search {
    Lisp_Object definition;
    const std::vector<Lisp_Object>& maps;
    size_t map_index = 0;
    bool first_only;
    std::vector<key_data> keys{};
    std::vector<Lisp_Object> path{}; // keymaps being searched: entering one again would never end
    Lisp_Object found = nil;         // newest first

    // Whether the keys run something other than DEFINITION.
    bool is_shadowed() const
    {
        for (size_t i = 0; i <= map_index; ++i) {
            Lisp_Object other =
                lookup_keys_in_keymap(maps[i], keys.data(), int(keys.size()), false);
            if (other != nil && !is_integer(other) && other != definition)
                return true;
        }
        return false;
    }

    bool hit(Lisp_Object keysym, int modifiers)
    {
        keys.push_back({keysym, modifiers});
        if (!is_shadowed()) {
            std::vector<Lisp_Object> elements;
            for (const key_data& key : keys)
                elements.push_back(key_to_lisp(key, true));
            found = cons(vector(int(elements.size()), elements.data()), found);
        }
        keys.pop_back();
        return found != nil && first_only;
    }

    // Returns true if the search can end: a key sequence was found, and one is enough.
    bool search(Lisp_Object object, int modifiers)
    {
        quit_check();
        check_native_stack();
        gc_protect guard(object); // `is_shadowed' may load a file that changes keymaps
        if (std::find(path.begin(), path.end(), object) != path.end())
            return false;
        path.push_back(object);
        bool done = search_here(as<keymap>(object), modifiers);
        path.pop_back();
        return done;
    }

    bool search_here(keymap* map, int modifiers)
    {
        Lisp_Object direct = gethash(definition, map->inverse_table, unbound_marker), rest = nil;
        gc_protect guard(direct, rest);
        for (; is_cons(direct); direct = cdr_of(direct))
            if (hit(car_of(direct), modifiers))
                return true;
        if (direct != unbound_marker && hit(direct, modifiers))
            return true;
        for (rest = sub_keymaps(map); is_cons(rest); rest = cdr_of(rest)) {
            Lisp_Object key = car_of(car_of(rest));
            Lisp_Object inner = coerce_to_keymap(cdr_of(car_of(rest)), false, false);
            if (inner == nil) {
                map->sub_keymap_cache = t;
                continue;
            }
            if (int more = modifiers_of_sub_keymap(key)) {
                if (search(inner, modifiers | more))
                    return true;
                continue;
            }
            keys.push_back({key, modifiers});
            bool done = for_keymap_and_parents(inner, [&](keymap* m) {
                            return box_bool(search(to_lisp(m), 0));
                        }) != nil;
            keys.pop_back();
            if (done)
                return true;
        }
        return false;
    }
};

static Lisp_Object where_is(Lisp_Object definition, std::vector<Lisp_Object> maps, bool first_only)
{
    where_is_search search{definition, maps, 0, first_only};
    gc_protect guard(search.found, search.definition);
    gc_protect_array maps_guard(maps.data(), int(maps.size()));
    for (; search.map_index < maps.size(); ++search.map_index) {
        Lisp_Object before = search.found;
        // If a key in the map itself runs DEFINITION, the map's parents are not searched.
        Lisp_Object done = for_keymap_and_parents(maps[search.map_index], [&](keymap* m) {
            return box_bool(search.search(to_lisp(m), 0) || search.found != before);
        });
        if (done != nil && first_only)
            return car_of(search.found);
    }
    return first_only ? nil : nreverse(search.found);
}

// (where-is-internal DEFINITION &optional KEYMAPS FIRST-ONLY NOINDIRECT EVENT-OR-KEYS)
// Return a list of the key sequences that run DEFINITION. Each is a vector.
// KEYMAPS is a list of keymaps to search, or one keymap to search before the
// global one. By default, search the active keymaps, or those for EVENT-OR-KEYS.
// With FIRST-ONLY, return only the first sequence.
Lisp_Object where_is_internal(Lisp_Object definition, Lisp_Object keymaps, Lisp_Object first_only,
                              Lisp_Object, Lisp_Object event_or_keys)
{
    std::vector<Lisp_Object> maps;
    if (keymaps == nil) {
        maps = all_relevant_keymaps(event_or_keys);
    } else if (is_cons(keymaps)) {
        for (Lisp_Object rest = keymaps; is_cons(rest); rest = cdr_of(rest))
            maps.push_back(coerce_to_keymap(car_of(rest), true, true));
    } else {
        maps.push_back(coerce_to_keymap(keymaps, true, true));
        if (maps[0] != global_keymap)
            maps.push_back(global_keymap);
    }
    return where_is(definition, maps, first_only != nil);
}

void first_key_for_command_text(Lisp_Object command, char* text, int size)
{
    Lisp_Object keys = where_is(command, all_relevant_keymaps(nil), true);
    std::string description;
    for (int i = 0; keys != nil && i < as_vector(keys).size; ++i) {
        event e;
        fill_key_event(&e, parse_key_spec(as_vector(keys).contents[i]));
        description.append(i ? " " : "").append(event_text(&e));
    }
    std::snprintf(text, size_t(size), "%s", description.c_str());
}

// ---- The table of bindings

struct described_binding {
    key_data key;
    Lisp_Object definition;
};

static Lisp_Object lookup_one_with_parents(Lisp_Object map, const key_data& key)
{
    return for_keymap_and_parents(
        map, [&](keymap* m) { return keymap_lookup_one(to_lisp(m), key, false); });
}

static bool is_mouse_key(Lisp_Object keysym)
{
    if (!is_symbol(keysym))
        return false;
    std::string name = symbol_text(keysym);
    return name.size() == 7 && name.compare(0, 6, "button") == 0 && name[6] >= '0' &&
           name[6] <= '7';
}

struct binding_table {
    bool partial, mice_only;
    Lisp_Object shadows;       // a list of maps; keys bound there are skipped
    Lisp_Object visited = nil; // maps already added; keys bound there are skipped in later maps
    Lisp_Object found = nil;   // protects the definitions in ROWS from the collector
    std::vector<described_binding> rows{};

    bool is_hidden(const key_data& key, Lisp_Object definition) const
    {
        if (mice_only && !is_mouse_key(key.keysym))
            return true;
        if (partial && is_symbol(definition) &&
            get(definition, symbols.suppress_keymap, nil) != nil)
            return true;
        for (Lisp_Object rest = shadows; is_cons(rest); rest = cdr_of(rest))
            if (lookup_one_with_parents(car_of(rest), key) != nil)
                return true;
        for (Lisp_Object rest = visited; is_cons(rest); rest = cdr_of(rest))
            if (keymap_lookup_one(car_of(rest), key, false) != nil)
                return true;
        return false;
    }

    void add_map(Lisp_Object map)
    {
        for_each_key(map, 0, true, [&](const key_data& key, Lisp_Object definition) {
            if (is_hidden(key, definition))
                return;
            found = cons(definition, found);
            rows.push_back({key, definition});
        });
        visited = cons(map, visited);
    }
};

static void insert_text(const std::string& text)
{
    insert_char_or_string(current_buffer_record, to_string(text));
}

static std::string binding_key_text(const key_data& key)
{
    std::string text;
    for (const modifier_prefix& row : modifier_prefixes)
        if (key.modifiers & row.bits)
            text += row.in_bindings;
    if (is_integer(key.keysym))
        return text + char(unbox_int(key.keysym));
    if (!is_symbol(key.keysym))
        return text + "---bad keysym---";
    Lisp_Object property = symbol_value_or_nil(symbols.character_set_property);
    Lisp_Object code = property != nil ? get(key.keysym, property, nil) : nil;
    if (is_integer(code) && unbox_int(code) >= first_printable_code(current_buffer_record))
        return text + char(unbox_int(code));
    return text + symbol_text(key.keysym);
}

static std::string printed(Lisp_Object object)
{
    return as_string(prin1_to_string(object, nil)).data;
}

static std::string keymap_text(Lisp_Object definition, Lisp_Object map)
{
    Lisp_Object name = as<keymap>(map)->name;
    if (is_symbol(definition))
        return symbol_text(definition);
    if (name != nil && is_symbol(name) && follow_function_indirection(name, false) == map)
        return "Prefix command " + symbol_text(name);
    if (name != nil && (is_symbol(name) || is_string(name)))
        return "Prefix command " + printed(name);
    return "Prefix Command";
}

static std::string definition_text(Lisp_Object definition)
{
    Lisp_Object map = coerce_to_keymap(definition, false, false);
    if (map != nil)
        return "<< " + keymap_text(definition, map) + " >>";
    if (is_symbol(definition))
        return symbol_text(definition);
    if (is_string(definition) || is_vector(definition))
        return std::string("Kbd Macro: ") + as_string(key_description(definition)).data;
    if (is<compiled_function>(definition))
        return "Anonymous Compiled Function";
    if (is_cons(definition) && car_of(definition) == symbols.lambda)
        return "Anonymous Lambda";
    return "??";
}

// Whether B is the same character as A or the next one, with the same binding.
static bool continues_run(const described_binding& a, const described_binding& b)
{
    if (a.key.modifiers != b.key.modifiers || a.definition != b.definition ||
        !is_integer(a.key.keysym) || !is_integer(b.key.keysym))
        return false;
    int step = unbox_int(b.key.keysym) - unbox_int(a.key.keysym);
    return step == 0 || step == 1;
}

static void insert_rows(std::vector<described_binding>& rows, const std::string& prefix)
{
    std::stable_sort(rows.begin(), rows.end(),
                     [](const described_binding& a, const described_binding& b) {
                         return a.key.modifiers != b.key.modifiers
                                    ? a.key.modifiers < b.key.modifiers
                                    : keymap_sort_compare(a.key.keysym, b.key.keysym);
                     });
    insert_text("\n");
    for (size_t i = 0; i < rows.size(); ++i) {
        size_t last = i;
        while (last + 1 < rows.size() && continues_run(rows[last], rows[last + 1]))
            ++last;
        std::string keys = prefix + binding_key_text(rows[i].key);
        if (last > i)
            keys += (last == i + 1 ? ", " : " .. ") + binding_key_text(rows[last].key);
        insert_text(keys);
        indent_to(box_int(16), box_int(3), nil);
        insert_text(definition_text(rows[i].definition) + "\n");
        i = last;
    }
}

static Lisp_Object shadows_after(Lisp_Object shadow, Lisp_Object prefix)
{
    std::vector<key_data> keys = keys_from_arg(prefix);
    Lisp_Object maps = nil;
    gc_protect guard(shadow, maps);
    for (; is_cons(shadow); shadow = cdr_of(shadow)) {
        Lisp_Object map = coerce_to_keymap(car_of(shadow), true, true);
        if (!keys.empty())
            map = coerce_to_keymap(lookup_keys_in_keymap(map, keys.data(), int(keys.size()), true),
                                   false, true);
        if (map != nil)
            maps = cons(map, maps);
    }
    return maps;
}

static void insert_keymap_tree_description(Lisp_Object map, bool partial, Lisp_Object shadow,
                                           Lisp_Object prefix, bool mice_only)
{
    Lisp_Object maps = accessible_keymaps(map, prefix);
    gc_protect guard(maps, shadow);
    for (; is_cons(maps); maps = cdr_of(maps)) {
        Lisp_Object keys = car_of(car_of(maps));
        binding_table table{partial, mice_only, shadows_after(shadow, keys)};
        gc_protect table_guard(table.shadows, table.visited, table.found);
        for_keymap_and_parents(cdr_of(car_of(maps)), [&](keymap* m) {
            table.add_map(to_lisp(m));
            return nil;
        });
        insert_rows(table.rows, as_vector(keys).size
                                    ? as_string(key_description(keys)).data + std::string(" ")
                                    : std::string());
    }
}

// (describe-bindings-internal KEYMAP &optional ALL SHADOW PREFIX MOUSE-ONLY-P)
// Insert a table of the keys of KEYMAP and what they run.
// Leave out keys that are bound in a keymap of the list SHADOW. With ALL,
// include commands that are marked as not worth listing; with PREFIX, list
// only keys that begin with it; with MOUSE-ONLY-P, only mouse buttons.
static Lisp_Object describe_bindings_internal(Lisp_Object map, Lisp_Object all, Lisp_Object shadow,
                                              Lisp_Object prefix, Lisp_Object mice_only)
{
    insert_keymap_tree_description(map, all == nil, shadow, prefix, mice_only != nil);
    return nil;
}

constinit primitive key_description_primitives[] = {
    {"map-keymap", map_keymap, required(2)},
    {"accessible-keymaps", accessible_keymaps, required(1)},
    {"key-description", key_description},
    {"single-key-description", single_key_description},
    {"text-char-description", text_char_description},
    {"where-is-internal", where_is_internal, required(1)},
    {"describe-bindings-internal", describe_bindings_internal, required(1)},
};

void define_key_description_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(key_description_primitives);
}
