// Specifiers: display properties that can have a different value in each window, frame or device. A
// specification for a buffer takes precedence over those for the window, its frame and its device,
// and over the global one. Each specification is a list with elements (TAG-SET . INSTANTIATOR).
#pragma once

#include "core/errors.hpp"
#include "core/object.hpp"

#include <cstddef>

struct device;
struct frame;
struct window;

struct specifier_type_methods {
    const char* specifier_type_name;
    int specifier_type_extra_data_size = 0; // number of values in type_data, which are nil at first
    // Signals an error if the instantiator is invalid. Null: all are valid.
    void (*specifier_type_validate)(Lisp_Object instantiator) = nullptr;
    void (*specifier_type_validate_matchspec)(Lisp_Object matchspec) = nullptr;
    // Returns the value of an instantiator in DOMAIN. Null: the instantiator itself is the value.
    Lisp_Object (*specifier_type_instantiate)(Lisp_Object specifier, Lisp_Object matchspec,
                                              Lisp_Object domain, Lisp_Object instantiator,
                                              int depth) = nullptr;
    // Returns a list of the pairs (TAG_SET . INSTANTIATOR) to store, or t to store the arguments unchanged.
    // Null: the arguments are always stored unchanged.
    Lisp_Object (*specifier_type_going_to_add)(Lisp_Object specifier, Lisp_Object locale,
                                               Lisp_Object tag_set,
                                               Lisp_Object instantiator) = nullptr;
    void (*specifier_type_after_change)(Lisp_Object specifier, Lisp_Object locale) = nullptr;
    Lisp_Object specifier_type_symbol{0}; // filled in at start-up
};

// Values of specifiers that every window or frame caches. Changing the specifier updates them.
enum class window_value {
    current_display_table,
    modeline_shadow_thickness,
    has_modeline_p,
    scrollbar_width,
    scrollbar_height,
    scrollbar_pointer_glyph,
    top_toolbar, // here and below, the four positions are in this order
    bottom_toolbar,
    left_toolbar,
    right_toolbar,
    top_toolbar_height,
    bottom_toolbar_height,
    left_toolbar_width,
    right_toolbar_width,
    top_toolbar_visible_p,
    bottom_toolbar_visible_p,
    left_toolbar_visible_p,
    right_toolbar_visible_p,
    toolbar_buttons_captioned_p,
    default_toolbar,
    default_toolbar_width,
    default_toolbar_height,
    default_toolbar_visible_p,
    left_margin_width,
    right_margin_width,
    minimum_line_ascent,
    minimum_line_descent,
    use_left_overflow,
    use_right_overflow,
    menubar_visible_p,
    text_cursor_visible_p,
    count,
    none = -1,
};
enum class frame_value {
    menubar_visible_p,
    scrollbar_width,
    scrollbar_height,
    default_toolbar_width,
    default_toolbar_height,
    default_toolbar_visible_p,
    top_toolbar_size,
    bottom_toolbar_size,
    left_toolbar_size,
    right_toolbar_size,
    top_toolbar_visible_p,
    bottom_toolbar_visible_p,
    left_toolbar_visible_p,
    right_toolbar_visible_p,
    count,
    none = -1,
};

template <class Key> struct cached_values {
    Lisp_Object values[int(Key::count)];
    Lisp_Object& operator[](Key key) { return values[int(key)]; }
    Lisp_Object& operator[](int key) { return values[key]; }
};

struct specifier_cache_slots {
    window_value window_slot;
    void (*window_changed)(Lisp_Object specifier, window* w, Lisp_Object old_value);
    frame_value frame_slot = frame_value::none;
    void (*frame_changed)(Lisp_Object specifier, frame* f, Lisp_Object old_value) = nullptr;
};

struct specifier : lcrecord_head {
    const specifier_type_methods* type_methods;
    Lisp_Object chain_next; // the specifier made before this one
    Lisp_Object global_inst_list;
    Lisp_Object device_locale_alist, frame_locale_alist;
    Lisp_Object window_locale_list; // a weak list
    Lisp_Object buffer_locale_alist;
    specifier_cache_slots* cache_slots; // null when no values are cached
    Lisp_Object fallback_value; // nil, a specifier of the same type, or an instantiator list
    Lisp_Object type_data[];
    static record_type_pair type;
};

// ---- Specifiers (specifier.cpp, specifications.cpp)

void register_specifier_type(specifier_type_methods* methods);
template <const specifier_type_methods& type> Lisp_Object specifier_of_type_p(Lisp_Object x)
{
    return box_bool(is<specifier>(x) && as<specifier>(x)->type_methods == &type);
}
specifier* specifier_argument(Lisp_Object x);
Lisp_Object make_specifier(Lisp_Object type);
Lisp_Object new_specifier(const specifier_type_methods& methods);
void set_specifier_fallback(Lisp_Object specifier, Lisp_Object fallback);
Lisp_Object make_specifier_with_fallback(Lisp_Object type, Lisp_Object value);
// These are also Lisp functions. The comments at their definitions describe the arguments.
Lisp_Object add_spec_to_specifier(Lisp_Object specifier, Lisp_Object instantiator,
                                  Lisp_Object locale, Lisp_Object tag_set, Lisp_Object how_to_add);
Lisp_Object remove_specifier(Lisp_Object specifier, Lisp_Object locale, Lisp_Object tag_set,
                             Lisp_Object exact_p);
Lisp_Object copy_specifier(Lisp_Object specifier, Lisp_Object destination, Lisp_Object locale,
                           Lisp_Object tag_set, Lisp_Object exact_p, Lisp_Object how_to_add);
// Return whether PREDICATE is true for any instantiator of SPECIFIER, in any locale.
bool some_instantiator(Lisp_Object specifier,
                       bool (*predicate)(Lisp_Object instantiator, Lisp_Object argument),
                       Lisp_Object argument);

enum class how_to_add {
    prepend,
    append,
    remove_tag_set_prepend,
    remove_tag_set_append,
    remove_locale,
    remove_locale_type,
    remove_all,
};
// These signal an error if the argument is invalid.
how_to_add how_to_add_code(Lisp_Object flag);
Lisp_Object resolve_locale_list_arg(Lisp_Object locale);
Lisp_Object resolve_tag_set_arg(Lisp_Object tag_set); // returns the canonical form
Lisp_Object resolve_domain_arg(Lisp_Object domain);   // nil: the selected window

errb_mode error_behavior_from_lisp(Lisp_Object no_error); // nil: signal; t: quiet; else warn
Lisp_Object error_behavior_to_lisp(errb_mode errb);

// ---- Values (specifier_instancing.cpp)

// Return the value of a specifier in DOMAIN (a window, frame or device), or the unbound marker if
// there is none. If no MATCHSPEC is needed, pass the unbound marker.
Lisp_Object instantiate_specifier(Lisp_Object specifier, Lisp_Object matchspec, Lisp_Object domain,
                                  errb_mode errb, bool no_quit, bool no_fallback, int depth);
inline Lisp_Object instantiate_specifier_quietly(Lisp_Object specifier, Lisp_Object domain)
{
    return instantiate_specifier(specifier, unbound_marker, domain, errb_mode::quiet, false, false,
                                 0);
}
device* domain_device(Lisp_Object domain);

// ---- Values cached in windows and frames (specifier_cache.cpp)

void register_specifier_cache_slots(Lisp_Object specifier, const specifier_cache_slots& slots);
Lisp_Object make_cached_specifier(Lisp_Object type, Lisp_Object fallback_value,
                                  const specifier_cache_slots& slots);
void recompute_window_specifier_caches(window* w);
void recompute_frame_specifier_caches(frame* f);
void recompute_cached_specifier_everywhere(Lisp_Object specifier);

// ---- Tags (specifier_tags.cpp)

void compute_device_tag_matches(device* d); // for a new device; calls the tags' predicates
bool device_matches_tag_set(Lisp_Object device, Lisp_Object tag_set);
bool tag_set_valid_p(Lisp_Object tag_set);
Lisp_Object canonical_tag_set(Lisp_Object tag_set);
