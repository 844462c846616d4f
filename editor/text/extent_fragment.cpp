#include "text/extent_fragment.hpp"

#include "core/lists.hpp"
#include "core/services.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/extent_list.hpp"
#include "text/extent_map.hpp"
#include "text/text.hpp"

extent_span_view* new_extent_fragment(Lisp_Object object, Lisp_Object frame)
{
    auto* view = static_cast<extent_span_view*>(checked_malloc_zeroed(sizeof(extent_span_view)));
    view->object = object;
    view->frame = frame;
    return view;
}

void free_extent_fragment(extent_span_view* view)
{
    checked_free(view->faces.data);
    checked_free(view->begin_glyphs.data);
    checked_free(view->end_glyphs.data);
    checked_free(view);
}

// ---- Invisible text

// VALUE is an extent's `invisible' property, SPEC a `buffer-invisibility-spec'. Calls MATCH with each element
// of SPEC that names VALUE or one of VALUE's elements, until MATCH returns true.
template <class Match>
static bool any_naming_element(Lisp_Object value, Lisp_Object spec, Match match)
{
    auto names = [&](Lisp_Object name) {
        for (Lisp_Object rest = spec; is_cons(rest); rest = cdr_of(rest)) {
            Lisp_Object element = car_of(rest);
            if ((element == name || (is_cons(element) && car_of(element) == name)) &&
                match(element))
                return true;
        }
        return false;
    };
    if (names(value))
        return true;
    for (; is_cons(value); value = cdr_of(value))
        if (names(car_of(value)))
            return true;
    return false;
}

bool is_hidden(Lisp_Object value, Lisp_Object spec)
{
    return spec == t || any_naming_element(value, spec, [](Lisp_Object) { return true; });
}

// The first matching element of the form (NAME . ELLIPSIS) decides.
static bool wants_ellipsis(Lisp_Object value, Lisp_Object spec)
{
    bool wanted = false;
    any_naming_element(value, spec, [&](Lisp_Object element) {
        wanted = is_cons(element) && cdr_of(element) != nil;
        return is_cons(element);
    });
    return wanted;
}

static void note_invisibility(extent_span_view* view, Lisp_Object value)
{
    auto& flags = view->flags;
    if (value == nil)
        return;
    if (!is<buffer>(view->object)) {
        flags.invisible = true;
        return;
    }
    Lisp_Object spec = as<buffer>(view->object)->invisibility_spec;
    if (!is_hidden(value, spec))
        return;
    flags.invisible = true;
    if (!flags.ellipses_pending && wants_ellipsis(value, spec))
        flags.invisible_ellipses = true;
}

static void begin_next_position(extent_span_view* view)
{
    auto& flags = view->flags;
    flags.previously_invisible = flags.invisible;
    if (!flags.invisible)
        flags.ellipses_pending = false;
    else if (flags.invisible_ellipses)
        flags.ellipses_pending = true;
    flags.invisible = flags.invisible_ellipses = false;
}

// ---- Glyphs and faces

static void add_glyph(Dynarr<glyph_block>& glyphs, Lisp_Object glyph, const extent* e)
{
    if (glyph != nil)
        glyphs.append({glyph, to_lisp(e)});
}

// Inserts FACE after all faces with the same or a lower priority.
static void add_face(extent_span_view* view, Lisp_Object face, int priority)
{
    if (face == nil)
        return;
    int place = view->faces.cur;
    while (place > 0 && view->faces[place - 1].priority > priority)
        --place;
    extent_span_view::covering_face element{face, priority};
    dynarr_insert_range(&view->faces, &element, 1, place);
}

static void add_covering_extent(extent_span_view* view, const extent* e)
{
    const extent* root = extent_root_ancestor(e);
    const extent_auxiliary& aux = extent_aux(root);
    note_invisibility(view, aux.invisible);
    add_face(view, root->face, aux.priority);
    if (to_lisp(e) == highlighted_extent_memo)
        add_face(view, aux.mouse_face, mouse_highlight_priority);
}

int update_extent_fragment(window* w, extent_span_view* view, int position)
{
    view->faces.clear();
    view->begin_glyphs.clear();
    view->end_glyphs.clear();
    begin_next_position(view);
    view->pos = position;
    view->end = extent_next_change(view->object, position, false);

    if (extent_info* info = object_extent_info(view->object)) {
        int place = position_to_memory_index(view->object, position);
        const extent_order_list& here = extent_stack_move(*info, place);
        for (int i = 0; i < here.size(); ++i) {
            const extent *e = here.start_order[i], *ending = here.end_order[i];
            if (e->start == place)
                add_glyph(view->begin_glyphs, root_aux(e).begin_glyph, e);
            if (ending->end == place)
                add_glyph(view->end_glyphs, root_aux(ending).end_glyph, ending);
            if (e->end > place)
                add_covering_extent(view, e);
        }
    }
    return face_cache_index_for_extents(w, view);
}
