// The face cache of a window. It has an element for each face, and one for each combination of
// faces that several extents give to the same text. Each rune (screen_line.hpp) has the index of its
// element.

#include "core/allocate.hpp"
#include "core/lists.hpp"
#include "core/start_up.hpp"
#include "display/color_font.hpp"
#include "display/frame.hpp"
#include "text/extent_fragment.hpp"

#include <algorithm>

// The values of the properties that are not boolean, in the order of face_property.
constexpr Lisp_Object face_cache_element::* value_places[] = {
    &face_cache_element::fg_color, &face_cache_element::bg_color, &face_cache_element::font_inst,
    &face_cache_element::display_table_instance, &face_cache_element::bg_pixmap_instance};

constexpr int property_count = int(face_property::count);

static face_cache_element new_element()
{
    face_cache_element e{};
    e.cached_face = unbound_marker;
    for (auto place : value_places)
        e.*place = unbound_marker;
    return e;
}

// ---- Fonts

static Lisp_Object find_font(face_cache_element& e, window* w)
{
    if (e.cached_face == unbound_marker) {
        for (int index : e.merged_indices) {
            face_cache_font(w, index);
            if ((*w->face_cache)[index].specified_bits & property_bit(face_property::font)) {
                e.specified_bits |= property_bit(face_property::font);
                return (*w->face_cache)[index].font_inst;
            }
        }
        return to_lisp(face_cache_font(w, default_face_index));
    }
    Lisp_Object domain = to_lisp(w);
    Lisp_Object font = instantiate_face_property(e.cached_face, face_property::font, nil, domain,
                                                 errb_mode::quiet, true, 0);
    if (font != unbound_marker || e.cached_face == default_face_object)
        e.specified_bits |= property_bit(face_property::font);
    if (font == unbound_marker)
        font = instantiate_face_property(e.cached_face, face_property::font, nil, domain,
                                         errb_mode::quiet, false, 0);
    return font;
}

static void refresh_font(face_cache_element& e, window* w)
{
    if (e.font_inst != unbound_marker && e.font_current)
        return;
    Lisp_Object font = find_font(e, w);
    if (e.font_inst != unbound_marker && e.font_inst != font)
        e.changed = true;
    e.font_inst = font;
    e.font_current = true;
}

font_instance* face_cache_font(window* w, int index)
{
    // Work on a copy: refresh_font may add elements to the cache, which can move the others.
    face_cache_element e = (*w->face_cache)[index];
    refresh_font(e, w);
    (*w->face_cache)[index] = e;
    return as<font_instance>(e.font_inst);
}

// ---- Single faces

static void refresh_property(face_cache_element& e, window* w, face_property property)
{
    Lisp_Object specifier = face_spec(e.cached_face, property), domain = to_lisp(w);
    auto instance = [&](bool no_fallback) {
        return instantiate_specifier(specifier, unbound_marker, domain, errb_mode::quiet, true,
                                     no_fallback, 0);
    };
    Lisp_Object value = instance(true);
    bool specified = value != unbound_marker;
    if (!specified)
        value = instance(false);
    if (is_boolean_property(property)) {
        uint8_t bit = attribute_of(property);
        uint8_t attributes = value == t ? e.attribute_bits | bit : e.attribute_bits & ~bit;
        e.changed |= attributes != e.attribute_bits;
        e.attribute_bits = attributes;
    } else {
        Lisp_Object& place = e.*value_places[int(property)];
        e.changed |= value != place;
        place = value;
        specified |= e.cached_face == default_face_object;
    }
    if (specified)
        e.specified_bits |= property_bit(property);
}

static void refresh_element(face_cache_element& e, window* w, Lisp_Object face)
{
    if (e.cached_face == face && !(as<::face>(face)->face_flags & 1)) {
        e.updated = true;
        return;
    }
    e.cached_face = face;
    e.specified_bits = 0;
    e.font_current = false;
    for (int i = 0; i < property_count; ++i)
        if (face_property(i) != face_property::font)
            refresh_property(e, w, face_property(i));
    refresh_font(e, w);
    e.updated = true;
}

int face_cache_index_for_face(window* w, Lisp_Object face)
{
    if (noninteractive)
        return 0;
    face_cache& cache = *w->face_cache;
    if (cache.cur == 0 && face != default_face_object)
        reset_face_cache(w); // puts the default and modeline faces first
    int index = 0;
    while (index < cache.cur && cache[index].cached_face != face)
        ++index;
    if (index < cache.cur && cache[index].updated)
        return index;
    bool known = index < cache.cur;
    face_cache_element e = known ? cache[index] : new_element();
    refresh_element(e, w, face);
    if (known)
        cache[index] = e;
    else
        cache.append(e);
    return known ? index : cache.cur - 1;
}

// ---- Merged faces

// Add to E the properties of FROM that E lacks.
static void merge_element(face_cache_element& e, const face_cache_element& from)
{
    int taken = from.specified_bits & ~e.specified_bits;
    for (int i = 0; i < property_count; ++i) {
        if (!(taken & property_bit(face_property(i))))
            continue;
        if (is_boolean_property(face_property(i)))
            e.attribute_bits |= from.attribute_bits & attribute_of(face_property(i));
        else
            e.*value_places[i] = from.*value_places[i];
    }
    e.specified_bits |= uint16_t(taken);
}

static int find_merged_element(const face_cache& cache, const Dynarr<int>& indices)
{
    for (int i = 0; i < cache.cur; ++i) {
        const face_cache_element& e = cache[i];
        if (e.cached_face == unbound_marker && e.merged_indices.cur == indices.cur &&
            std::equal(indices.begin(), indices.end(), e.merged_indices.begin()))
            return i;
    }
    return -1;
}

static int merged_element_index(window* w, const Dynarr<int>& indices)
{
    face_cache& cache = *w->face_cache;
    int known = find_merged_element(cache, indices);
    if (known >= 0)
        return known;
    face_cache_element e = new_element();
    e.merged_indices.append(indices.data, indices.cur);
    for (int index : indices)
        merge_element(e, cache[index]);
    merge_element(e, cache[default_face_index]);
    e.changed = e.updated = true;
    cache.append(e);
    return cache.cur - 1;
}

int face_cache_index_for_extents(window* w, extent_span_view* view)
{
    if (noninteractive || view->faces.cur == 0)
        return default_face_index;
    static constinit Dynarr<int> indices;
    indices.clear();
    auto add = [&](Lisp_Object x) {
        if (is<face>(x))
            indices.append(face_cache_index_for_face(w, x));
    };
    for (int i = view->faces.cur - 1; i >= 0; --i) {
        Lisp_Object faces = view->faces[i].face;
        add(faces);
        for (; is_cons(faces); faces = cdr_of(faces))
            add(car_of(faces));
    }
    if (indices.cur == 0)
        return default_face_index;
    // Update the default face, from which merged faces take missing properties.
    face_cache_index_for_face(w, default_face_object);
    return merged_element_index(w, indices);
}

// ---- The cache as a whole

static void empty_face_cache(face_cache* cache)
{
    for (face_cache_element& e : *cache)
        checked_free(e.merged_indices.data);
    cache->clear();
}

void free_face_cache(face_cache* cache)
{
    empty_face_cache(cache);
    dynarr_destroy(cache);
}

void reset_face_cache(window* w)
{
    empty_face_cache(w->face_cache);
    face_cache_index_for_face(w, default_face_object);
    face_cache_index_for_face(w, modeline_face_object);
    frame_of(w)->face_cache_reset = true;
}

void mark_face_cache_not_updated(window* w)
{
    for (face_cache_element& e : *w->face_cache)
        e.updated = e.font_current = false;
}

void mark_face_cache_clean(window* w)
{
    for (face_cache_element& e : *w->face_cache)
        e.changed = false;
}

void mark_face_cache(face_cache* cache, mark_function mark)
{
    for (face_cache_element& e : *cache) {
        mark(e.cached_face);
        for (auto place : value_places)
            mark(e.*place);
    }
}

// ---- The size of characters

void default_face_metrics(Lisp_Object domain, int* ascent, int* descent, int* height, int* width,
                          bool* proportional)
{
    auto answer = [&](int a, int d, int h, int w, bool p) {
        if (ascent)
            *ascent = a;
        if (descent)
            *descent = d;
        if (height)
            *height = h;
        if (width)
            *width = w;
        if (proportional)
            *proportional = p;
    };
    if (noninteractive)
        return answer(1, 0, 1, 1, false);
    const font_instance* font;
    if (is<window>(domain)) {
        window* w = as<window>(domain);
        if (w->face_cache->cur == 0)
            reset_face_cache(w);
        font = face_cache_font(w, default_face_index);
    } else {
        font = as<font_instance>(instantiate_face_property(
            default_face_object, face_property::font, nil, domain, errb_mode::quiet, false, 0));
    }
    answer(font->ascent_px, font->descent_px, font->height_px, font->width_px,
           font->is_proportional);
}

void default_face_char_metrics(Lisp_Object domain, int* height, int* width)
{
    default_face_metrics(domain, nullptr, nullptr, height, width, nullptr);
}

// ---- New devices and frames

static constinit struct {
    symbol_global global_faces{"init-global-faces"}, device_faces{"init-device-faces"},
        frame_faces{"init-frame-faces"};
} initializers;

void define_face_cache_symbols()
{
    define_symbol_globals(initializers);
}

void init_global_faces()
{
    if (initialized && !noninteractive)
        run_device_init_function(initializers.global_faces, nil);
}

void init_device_faces(device* d)
{
    if (initialized)
        run_device_init_function(initializers.device_faces, to_lisp(d));
}

void init_frame_faces(frame* f)
{
    if (initialized)
        run_device_init_function(initializers.frame_faces, to_lisp(f));
}
