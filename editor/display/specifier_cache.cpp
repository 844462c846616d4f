// Caches the values of some specifiers in every window or frame, for redisplay. Every change of a
// specification updates them at once.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/define.hpp"
#include "core/lists.hpp"
#include "display/frame.hpp"
#include "display/specifier_locales.hpp"

static Lisp_Object cached_specifiers; // the newest first

template <class Place, class Slot, class Changed>
static void recompute(Lisp_Object x, Place* place, Slot slot, Changed changed)
{
    if (slot == Slot::none)
        return;
    Lisp_Object value =
        instantiate_specifier(x, unbound_marker, to_lisp(place), errb_mode::warn, false, false, 0);
    Lisp_Object old_value = place->cached[slot];
    if (value == old_value)
        return;
    place->cached[slot] = value;
    gc_protect guard(old_value);
    if (changed)
        changed(x, place, old_value);
}

static void recompute_in_window(Lisp_Object x, window* w)
{
    const specifier_cache_slots& slots = *as<specifier>(x)->cache_slots;
    recompute(x, w, slots.window_slot, slots.window_changed);
}

static void recompute_in_frame(Lisp_Object x, frame* f)
{
    const specifier_cache_slots& slots = *as<specifier>(x)->cache_slots;
    recompute(x, f, slots.frame_slot, slots.frame_changed);
}

void recompute_window_specifier_caches(window* w)
{
    for (Lisp_Object rest = cached_specifiers; is_cons(rest); rest = cdr_of(rest))
        recompute_in_window(car_of(rest), w);
}

void recompute_frame_specifier_caches(frame* f)
{
    for (Lisp_Object rest = cached_specifiers; is_cons(rest); rest = cdr_of(rest))
        recompute_in_frame(car_of(rest), f);
}

void recompute_cached_specifier_everywhere(Lisp_Object x)
{
    const specifier_cache_slots* slots = as<specifier>(x)->cache_slots;
    if (!slots)
        return;
    if (slots->window_slot != window_value::none)
        for_every_frame(
            [&](frame* f) { for_each_window(f, [&](window* w) { recompute_in_window(x, w); }); });
    if (slots->frame_slot != frame_value::none)
        for_every_frame([&](frame* f) { recompute_in_frame(x, f); });
}

void register_specifier_cache_slots(Lisp_Object x, const specifier_cache_slots& slots)
{
    specifier* s = as<specifier>(x);
    if (!s->cache_slots)
        s->cache_slots =
            static_cast<specifier_cache_slots*>(checked_malloc(sizeof(specifier_cache_slots)));
    *s->cache_slots = slots;
    if (memq_unchecked(x, cached_specifiers) == nil)
        cached_specifiers = cons(x, cached_specifiers);
    recompute_cached_specifier_everywhere(x);
}

Lisp_Object make_cached_specifier(Lisp_Object type, Lisp_Object fallback_value,
                                  const specifier_cache_slots& slots)
{
    Lisp_Object specifier = make_specifier_with_fallback(type, fallback_value);
    register_specifier_cache_slots(specifier, slots);
    return specifier;
}

// (set-specifier-dirty-flag SPECIFIER)
// Update the cached values of SPECIFIER everywhere.
// This is needed only if the value depends on something else that has changed,
// for example if `define-specifier-tag' gave a tag another predicate.
static Lisp_Object set_specifier_dirty_flag(Lisp_Object x)
{
    specifier_argument(x);
    recompute_cached_specifier_everywhere(x);
    return nil;
}

constinit primitive cache_primitives[] = {
    {"set-specifier-dirty-flag", set_specifier_dirty_flag},
};

void define_specifier_cache_primitives()
{
    cached_specifiers = nil;
    register_static_root(&cached_specifiers);
    define_primitives(cache_primitives);
}
