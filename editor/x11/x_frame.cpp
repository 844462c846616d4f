// Frames on X displays: the tree of widgets behind each, and what the window manager is asked for.

#include "x11/x_frame.hpp"

#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/toolbar.hpp"
#include "display/window.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/widget_library.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_menu.hpp"
#include "x11/x_scrollbar.hpp"
#include "x11/x_selection_data.hpp"

#include <X11/Xmu/Editres.h>
#include <bit>
#include <cstring>
#include <string>
#include <vector>

static constinit struct {
    symbol_global window_id{"window-id"}, popup{"popup"}, framep{"framep"},
        frame_live_p{"frame-live-p"}, frame_title_format{"frame-title-format"},
        frame_icon_title_format{"frame-icon-title-format"}, command_line_args{"command-line-args"};
} symbols;

// ---- Which frame is it?

template <class Predicate> static frame* find_frame(const device* d, Predicate matches)
{
    for (Lisp_Object rest = d->frame_list; is_cons(rest); rest = cdr_of(rest)) {
        frame* f = as<frame>(car_of(rest));
        if (x_data(f) && matches(f))
            return f;
    }
    return nullptr;
}

frame* x_frame_of_window(const device* d, Window window)
{
    return find_frame(d, [=](const frame* f) { return x_text_window(f) == window; });
}

frame* x_frame_of_any_window(const device* d, Window window)
{
    lisp_assert(is_x_device(d));
    return find_frame(d, [=](frame* f) {
        const x_frame_data* data = x_data(f);
        for (Widget w : {data->shell, data->container, data->frame_widget})
            if (w && XtWindow(w) == window)
                return true;
        for (int i = 0; i < data->child_count; ++i)
            if (data->children[i] && XtIsManaged(data->children[i]) &&
                XtWindow(data->children[i]) == window)
                return true;
        return x_window_is_scrollbar_widget(f, window);
    });
}

frame* x_frame_of_widget(const device* d, Widget widget)
{
    for (; widget; widget = XtParent(widget))
        if (frame* f = x_frame_of_any_window(d, XtWindowOfObject(widget)))
            return f;
    return nullptr;
}

frame* resolve_x_frame(Lisp_Object frame)
{
    ::frame* f = resolve_frame_arg(frame);
    if (!is_x_frame(f))
        signal_wrong_type(x_console_ops.console_type_predicate, to_lisp(f));
    return f;
}

// ---- Laying out what the container holds

template <class Function> static void for_each_stacked_child(const frame* f, Function function)
{
    const x_frame_data* data = x_data(f);
    for (int i = 0; i < data->child_count; ++i)
        if (data->children[i] && XtIsRectObj(data->children[i]) && XtIsManaged(data->children[i]))
            function(data->children[i]);
}

static int height_of_children(const frame* f)
{
    int sum = 0;
    for_each_stacked_child(f, [&](const WidgetRec* child) {
        sum += child->core.height + 2 * child->core.border_width;
    });
    return sum;
}

static Dimension positive(int size)
{
    return Dimension(std::max(size, 1));
}

static void x_container_resize_callback(Widget, XtPointer closure, XtPointer call_data)
{
    auto* f = static_cast<frame*>(closure);
    const auto* size = static_cast<manager_resize_data*>(call_data);
    if (!x_data(f))
        return;
    int y = 0;
    for_each_stacked_child(f, [&](Widget child) {
        int border = child->core.border_width;
        XtConfigureWidget(child, 0, Position(y), positive(size->width - 2 * border),
                          child->core.height, Dimension(border));
        y += child->core.height + 2 * border;
    });
    Widget text = x_data(f)->frame_widget;
    int border = text->core.border_width;
    unsigned placement = frame_part(text).scrollbar_placement;
    f->text_area_offset_y = y + border;
    f->scrollbars_left = placement & placement_on_left;
    f->scrollbars_top = placement & placement_on_top;
    x_data(f)->size_is_given = true;
    XtConfigureWidget(text, 0, Position(y), positive(size->width - 2 * border),
                      positive(size->height - y - 2 * border), Dimension(border));
    x_data(f)->size_is_given = false;
}

static void x_container_query_geometry_callback(Widget, XtPointer closure, XtPointer call_data)
{
    auto* f = static_cast<frame*>(closure);
    auto* query = static_cast<manager_query_data*>(call_data);
    if (!x_data(f))
        return;
    Widget text = x_data(f)->frame_widget;
    int children = height_of_children(f), border = 2 * text->core.border_width;
    XtWidgetGeometry proposed{}, preferred{};
    proposed.request_mode = XtGeometryMask(query->mask);
    if (query->mask & CWWidth)
        proposed.width = positive(query->width - border);
    if (query->mask & CWHeight)
        proposed.height = positive(query->height - border - children);
    XtQueryGeometry(text, &proposed, &preferred);
    query->width = Dimension(preferred.width + border);
    query->height = Dimension(preferred.height + border + children);
}

// ---- Making the widgets

static bool is_first_x_frame()
{
    bool first = true;
    for_every_frame([&](const frame* f) { first &= !is_x_frame(f) || !x_data(f)->container; });
    return first;
}

// The titles that the user wants for this program, until Lisp says otherwise.
static void read_title_formats(Widget shell)
{
    static bool done;
    if (done || !is_first_x_frame())
        return;
    done = true;
    struct titles {
        String title, icon_name;
    } found{};
    auto text = [](const char* t) { return const_cast<String>(t); };
    XtResource resources[] = {
        {text("title"), text("Title"), text(XtRString), sizeof(String), XtOffsetOf(titles, title),
         text(XtRString), nullptr},
        {text("iconName"), text("IconName"), text(XtRString), sizeof(String),
         XtOffsetOf(titles, icon_name), text(XtRString), nullptr},
    };
    XtGetApplicationResources(shell, &found, resources, XtNumber(resources), nullptr, 0);
    if (found.title)
        set(symbols.frame_title_format, string_from_external_text(found.title));
    if (found.icon_name)
        set(symbols.frame_icon_title_format, string_from_external_text(found.icon_name));
}

static Widget create_shell(const frame* f, const ::frame* parent)
{
    Widget above = parent ? x_data(parent)->shell : x_data(device_of(f))->application_shell;
    Arg arguments[10];
    Cardinal count = 0;
    auto add = [&](const char* name, XtArgVal value) {
        XtSetArg(arguments[count], const_cast<String>(name), value);
        ++count;
    };
    add(XtNallowShellResize, True);
    add(XmNdeleteResponse, XmDO_NOTHING); // the editor gets the message itself
    add(XtNinput, True);
    add("minWidthCells", 10);
    add("minHeightCells", 1);
    if (parent)
        add(XtNtransientFor, XtArgVal(above));
    return XtCreatePopupShell("shell",
                              parent ? transient_quill_shell_class : top_level_quill_shell_class,
                              above, arguments, count);
}

static void x_create_frame_widgets(frame* f, const ::frame* parent)
{
    x_frame_data* data = x_data(f);
    const char* name = is_string(f->frame_name) ? as_string(f->frame_name).data : "quill";
    data->owns_shell = true;
    data->shell = create_shell(f, parent);
    read_title_formats(data->shell);

    data->container = XtCreateWidget("container", quill_manager_class, data->shell, nullptr, 0);
    XtAddCallback(data->container, "resizeCallback", x_container_resize_callback, f);
    XtAddCallback(data->container, "queryGeometryCallback", x_container_query_geometry_callback, f);
    data->frame_widget = XtVaCreateWidget(name, frame_widget_class, data->container, XtNborderWidth,
                                          0, "quillFrame", f, nullptr);
    f->border_px = frame_part(data->frame_widget).internal_border_width;

    bool shows_menubar = initialize_frame_menubar(f);
    data->children[0] = data->menubar;
    data->child_count = 1;
    if (shows_menubar && data->menubar)
        XtManageChild(data->menubar);
    XtManageChild(data->frame_widget);
    XtManageChild(data->container);
}

static frame* popup_parent(const frame* f, Lisp_Object popup)
{
    if (popup == unbound_marker || popup == nil)
        return nullptr;
    if (popup == t)
        popup = device_of(f)->selected_frame;
    if (popup == nil)
        signal_wrong_type(symbols.framep, popup);
    frame* parent = resolve_frame_arg(popup);
    if (parent->owner_device != f->owner_device)
        signal_error_with_two_objects("Parent must be on same device as frame", f->owner_device,
                                      popup);
    return parent;
}

static void x_frame_create_early(frame* f, Lisp_Object props)
{
    Lisp_Object window_id = plist_lookup(&props, symbols.window_id, true, errb_mode::quiet);
    Lisp_Object popup = plist_lookup(&props, symbols.popup, true, errb_mode::quiet);
    const frame* parent = popup_parent(f, popup);
    resolve_x_device(f->owner_device); // signals when the display is lost
    if (window_id != unbound_marker && window_id != nil)
        signal_error_formatted("support for external widgets was not enabled at compile-time");
    if (device_of(f)->selected_frame == nil)
        f->visibility = 1;
    auto* data = static_cast<x_frame_data*>(checked_malloc_zeroed(sizeof(x_frame_data)));
    data->reserved[0] = data->reserved[1] = nil;
    f->type_data = data;
    x_create_frame_widgets(f, parent);
}

// ---- The first size and position

static x_geometry parse_geometry(const char* text)
{
    x_geometry result{};
    if (text)
        result.flags = XParseGeometry(text, &result.x, &result.y, &result.width, &result.height);
    return result;
}

constexpr int position_flags = XValue | YValue | XNegative | YNegative;
constexpr int size_flags = WidthValue | HeightValue;

static x_geometry combined(const x_geometry& position, const x_geometry& size)
{
    return {(position.flags & position_flags) | (size.flags & size_flags), position.x, position.y,
            size.width, size.height};
}

void x_set_shell_geometry(frame* f, const x_geometry& geometry)
{
    std::string text;
    if (geometry.has_size())
        text = std::to_string(geometry.width) + "x" + std::to_string(geometry.height);
    if (geometry.has_position()) {
        auto offset = [](int value, bool negative) {
            return (negative ? "-" : "+") + std::to_string(std::abs(value));
        };
        text += offset(geometry.x, geometry.flags & XNegative) +
                offset(geometry.y, geometry.flags & YNegative);
    }
    x_frame_data* data = x_data(f);
    char* old = data->geometry;
    data->geometry = text.empty() ? nullptr : checked_strdup(("=" + text).c_str());
    XtVaSetValues(data->shell, XtNgeometry, data->geometry, nullptr);
    checked_free(old);
}

static void inherit_from_shell(Widget text, Widget shell)
{
    String geometry = nullptr;
    Boolean iconic = False;
    XtVaGetValues(shell, XtNgeometry, &geometry, XtNiconic, &iconic, nullptr);
    if (!frame_part(text).geometry && geometry)
        XtVaSetValues(text, XtNgeometry, geometry, nullptr);
    if (!frame_part(text).iconic && iconic)
        XtVaSetValues(text, XtNiconic, True, nullptr);
}

static void x_compute_initial_frame_size(frame* f)
{
    const x_frame_data* data = x_data(f);
    Widget application = x_data(device_of(f))->application_shell, text = data->frame_widget;
    place_windows_beside_toolbars(f);
    inherit_from_shell(text, data->shell);

    String for_application = nullptr;
    XtVaGetValues(application, XtNgeometry, &for_application, nullptr);
    x_geometry own = parse_geometry(frame_part(text).geometry);
    x_geometry all = parse_geometry(for_application);
    bool is_first = !find_frame(device_of(f), [=](const frame* other) { return other != f; });
    x_geometry geometry;
    if (is_first) {
        geometry = combined(all.has_position() ? all : own, all.has_size() ? all : own);
        Boolean iconic = False;
        XtVaGetValues(application, XtNiconic, &iconic, nullptr);
        if (iconic && !frame_part(text).iconic)
            XtVaSetValues(text, XtNiconic, True, nullptr);
    } else {
        geometry = combined(own, own.has_size() ? own : all);
    }
    frame_widget_set_char_size(text, geometry.flags & WidthValue ? int(geometry.width) : 80,
                               geometry.flags & HeightValue ? int(geometry.height) : 40);
    x_set_shell_geometry(f, geometry);
}

static void x_frame_create_middle(frame* f, Lisp_Object)
{
    refresh_frame_face_properties(f);
    x_compute_initial_frame_size(f);
    refresh_frame_title_and_icon_name(f);
}

// ---- The window manager

static std::vector<uint32_t> words_of_property(const device* d, Window window, Atom property)
{
    x_property_data data;
    if (!x_read_property(x_display(d), window, property, false, &data) || data.format != 32)
        return {};
    std::vector<uint32_t> words(data.items.size() / sizeof(uint32_t));
    std::memcpy(words.data(), data.items.data(), data.items.size());
    return words;
}

static void set_wm_command(const frame* f)
{
    std::vector<char*> words;
    for (Lisp_Object rest = symbol_value(symbols.command_line_args); is_cons(rest);
         rest = cdr_of(rest))
        if (is_string(car_of(rest)))
            words.push_back(as_string(car_of(rest)).data);
    XSetCommand(x_display(f), XtWindow(x_data(f)->shell), words.data(), int(words.size()));
    x_data(device_of(f))->wm_command_frame = to_lisp(f);
}

// The property has to be on some frame as long as there is one.
static void x_move_wm_command(const frame* f)
{
    x_device_data* device = x_data(device_of(f));
    if (device->wm_command_frame != to_lisp(f))
        return;
    device->wm_command_frame = nil;
    if (const frame* other = find_frame(device_of(f), [=](const frame* other) {
            return other != f && x_data(other)->owns_shell && XtIsRealized(x_data(other)->shell);
        }))
        set_wm_command(other);
}

static void x_set_wm_protocols(const frame* f)
{
    const device* d = device_of(f);
    const x_device_data* device = x_data(d);
    Window window = XtWindow(x_data(f)->shell);
    auto listed = words_of_property(d, window, device->WM_PROTOCOLS);
    for (Atom protocol : {device->WM_DELETE_WINDOW, device->WM_TAKE_FOCUS})
        if (std::find(listed.begin(), listed.end(), protocol) == listed.end())
            XChangeProperty(device->display, window, device->WM_PROTOCOLS, XA_ATOM, 32,
                            PropModeAppend, reinterpret_cast<unsigned char*>(&protocol), 1);
}

struct shell_text {
    const char *resource, *encoding;
    Atom x_device_data::*name; // of the property that has it in UTF-8
};
constexpr shell_text title_text{"title", "titleEncoding", &x_device_data::NET_WM_NAME};
constexpr shell_text icon_name_text{"iconName", "iconNameEncoding",
                                    &x_device_data::NET_WM_ICON_NAME};

static bool is_utf_8(const char* text)
{
    for (const char* place = text; *place;) {
        int more = std::countl_one(static_cast<unsigned char>(*place++));
        if (more == 1 || more > 4)
            return false;
        for (; more > 1; --more)
            if ((*place++ & 0xc0) != 0x80)
                return false;
    }
    return true;
}

// The shell's own properties say that the text is in Latin-1, which old window managers expect.
static void publish_in_utf_8(const frame* f, const shell_text& which)
{
    const x_device_data* device = x_data(device_of(f));
    String text = nullptr;
    XtVaGetValues(x_data(f)->shell, which.resource, &text, nullptr);
    Window window = XtWindow(x_data(f)->shell);
    if (text && device->types_utf_8 && is_utf_8(text))
        XChangeProperty(device->display, window, device->*which.name, device->UTF8_STRING, 8,
                        PropModeReplace, reinterpret_cast<const unsigned char*>(text),
                        int(std::strlen(text)));
    else
        XDeleteProperty(device->display, window, device->*which.name);
}

static void introduce_to_window_manager(const frame* f)
{
    publish_in_utf_8(f, title_text);
    publish_in_utf_8(f, icon_name_text);
    const x_frame_data* data = x_data(f);
    XClassHint hint{XtName(data->frame_widget), const_cast<char*>(x_application_class())};
    XSetClassHint(x_display(f), XtWindow(data->shell), &hint);
    if (x_data(device_of(f))->wm_command_frame == nil)
        set_wm_command(f);
    x_set_wm_protocols(f);
}

// As the toolkit pops up a shell, but without mapping it.
static void mark_popped_up(Widget w)
{
    ShellPart& shell = reinterpret_cast<ShellWidget>(w)->shell;
    XtGrabKind grab = XtGrabNone;
    XtCallCallbackList(w, shell.popup_callback, &grab);
    shell.popped_up = True;
    shell.grab_kind = grab;
    shell.spring_loaded = False;
    if (shell.create_popup_child_proc)
        shell.create_popup_child_proc(w);
}

static void x_frame_create_late(frame* f) // x_map_new_frame
{
    x_frame_data* data = x_data(f);
    Widget shell = data->shell;
    if (data->owns_shell)
        x_shell_set_iconic(shell, frame_part(data->frame_widget).iconic);
    mark_popped_up(shell);
    shell->core.mapped_when_managed = False;
    XtRealizeWidget(shell);
    shell->core.mapped_when_managed = True;

    if (frame_part(data->frame_widget).initially_unmapped) {
        data->fully_visible = false;
        f->visibility = 0;
    } else {
        XtMapWidget(shell);
    }
    if (data->owns_shell)
        introduce_to_window_manager(f);
    XtAddEventHandler(shell, NoEventMask, True, _XEditResCheckMessages, nullptr);
    XChangeProperty(x_display(f), x_text_window(f), x_data(device_of(f))->WM_PROTOCOLS, XA_ATOM, 32,
                    PropModeAppend, nullptr, 0);
}

// ---- The end of a frame

static bool went_with_its_parent(frame* f)
{
    Lisp_Object parent = plist_lookup(&f->prop_list, symbols.popup, true, errb_mode::quiet);
    return is_frame(parent) && !as<frame>(parent)->live();
}

static void x_frame_destroy(frame* f)
{
    x_frame_data* data = x_data(f);
    if (!data)
        return;
    if (data->owns_shell)
        x_move_wm_command(f);
    if (!went_with_its_parent(f)) {
        frame_part(data->frame_widget).frame = nullptr;
        XtDestroyWidget(data->shell);
    }
    checked_free(data->geometry);
    checked_free(data);
    f->type_data = nullptr;
}

static void x_frame_mark(frame* f, mark_function mark)
{
    if (x_data(f))
        for (Lisp_Object x : x_data(f)->reserved)
            mark(x);
}

// ---- Focus and stacking

[[noreturn]] static void complain_about_window_manager()
{
    signal_error_formatted("Can't notify window manager of iconification.");
}

static Window shell_window(const frame* f)
{
    return XtWindow(x_data(f)->shell);
}

static void tell_window_manager(const device* d, Window window, Atom message, long first)
{
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = message;
    event.xclient.format = 32;
    event.xclient.data.l[0] = first;
    event.xclient.data.l[1] = long(x_data(d)->mouse_timestamp);
    XSendEvent(x_display(d), DefaultRootWindow(x_display(d)), False,
               SubstructureNotifyMask | SubstructureRedirectMask, &event);
    XFlush(x_display(d));
}

// Shows a frame that is on another desktop or an icon. False: this window manager cannot be asked.
static bool activate_frame(const frame* f)
{
    constexpr uint32_t on_all_desktops = 0xffffffff;
    constexpr long asked_by_user = 2;
    const device* d = device_of(f);
    const x_device_data* device = x_data(d);
    Window root = DefaultRootWindow(device->display);
    auto supported = words_of_property(d, root, device->NET_SUPPORTED);
    if (std::find(supported.begin(), supported.end(), device->NET_ACTIVE_WINDOW) == supported.end())
        return false;
    auto desktop = words_of_property(d, shell_window(f), device->NET_WM_DESKTOP);
    if (!desktop.empty() && desktop[0] != on_all_desktops &&
        desktop != words_of_property(d, root, device->NET_CURRENT_DESKTOP))
        tell_window_manager(d, root, device->NET_CURRENT_DESKTOP, long(desktop[0]));
    tell_window_manager(d, shell_window(f), device->NET_ACTIVE_WINDOW, asked_by_user);
    return true;
}

static bool x_frame_iconified_p(frame* f)
{
    auto state = words_of_property(device_of(f), shell_window(f), x_data(device_of(f))->WM_STATE);
    return !state.empty() && state.size() <= 2 && state[0] == IconicState;
}

static bool x_frame_focus(frame* f)
{
    if (!XtIsRealized(x_data(f)->shell))
        return true;
    Display* display = x_display(f);
    XGrabServer(display); // nobody unmaps it meanwhile
    XWindowAttributes attributes;
    Window focus;
    int revert_to;
    bool viewable = XGetWindowAttributes(display, shell_window(f), &attributes) &&
                    attributes.map_state == IsViewable;
    if (viewable) {
        XGetInputFocus(display, &focus, &revert_to);
        if (focus != PointerRoot)
            XSetInputFocus(display, shell_window(f), RevertToParent,
                           x_data(device_of(f))->mouse_timestamp);
        XFlush(display);
    }
    XUngrabServer(display);
    XFlush(display);
    bool is_on_its_way = !viewable && !x_frame_iconified_p(f);
    return viewable || is_on_its_way || activate_frame(f);
}

static void restack(const frame* f, unsigned mask, XWindowChanges changes)
{
    Display* display = x_display(f);
    if (!XReconfigureWMWindow(display, shell_window(f), DefaultScreen(display), mask, &changes))
        complain_about_window_manager();
}

static void x_frame_raise(frame* f)
{
    XWindowChanges changes{};
    Widget popup = wlib_raise_popups(); // menus and dialogs stay in front
    if (popup && XtIsRealized(popup)) {
        changes.sibling = XtWindow(popup);
        changes.stack_mode = Below;
        restack(f, CWSibling | CWStackMode, changes);
    } else {
        changes.stack_mode = Above;
        restack(f, CWStackMode, changes);
    }
}

static void x_frame_lower(frame* f)
{
    XWindowChanges changes{};
    changes.stack_mode = Below;
    if (f->visibility != 0)
        restack(f, CWStackMode, changes);
}

// ---- Visibility

static void x_frame_show(frame* f)
{
    if (f->visibility != 0)
        x_frame_raise(f);
    else
        XMapRaised(x_display(f), shell_window(f));
}

static void x_frame_hide(frame* f)
{
    Display* display = x_display(f);
    if (f->visibility != 0 && !XWithdrawWindow(display, shell_window(f), DefaultScreen(display)))
        complain_about_window_manager();
}

static void x_frame_iconify(frame* f)
{
    Display* display = x_display(f);
    if (!XIconifyWindow(display, shell_window(f), DefaultScreen(display)))
        complain_about_window_manager();
    f->iconified = true;
}

// ---- The pointer

static int x_frame_get_pointer_pos(device* d, Lisp_Object* frame, int* x, int* y)
{
    Display* display = x_display(d);
    Window root = DefaultRootWindow(display), child = None, window = root;
    int root_x, root_y;
    unsigned state;
    if (!XQueryPointer(display, root, &root, &child, &root_x, &root_y, x, y, &state))
        return 0;
    while (child != None) {
        window = child;
        if (!XTranslateCoordinates(display, root, window, root_x, root_y, x, y, &child))
            return 0;
    }
    const ::frame* f = x_frame_of_any_window(d, window);
    if (!f)
        return 0;
    XTranslateCoordinates(display, root, x_text_window(f), root_x, root_y, x, y, &child);
    *frame = to_lisp(f);
    return 1;
}

static void x_frame_set_pointer_pos(window* w, int x, int y)
{
    const frame* f = frame_of(w);
    XWarpPointer(x_display(f), None, x_text_window(f), 0, 0, 0, 0, w->left_px + x, w->top_px + y);
}

static const image_instance* image_of(Lisp_Object x)
{
    return is<image_instance>(x) ? as<image_instance>(x) : nullptr;
}

static void x_frame_set_pointer(frame* f)
{
    const image_instance* image = image_of(f->pointer_instance);
    if (!image || !x_data(image) || !XtIsRealized(x_data(f)->frame_widget))
        return;
    XDefineCursor(x_display(f), x_text_window(f), x_data(image)->cursor);
    XSync(x_display(f), False);
}

// ---- Size, position, titles

static void x_frame_set_char_size(frame* f, int columns, int rows)
{
    frame_widget_set_char_size(x_data(f)->frame_widget, columns, rows);
}

static void x_frame_set_position(frame* f, int x, int y)
{
    Display* display = x_display(f);
    Widget shell = x_data(f)->shell;
    int border = 2 * shell->core.border_width;
    bool from_right = x < 0, from_bottom = y < 0;
    if (from_right)
        x += DisplayWidth(display, DefaultScreen(display)) - shell->core.width - border;
    if (from_bottom)
        y += DisplayHeight(display, DefaultScreen(display)) - shell->core.height - border;
    int gravity = from_right ? (from_bottom ? SouthEastGravity : NorthEastGravity)
                             : (from_bottom ? SouthWestGravity : NorthWestGravity);
    XtVaSetValues(shell, XtNwinGravity, gravity, XtNx, x, XtNy, y, nullptr);
}

static void set_shell_text(const frame* f, const shell_text& which, const char* text)
{
    Widget shell = x_data(f)->shell;
    String old = nullptr;
    XtVaGetValues(shell, which.resource, &old, nullptr);
    if (old && std::strcmp(old, text) == 0)
        return;
    XtVaSetValues(shell, which.resource, text, which.encoding, XA_STRING, nullptr);
    if (XtIsRealized(shell))
        publish_in_utf_8(f, which);
}

static void x_frame_set_icon(frame* f)
{
    const image_instance* image = image_of(f->icon_instance);
    bool is_pixmap = image && x_data(image) && image->is_picture();
    XtVaSetValues(x_data(f)->shell, XtNiconPixmap, is_pixmap ? x_data(image)->pixmap : None,
                  XtNiconMask, is_pixmap ? x_data(image)->mask : None, nullptr);
}

static Lisp_Object x_frame_parent(frame* f)
{
    Widget above = nullptr;
    XtVaGetValues(x_data(f)->shell, XtNtransientFor, &above, nullptr);
    const frame* parent = !above ? nullptr : find_frame(device_of(f), [=](const frame* other) {
        return x_data(other)->shell == above;
    });
    return parent ? to_lisp(parent) : nil;
}

// Where there is no text, the window shows the default face's background.
static void x_frame_default_face(frame* f, Lisp_Object property, Lisp_Object instance)
{
    Widget w = x_data(f)->frame_widget;
    if (property == shared.font) {
        XtVaSetValues(w, XtNfont, x_data(as<font_instance>(instance))->font, nullptr);
        frame_widget_update_size_increments(w);
        return;
    }
    XtVaSetValues(w, as_symbol(property).name->data,
                  x_data(as<color_instance>(instance))->color.pixel, nullptr);
}

// ---- For the frame widget

void x_shell_set_iconic(Widget shell, bool iconic)
{
    lisp_assert(XtIsShell(shell));
    XtVaSetValues(shell, XtNiconic, iconic, nullptr);
    shell_set_initial_state(shell, iconic);
}

void x_shell_set_size_increments(Widget shell, int width, int height)
{
    lisp_assert(XtIsShell(shell) && width > 0 && height > 0);
    XtVaSetValues(shell, XtNwidthInc, width, XtNheightInc, height, nullptr);
}

void x_shell_set_size_in_cells(Widget shell, int columns, int rows)
{
    lisp_assert(XtIsShell(shell));
    XtVaSetValues(shell, "widthCells", columns, "heightCells", rows, nullptr);
}

// ---- Start-up

void register_symbols_x_frame()
{
    define_symbol_globals(symbols);
    define_x_frame_property_primitives();
}

void x_frame_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.frame_create_early_op = x_frame_create_early;
    ops.frame_create_middle_op = x_frame_create_middle;
    ops.frame_create_late_op = x_frame_create_late;
    ops.frame_mark_op = x_frame_mark;
    ops.frame_destroy_op = x_frame_destroy;
    ops.frame_focus_op = x_frame_focus;
    ops.frame_raise_op = x_frame_raise;
    ops.frame_lower_op = x_frame_lower;
    ops.frame_get_pointer_pos_op = x_frame_get_pointer_pos;
    ops.frame_set_pointer_pos_op = x_frame_set_pointer_pos;
    ops.frame_show_op = x_frame_show;
    ops.frame_hide_op = x_frame_hide;
    ops.frame_iconify_op = x_frame_iconify;
    ops.frame_get_property_op = x_frame_get_property;
    ops.frame_internal_property_p_op = x_frame_internal_property_p;
    ops.frame_list_properties_op = x_frame_list_properties;
    ops.frame_set_properties_op = x_frame_set_properties;
    ops.frame_set_char_size_op = x_frame_set_char_size;
    ops.frame_set_position_op = x_frame_set_position;
    ops.frame_visible_p_op = [](frame* f) { return int(f->visibility); };
    ops.frame_fully_visible_p_op = [](frame* f) { return x_data(f)->fully_visible; };
    ops.frame_iconified_p_op = x_frame_iconified_p;
    ops.frame_set_title_op = [](frame* f, const char* title) {
        set_shell_text(f, title_text, title);
    };
    ops.frame_set_icon_name_op = [](frame* f, const char* name) {
        set_shell_text(f, icon_name_text, name);
    };
    ops.frame_set_pointer_op = x_frame_set_pointer;
    ops.frame_set_icon_op = x_frame_set_icon;
    ops.frame_parent_op = x_frame_parent;
    ops.frame_default_face_op = x_frame_default_face;
}
