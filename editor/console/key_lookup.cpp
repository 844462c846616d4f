// The active keymaps, and looking up keys in them.

#include "console/console.hpp"
#include "console/keymap.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/define.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/frame.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_map.hpp"

#include <algorithm>
#include <vector>

static constinit struct {
    symbol_global keymap{"keymap"}, minor_mode_map_alist{"minor-mode-map-alist"},
        modeline_map{"modeline-map"}, toolbar_map{"toolbar-map"}, undefined{"undefined"};
} symbols;

// ---- Active keymaps

struct map_collector {
    int maximum;
    Lisp_Object* maps;
    int count = 0;

    void add(Lisp_Object map)
    {
        if (count < maximum)
            maps[count] = map;
        ++count;
    }
    void add_if_keymap(Lisp_Object object)
    {
        if (Lisp_Object map = coerce_to_keymap(object, false, true); map != nil)
            add(map);
    }
    int finish()
    {
        add(global_keymap);
        if (count > maximum)
            maps[maximum - 1] = global_keymap;
        return count;
    }
};

static void add_extent_keymap(const extent* e, map_collector& maps)
{
    Lisp_Object map = extent_root_plist_get(e, symbols.keymap);
    if (map != nil)
        maps.add_if_keymap(map);
}

// The keymap of the innermost extent comes first.
static void add_extent_keymaps_at(Lisp_Object object, int position, map_collector& maps,
                                  Lisp_Object but_for = nil)
{
    std::vector<Lisp_Object> found;
    map_extents(object, position, position, 0, [&](extent* e) {
        Lisp_Object map = extent_root_plist_get(e, symbols.keymap);
        if (to_lisp(e) != but_for && map != nil)
            found.push_back(map);
        return false;
    });
    gc_protect_array guard(found.data(), int(found.size()));
    for (auto map = found.rbegin(); map != found.rend(); ++map)
        maps.add_if_keymap(*map);
}

static void add_minor_mode_keymaps(Lisp_Object buffer, map_collector& maps)
{
    Lisp_Object rest = symbol_value_seen_from_buffer(symbols.minor_mode_map_alist, buffer);
    gc_protect guard(rest);
    // The list may be circular.
    for (int left = unbox_int(safe_length(rest)); left > 0 && is_cons(rest);
         --left, rest = cdr_of(rest)) {
        quit_check();
        Lisp_Object entry = car_of(rest);
        if (!is_cons(entry) || !is_symbol(car_of(entry)))
            continue;
        Lisp_Object value = symbol_value_seen_from_buffer(car_of(entry), buffer);
        if (value != unbound_marker && value != nil)
            maps.add_if_keymap(cdr_of(entry));
    }
}

static void add_buffer_keymaps(Lisp_Object object, map_collector& maps)
{
    add_minor_mode_keymaps(object, maps);
    if (is<keymap>(as<buffer>(object)->local_keymap))
        maps.add(as<buffer>(object)->local_keymap);
}

static void add_modeline_keymaps(buffer* b, Lisp_Object event, map_collector& maps)
{
    Lisp_Object position = event_modeline_position(event);
    int index = position == nil ? -1 : unbox_int(position) - 1; // padding has position 0
    if (index >= 0 && is_string(b->generated_modeline_string) &&
        index < as_string(b->generated_modeline_string).size)
        add_extent_keymaps_at(b->generated_modeline_string, index, maps);
    Lisp_Object map = symbol_value_seen_from_buffer(symbols.modeline_map, to_lisp(b));
    if (map != unbound_marker && map != nil)
        maps.add(coerce_to_keymap(map, true, true));
}

// A click on an extent's glyph has no position in the text, so the extent is found through the glyph.
static void add_text_keymaps(Lisp_Object buffer, Lisp_Object event, map_collector& maps)
{
    Lisp_Object under_pointer = event_glyph_extent(event), position = event_point(event);
    if (is<extent>(under_pointer))
        add_extent_keymap(as<extent>(under_pointer), maps);
    if (position != nil)
        add_extent_keymaps_at(buffer, unbox_int(position), maps, under_pointer);
}

static void add_button_keymaps(Lisp_Object event, map_collector& maps)
{
    if (is<buffer>(mouse_grabbed_buffer))
        add_buffer_keymaps(mouse_grabbed_buffer, maps);
    Lisp_Object over = event_window(event);
    if (over == nil) {
        if (event_over_toolbar_p(event) != nil)
            maps.add_if_keymap(symbol_value_or_nil(symbols.toolbar_map));
        return;
    }
    Lisp_Object shown = as<window>(over)->shown_buffer;
    if (!is<buffer>(shown))
        return;
    if (event_over_modeline_p(event) != nil)
        add_modeline_keymaps(as<buffer>(shown), event, maps);
    else
        add_text_keymaps(shown, event, maps);
    if (shown != mouse_grabbed_buffer)
        add_buffer_keymaps(shown, maps);
}

static Lisp_Object deciding_event(Lisp_Object event_or_keys)
{
    Lisp_Object last = nil;
    if (is<event>(event_or_keys))
        last = event_chain_last(event_or_keys);
    else if (is_vector(event_or_keys) && as_vector(event_or_keys).size > 0)
        last = as_vector(event_or_keys).contents[as_vector(event_or_keys).size - 1];
    return is<event>(last) ? ensure_live_event(last) : nil;
}

// Stores the active keymaps in ARRAY, but at most MAXIMUM. Returns how many are active, which may be more.
static int relevant_keymaps(Lisp_Object event_or_keys, int maximum, Lisp_Object* array)
{
    map_collector maps{maximum, array};
    Lisp_Object last = deciding_event(event_or_keys);
    Lisp_Object console_object =
        last != nil ? event_console_or_default(last) : selected_console_value;
    Lisp_Object terminal_map = is<console>(console_object)
                                   ? as<console>(console_object)->overriding_terminal_local_map
                                   : nil;
    if (is<keymap>(terminal_map) || is<keymap>(overriding_local_map)) {
        for (Lisp_Object map : {terminal_map, overriding_local_map})
            if (is<keymap>(map))
                maps.add(map);
        return maps.finish();
    }
    event_type_code type = last != nil ? as<event>(last)->type_code : event_type_code::empty;
    if (type == event_type_code::button_press || type == event_type_code::button_release) {
        add_button_keymaps(last, maps);
        return maps.finish();
    }
    if (last != nil)
        add_extent_keymaps_at(to_lisp(current_buffer_record), current_buffer_record->point_char,
                              maps);
    add_buffer_keymaps(to_lisp(current_buffer_record), maps);
    return maps.finish();
}

std::vector<Lisp_Object> all_relevant_keymaps(Lisp_Object event_or_keys)
{
    std::vector<Lisp_Object> maps(100);
    auto fill = [&] {
        gc_protect_array guard(maps.data(), int(maps.size()));
        return relevant_keymaps(event_or_keys, int(maps.size()), maps.data());
    };
    int count = fill();
    if (count > int(maps.size())) {
        maps.resize(size_t(count));
        count = std::min(count, fill());
    }
    maps.resize(size_t(count));
    return maps;
}

// ---- Looking up

// The first INDEX keys lead to the keymap PREFIX. Looks up the other keys there. If the result is a number of keys,
// it counts the first INDEX keys, too.
static Lisp_Object look_up_after(Lisp_Object prefix, const key_data* keys, int count, int index,
                                 bool accept_default)
{
    Lisp_Object result = lookup_keys_in_keymap(prefix, keys + index, count - index, accept_default);
    return is_integer(result) ? box_int(unbox_int(result) + index) : result;
}

// KEYS begin with the meta prefix, such as ESC. If MAP binds ESC to a keymap, the other keys are looked up there.
// Otherwise ESC x is looked up as M-x.
static Lisp_Object look_up_meta_prefix(keymap* map, const key_data* keys, int count,
                                       bool accept_default)
{
    Lisp_Object object = to_lisp(map);
    Lisp_Object own = keymap_lookup_one(object, keys[0], false);
    if (count == 1)
        return own != nil ? own
                          : keymap_lookup_one(
                                object, {box_int(modifier_meta * modifier_keymap_unit), 0}, false);
    if (Lisp_Object prefix = coerce_to_keymap(own, false, true); own != nil && prefix != nil)
        return look_up_after(prefix, keys, count, 1, accept_default);
    if (keys[1].modifiers & modifier_meta)
        return nil;
    key_data with_meta = {keys[1].keysym, keys[1].modifiers | modifier_meta};
    Lisp_Object binding = keymap_lookup_one(object, with_meta, false);
    if (count == 2 || binding == nil)
        return binding;
    Lisp_Object prefix = coerce_to_keymap(binding, false, true);
    return prefix == nil ? nil : look_up_after(prefix, keys, count, 2, accept_default);
}

static Lisp_Object look_up_here(keymap* map, const key_data* keys, int count, bool accept_default)
{
    if (is_meta_prefix(keys[0]))
        return look_up_meta_prefix(map, keys, count, accept_default);
    Lisp_Object binding = keymap_lookup_one(to_lisp(map), keys[0], false);
    if (binding == nil || count == 1)
        return binding;
    Lisp_Object prefix = coerce_to_keymap(binding, false, true);
    return prefix == nil ? box_int(1) : look_up_after(prefix, keys, count, 1, accept_default);
}

Lisp_Object lookup_keys_in_keymap(Lisp_Object start, const key_data* keys, int count,
                                  bool accept_default)
{
    return for_keymap_and_parents(start, [&](keymap* map) {
        Lisp_Object result = look_up_here(map, keys, count, accept_default);
        return result == nil && accept_default ? map->default_binding : result;
    });
}

static std::vector<key_data> keys_of_events(Lisp_Object chain)
{
    std::vector<key_data> keys;
    for (; is<event>(chain); chain = as<event>(chain)->next)
        keys.push_back(key_of_event(as<event>(chain)));
    return keys;
}

// A key that is bound to `undefined' counts as unbound, even if a later keymap binds it.
static Lisp_Object as_binding(Lisp_Object found)
{
    if (found == nil || is_integer(found) || found == symbols.undefined)
        return nil;
    Lisp_Object map = coerce_to_keymap(found, false, true);
    return map != nil ? map : found;
}

static Lisp_Object look_up_in(std::vector<Lisp_Object> maps, const std::vector<key_data>& keys,
                              bool accept_default)
{
    gc_protect_array guard(maps.data(), int(maps.size())); // a keymap may be loaded on the way
    for (Lisp_Object map : maps)
        if (Lisp_Object found =
                lookup_keys_in_keymap(map, keys.data(), int(keys.size()), accept_default);
            found != nil)
            return found;
    return nil;
}

Lisp_Object lookup_key_events(Lisp_Object chain, bool accept_default)
{
    lisp_assert(is<event>(chain));
    return as_binding(
        look_up_in(all_relevant_keymaps(chain), keys_of_events(chain), accept_default));
}

Lisp_Object lookup_in_translation_map(Lisp_Object chain, bool use_key_translation_map)
{
    Lisp_Object map = key_translation_map;
    if (!use_key_translation_map) {
        Lisp_Object c = event_console_or_default(chain);
        map = is<console>(c) ? as<console>(c)->function_key_map : nil;
    }
    map = coerce_to_keymap(map, false, true);
    if (map == nil)
        return nil;
    std::vector<key_data> keys = keys_of_events(chain);
    return as_binding(lookup_keys_in_keymap(map, keys.data(), int(keys.size()), true));
}

std::vector<key_data> keys_from_arg(Lisp_Object sequence)
{
    if (is_integer(sequence) || is_symbol(sequence) || is_cons(sequence) || is<event>(sequence))
        return {parse_key_spec(sequence)};
    while (!is_vector(sequence) && !is_string(sequence))
        sequence = signal_wrong_type_continuable(predicates.sequencep, sequence);
    std::vector<key_data> keys;
    for (int i = 0, count = unbox_int(length(sequence)); i < count; ++i)
        keys.push_back(parse_key_spec(aref(sequence, box_int(i))));
    return keys;
}

// (lookup-key KEYMAP KEYS &optional ACCEPT-DEFAULT)
// Return the binding of KEYS in KEYMAP and its parents, or nil.
// KEYS is a string, a vector or one key. If the first N keys
// are already a complete sequence, return N. With ACCEPT-DEFAULT, the default
// binding of a keymap is used for keys that it does not bind.
static Lisp_Object lookup_key(Lisp_Object map, Lisp_Object keys, Lisp_Object accept_default)
{
    std::vector<key_data> parsed = keys_from_arg(keys);
    if (parsed.empty())
        return nil;
    return lookup_keys_in_keymap(coerce_to_keymap(map, true, true), parsed.data(),
                                 int(parsed.size()), accept_default != nil);
}

// (key-binding KEYS &optional ACCEPT-DEFAULT)
// Return the binding of KEYS in the active keymaps, or nil.
Lisp_Object key_binding(Lisp_Object keys, Lisp_Object accept_default)
{
    // Do this first: it signals an error for deallocated events.
    std::vector<Lisp_Object> maps = all_relevant_keymaps(keys);
    std::vector<key_data> parsed = is<event>(keys) ? keys_of_events(keys) : keys_from_arg(keys);
    if (parsed.empty())
        return nil;
    Lisp_Object found = look_up_in(maps, parsed, accept_default != nil);
    return is_integer(found) ? nil : found;
}

// (current-keymaps &optional EVENT-OR-KEYS)
// Return the active keymaps, in the order in which they are searched.
// With EVENT-OR-KEYS, return those that apply to this event or key sequence.
static Lisp_Object current_keymaps(Lisp_Object event_or_keys)
{
    std::vector<Lisp_Object> maps = all_relevant_keymaps(event_or_keys);
    return list(int(maps.size()), maps.data());
}

// (use-global-map KEYMAP)
// Make KEYMAP the global keymap, which is searched after all others.
static Lisp_Object use_global_map(Lisp_Object map)
{
    global_keymap = coerce_to_keymap(map, true, true);
    return nil;
}

// (use-local-map KEYMAP &optional BUFFER)
// Make KEYMAP, a keymap or nil, the local keymap of BUFFER.
static Lisp_Object use_local_map(Lisp_Object map, Lisp_Object buffer)
{
    struct buffer* b = buffer_from_arg(buffer, false);
    b->local_keymap = map == nil ? nil : coerce_to_keymap(map, true, true);
    return nil;
}

// (current-local-map &optional BUFFER)
// Return the local keymap of BUFFER, or nil.
static Lisp_Object current_local_map(Lisp_Object buffer)
{
    return buffer_from_arg(buffer, false)->local_keymap;
}

// (current-global-map)
// Return the global keymap.
static Lisp_Object current_global_map()
{
    return global_keymap;
}

// (event-matches-key-specifier-p EVENT KEY)
// Return t if EVENT is a press of KEY.
// KEY is a character, a symbol, or a list of modifiers and one of these.
static Lisp_Object event_matches_key_specifier_p(Lisp_Object event, Lisp_Object key)
{
    return box_bool(event_matches_key(as_event(ensure_live_event(event)), key));
}

constinit primitive key_lookup_primitives[] = {
    {"lookup-key", lookup_key, required(2)},
    {"key-binding", key_binding, required(1)},
    {"current-keymaps", current_keymaps, required(0)},
    {"use-global-map", use_global_map},
    {"use-local-map", use_local_map, required(1)},
    {"current-local-map", current_local_map, required(0)},
    {"current-global-map", current_global_map},
    {"event-matches-key-specifier-p", event_matches_key_specifier_p},
};

void define_key_lookup_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(key_lookup_primitives);
}
