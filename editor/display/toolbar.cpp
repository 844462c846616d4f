// Toolbars: the buttons at each side of a frame, their places, and when to draw them. The window
// system draws them. Terminals have none.

#include "display/toolbar.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/start_up_steps.hpp"
#include "display/toolbar_descriptors.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <utility>

constexpr toolbar_position all_positions[] = {toolbar_position::top, toolbar_position::bottom,
                                              toolbar_position::left, toolbar_position::right};

static constinit struct {
    symbol_global toolbar_button_p{"toolbar-button-p"},
        init_toolbar_from_resources{"init-toolbar-from-resources"}, natnum{"natnum"};
} symbols;

static Lisp_Object position_symbol(toolbar_position position)
{
    const symbol_global* names[] = {&shared.top, &shared.bottom, &shared.left, &shared.right};
    return *names[int(position)];
}

static toolbar_position position_argument(Lisp_Object symbol)
{
    for (toolbar_position position : all_positions)
        if (position_symbol(position) == symbol)
            return position;
    signal_error_with_object("Invalid toolbar position", symbol);
}

// ---- The record types

static Lisp_Object mark_toolbar_button(Lisp_Object x, mark_function mark)
{
    const toolbar_button* b = as<toolbar_button>(x);
    for (Lisp_Object field :
         {b->next, b->frame, b->up_glyph, b->down_glyph, b->disabled_glyph, b->cap_up_glyph,
          b->cap_down_glyph, b->cap_disabled_glyph, b->callback, b->enabled_p})
        mark(field);
    return b->help_string;
}

constinit record_type_pair toolbar_button::type{{.type_name = "toolbar-button",
                                                 .mark_method = mark_toolbar_button,
                                                 .fixed_size = sizeof(toolbar_button)}};

static Lisp_Object mark_toolbar_data(Lisp_Object x, mark_function mark)
{
    mark(as<toolbar_data>(x)->last_window);
    mark(as<toolbar_data>(x)->last_buffer);
    return as<toolbar_data>(x)->buttons;
}

constinit record_type_pair toolbar_data::type{{.type_name = "toolbar-data",
                                               .mark_method = mark_toolbar_data,
                                               .fixed_size = sizeof(toolbar_data)}};

// ---- Buttons from their descriptors

static Lisp_Object new_button(frame* f, bool pushright)
{
    toolbar_button* b = new_lcrecord_of<toolbar_button>();
    for (Lisp_Object* field :
         {&b->next, &b->up_glyph, &b->down_glyph, &b->disabled_glyph, &b->cap_up_glyph,
          &b->cap_down_glyph, &b->cap_disabled_glyph, &b->callback, &b->enabled_p, &b->help_string})
        *field = nil;
    b->frame = to_lisp(f);
    b->pushright = pushright;
    b->x = b->y = b->width = b->height = -1;
    b->dirty = true;
    return to_lisp(b);
}

// Set a field that affects how the button looks. If it changes, the button is drawn again.
template <class T> static void set_look(toolbar_button* b, T* field, T value)
{
    if (*field != value) {
        *field = value;
        b->dirty = true;
    }
}

static void make_blank(toolbar_button* b, Lisp_Object descriptor)
{
    toolbar_blank blank = toolbar_blank_of(descriptor);
    set_look(b, &b->blank, true);
    set_look(b, &b->up_glyph, box_bool(blank.raised));
    set_look(b, &b->disabled_glyph, box_bool(!blank.raised));
    set_look(b, &b->down_glyph, blank.size);
    for (Lisp_Object* field : {&b->cap_up_glyph, &b->cap_down_glyph, &b->cap_disabled_glyph,
                               &b->callback, &b->enabled_p, &b->help_string})
        set_look(b, field, nil);
}

static bool is_enabled(Lisp_Object form, buffer* b)
{
    if (form == nil || form == t)
        return form == t;
    Lisp_Object value = eval_in_buffer_trapping_errors("Error in toolbar enabled-p form", b, form);
    return value != nil && value != unbound_marker;
}

static buffer* buffer_of_toolbars(frame* f)
{
    return as<buffer>(as<window>(f->last_nonmini_win)->shown_buffer);
}

static void update_button(frame* f, Lisp_Object x, Lisp_Object descriptor, bool pushright)
{
    toolbar_button* b = as<toolbar_button>(x);
    buffer* text = buffer_of_toolbars(f);
    Lisp_Object* parts = as_vector(descriptor).contents;
    Lisp_Object glyphs = parts[0];
    if (!is_cons(glyphs))
        glyphs = symbol_value_seen_from_buffer(glyphs, to_lisp(text));
    if (!is_cons(glyphs)) {
        make_blank(b, descriptor);
    } else {
        set_look(b, &b->blank, false);
        for (Lisp_Object* field : {&b->up_glyph, &b->down_glyph, &b->disabled_glyph,
                                   &b->cap_up_glyph, &b->cap_down_glyph, &b->cap_disabled_glyph}) {
            // The list can have fewer than six glyphs. If it is the value of a variable, it may have
            // changed since it was checked, and may contain other objects.
            Lisp_Object glyph = is_cons(glyphs) ? car_of(glyphs) : nil;
            set_look(b, field, is_glyph(glyph) ? glyph : nil);
            glyphs = is_cons(glyphs) ? cdr_of(glyphs) : nil;
        }
        b->callback = parts[1];
        set_look(b, &b->enabled_p, parts[2]);
        b->help_string = parts[3];
        set_look(b, &b->enabled, is_enabled(parts[2], text));
    }
    set_look(b, &b->pushright, pushright);
}

// Return the chain of buttons for DESCRIPTORS. It reuses the buttons in OLD, in their order, so
// that only changed buttons are drawn.
static Lisp_Object button_chain(frame* f, Lisp_Object descriptors, Lisp_Object old)
{
    if (!is_list(descriptors))
        signal_error_with_object("toolbar description must be a list", descriptors);
    Lisp_Object first = nil, last = nil, rest = descriptors;
    gc_protect guard(first, old, rest);
    bool pushright = false;
    for (; is_cons(rest); rest = cdr_of(rest)) {
        if (car_of(rest) == nil) {
            if (pushright)
                signal_error_with_object("more than one partition (nil) in toolbar description",
                                         descriptors);
            pushright = true;
            continue;
        }
        Lisp_Object button = old == nil ? new_button(f, pushright) : old;
        old = as<toolbar_button>(button)->next;
        (first == nil ? first : as<toolbar_button>(last)->next) = button;
        last = button;
        update_button(f, button, car_of(rest), pushright);
    }
    if (last != nil)
        as<toolbar_button>(last)->next = nil;
    return first;
}

// ---- The toolbars of a frame

static Lisp_Object& cached_of(window* w, window_value top, toolbar_position position)
{
    return w->cached[int(top) + int(position)];
}

static int wanted_size(frame* f, toolbar_position position)
{
    return shown_toolbar_size(as<window>(f->last_nonmini_win), position);
}

static bool is_up_to_date(frame* f, toolbar_position position)
{
    if (f->toolbar_state[int(position)] == nil)
        return false;
    const toolbar_data* data = as<toolbar_data>(f->toolbar_state[int(position)]);
    return data->last_window == f->last_nonmini_win &&
           data->last_buffer == as<window>(f->last_nonmini_win)->shown_buffer &&
           f->toolbar_px[int(position)] == wanted_size(f, position);
}

static bool shows_buttons(frame* f, toolbar_position position)
{
    Lisp_Object data = f->toolbar_state[int(position)];
    return data != nil && as<toolbar_data>(data)->buttons != nil;
}

static void refresh_toolbar(frame* f, toolbar_position position)
{
    window* w = as<window>(f->last_nonmini_win);
    Lisp_Object& state = f->toolbar_state[int(position)];
    if (state == nil) {
        toolbar_data* data = new_lcrecord_of<toolbar_data>();
        data->last_window = data->last_buffer = data->buttons = nil;
        state = to_lisp(data);
    }
    toolbar_data* data = as<toolbar_data>(state);
    data->buttons =
        wanted_size(f, position) == 0
            ? nil
            : button_chain(f, cached_of(w, window_value::top_toolbar, position), data->buttons);
    data->last_window = to_lisp(w);
    data->last_buffer = w->shown_buffer;
    bool captioned = w->cached[window_value::toolbar_buttons_captioned_p] != nil;
    if (std::exchange(data->captioned, captioned) != captioned)
        for (Lisp_Object b = data->buttons; b != nil; b = as<toolbar_button>(b)->next)
            as<toolbar_button>(b)->dirty = true;
}

void refresh_frame_toolbars(frame* f, bool initial)
{
    bool changed = f->changes & change_bits(change_kind::toolbar);
    for (toolbar_position position : all_positions)
        if (changed || !is_up_to_date(f, position))
            refresh_toolbar(f, position);
    auto has_size_wanted = [f](toolbar_position position) {
        return f->toolbar_px[int(position)] == wanted_size(f, position);
    };
    if (!initial &&
        !std::all_of(std::begin(all_positions), std::end(all_positions), has_size_wanted))
        request_frame_size(f, f->rows, f->cols, false); // this moves the windows
}

void output_frame_toolbars(frame* f)
{
    if (f->has_toolbars()) {
        bool up_to_date = !(f->changes & change_bits(change_kind::toolbar)) &&
                          std::all_of(std::begin(all_positions), std::end(all_positions),
                                      [f](toolbar_position p) { return is_up_to_date(f, p); });
        if (!up_to_date) {
            refresh_frame_toolbars(f, false);
            f->type_ops->toolbar_output_frame_op(f);
        }
    }
    f->changes &= ~change_bits(change_kind::toolbar);
}

void redraw_toolbar_buttons_with_glyph(frame* f, Lisp_Object glyph)
{
    for (Lisp_Object data : f->toolbar_state) {
        Lisp_Object next = data == nil ? nil : as<toolbar_data>(data)->buttons;
        for (; next != nil; next = as<toolbar_button>(next)->next) {
            toolbar_button* b = as<toolbar_button>(next);
            for (Lisp_Object own : {b->up_glyph, b->down_glyph, b->disabled_glyph, b->cap_up_glyph,
                                    b->cap_down_glyph, b->cap_disabled_glyph})
                if (own == glyph) {
                    b->dirty = true;
                    mark_frame_changed(f, change_kind::toolbar);
                }
        }
    }
}

static void init_from_resources(device* d, Lisp_Object locale)
{
    if (d->ops->toolbar_output_frame_op)
        run_device_init_function(symbols.init_toolbar_from_resources, locale);
}

void init_global_toolbars(device* d)
{
    init_from_resources(d, shared.global);
}

void init_device_toolbars(device* d)
{
    init_from_resources(d, to_lisp(d));
}

void setup_frame_toolbar_state(frame* f)
{
    if (!f->has_toolbars())
        return;
    refresh_frame_toolbars(f, true);
    init_from_resources(device_of(f), to_lisp(f));
    if (f->type_ops->toolbar_init_frame_op)
        f->type_ops->toolbar_init_frame_op(f);
}

void release_frame_toolbar_state(frame* f)
{
    if (f->type_ops->toolbar_free_frame_op)
        f->type_ops->toolbar_free_frame_op(f);
}

// ---- Places

toolbar_rectangle frame_toolbar_rectangle(frame* f, toolbar_position position, bool with_border)
{
    auto size = [f](toolbar_position p) { return f->toolbar_px[int(p)]; };
    int own = size(position), thickness = own - with_border;
    int above = size(toolbar_position::top), below = size(toolbar_position::bottom);
    int height = f->px_height - above - below;
    switch (position) {
    case toolbar_position::top:
        return {1, 0, f->px_width - 2, thickness, false};
    case toolbar_position::bottom:
        return {1, f->px_height - own, f->px_width - 2, thickness, false};
    case toolbar_position::left:
        return {1, above, thickness, height - 1, true};
    default:
        return {f->px_width - own, above, thickness, height, true};
    }
}

static bool contains(int left, int top, int width, int height, int x, int y)
{
    return left <= x && x < left + width && top <= y && y < top + height;
}

Lisp_Object toolbar_button_at_pixel(frame* f, int x, int y)
{
    for (toolbar_position position : all_positions) {
        if (f->toolbar_px[int(position)] < 1 || !shows_buttons(f, position))
            continue;
        toolbar_rectangle r = frame_toolbar_rectangle(f, position, false);
        if (!contains(r.x, r.y, r.width, r.height, x, y))
            continue;
        Lisp_Object button = as<toolbar_data>(f->toolbar_state[int(position)])->buttons;
        for (; button != nil; button = as<toolbar_button>(button)->next) {
            const toolbar_button* b = as<toolbar_button>(button);
            if (contains(b->x, b->y, b->width, b->height, x, y))
                return b->blank ? nil : button;
        }
        return nil;
    }
    return nil;
}

Lisp_Object toolbar_button_glyph(window* w, const toolbar_button* b)
{
    auto choose = [b](Lisp_Object up, Lisp_Object down, Lisp_Object disabled) {
        Lisp_Object special = !b->enabled ? disabled : b->down ? down : nil;
        return special != nil ? special : up;
    };
    Lisp_Object glyph = nil;
    if (w->cached[window_value::toolbar_buttons_captioned_p] != nil)
        glyph = choose(b->cap_up_glyph, b->cap_down_glyph, b->cap_disabled_glyph);
    return glyph != nil ? glyph : choose(b->up_glyph, b->down_glyph, b->disabled_glyph);
}

// ---- Buttons in Lisp

static toolbar_button* button_argument(Lisp_Object x)
{
    if (!is<toolbar_button>(x))
        signal_wrong_type(symbols.toolbar_button_p, x);
    return as<toolbar_button>(x);
}

// (toolbar-button-p OBJECT)
// Return t if OBJECT is a toolbar button.
static Lisp_Object toolbar_button_p(Lisp_Object object)
{
    return box_bool(is<toolbar_button>(object));
}

// (toolbar-button-callback BUTTON)
// Return the action of BUTTON: a command or a form.
static Lisp_Object toolbar_button_callback(Lisp_Object x)
{
    return button_argument(x)->callback;
}

// (toolbar-button-help-string BUTTON)
// Return the help text of BUTTON, a string or nil.
static Lisp_Object toolbar_button_help_string(Lisp_Object x)
{
    return button_argument(x)->help_string;
}

// (toolbar-button-enabled-p BUTTON)
// Return t if BUTTON can be pressed.
static Lisp_Object toolbar_button_enabled_p(Lisp_Object x)
{
    return box_bool(button_argument(x)->enabled);
}

// (set-toolbar-button-down-flag BUTTON FLAG)
// Show BUTTON as pressed if FLAG is non-nil, else as released.
// This does not change a disabled button.
static Lisp_Object set_toolbar_button_down_flag(Lisp_Object x, Lisp_Object flag)
{
    toolbar_button* b = button_argument(x);
    bool down = flag != nil;
    if (!b->enabled || b->down == down)
        return nil;
    b->down = down;
    frame* f = as<frame>(b->frame);
    if (f->live() && device_of(f)->live()) {
        b->dirty = true;
        if (f->type_ops->toolbar_output_button_op)
            f->type_ops->toolbar_output_button_op(f, x);
    }
    return nil;
}

// ---- Specifiers

static void toolbars_changed(Lisp_Object, Lisp_Object)
{
    mark_changed_everywhere(change_kind::toolbar);
}

static constinit specifier_type_methods toolbar_type{
    .specifier_type_name = "toolbar",
    .specifier_type_validate = check_toolbar_description,
    .specifier_type_after_change = toolbars_changed};

// The specifiers for the toolbar at one side of frames. At `default-toolbar-position', they fall
// back on `default-toolbar' and the other default specifiers.
struct toolbar_specifiers {
    Lisp_Object toolbar, size, visible_p;
};
static toolbar_specifiers toolbars[4];
static Lisp_Object default_toolbar, default_toolbar_height, default_toolbar_width,
    default_toolbar_visible_p, toolbar_buttons_captioned_p;
static toolbar_position default_position;

constinit forwarded_variable toolbar_variables[] = {
    // The toolbar at `default-toolbar-position': a list of button descriptors.
    // A button is [GLYPHS COMMAND ENABLED-P HELP]. GLYPHS is a list of one to six
    // glyphs: for the released, pressed and disabled button, then the same with
    // captions. It can also be a variable with such a list. The button is enabled if
    // the form ENABLED-P returns non-nil. HELP is a string or nil. A space between
    // buttons is [:style STYLE :size PIXELS]: STYLE is `2D' or `3D', the size is
    // optional. The list can contain one nil: the buttons after it are at the right
    // or lower end of the toolbar. This is a specifier; use `set-specifier' to change
    // it.
    {"default-toolbar", value_kind::const_specifier, &default_toolbar},
    // The toolbar at the top of frames; see `default-toolbar'.
    {"top-toolbar", value_kind::const_specifier, &toolbars[0].toolbar},
    // The toolbar at the bottom of frames; see `default-toolbar'.
    {"bottom-toolbar", value_kind::const_specifier, &toolbars[1].toolbar},
    // The toolbar at the left side of frames; see `default-toolbar'.
    {"left-toolbar", value_kind::const_specifier, &toolbars[2].toolbar},
    // The toolbar at the right side of frames; see `default-toolbar'.
    {"right-toolbar", value_kind::const_specifier, &toolbars[3].toolbar},
    // The height of the default toolbar when it is at the top or the bottom, in pixels.
    {"default-toolbar-height", value_kind::const_specifier, &default_toolbar_height},
    // The width of the default toolbar when it is at the left or the right, in pixels.
    {"default-toolbar-width", value_kind::const_specifier, &default_toolbar_width},
    // The height of the toolbar at the top, in pixels.
    {"top-toolbar-height", value_kind::const_specifier, &toolbars[0].size},
    // The height of the toolbar at the bottom, in pixels.
    {"bottom-toolbar-height", value_kind::const_specifier, &toolbars[1].size},
    // The width of the toolbar at the left, in pixels.
    {"left-toolbar-width", value_kind::const_specifier, &toolbars[2].size},
    // The width of the toolbar at the right, in pixels.
    {"right-toolbar-width", value_kind::const_specifier, &toolbars[3].size},
    // Non-nil means show the default toolbar.
    {"default-toolbar-visible-p", value_kind::const_specifier, &default_toolbar_visible_p},
    // Non-nil means show the toolbar at the top.
    {"top-toolbar-visible-p", value_kind::const_specifier, &toolbars[0].visible_p},
    // Non-nil means show the toolbar at the bottom.
    {"bottom-toolbar-visible-p", value_kind::const_specifier, &toolbars[1].visible_p},
    // Non-nil means show the toolbar at the left.
    {"left-toolbar-visible-p", value_kind::const_specifier, &toolbars[2].visible_p},
    // Non-nil means show the toolbar at the right.
    {"right-toolbar-visible-p", value_kind::const_specifier, &toolbars[3].visible_p},
    // Non-nil means show captions on toolbar buttons.
    {"toolbar-buttons-captioned-p", value_kind::const_specifier, &toolbar_buttons_captioned_p},
};

static toolbar_specifiers& at_default_position()
{
    return toolbars[int(default_position)];
}

static bool is_horizontal(toolbar_position position)
{
    return position == toolbar_position::top || position == toolbar_position::bottom;
}

static Lisp_Object for_every_device(Lisp_Object instantiator)
{
    return list_of_one(cons(nil, instantiator));
}

static void fall_back_on_defaults(toolbar_position position)
{
    const toolbar_specifiers& side = toolbars[int(position)];
    set_specifier_fallback(side.toolbar, default_toolbar);
    set_specifier_fallback(side.size, is_horizontal(position) ? default_toolbar_height
                                                              : default_toolbar_width);
    set_specifier_fallback(side.visible_p, default_toolbar_visible_p);
}

static void fall_back_on_nothing(toolbar_position position)
{
    const toolbar_specifiers& side = toolbars[int(position)];
    set_specifier_fallback(side.toolbar, for_every_device(nil));
    set_specifier_fallback(side.size, for_every_device(box_int(0)));
    set_specifier_fallback(side.visible_p, for_every_device(t));
}

// (set-default-toolbar-position POSITION)
// Show the default toolbar at POSITION: `top', `bottom', `left' or `right'.
// Return POSITION.
static Lisp_Object set_default_toolbar_position(Lisp_Object symbol)
{
    toolbar_position position = position_argument(symbol);
    if (position == default_position)
        return symbol;
    begin_frame_display(); // so that frames change their size only once
    fall_back_on_nothing(default_position);
    fall_back_on_defaults(position);
    default_position = position;
    end_all_frame_displays();
    return symbol;
}

// (default-toolbar-position)
// Return the position of the default toolbar: `top', `bottom', `left' or `right'.
static Lisp_Object default_toolbar_position()
{
    return position_symbol(default_position);
}

// ---- Changes of cached values

static void window_toolbar_changed(Lisp_Object, window*, Lisp_Object)
{
    mark_changed_everywhere(change_kind::toolbar);
}

// Called when `default-toolbar', its size or its visibility changes. The toolbar at the default
// position uses these values if it has none of its own.
template <Lisp_Object toolbar_specifiers::* value, class Place>
static void default_changed(Lisp_Object, Place*, Lisp_Object)
{
    recompute_cached_specifier_everywhere(at_default_position().*value);
    mark_changed_everywhere(change_kind::toolbar);
}

template <int position> static void size_changed(Lisp_Object, frame* f, Lisp_Object old_value)
{
    if (f->type_ops->toolbar_size_changed_op)
        f->type_ops->toolbar_size_changed_op(f, position, old_value);
    mark_changed_everywhere(change_kind::toolbar);
}

template <int position> static void visible_p_changed(Lisp_Object, frame* f, Lisp_Object old_value)
{
    if (f->type_ops->toolbar_visible_changed_op)
        f->type_ops->toolbar_visible_changed_op(f, position, old_value);
    mark_changed_everywhere(change_kind::toolbar);
}

template <int position> static void cache_side()
{
    auto in_window = [](window_value top) { return window_value(int(top) + position); };
    auto in_frame = [](frame_value top) { return frame_value(int(top) + position); };
    const toolbar_specifiers& side = toolbars[position];
    register_specifier_cache_slots(side.toolbar,
                                   {in_window(window_value::top_toolbar), window_toolbar_changed});
    register_specifier_cache_slots(
        side.size, {in_window(window_value::top_toolbar_height), window_cached_spec_changed,
                    in_frame(frame_value::top_toolbar_size), size_changed<position>});
    register_specifier_cache_slots(side.visible_p, {in_window(window_value::top_toolbar_visible_p),
                                                    window_cached_spec_changed,
                                                    in_frame(frame_value::top_toolbar_visible_p),
                                                    visible_p_changed<position>});
}

static void cache_defaults()
{
    using side = toolbar_specifiers;
    register_specifier_cache_slots(
        default_toolbar, {window_value::default_toolbar, default_changed<&side::toolbar>});
    register_specifier_cache_slots(default_toolbar_height, {window_value::default_toolbar_height,
                                                            default_changed<&side::size>,
                                                            frame_value::default_toolbar_height,
                                                            default_changed<&side::size>});
    register_specifier_cache_slots(
        default_toolbar_width, {window_value::default_toolbar_width, default_changed<&side::size>,
                                frame_value::default_toolbar_width, default_changed<&side::size>});
    register_specifier_cache_slots(
        default_toolbar_visible_p,
        {window_value::default_toolbar_visible_p, default_changed<&side::visible_p>,
         frame_value::default_toolbar_visible_p, default_changed<&side::visible_p>});
    register_specifier_cache_slots(
        toolbar_buttons_captioned_p,
        {window_value::toolbar_buttons_captioned_p, window_toolbar_changed});
}

// ---- Start-up

constinit primitive toolbar_primitives[] = {
    {"toolbar-button-p", toolbar_button_p},
    {"toolbar-button-callback", toolbar_button_callback},
    {"toolbar-button-help-string", toolbar_button_help_string},
    {"toolbar-button-enabled-p", toolbar_button_enabled_p},
    {"set-toolbar-button-down-flag", set_toolbar_button_down_flag},
    {"set-default-toolbar-position", set_default_toolbar_position},
    {"default-toolbar-position", default_toolbar_position},
    // (toolbar-specifier-p OBJECT)
    // Return t if OBJECT is a specifier whose values are toolbars.
    {"toolbar-specifier-p", specifier_of_type_p<toolbar_type>},
};

void register_symbols_toolbar()
{
    define_symbol_globals(symbols);
    define_primitives(toolbar_primitives);
    define_toolbar_descriptor_primitives();
}

void register_specifier_types_toolbar()
{
    register_specifier_type(&toolbar_type);
}

void register_variables_toolbar()
{
    default_position = toolbar_position::top;
    provide(shared.toolbar);
}

// Return an instantiator list that gives SIZE on window systems, and 0 on terminals.
static Lisp_Object size_by_console_type(int size)
{
    Lisp_Object sizes = nil;
    if (valid_console_type_p(shared.tty))
        sizes = cons(cons(list_of_one(shared.tty), box_int(0)), sizes);
    if (valid_console_type_p(shared.x))
        sizes = cons(cons(list_of_one(shared.x), box_int(size)), sizes);
    return sizes;
}

static Lisp_Object new_size_specifier(int size)
{
    Lisp_Object specifier = make_specifier(symbols.natnum);
    set_specifier_fallback(specifier, size_by_console_type(size));
    return specifier;
}

void register_late_variables_toolbar()
{
    define_forwarded_variables(toolbar_variables);
    default_toolbar = make_specifier_with_fallback(shared.toolbar, nil);
    default_toolbar_height = new_size_specifier(37);
    default_toolbar_width = new_size_specifier(40);
    default_toolbar_visible_p = make_specifier_with_fallback(shared.boolean, t);
    toolbar_buttons_captioned_p = make_specifier_with_fallback(shared.boolean, t);
    for (toolbar_position position : all_positions) {
        toolbars[int(position)] = {make_specifier(shared.toolbar), make_specifier(symbols.natnum),
                                   make_specifier(shared.boolean)};
        fall_back_on_nothing(position);
    }
    fall_back_on_defaults(default_position);
    cache_defaults();
    cache_side<0>();
    cache_side<1>();
    cache_side<2>();
    cache_side<3>();
}
