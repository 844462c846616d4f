// The scrollbar widget. The user's actions change its value at once, and then call the callbacks.

#include "widgets/scrollbar_widget.hpp"

#include "widgets/scrollbar_geometry.hpp"
#include "widgets/shadows.hpp"
#include "widgets/widget_class.hpp"

#include <utility>

enum : unsigned char { vertical = 1, horizontal = 2 };

enum class bar_action { none, drag, back, forward, page_back, page_forward };
enum class bar_part { none, slider, first_arrow, second_arrow, before_slider, after_slider };

struct xzw_scrollbar_part {
    XtCallbackList value_changed, increment_callbacks, decrement_callbacks,
        page_increment_callbacks, page_decrement_callbacks, to_top, to_bottom, drag_callbacks;
    Pixel foreground, top_shadow_color, bottom_shadow_color, trough_color;
    Pixmap top_shadow_pixmap, bottom_shadow_pixmap;
    int shadow_thickness;
    Boolean show_arrows;
    scrollbar_numbers numbers;
    int page_increment, increment;
    int initial_delay, repeat_delay; // milliseconds
    unsigned char orientation;
    String slider_style, knob_style, arrow_position;

    Pixmap gray_stipple;
    GC background_gc;
    shadow_gcs shadows;
    slider_place place;
    int last_drag;
    bar_action action;
    int saved_value;
    XtIntervalId timer; // 0: none
};

struct xzw_scrollbar_widget {
    CorePart core;
    xzw_scrollbar_part bar;
};

static xzw_scrollbar_part& bar_of(Widget w)
{
    return reinterpret_cast<xzw_scrollbar_widget*>(w)->bar;
}

// ---- Places along the bar and across it

static bool begins_with(const char* text, char letter)
{
    return text && (text[0] | 0x20) == letter;
}
static bool arrows_at_end(const xzw_scrollbar_part& bar)
{
    return begins_with(bar.arrow_position, 's');
}

struct bar_lengths {
    int thickness; // of the whole bar
    int arrow;     // 0: none
    int trough, trough_start;
};

static bar_lengths lengths_of(Widget w)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    int length = w->core.height, thickness = w->core.width;
    if (bar.orientation == horizontal)
        std::swap(length, thickness);
    int trough = std::max(length - 2 * bar.shadow_thickness, 1), arrow = 0;
    if (bar.show_arrows)
        arrow = std::max(std::min(std::max(thickness - 2 * bar.shadow_thickness, 1),
                                  (trough - shortest_slider) / 2 - 1),
                         0);
    return {thickness, arrow, trough - 2 * arrow,
            bar.shadow_thickness + (arrows_at_end(bar) ? 0 : arrow)};
}

static pixel_area area_at(Widget w, int along, int across, int length, int thickness)
{
    if (bar_of(w).orientation == vertical)
        return {across, along, thickness, length};
    return {along, across, length, thickness};
}

static bar_part part_at(Widget w, int x, int y)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    bar_lengths l = lengths_of(w);
    bool upright = bar.orientation == vertical;
    int along = (upright ? y : x) - bar.shadow_thickness;
    int across = (upright ? x : y) - bar.shadow_thickness;
    int length = l.trough + 2 * l.arrow;
    if (along < 0 || across < 0 || along >= length ||
        across >= l.thickness - 2 * bar.shadow_thickness)
        return bar_part::none;
    if (along >= length - l.arrow)
        return bar_part::second_arrow;
    if (arrows_at_end(bar) ? along >= length - 2 * l.arrow : along < l.arrow)
        return bar_part::first_arrow;
    along -= l.trough_start - bar.shadow_thickness;
    if (along < bar.place.above)
        return bar_part::before_slider;
    return along < bar.place.above + bar.place.slider ? bar_part::slider : bar_part::after_slider;
}

static int pointer_along(Widget w, const XEvent* event)
{
    bool upright = bar_of(w).orientation == vertical;
    if (event->type == MotionNotify)
        return upright ? event->xmotion.y : event->xmotion.x;
    return upright ? event->xbutton.y : event->xbutton.x;
}

// ---- Drawing

static void make_gcs(Widget w)
{
    xzw_scrollbar_part& bar = bar_of(w);
    Pixel background = w->core.background_pixel;
    Pixel black = BlackPixelOfScreen(XtScreen(w)), white = WhitePixelOfScreen(XtScreen(w));
    shadow_pixels shadows =
        shadows_of(w, bar.foreground, background, {bar.top_shadow_color, bar.bottom_shadow_color});
    Pixmap top_pixmap = bar.top_shadow_pixmap, bottom_pixmap = bar.bottom_shadow_pixmap;
    if (shadows.top == background || shadows.bottom == background) { // a screen without shades
        bool dark = background == black && bar.trough_color == black;
        (dark ? bottom_pixmap : top_pixmap) = bar.gray_stipple;
        (dark ? shadows.top : shadows.bottom) = dark ? white : black;
    }
    auto make = [&](Pixel pixel, Pixmap pixmap) {
        XGCValues values{};
        values.foreground = pixmap ? white : pixel;
        values.background = pixmap ? black : background;
        values.graphics_exposures = False;
        unsigned long mask = GCForeground | GCBackground | GCGraphicsExposures |
                             fill_with_pattern(XtDisplay(w), pixmap, &values);
        return XCreateGC(XtDisplay(w), RootWindowOfScreen(XtScreen(w)), mask, &values);
    };
    bar.background_gc = make(background, None);
    bar.shadows = {make(shadows.top, top_pixmap), make(shadows.bottom, bottom_pixmap)};
}

static void free_gcs(Widget w)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    for (GC gc : {bar.background_gc, bar.shadows.top, bar.shadows.bottom})
        XFreeGC(XtDisplay(w), gc);
}

static void draw_dimple(Widget w, const pixel_area& slider)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    int size = (std::min(slider.width, slider.height) - 2 * bar.shadow_thickness) * 3 / 4;
    if (size <= 0)
        return;
    int x = slider.x + (slider.width - size) / 2, y = slider.y + (slider.height - size) / 2;
    shadow_gcs gcs = bar.action == bar_action::drag ? bar.shadows.exchanged() : bar.shadows;
    auto arc = [&](GC gc, int start, int length) {
        XDrawArc(XtDisplay(w), XtWindow(w), gc, x, y, unsigned(size), unsigned(size), start * 64,
                 length * 64);
    };
    arc(gcs.top, 46, 180);
    arc(gcs.bottom, 45, -179);
}

static void draw_slider(Widget w)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    bar_lengths l = lengths_of(w);
    int shadow = bar.shadow_thickness, inside = l.thickness - 2 * shadow;
    if (inside <= 0)
        return;
    auto part = [&](int from, int length) {
        return area_at(w, l.trough_start + from, shadow, length, inside);
    };
    auto clear = [&](const pixel_area& a) {
        if (a.width > 0 && a.height > 0) // for XClearArea, 0 means all the rest
            XClearArea(XtDisplay(w), XtWindow(w), a.x, a.y, unsigned(a.width), unsigned(a.height),
                       False);
    };
    clear(part(0, bar.place.above));
    clear(part(bar.place.above + bar.place.slider, bar.place.below));
    pixel_area slider = part(bar.place.above, bar.place.slider);
    XFillRectangle(XtDisplay(w), XtWindow(w), bar.background_gc, slider.x, slider.y,
                   unsigned(slider.width), unsigned(slider.height));
    draw_shadow_frame(XtDisplay(w), XtWindow(w), bar.shadows, slider, shadow);
    if (begins_with(bar.slider_style, 'd') || begins_with(bar.knob_style, 'd'))
        draw_dimple(w, slider);
}

// The first arrow points to the start of the bar, the second to its end.
static void draw_arrow(Widget w, bool first)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    bar_lengths l = lengths_of(w);
    if (l.arrow == 0)
        return;
    int start = bar.shadow_thickness + l.trough + l.arrow;
    if (first)
        start = arrows_at_end(bar) ? start - l.arrow : bar.shadow_thickness;
    pixel_area square = area_at(w, start, (l.thickness - l.arrow) / 2, l.arrow, l.arrow);
    XClearArea(XtDisplay(w), XtWindow(w), square.x, square.y, unsigned(l.arrow), unsigned(l.arrow),
               False);

    // Return a point of the arrow. FROM_TIP is its distance from the tip, along the bar. ACROSS is
    // its distance from the left side of SQUARE, or from the upper side if the bar is horizontal.
    auto point = [&](double from_tip, double across) {
        double along = first ? from_tip : l.arrow - from_tip;
        if (bar.orientation == horizontal)
            std::swap(along, across);
        return XPoint{short(int(square.x + across)), short(int(square.y + along))};
    };
    double side = l.arrow, edge = std::min(bar.shadow_thickness, l.arrow / 2);
    XPoint outer[] = {point(0, side / 2), point(side, 0), point(side, side)};
    XPoint inner[] = {point(std::min(2.2 * edge, side / 2), side / 2),
                      point(side - edge, std::min(1.6 * edge, side / 2)),
                      point(side - edge, std::max(side - 1.6 * edge, side / 2))};
    XFillPolygon(XtDisplay(w), XtWindow(w), bar.background_gc, outer, 3, Convex, CoordModeOrigin);
    bool pressed = bar.action == (first ? bar_action::back : bar_action::forward);
    shadow_gcs gcs = pressed ? bar.shadows.exchanged() : bar.shadows;
    // The sides that face left or up are light.
    GC sides[] = {gcs.top, first ? gcs.bottom : gcs.top, gcs.bottom};
    for (int i = 0; i < 3; ++i) {
        int next = (i + 1) % 3;
        XPoint facet[] = {outer[i], outer[next], inner[next], inner[i]};
        XFillPolygon(XtDisplay(w), XtWindow(w), sides[i], facet, 4, Convex, CoordModeOrigin);
    }
}

static void draw_all(Widget w)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    draw_shadow_frame(XtDisplay(w), XtWindow(w), bar.shadows.exchanged(),
                      {0, 0, w->core.width, w->core.height}, bar.shadow_thickness);
    draw_arrow(w, true);
    draw_arrow(w, false);
    draw_slider(w);
}

// ---- Values

static void place_slider(Widget w)
{
    bar_of(w).place = place_of_slider(bar_of(w).numbers, lengths_of(w).trough);
}

static void normalize_values(Widget w)
{
    xzw_scrollbar_part& bar = bar_of(w);
    normalize(&bar.numbers, &bar.page_increment, &bar.increment);
}

static void show_value(Widget w)
{
    if (!XtIsRealized(w))
        return;
    slider_place before = bar_of(w).place;
    place_slider(w);
    if (bar_of(w).place != before)
        draw_slider(w);
}

static void report(Widget w, xzw_scrollbar_reason reason, int pixel, XEvent* event)
{
    const xzw_scrollbar_part& bar = bar_of(w);
    const struct {
        xzw_scrollbar_reason reason;
        XtCallbackList callbacks;
    } lists[] = {
        {xzw_scrollbar_reason::increment, bar.increment_callbacks},
        {xzw_scrollbar_reason::decrement, bar.decrement_callbacks},
        {xzw_scrollbar_reason::page_increment, bar.page_increment_callbacks},
        {xzw_scrollbar_reason::page_decrement, bar.page_decrement_callbacks},
        {xzw_scrollbar_reason::to_top, bar.to_top},
        {xzw_scrollbar_reason::to_bottom, bar.to_bottom},
        {xzw_scrollbar_reason::drag, bar.drag_callbacks},
    };
    xzw_scrollbar_call_data data{reason, event, bar.numbers.value, pixel};
    for (const auto& list : lists)
        if (list.reason == reason && list.callbacks) {
            XtCallCallbackList(w, list.callbacks, &data);
            return;
        }
    if (reason == xzw_scrollbar_reason::drag)
        return;
    data.reason = xzw_scrollbar_reason::value_changed;
    XtCallCallbackList(w, bar.value_changed, &data);
}

// Do one step of an action. Return false if the value did not change.
static bool step(Widget w, xzw_scrollbar_reason reason)
{
    xzw_scrollbar_part& bar = bar_of(w);
    scrollbar_numbers& n = bar.numbers;
    int before = n.value;
    auto move = [&](int64_t distance) {
        n.value = int(std::clamp<int64_t>(n.value + distance, n.minimum, n.maximum));
    };
    switch (reason) {
    case xzw_scrollbar_reason::increment:
        move(bar.increment);
        break;
    case xzw_scrollbar_reason::decrement:
        move(-int64_t(bar.increment));
        break;
    case xzw_scrollbar_reason::page_increment:
        move(bar.page_increment);
        break;
    case xzw_scrollbar_reason::page_decrement:
        move(-int64_t(bar.page_increment));
        break;
    case xzw_scrollbar_reason::to_top:
        n.value = n.minimum;
        break;
    case xzw_scrollbar_reason::to_bottom:
        n.value = n.maximum;
        break;
    default:
        break;
    }
    normalize_values(w);
    return n.value != before;
}

// ---- Repeating while a button is held down

static void stop_timer(Widget w)
{
    if (XtIntervalId timer = std::exchange(bar_of(w).timer, 0))
        XtRemoveTimeOut(timer);
}

static void start_timer(Widget w, int delay);

static void repeat_action(XtPointer closure, XtIntervalId*)
{
    auto w = static_cast<Widget>(closure);
    xzw_scrollbar_part& bar = bar_of(w);
    bar.timer = 0;
    xzw_scrollbar_reason reason;
    switch (bar.action) {
    case bar_action::back:
        reason = xzw_scrollbar_reason::decrement;
        break;
    case bar_action::forward:
        reason = xzw_scrollbar_reason::increment;
        break;
    case bar_action::page_back:
        reason = xzw_scrollbar_reason::page_decrement;
        break;
    case bar_action::page_forward:
        reason = xzw_scrollbar_reason::page_increment;
        break;
    default:
        return;
    }
    if (!step(w, reason))
        return;
    show_value(w);
    start_timer(w, bar.repeat_delay);
    report(w, reason, 0, nullptr);
}

static void start_timer(Widget w, int delay)
{
    stop_timer(w);
    bar_of(w).timer =
        XtAppAddTimeOut(XtWidgetToApplicationContext(w), (unsigned long)(delay), repeat_action, w);
}

// ---- Actions

static void grab_keyboard(Widget w, Time time)
{
    XtGrabKeyboard(w, False, GrabModeAsync, GrabModeAsync, time); // for the abort key
}

static bool is_in_trough(bar_part part)
{
    return part == bar_part::slider || part == bar_part::before_slider ||
           part == bar_part::after_slider;
}

// Handle a press on PART.
static void press(Widget w, XEvent* event, bar_part part)
{
    if (event->type != ButtonPress || part == bar_part::none)
        return;
    xzw_scrollbar_part& bar = bar_of(w);
    bar.saved_value = bar.numbers.value;
    grab_keyboard(w, event->xbutton.time);
    int pixel = pointer_along(w, event);
    bool to_end = event->xbutton.state & ControlMask;
    xzw_scrollbar_reason reason;
    switch (part) {
    case bar_part::slider:
        bar.last_drag = pixel;
        bar.action = bar_action::drag;
        draw_slider(w);
        return;
    case bar_part::first_arrow:
        reason = to_end ? xzw_scrollbar_reason::to_top : xzw_scrollbar_reason::decrement;
        bar.action = bar_action::back;
        draw_arrow(w, true);
        break;
    case bar_part::second_arrow:
        reason = to_end ? xzw_scrollbar_reason::to_bottom : xzw_scrollbar_reason::increment;
        bar.action = bar_action::forward;
        draw_arrow(w, false);
        break;
    case bar_part::before_slider:
        reason = xzw_scrollbar_reason::page_decrement;
        bar.action = bar_action::page_back;
        break;
    case bar_part::after_slider:
        reason = xzw_scrollbar_reason::page_increment;
        bar.action = bar_action::page_forward;
        break;
    default:
        return;
    }
    if (!step(w, reason))
        return;
    show_value(w);
    start_timer(w, bar.initial_delay);
    report(w, reason, pixel, event);
}

static void select_action(Widget w, XEvent* event, String*, Cardinal*)
{
    press(w, event, part_at(w, event->xbutton.x, event->xbutton.y));
}
static void page_forward_action(Widget w, XEvent* event, String*, Cardinal*)
{
    bar_part part = part_at(w, event->xbutton.x, event->xbutton.y);
    press(w, event, is_in_trough(part) ? bar_part::after_slider : part);
}
static void page_back_action(Widget w, XEvent* event, String*, Cardinal*)
{
    bar_part part = part_at(w, event->xbutton.x, event->xbutton.y);
    press(w, event, is_in_trough(part) ? bar_part::before_slider : part);
}

// Return false if the slider was already there.
static bool move_slider(Widget w, int above)
{
    xzw_scrollbar_part& bar = bar_of(w);
    int trough = lengths_of(w).trough;
    above = std::clamp(above, 0, trough - bar.place.slider);
    if (above == bar.place.above)
        return false;
    bar.numbers.value = value_of_place(bar.numbers, trough, above);
    normalize_values(w);
    bar.place.above = above;
    bar.place.below = trough - above - bar.place.slider;
    draw_slider(w);
    return true;
}

static void drag_action(Widget w, XEvent* event, String*, Cardinal*)
{
    xzw_scrollbar_part& bar = bar_of(w);
    if (bar.action != bar_action::drag || event->type != MotionNotify)
        return;
    int pixel = pointer_along(w, event), before = bar.place.above;
    if (!move_slider(w, before + pixel - bar.last_drag))
        return;
    bar.last_drag += bar.place.above - before;
    report(w, xzw_scrollbar_reason::drag, pixel, event);
}

static void jump_action(Widget w, XEvent* event, String*, Cardinal*)
{
    if (event->type != ButtonPress)
        return;
    xzw_scrollbar_part& bar = bar_of(w);
    bar_part part = part_at(w, event->xbutton.x, event->xbutton.y);
    if (!is_in_trough(part))
        return;
    grab_keyboard(w, event->xbutton.time);
    int pixel = pointer_along(w, event), old_value = bar.numbers.value;
    bar.saved_value = old_value;
    bar.action = bar_action::drag;
    bar.last_drag = pixel;
    if (!move_slider(w, pixel - lengths_of(w).trough_start - bar.place.slider / 2))
        draw_slider(w);
    if (bar.numbers.value != old_value)
        report(w, xzw_scrollbar_reason::drag, pixel, event);
}

static void end_action(Widget w, Time time)
{
    XtUngrabKeyboard(w, time);
    bar_action ended = std::exchange(bar_of(w).action, bar_action::none);
    if (ended == bar_action::back || ended == bar_action::forward)
        draw_arrow(w, ended == bar_action::back);
    else if (ended == bar_action::drag)
        draw_slider(w);
}

static void release_action(Widget w, XEvent* event, String*, Cardinal*)
{
    bool dragged = bar_of(w).action == bar_action::drag;
    end_action(w, event->xbutton.time);
    if (dragged)
        report(w, xzw_scrollbar_reason::value_changed, pointer_along(w, event), event);
}

static void abort_action(Widget w, XEvent* event, String*, Cardinal*)
{
    xzw_scrollbar_part& bar = bar_of(w);
    if (bar.action == bar_action::none)
        return;
    bool dragged = bar.action == bar_action::drag;
    end_action(w, event->xkey.time);
    if (!dragged || bar.numbers.value == bar.saved_value)
        return;
    bar.numbers.value = bar.saved_value;
    show_value(w);
    report(w, xzw_scrollbar_reason::drag, 0, event); // scrolls the window back, too
    report(w, xzw_scrollbar_reason::value_changed, 0, event);
}

// The widget may miss the release of the button, for example if a menu takes it. Then the next key
// ends the action.
static void note_key(Widget w, XtPointer, XEvent* event, Boolean*)
{
    constexpr unsigned buttons = Button1Mask | Button2Mask | Button3Mask;
    if (event->xkey.state & buttons)
        return;
    stop_timer(w);
    end_action(w, CurrentTime);
}

// ---- Methods

constexpr int thickest_shadow = 5;

static void initialize(Widget request, Widget w, ArgList, Cardinal*)
{
    xzw_scrollbar_part& bar = bar_of(w);
    bool upright = bar.orientation == vertical;
    if (request->core.width == 0)
        w->core.width = Dimension(w->core.width + (upright ? 12 : 25));
    if (request->core.height == 0)
        w->core.height = Dimension(w->core.height + (upright ? 25 : 12));
    normalize_values(w);
    bar.shadow_thickness = std::min(bar.shadow_thickness, thickest_shadow);
    bar.gray_stipple = make_gray_stipple(w);
    Pixel background = w->core.background_pixel;
    if (bar.trough_color == unset_pixel || bar.trough_color == background)
        bar.trough_color = scaled_pixel(w, background, 0.8, background);
    make_gcs(w);
    bar.place = {};
    bar.action = bar_action::none;
    bar.timer = 0;
    XtAddEventHandler(w, KeyPressMask, False, note_key, nullptr);
}

static void realize(Widget w, Mask* mask, XSetWindowAttributes* attributes)
{
    place_slider(w);
    attributes->background_pixel = bar_of(w).trough_color;
    attributes->bit_gravity = NorthWestGravity;
    *mask |= CWBackPixel | CWBitGravity;
    XtCreateWindow(w, InputOutput, CopyFromParent, *mask, attributes);
}

static void resize(Widget w)
{
    if (!XtIsRealized(w))
        return;
    place_slider(w);
    stop_timer(w);
    XClearArea(XtDisplay(w), XtWindow(w), 0, 0, 0, 0, True); // exposes everything
}

static void expose(Widget w, XEvent*, Region)
{
    draw_all(w);
}

static bool numbers_differ(const xzw_scrollbar_part& a, const xzw_scrollbar_part& b)
{
    return a.numbers.minimum != b.numbers.minimum || a.numbers.maximum != b.numbers.maximum ||
           a.numbers.slider_size != b.numbers.slider_size || a.numbers.value != b.numbers.value ||
           a.page_increment != b.page_increment || a.increment != b.increment;
}

static bool colors_differ(const xzw_scrollbar_part& a, const xzw_scrollbar_part& b)
{
    return a.top_shadow_color != b.top_shadow_color ||
           a.bottom_shadow_color != b.bottom_shadow_color ||
           a.top_shadow_pixmap != b.top_shadow_pixmap ||
           a.bottom_shadow_pixmap != b.bottom_shadow_pixmap;
}

static Boolean set_values(Widget current, Widget, Widget w, ArgList, Cardinal*)
{
    xzw_scrollbar_part& bar = bar_of(w);
    const xzw_scrollbar_part& old_bar = bar_of(current);
    bar.shadow_thickness = std::min(bar.shadow_thickness, thickest_shadow);
    bool redraw = bar.orientation != old_bar.orientation;
    if (bar.trough_color != old_bar.trough_color) {
        if (XtIsRealized(w))
            XSetWindowBackground(XtDisplay(w), XtWindow(w), bar.trough_color);
        redraw = true;
    }
    if (current->core.background_pixel != w->core.background_pixel || colors_differ(bar, old_bar)) {
        free_gcs(w);
        make_gcs(w);
        redraw = true;
    }
    if (numbers_differ(bar, old_bar)) {
        normalize_values(w);
        show_value(w);
    }
    return redraw;
}

static void destroy(Widget w)
{
    stop_timer(w);
    if (bar_of(w).action != bar_action::none)
        XtUngrabKeyboard(w, CurrentTime); // or the toolkit sends the next key to a destroyed widget
    free_gcs(w);
    XFreePixmap(XtDisplay(w), bar_of(w).gray_stipple);
}

// ---- For the widget library

void xzw_scrollbar_stop(Widget scrollbar)
{
    if (XtClass(scrollbar) != xzw_scrollbar_class)
        return;
    stop_timer(scrollbar);
    if (bar_of(scrollbar).action != bar_action::none)
        end_action(scrollbar, CurrentTime);
}

void xzw_scrollbar_set_values(Widget scrollbar, int value, int slider_size, int increment,
                              int page_increment, bool notify)
{
    if (XtClass(scrollbar) != xzw_scrollbar_class)
        return;
    xzw_scrollbar_part& bar = bar_of(scrollbar);
    xzw_scrollbar_part before = bar;
    bar.numbers.value = value;
    bar.numbers.slider_size = slider_size;
    bar.increment = increment;
    bar.page_increment = page_increment;
    if (!numbers_differ(bar, before))
        return;
    normalize_values(scrollbar);
    show_value(scrollbar);
    if (notify && bar.numbers.value != before.numbers.value)
        report(scrollbar, xzw_scrollbar_reason::value_changed, 0, nullptr);
}

void xzw_scrollbar_get_values(Widget scrollbar, int* value, int* slider_size, int* increment,
                              int* page_increment)
{
    if (XtClass(scrollbar) != xzw_scrollbar_class)
        return;
    const xzw_scrollbar_part& bar = bar_of(scrollbar);
    auto give = [](int* place, int number) {
        if (place)
            *place = number;
    };
    give(value, bar.numbers.value);
    give(slider_size, bar.numbers.slider_size);
    give(increment, bar.increment);
    give(page_increment, bar.page_increment);
}

// ---- The class

#define FIELD(NAME, CLASS, TYPE, FIELD, DEFAULT)                                                   \
    WIDGET_RESOURCE(NAME, CLASS, TYPE, xzw_scrollbar_widget, FIELD, XtRImmediate, DEFAULT)
#define CALLBACKS(NAME, CLASS, LIST) FIELD(NAME, CLASS, XtRCallback, bar.LIST, nullptr)

WIDGET_CLASS_DATA static XtResource resources[] = {
    WIDGET_RESOURCE("foreground", "Foreground", XtRPixel, xzw_scrollbar_widget, bar.foreground,
                    XtRString, XtDefaultForeground),
    FIELD("topShadowColor", "TopShadowColor", XtRPixel, bar.top_shadow_color, unset_pixel),
    FIELD("bottomShadowColor", "BottomShadowColor", XtRPixel, bar.bottom_shadow_color, unset_pixel),
    FIELD("topShadowPixmap", "TopShadowPixmap", XtRPixmap, bar.top_shadow_pixmap, None),
    FIELD("bottomShadowPixmap", "BottomShadowPixmap", XtRPixmap, bar.bottom_shadow_pixmap, None),
    FIELD("troughColor", "TroughColor", XtRPixel, bar.trough_color, unset_pixel),
    FIELD("shadowThickness", "ShadowThickness", XtRInt, bar.shadow_thickness, 2),
    FIELD("borderWidth", "BorderWidth", XtRDimension, core.border_width, 0),
    FIELD("showArrows", "ShowArrows", XtRBoolean, bar.show_arrows, True),
    FIELD("initialDelay", "InitialDelay", XtRInt, bar.initial_delay, 250),
    FIELD("repeatDelay", "RepeatDelay", XtRInt, bar.repeat_delay, 50),
    FIELD("orientation", "Orientation", "Orientation", bar.orientation, vertical),
    FIELD("minimum", "Minimum", XtRInt, bar.numbers.minimum, 0),
    FIELD("maximum", "Maximum", XtRInt, bar.numbers.maximum, 100),
    FIELD("value", "Value", XtRInt, bar.numbers.value, 0),
    FIELD("sliderSize", "SliderSize", XtRInt, bar.numbers.slider_size, 10),
    FIELD("increment", "Increment", XtRInt, bar.increment, 1),
    FIELD("pageIncrement", "PageIncrement", XtRInt, bar.page_increment, 10),
    CALLBACKS("valueChangedCallback", "ValueChangedCallback", value_changed),
    CALLBACKS("incrementCallback", "IncrementCallback", increment_callbacks),
    CALLBACKS("decrementCallback", "DecrementCallback", decrement_callbacks),
    CALLBACKS("pageIncrementCallback", "PageIncrementCallback", page_increment_callbacks),
    CALLBACKS("pageDecrementCallback", "PageDecrementCallback", page_decrement_callbacks),
    CALLBACKS("toTopCallback", "ToTopCallback", to_top),
    CALLBACKS("toBottomCallback", "ToBottomCallback", to_bottom),
    CALLBACKS("dragCallback", "DragCallback", drag_callbacks),
    FIELD("sliderStyle", "SliderStyle", XtRString, bar.slider_style, nullptr),
    FIELD("knobStyle", "KnobStyle", XtRString, bar.knob_style, nullptr),
    FIELD("arrowPosition", "ArrowPosition", XtRString, bar.arrow_position, nullptr),
};

WIDGET_CLASS_DATA static XtActionsRec actions[] = {
    {RESOURCE_TEXT("Select"), select_action},
    {RESOURCE_TEXT("PageDownOrRight"), page_forward_action},
    {RESOURCE_TEXT("PageUpOrLeft"), page_back_action},
    {RESOURCE_TEXT("Drag"), drag_action},
    {RESOURCE_TEXT("Release"), release_action},
    {RESOURCE_TEXT("Jump"), jump_action},
    {RESOURCE_TEXT("Abort"), abort_action},
};

struct scrollbar_class_record {
    CoreClassPart core_class;
};

WIDGET_CLASS_DATA static scrollbar_class_record class_record = {
    .core_class = {
        .superclass = reinterpret_cast<WidgetClass>(&widgetClassRec),
        .class_name = RESOURCE_TEXT("XzwScrollBar"),
        .widget_size = sizeof(xzw_scrollbar_widget),
        .initialize = initialize,
        .realize = realize,
        .actions = actions,
        .num_actions = XtNumber(actions),
        .resources = resources,
        .num_resources = XtNumber(resources),
        .xrm_class = NULLQUARK,
        .compress_motion = True,
        .compress_exposure = XtExposeCompressMultiple,
        .compress_enterleave = True,
        .destroy = destroy,
        .resize = resize,
        .expose = expose,
        .set_values = set_values,
        .set_values_almost = XtInheritSetValuesAlmost,
        .version = XtVersionDontCheck,
        .tm_table = RESOURCE_TEXT("<Btn1Down>:    Select()\n"
                                  "<Btn1Motion>:  Drag()\n"
                                  "<Btn1Up>:      Release()\n"
                                  "<Btn2Down>:    Jump()\n"
                                  "<Btn2Motion>:  Drag()\n"
                                  "<Btn2Up>:      Release()\n"
                                  "<Key>Delete:   Abort()\n"
                                  "<Key>osfDelete: Abort()"), // Motif's name for the same key
        .query_geometry = XtInheritQueryGeometry,
        .display_accelerator = XtInheritDisplayAccelerator,
    }};

WidgetClass xzw_scrollbar_class = reinterpret_cast<WidgetClass>(&class_record);
