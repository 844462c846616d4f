// Scrollbars on X displays: their widgets, and the commands that they run.

#include "x11/x_scrollbar.hpp"

#include "core/allocate.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "display/scrollbar.hpp"
#include "text/marker.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/scrollbar_widget.hpp"
#include "widgets/xzw_backend.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_menu.hpp"

#include <algorithm>
#include <string>
#include <utility>

// The position of the thumb when it was last at rest, and the window start at that time.
struct drag_origin {
    int value; // below 0: not known
    int window_start;

    bool operator==(const drag_origin&) const = default;
};

struct x_scrollbar_data {
    int id;
    char* name;
    Widget widget;
    wlib_scrollbar_values values;
    drag_origin origin;
    bool changed;     // since the widget was updated
    bool has_backing; // keep_picture was called
};

static x_scrollbar_data* x_data(const window_scrollbar_record* s)
{
    return static_cast<x_scrollbar_data*>(s->data);
}

static bool x_slider_size_frozen, x_vertical_drag_active; // false unless the thumb is dragged
static int dragged_id;                                    // the scrollbar that is dragged, or 0

static void begin_drag(int id, bool is_vertical)
{
    dragged_id = id;
    x_slider_size_frozen = true;
    x_vertical_drag_active = is_vertical;
}

static void end_drag()
{
    dragged_id = 0;
    x_slider_size_frozen = x_vertical_drag_active = false;
}

static constinit struct {
    symbol_global line_up{"scrollbar-line-up"}, line_down{"scrollbar-line-down"},
        page_up{"scrollbar-page-up"}, page_down{"scrollbar-page-down"},
        vertical_drag{"scrollbar-vertical-drag"}, to_top{"scrollbar-to-top"},
        to_bottom{"scrollbar-to-bottom"};
    symbol_global char_left{"scrollbar-char-left"}, char_right{"scrollbar-char-right"},
        page_left{"scrollbar-page-left"}, page_right{"scrollbar-page-right"},
        horizontal_drag{"scrollbar-horizontal-drag"}, to_left{"scrollbar-to-left"},
        to_right{"scrollbar-to-right"};
} symbols;

// ---- All scrollbars of a frame

template <class Function> static void for_each_shown_scrollbar(const window* w, Function function)
{
    for (const window_scrollbar_record* s : {w->vertical_scrollbar, w->horizontal_scrollbar})
        if (s && XtIsManaged(x_data(s)->widget) && XtIsRealized(x_data(s)->widget))
            function(x_data(s)->widget);
}

bool x_window_is_scrollbar_widget(frame* f, Window searched)
{
    if (!is_x_frame(f))
        return false;
    bool found = false;
    for_each_window(f, [&](const window* w) {
        for_each_shown_scrollbar(w, [&](Widget widget) { found |= XtWindow(widget) == searched; });
    });
    return found;
}

void x_update_frame_scrollbars(frame* f)
{
    for_each_window(f, [](window* w) { refresh_window_scrollbars(w, true); });
}

static void apply_pointer(window* w, Widget widget)
{
    Lisp_Object pointer = w->cached[window_value::scrollbar_pointer_glyph];
    if (!is<image_instance>(pointer) ||
        as<image_instance>(pointer)->instance_type != image_type::pointer)
        return;
    XDefineCursor(XtDisplay(widget), XtWindow(widget), x_data(as<image_instance>(pointer))->cursor);
    XSync(XtDisplay(widget), False);
}

static void x_scrollbar_pointer_changed(window* w)
{
    for_each_shown_scrollbar(w, [=](Widget widget) { apply_pointer(w, widget); });
}

// ---- User actions

struct used_scrollbar {
    window* w;
    x_scrollbar_data* data;
};

// Finds the scrollbar with the number ID, and its window. Both are null if the window was deleted.
static used_scrollbar find_scrollbar(Widget widget, int id)
{
    device* d = x_device_from_display(XtDisplay(widget));
    used_scrollbar found{};
    frame* f = x_frame_of_any_window(d, XtWindow(widget));
    if (!f)
        return found;
    for_each_window(f, [&](window* w) {
        for (const window_scrollbar_record* s : {w->vertical_scrollbar, w->horizontal_scrollbar})
            if (s && x_data(s)->id == id)
                found = {w, x_data(s)};
    });
    x_take_time_from_toolkit(d);
    return found;
}

static drag_origin origin_now(window* w, int value)
{
    return {value, unbox_int(window_start(to_lisp(w)))};
}

// Return the window start after the thumb was dragged from ORIGIN to VALUE. Interpolate between the window start at
// ORIGIN and the beginning or the end of the buffer, so that the text does not jump when a drag begins.
static int start_for_drag(const wlib_scrollbar_values& v, const drag_origin& origin, int value)
{
    double start = origin.window_start;
    if (value == origin.value - 1) // the same position, rounded down by the widget
        return origin.window_start;
    if (value < origin.value)
        start = origin.value <= v.minimum
                    ? v.minimum
                    : v.minimum + (double(value) - v.minimum) * (start - v.minimum) /
                                      (double(origin.value) - v.minimum);
    else if (int last = v.maximum - v.slider_size; origin.value < last)
        start +=
            (double(value) - origin.value) * (v.maximum - start) / (double(last) - origin.value);
    return std::max(std::min(int(start), v.maximum - 1), v.minimum);
}

static void queue(const window* w, Lisp_Object command, Lisp_Object object)
{
    x_queue_user_event(to_lisp(w), command, object);
}

template <bool vertical> static void x_scrollbar_callback(Widget widget, int id, void* call_data)
{
    auto [w, data] = find_scrollbar(widget, id);
    const auto* event = static_cast<wlib_scroll_event*>(call_data);
    if (!w)
        return;
    Lisp_Object window = to_lisp(w);
    switch (event->action) {
    case wlib_scroll_action::line_back:
        return queue(w, vertical ? symbols.line_up : symbols.char_left, window);
    case wlib_scroll_action::line_forward:
        return queue(w, vertical ? symbols.line_down : symbols.char_right, window);
    case wlib_scroll_action::page_back:
        return vertical ? queue(w, symbols.page_up, list_of_one(window))
                        : queue(w, symbols.page_left, window);
    case wlib_scroll_action::page_forward:
        return vertical ? queue(w, symbols.page_down, list_of_one(window))
                        : queue(w, symbols.page_right, window);
    case wlib_scroll_action::to_start:
        return queue(w, vertical ? symbols.to_top : symbols.to_left, window);
    case wlib_scroll_action::to_end:
        return queue(w, vertical ? symbols.to_bottom : symbols.to_right, window);
    case wlib_scroll_action::drag:
        begin_drag(id, vertical);
        if (!vertical)
            return queue(w, symbols.horizontal_drag, cons(window, box_int(event->position)));
        if (data->origin.value < 0)
            data->origin = origin_now(w, event->position);
        return queue(
            w, symbols.vertical_drag,
            cons(window, box_int(start_for_drag(data->values, data->origin, event->position))));
    case wlib_scroll_action::changed:
        end_drag();
        if (vertical)
            data->origin = origin_now(w, event->position);
    }
}

// ---- Making and freeing widgets

static void pass_wheel_to_text(Widget widget, XtPointer, XEvent* event, Boolean*)
{
    const device* d = x_device_from_display(event->xbutton.display);
    const frame* f = x_frame_of_any_window(d, event->xbutton.window);
    if (event->xbutton.button <= Button3 || !f)
        return;
    XEvent over_text = *event;
    const WidgetRec* text = x_data(f)->frame_widget;
    over_text.xbutton.window = x_text_window(f);
    over_text.xbutton.x += widget->core.x - text->core.x;
    over_text.xbutton.y += widget->core.y - text->core.y;
    x_widget_event_handler(nullptr, nullptr, &over_text, nullptr);
}

static void x_create_scrollbar(window* w, bool vertical, window_scrollbar_record* s)
{
    auto* data = static_cast<x_scrollbar_data*>(checked_malloc_zeroed(sizeof(x_scrollbar_data)));
    s->data = data;
    data->id = next_widget_id();
    data->name = checked_strdup(("scrollbar_" + std::to_string(data->id)).c_str());
    data->origin.value = -1;
    data->widget = wlib_create_widget(
        vertical ? "vertical-scrollbar" : "horizontal-scrollbar", data->name, data->id, nullptr,
        x_data(frame_of(w))->container, false,
        vertical ? x_scrollbar_callback<true> : x_scrollbar_callback<false>, nullptr, nullptr);
    XtAddEventHandler(data->widget, ButtonPressMask, False, pass_wheel_to_text, nullptr);
}

// Call before hiding the widget. A hidden widget misses the release of the button, and keeps its
// grab of the keyboard.
static void stop_scrollbar(const x_scrollbar_data* data)
{
    xzw_scrollbar_stop(data->widget);
    if (data->id == dragged_id)
        end_drag();
}

void x_stop_scrollbars(frame* f)
{
    for_each_window(f, [](const window* w) {
        for (const window_scrollbar_record* s : {w->vertical_scrollbar, w->horizontal_scrollbar})
            if (s)
                stop_scrollbar(x_data(s));
    });
}

static void x_release_scrollbar(window_scrollbar_record* s)
{
    if (!XtIsManaged(x_data(s)->widget))
        return;
    stop_scrollbar(x_data(s));
    XtUnmanageChild(x_data(s)->widget);
}

static void x_free_scrollbar(window_scrollbar_record* s)
{
    x_scrollbar_data* data = x_data(s);
    if (!data)
        return;
    x_release_scrollbar(s);
    wlib_destroy_all(data->id);
    checked_free(data->name);
    checked_free(data);
    s->data = nullptr;
}

// ---- Updating the widgets

static void x_update_scrollbar_values(window* w, window_scrollbar_record* s,
                                      const wlib_scrollbar_values& values)
{
    x_scrollbar_data* data = x_data(s);
    wlib_scrollbar_values& old = data->values;
    const std::pair<int32_t*, int32_t> fields[] = {
        {&old.line_increment, values.line_increment},
        {&old.page_increment, values.page_increment},
        {&old.minimum, values.minimum},
        {&old.maximum, values.maximum},
        {&old.slider_size, values.slider_size},
        {&old.slider_position, values.slider_position},
        {&old.width, values.width},
        {&old.height, values.height},
        {&old.x, values.x},
        {&old.y, values.y},
    };
    for (auto [field, value] : fields)
        if (value >= 0 && *field != value) {
            *field = value;
            data->changed = true;
        }
    if (x_vertical_drag_active)
        return;
    drag_origin origin{old.slider_position,
                       marker_char_pos(as<marker>(w->start_marks[CURRENT_LINES]))};
    data->changed |= data->origin != origin;
    data->origin = origin;
}

static void keep_picture(const frame* f, x_scrollbar_data* data)
{
    if (std::exchange(data->has_backing, true) ||
        !frame_part(x_data(f)->frame_widget).use_backing_store)
        return;
    XSetWindowAttributes attributes{};
    attributes.backing_store = Always;
    XChangeWindowAttributes(XtDisplay(data->widget), XtWindow(data->widget), CWBackingStore,
                            &attributes);
}

static void x_refresh_scrollbar_status(window* w, bool active, int size, window_scrollbar_record* s)
{
    x_scrollbar_data* data = x_data(s);
    if (!active || size == 0)
        return x_release_scrollbar(s);
    if (std::exchange(data->changed, false)) {
        wlib_value item;
        item.name = data->name;
        item.enabled = s->active;
        item.scrollbar = data->values;
        wlib_modify_values(data->id, &item, false);
    }
    if (XtIsManaged(data->widget))
        return;
    XtManageChild(data->widget);
    if (!XtIsRealized(data->widget))
        return;
    XRaiseWindow(XtDisplay(data->widget), XtWindow(data->widget)); // over the text window
    apply_pointer(w, data->widget);
    keep_picture(frame_of(w), data);
}

// ---- Changes of size: the frame grows or shrinks, and the text keeps its size

static void grow_container(frame* f, frame_value which, Lisp_Object old_value, const char* resource)
{
    Lisp_Object new_value = f->cached[which];
    if (!x_data(f) || !is_integer(new_value) || !is_integer(old_value))
        return;
    x_nested change(frame_specifier_change_depth);
    if (!frame_resource_setting_depth)
        XtVaSetValues(x_data(f)->frame_widget, resource, unbox_int(new_value), nullptr);
    Widget container = x_data(f)->container;
    if (XtIsRealized(container)) {
        XtWidgetGeometry request{}, preferred{};
        f->cached[which] = old_value; // the query must return the size before the change
        XtQueryGeometry(container, &request, &preferred);
        f->cached[which] = new_value;
        int growth = unbox_int(new_value) - unbox_int(old_value);
        bool is_width = which == frame_value::scrollbar_width;
        manager_change_size(container, Dimension(preferred.width + (is_width ? growth : 0)),
                            Dimension(preferred.height + (is_width ? 0 : growth)));
    }
}

static void x_scrollbar_width_changed(Lisp_Object, frame* f, Lisp_Object old_value)
{
    grow_container(f, frame_value::scrollbar_width, old_value, "scrollBarWidth");
}

static void x_scrollbar_height_changed(Lisp_Object, frame* f, Lisp_Object old_value)
{
    grow_container(f, frame_value::scrollbar_height, old_value, "scrollBarHeight");
}

// ---- Start-up

void x_scrollbar_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.scrollbar_keep_thumb_op = [] { return x_slider_size_frozen; };
    ops.scrollbar_free_op = even_if_lost<x_free_scrollbar>;
    ops.scrollbar_release_op = unless_lost<x_release_scrollbar>;
    ops.scrollbar_create_op = unless_lost<x_create_scrollbar>;
    ops.scrollbar_width_changed_op = unless_lost<x_scrollbar_width_changed>;
    ops.scrollbar_height_changed_op = unless_lost<x_scrollbar_height_changed>;
    ops.scrollbar_update_values_op = unless_lost<x_update_scrollbar_values>;
    ops.scrollbar_update_status_op = unless_lost<x_refresh_scrollbar_status>;
    ops.scrollbar_pointer_changed_op = unless_lost<x_scrollbar_pointer_changed>;
}

void register_variables_x_scrollbar()
{
    define_symbol_globals(symbols);
    provide(intern_zstring("lumo-scrollbars"));
}
