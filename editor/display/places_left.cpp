// Several people may edit one text. Who comes back to it goes on where he has left it, not where a
// neighbour has been since.
//
// A buffer has one point of its own: where the window was that gave it up last. So its `places_left'
// tell where the user of each console was when he did so, the last one first.

#include "core/lists.hpp"
#include "display/frame.hpp"
#include "display/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/marker.hpp"

#include <algorithm>

static Lisp_Object console_of(const window* w)
{
    return to_lisp(console_of(frame_of(w)));
}

void note_place_left(buffer* b, const window* w)
{
    if (w->is_minibuffer())
        return;
    Lisp_Object place = assq_unchecked(console_of(w), b->places_left);
    if (place == nil)
        place = cons(console_of(w), make_marker());
    if (b->places_left == nil || car_of(b->places_left) != place) {
        Lisp_Object places = nil;
        for (Lisp_Object rest = b->places_left; rest != nil; rest = cdr_of(rest))
            if (car_of(rest) != place && as<console>(car_of(car_of(rest)))->live())
                places = cons(car_of(rest), places);
        b->places_left = cons(place, places);
    }
    set_marker(cdr_of(place), box_int(b->point_char), to_lisp(b));
}

// Whose user is at point of B; nil: a program has moved it, for who is going to see it.
static Lisp_Object console_at_point(const buffer* b)
{
    Lisp_Object selected = selected_window_or_nil();
    if (selected != nil && as<window>(selected)->shown_buffer == to_lisp(b))
        return console_of(as<window>(selected));
    Lisp_Object last = car(b->places_left);
    return last != nil && marker_char_pos(as<marker>(cdr_of(last))) == b->point_char ? car_of(last)
                                                                                     : nil;
}

int place_to_return_to(buffer* b, const window* w)
{
    Lisp_Object own = assq_unchecked(console_of(w), b->places_left), there = console_at_point(b);
    if (own == nil || there == nil || there == console_of(w))
        return b->point_char;
    return std::clamp(marker_char_pos(as<marker>(cdr_of(own))), b->begv_char, b->zv_char);
}

// (places-in-text BUFFER)
// Return the markers that tell where BUFFER was left, and where the windows are that show it.
// That of the selected window is not up to date.
static Lisp_Object places_in_text(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    Lisp_Object places = nil;
    for (Lisp_Object rest = b->places_left; rest != nil; rest = cdr_of(rest))
        places = cons(cdr_of(car_of(rest)), places);
    for_every_frame([&](frame* f) {
        for_each_window(f, [&](window* w) {
            if (w->shown_buffer == to_lisp(b))
                places = cons(w->point_marks[CURRENT_LINES], places);
        });
    });
    return places;
}

constinit primitive place_primitives[] = {
    {"places-in-text", places_in_text},
};

void define_place_primitives()
{
    define_primitives(place_primitives);
}
