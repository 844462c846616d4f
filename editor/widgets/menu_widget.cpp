// The menu widget: how its items react to the pointer. It draws its submenus in pop-up windows of
// their own, and grabs the pointer while one of them is open.
//
// Callbacks may run Lisp, which may change the items or destroy the widget. After a callback, check
// that the widget still exists, and use no old pointers to items.

#include "widgets/menu_widget.hpp"

#include "core/dynarr.hpp"
#include "widgets/menu_record.hpp"
#include "widgets/widget_class.hpp"
#include "widgets/xzw_backend.hpp"

#include <algorithm>
#include <cstdlib>
#include <unistd.h>
#include <utility>

constexpr EventMask pointer_events = ButtonPressMask | ButtonReleaseMask | ButtonMotionMask;
// Panes need key events: if the keyboard focus follows the pointer, the keys that close a menu go to its panes.
constexpr EventMask key_events = KeyPressMask;

// ---- Panes

static bool has_submenu(const wlib_value* item)
{
    return item->enabled && item->contents;
}

static size_t open_pane_count(const menu_state& state)
{
    size_t wanted = state.chain.size() > 1 && !has_submenu(state.chain.back())
                        ? state.chain.size() - 1
                        : state.chain.size();
    // A submenu that is being filled has no pane yet.
    return std::min(wanted, state.panes.size());
}

// When windows of other types are clicked, some Wayland desktops give them the focus. Once the menu is closed, the focus
// returns, and the clipboard of Wayland programs replaces what the menu's command has just copied.
static void mark_as_menu(Display* display, Window window)
{
    wlib_set_window_type(display, window, "_NET_WM_WINDOW_TYPE_POPUP_MENU");
}

static Window make_pane_window(Widget w)
{
    const xzw_menu_part& part = menu_part(w);
    XSetWindowAttributes attributes{};
    attributes.save_under = True;
    attributes.override_redirect = True;
    attributes.background_pixel = w->core.background_pixel;
    attributes.border_pixel = w->core.border_pixel;
    attributes.cursor = part.cursor;
    attributes.event_mask = long(pointer_events | key_events | ExposureMask);
    attributes.backing_store = Always;
    unsigned long mask =
        CWSaveUnder | CWOverrideRedirect | CWBackPixel | CWBorderPixel | CWEventMask | CWCursor;
    Window window =
        XCreateWindow(XtDisplay(w), RootWindowOfScreen(XtScreen(w)), 0, 0, 1, 1, 0, CopyFromParent,
                      CopyFromParent, CopyFromParent,
                      part.use_backing_store ? mask | CWBackingStore : mask, &attributes);
    XtRegisterDrawable(XtDisplay(w), window, w);
    mark_as_menu(XtDisplay(w), window);
    return window;
}

static int kept_on_screen(int position, int size, int screen_size)
{
    return std::max(std::min(position, screen_size - size), 0);
}

static void place_pane(Widget w, size_t i, const pixel_area& opener)
{
    menu_state& state = state_of(w);
    const menu_pane& parent = state.panes[i - 1];
    menu_pane& p = state.panes[i];
    int shadow = menu_part(w).shadow_thickness;
    int screen_width = WidthOfScreen(XtScreen(w)), screen_height = HeightOfScreen(XtScreen(w));
    if (is_bar(w, int(i) - 1)) {
        p.x = kept_on_screen(parent.x + opener.x, p.width, screen_width);
        p.y = std::max(parent.y + parent.height - shadow, 0);
        if (p.y + p.height > screen_height && p.y > screen_height / 2)
            p.y = std::max(parent.y + shadow - p.height, 0);
        return;
    }
    p.x = parent.x + parent.width;
    if (p.x + p.width > screen_width)
        p.x = std::max(parent.x - p.width, 0);
    p.y = kept_on_screen(parent.y + opener.y - shadow, p.height, screen_height);
}

static void show_pane(Widget w, size_t i, const pixel_area& opener)
{
    menu_state& state = state_of(w);
    if (i == state.panes.size())
        state.panes.push_back({make_pane_window(w), 0, 0, 0, 0, 0, 0});
    measure_menu_pane(w, int(i));
    place_pane(w, i, opener);
    const menu_pane& p = state.panes[i];
    Display* display = XtDisplay(w);
    XClearWindow(display, p.window);
    XMoveResizeWindow(display, p.window, p.x, p.y, unsigned(p.width), unsigned(p.height));
    XMapRaised(display, p.window);
    draw_menu_pane(w, int(i));
}

static void hide_panes_from(Widget w, size_t first)
{
    const menu_state& state = state_of(w);
    for (size_t i = std::max<size_t>(first, 1); i < state.panes.size(); ++i)
        XUnmapWindow(XtDisplay(w), state.panes[i].window);
}

// Remove items from the chain that are not in the menu any more. Return true if there were any.
static bool drop_lost_items(Widget w)
{
    menu_state& state = state_of(w);
    state.chain[0] = menu_part(w).menu;
    for (size_t i = 1; i < state.chain.size(); ++i) {
        const wlib_value* item = state.chain[i - 1]->contents.get();
        while (item && item != state.chain[i])
            item = item->next.get();
        if (!item) {
            state.chain.resize(i);
            return true;
        }
    }
    return false;
}

// Let the editor fill a submenu that is about to open. Return false if the widget was destroyed.
static bool fill_submenu(Widget w)
{
    menu_state& state = state_of(w);
    wlib_value* item = state.chain.back();
    if (state.chain.size() < 2 || item->type != CASCADE_TYPE || !item->contents ||
        item->contents->type != INCREMENTAL_TYPE)
        return true;
    XtCallCallbackList(w, menu_part(w).open, item->contents.get());
    if (wlib_widget_being_destroyed(w))
        return false;
    drop_lost_items(w);
    return true;
}

// Open and close panes until they show CHAIN.
static void show_chain(Widget w, std::vector<wlib_value*> chain)
{
    menu_state& state = state_of(w);
    size_t same =
        std::mismatch(chain.begin(), chain.end(), state.chain.begin(), state.chain.end()).first -
        chain.begin();
    if (same == chain.size() && same == state.chain.size())
        return;
    const wlib_value* left = state.chain.size() > same ? state.chain[same] : nullptr;
    state.chain = std::move(chain);
    if (!fill_submenu(w))
        return;

    same = std::min(same, state.chain.size());
    hide_panes_from(w, std::max(open_pane_count(state), same));
    for (size_t i = same; i <= state.chain.size(); ++i) {
        const wlib_value* entered = i < state.chain.size() ? state.chain[i] : nullptr;
        for (const placed_item& placed : menu_pane_items(w, int(i) - 1)) {
            if (placed.item == entered || (i == same && placed.item == left))
                draw_menu_item(w, int(i) - 1, placed);
            if (placed.item == entered && has_submenu(entered))
                show_pane(w, i, placed.area);
        }
        if (!entered || !has_submenu(entered))
            break;
    }
    XFlush(XtDisplay(w));
}

static void close_submenus(Widget w)
{
    show_chain(w, {state_of(w).chain[0]});
}

// ---- The pointer

struct pointer_event {
    int x, y; // on the screen
    Time time;
    bool is_press;
};

static pointer_event pointer_event_of(const XEvent* event)
{
    if (event->type == MotionNotify)
        return {event->xmotion.x_root, event->xmotion.y_root, event->xmotion.time, false};
    return {event->xbutton.x_root, event->xbutton.y_root, event->xbutton.time,
            event->type == ButtonPress};
}

struct menu_hit {
    bool inside; // of some pane
    size_t pane;
    wlib_value* item; // or null
};

static wlib_value* item_at(Widget w, size_t pane, int x, int y)
{
    bool in_bar = is_bar(w, int(pane));
    for (const placed_item& placed : menu_pane_items(w, int(pane))) {
        const pixel_area& area = placed.area;
        int from = in_bar ? area.x : area.y, length = in_bar ? area.width : area.height;
        int place = in_bar ? x : y;
        if (placed.item->type != SEPARATOR_TYPE && from <= place && place < from + length)
            return placed.item;
    }
    return nullptr;
}

static menu_hit find_hit(Widget w, const pointer_event& event)
{
    const menu_state& state = state_of(w);
    for (size_t i = open_pane_count(state); i-- > 0;) {
        const menu_pane& p = state.panes[i];
        int x = event.x - p.x, y = event.y - p.y;
        // When a menu pops up, the corner of its frame is under the pointer, so ignore the frame.
        int frame = is_bar(w, int(i)) ? 0 : menu_part(w).shadow_thickness + 1;
        if (x < frame || y < frame || x >= p.width - frame || y >= p.height - frame)
            continue;
        wlib_value* item = item_at(w, i, x, y);
        return {item || (i > 0 && !menu_part(w).horizontal), i, item};
    }
    return {false, 0, nullptr};
}

// Return the item to open, or null. A second press on an open item closes it.
static wlib_value* item_to_open(Widget w, const menu_hit& hit, const pointer_event& event)
{
    menu_state& state = state_of(w);
    if (event.is_press && menu_part(w).bounce_down) {
        if (event.time - state.last_release_time < Time(XtGetMultiClickTime(XtDisplay(w))))
            return nullptr;
        if (hit.item == state.last_selected) {
            state.last_release_time = event.time;
            if (!state.popped_up && hit.pane == 0)
                state.next_release_exits = true;
            return nullptr;
        }
    }
    state.last_release_time = 0;
    return hit.item;
}

static void follow_pointer(Widget w, const pointer_event& event)
{
    menu_state& state = state_of(w);
    menu_hit hit = find_hit(w, event);
    std::vector<wlib_value*> chain = state.chain;
    wlib_value* selected = nullptr;
    if (hit.item) {
        selected = item_to_open(w, hit, event);
        chain.resize(hit.pane + 1);
        if (selected)
            chain.push_back(selected);
    } else if (event.is_press && !hit.inside) {
        state.next_release_exits = true;
        chain.resize(1);
    } else if (chain.size() > 1 && !chain.back()->contents) {
        chain.pop_back();
    }
    state.last_selected = selected;
    show_chain(w, std::move(chain));
}

static constinit Dynarr<Widget> open_menus{};

static void forget_open_menu(const WidgetRec* menu)
{
    open_menus.cur =
        int(std::remove(open_menus.begin(), open_menus.end(), menu) - open_menus.begin());
}

static void grab_pointer(Widget w, Time time)
{
    menu_state& state = state_of(w);
    auto grab = [=](Time when) {
        return XtGrabPointer(w, False, unsigned(pointer_events), GrabModeAsync, GrabModeAsync, None,
                             menu_part(w).cursor, when);
    };
    int result = grab(time);
    if (result == GrabInvalidTime) // another menu opened after the event
        result = grab(CurrentTime);
    // The window manager may hold the pointer for a moment, while it handles a click.
    for (int tries = 0; tries < 20 && (result == AlreadyGrabbed || result == GrabFrozen); ++tries) {
        usleep(10000);
        result = grab(CurrentTime);
    }
    state.grabbed = result == GrabSuccess;
    forget_open_menu(w);
    open_menus.append(w); // even if the grab failed, so that keys can close the menu
}

// Use CurrentTime. With the time of the click, the server would not release the pointer if the
// click came before the grab.
static void release_pointer(Widget w)
{
    forget_open_menu(w);
    if (std::exchange(state_of(w).grabbed, false))
        XtUngrabPointer(w, CurrentTime);
}

// Close the menu. CHOSEN may be null, or have no command.
static void leave(Widget w, wlib_value* chosen)
{
    close_submenus(w);
    release_pointer(w);
    if (std::exchange(state_of(w).popped_up, false))
        XtPopdown(XtParent(w));
    XFlush(XtDisplay(w)); // the chosen command may take long
    XtCallCallbackList(w, menu_part(w).select, chosen);
}

// Return the menu that is open on DISPLAY, or null.
static Widget open_menu(Display* display)
{
    auto* menu = std::find_if(open_menus.begin(), open_menus.end(), [=](Widget w) {
        return XtDisplay(w) == display && !wlib_widget_being_destroyed(w);
    });
    return menu == open_menus.end() ? nullptr : *menu;
}

bool xzw_menu_is_open(Display* display)
{
    return open_menu(display);
}

bool xzw_menu_close_open(Display* display)
{
    Widget menu = open_menu(display);
    if (menu)
        leave(menu, nullptr);
    return menu;
}

// Return false if the widget was destroyed.
static bool begin(Widget w, Time time)
{
    menu_state& state = state_of(w);
    state.post_time = time;
    state.last_release_time = 0;
    state.last_selected = nullptr;
    state.next_release_exits = true;
    XtCallCallbackList(w, menu_part(w).open, nullptr);
    if (wlib_widget_being_destroyed(w))
        return false;
    drop_lost_items(w);
    return true;
}

// ---- Actions

// Whether an action for events of TYPE should handle EVENT. Events for a destroyed widget must be
// ignored: they still arrive until the callback that destroyed it returns.
static bool should_handle(Widget w, const XEvent* event, int type)
{
    bool is_wheel = type != MotionNotify && event->xbutton.button > Button3;
    return event->type == type && !is_wheel && !wlib_widget_being_destroyed(w);
}

static void note_press(Widget w, const XEvent* event)
{
    menu_state& state = state_of(w);
    state.press_x = event->xbutton.x_root;
    state.press_y = event->xbutton.y_root;
    state.pointer_rests = true;
}

static void start_action(Widget w, XEvent* event, String*, Cardinal*)
{
    if (!should_handle(w, event, ButtonPress))
        return;
    menu_state& state = state_of(w);
    note_press(w, event);
    if (!state.grabbed) {
        if (!begin(w, event->xbutton.time))
            return;
        state.panes[0].x = event->xbutton.x_root - event->xbutton.x;
        state.panes[0].y = event->xbutton.y_root - event->xbutton.y;
        grab_pointer(w, event->xbutton.time);
    }
    follow_pointer(w, pointer_event_of(event));
}

// The pointer may move a little during a click.
static bool is_near(int x, int y, int other_x, int other_y)
{
    constexpr int pixels = 5;
    return std::abs(x - other_x) < pixels && std::abs(y - other_y) < pixels;
}

static void drag_action(Widget w, XEvent* event, String*, Cardinal*)
{
    menu_state& state = state_of(w);
    if (!should_handle(w, event, MotionNotify) || !state.grabbed)
        return;
    state.pointer_rests =
        state.pointer_rests &&
        is_near(event->xmotion.x_root, event->xmotion.y_root, state.press_x, state.press_y);
    if (!state.pointer_rests)
        follow_pointer(w, pointer_event_of(event));
}

// After a short click, the menu stays open until the user chooses a command or clicks elsewhere.
static bool release_keeps_menu(Widget w, Time time)
{
    menu_state& state = state_of(w);
    if (state.chain.back()->call_data)
        return false;
    if (!state.next_release_exits)
        return true;
    bool shows_something = state.popped_up || state.chain.size() > 1;
    if (!shows_something || time - state.post_time >= Time(XtGetMultiClickTime(XtDisplay(w))))
        return false;
    state.next_release_exits = false;
    return true;
}

static constinit XButtonEvent last_choice{}; // the click that chose an item

static void select_action(Widget w, XEvent* event, String*, Cardinal*)
{
    const menu_state& state = state_of(w);
    if (!should_handle(w, event, ButtonRelease) || !state.grabbed ||
        release_keeps_menu(w, event->xbutton.time))
        return;
    if (state.pointer_rests && state.chain.back()->call_data)
        last_choice = event->xbutton;
    leave(w, state.chain.back());
}

bool xzw_menu_was_double_clicked(const XButtonEvent& event)
{
    static constinit bool pressed_again{};
    if (event.type == ButtonPress) {
        // The toolkit's default of 200 milliseconds is too short for some users.
        int longest_pause = std::max(XtGetMultiClickTime(event.display), 400);
        pressed_again = event.time - last_choice.time <= Time(longest_pause) &&
                        is_near(event.x_root, event.y_root, last_choice.x_root, last_choice.y_root);
    }
    return pressed_again; // a release belongs to the press before it
}

void xzw_menu_popup(Widget menu, XEvent* event)
{
    menu_state& state = state_of(menu);
    Time time = event->xbutton.time;
    if (!begin(menu, time))
        return;
    measure_menu_pane(menu, 0);
    menu_pane& p = state.panes[0];
    int shadow = menu_part(menu).shadow_thickness;
    auto place = [=](int pointer, int size, int screen_size) {
        return std::max(std::min(pointer - shadow, screen_size - size - 2 * shadow), shadow);
    };
    p.x = place(event->xbutton.x_root, p.width, WidthOfScreen(XtScreen(menu)));
    p.y = place(event->xbutton.y_root, p.height, HeightOfScreen(XtScreen(menu)));
    state.popped_up = true;
    Widget shell = XtParent(menu);
    XtConfigureWidget(shell, Position(p.x), Position(p.y), Dimension(p.width), Dimension(p.height),
                      shell->core.border_width);
    XtRealizeWidget(shell);
    mark_as_menu(XtDisplay(shell), XtWindow(shell));
    XtPopup(shell, XtGrabExclusive);
    draw_menu_pane(menu, 0);
    // Near the edge of the screen, the menu may open with an item under the pointer. The click that
    // opened the menu must not choose that item.
    note_press(menu, event);
    grab_pointer(menu, time);
}

// ---- Methods

static void initialize(Widget, Widget w, ArgList, Cardinal*)
{
    xzw_menu_part& part = menu_part(w);
    part.state = new menu_state{};
    menu_state& state = *part.state;
    state.gray_stipple = make_gray_stipple(w);
    make_menu_gcs(w);
    measure_menu_fonts(w);
    state.chain.push_back(part.menu);
    state.panes.push_back({});
    measure_menu_pane(w, 0);
    if (!part.horizontal) // request key events, which menubars leave to their frames
        XtAddEventHandler(
            w, key_events, False, [](Widget, XtPointer, XEvent*, Boolean*) {}, nullptr);
    w->core.width = Dimension(state.panes[0].width);
    w->core.height = Dimension(state.panes[0].height);
}

static void realize(Widget w, Mask* mask, XSetWindowAttributes* attributes)
{
    attributes->cursor = menu_part(w).cursor;
    attributes->save_under = True;
    *mask |= CWCursor | CWSaveUnder;
    if (menu_part(w).use_backing_store) {
        attributes->backing_store = Always;
        *mask |= CWBackingStore;
    }
    XtCreateWindow(w, InputOutput, CopyFromParent, *mask, attributes);
    state_of(w).panes[0].window = XtWindow(w);
}

static void resize(Widget w)
{
    menu_pane& p = state_of(w).panes[0];
    p.width = w->core.width;
    p.height = w->core.height;
}

static void expose(Widget w, XEvent* event, Region)
{
    if (wlib_widget_being_destroyed(w))
        return;
    const menu_state& state = state_of(w);
    for (size_t i = 0; i < open_pane_count(state); ++i)
        if (state.panes[i].window == event->xany.window)
            draw_menu_pane(w, int(i));
}

static bool looks_differ(const WidgetRec* old_core, const xzw_menu_part& old_part, Widget w)
{
    const xzw_menu_part& part = menu_part(w);
    return old_core->core.background_pixel != w->core.background_pixel ||
           old_part.foreground != part.foreground || old_part.font_list != part.font_list ||
           old_part.second_font_list != part.second_font_list ||
           old_part.fallback_font_list != part.fallback_font_list;
}

static Boolean set_values(Widget current, Widget, Widget w, ArgList, Cardinal*)
{
    menu_state& state = state_of(w);
    const wlib_value* menu = menu_part(w).menu;
    bool redraw = menu->contents && menu->contents->change > wlib_change::invisible;
    if (drop_lost_items(w))
        hide_panes_from(w, open_pane_count(state));
    if (looks_differ(current, menu_part(current), w)) {
        free_menu_gcs(w);
        make_menu_gcs(w);
        measure_menu_fonts(w);
        for (size_t i = 1; i < state.panes.size(); ++i) {
            XSetWindowBackground(XtDisplay(w), state.panes[i].window, w->core.background_pixel);
            XClearArea(XtDisplay(w), state.panes[i].window, 0, 0, 0, 0, True);
        }
        redraw = true;
    }
    return redraw;
}

static void destroy(Widget w)
{
    menu_state* state = menu_part(w).state;
    release_pointer(w);
    free_menu_gcs(w);
    XFreePixmap(XtDisplay(w), state->gray_stipple);
    for (size_t i = 1; i < state->panes.size(); ++i) {
        XtUnregisterDrawable(XtDisplay(w), state->panes[i].window);
        XDestroyWindow(XtDisplay(w), state->panes[i].window);
    }
    delete state;
}

// ---- The class

#define FIELD(NAME, CLASS, TYPE, FIELD, DEFAULT)                                                   \
    WIDGET_RESOURCE(NAME, CLASS, TYPE, xzw_menu_widget, menu.FIELD, XtRImmediate, DEFAULT)
#define TEXT_FIELD(NAME, CLASS, TYPE, FIELD, DEFAULT)                                              \
    WIDGET_RESOURCE(NAME, CLASS, TYPE, xzw_menu_widget, menu.FIELD, XtRString, DEFAULT)

WIDGET_CLASS_DATA static XtResource resources[] = {
    FIELD("fontList", "FontList", XmRFontList, font_list, nullptr),
    FIELD("font", "Font", XmRFontList, second_font_list, nullptr),
    TEXT_FIELD("fontList", "FontList", XmRFontList, fallback_font_list,
               "-*-helvetica-bold-r-*-*-*-120-*-*-*-*-iso8859-1"),
    TEXT_FIELD("foreground", "Foreground", XtRPixel, foreground, XtDefaultForeground),
    TEXT_FIELD("buttonForeground", "ButtonForeground", XtRPixel, button_foreground,
               XtDefaultForeground),
    FIELD("margin", "Margin", XtRDimension, margin, 2),
    FIELD("marginWidth", "MarginWidth", XmRHorizontalDimension, horizontal_spacing, 2),
    FIELD("marginHeight", "MarginHeight", XmRVerticalDimension, vertical_spacing, 1),
    FIELD("spacing", "Spacing", XmRHorizontalDimension, arrow_spacing, 4),
    FIELD("indicatorSize", "IndicatorSize", XtRDimension, indicator_size, 0),
    FIELD("shadowThickness", "ShadowThickness", XmRHorizontalDimension, shadow_thickness, 2),
    FIELD("selectColor", "SelectColor", XtRPixel, select_color, unset_pixel),
    FIELD("topShadowColor", "TopShadowColor", XtRPixel, top_shadow_color, unset_pixel),
    FIELD("bottomShadowColor", "BottomShadowColor", XtRPixel, bottom_shadow_color, unset_pixel),
    FIELD("topShadowPixmap", "TopShadowPixmap", XtRPixmap, top_shadow_pixmap, None),
    FIELD("bottomShadowPixmap", "BottomShadowPixmap", XtRPixmap, bottom_shadow_pixmap, None),
    FIELD("open", "Callback", XtRCallback, open, nullptr),
    FIELD("select", "Callback", XtRCallback, select, nullptr),
    FIELD("menu", "Menu", XtRPointer, menu, nullptr),
    TEXT_FIELD("cursor", "Cursor", XtRCursor, cursor, "right_ptr"),
    FIELD("horizontal", "Horizontal", XtRInt, horizontal, 1),
    FIELD("useBackingStore", "UseBackingStore", XtRBoolean, use_backing_store, False),
    FIELD("bounceDown", "BounceDown", XtRBoolean, bounce_down, True),
    FIELD("resourceLabels", "ResourceLabels", XtRBoolean, resource_labels, False),
};

WIDGET_CLASS_DATA static XtActionsRec actions[] = {
    {RESOURCE_TEXT("start"), start_action},
    {RESOURCE_TEXT("drag"), drag_action},
    {RESOURCE_TEXT("select"), select_action},
};

struct menu_class_record {
    CoreClassPart core_class;
};

WIDGET_CLASS_DATA static menu_class_record class_record = {
    .core_class = {
        .superclass = reinterpret_cast<WidgetClass>(&widgetClassRec),
        .class_name = RESOURCE_TEXT("XzwMenu"),
        .widget_size = sizeof(xzw_menu_widget),
        .initialize = initialize,
        .realize = realize,
        .actions = actions,
        .num_actions = XtNumber(actions),
        .resources = resources,
        .num_resources = XtNumber(resources),
        .xrm_class = NULLQUARK,
        .compress_motion = True,
        .compress_exposure = XtExposeCompressSeries,
        .compress_enterleave = True,
        .destroy = destroy,
        .resize = resize,
        .expose = expose,
        .set_values = set_values,
        .set_values_almost = XtInheritSetValuesAlmost,
        .version = XtVersion,
        .tm_table =
            RESOURCE_TEXT("<BtnDown>:\tstart()\n<BtnMotion>:\tdrag()\n<BtnUp>:\tselect()\n"),
        .query_geometry = XtInheritQueryGeometry,
        .display_accelerator = XtInheritDisplayAccelerator,
    }};

WidgetClass xzw_menu_class = reinterpret_cast<WidgetClass>(&class_record);
