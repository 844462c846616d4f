// Frames on X displays: their widgets, sizes and mouse pointers.

#include "x11/x_frame.hpp"

#include "core/allocate.hpp"
#include "core/property_lists.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/toolbar.hpp"
#include "display/window.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/menu_widget.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_menu.hpp"
#include "x11/x_scrollbar.hpp"
#include "x11/x_selection.hpp"
#include "x11/x_window_manager.hpp"

#include <string>

static constinit struct {
    symbol_global window_id{"window-id"}, popup{"popup"}, framep{"framep"},
        frame_live_p{"frame-live-p"}, frame_title_format{"frame-title-format"},
        frame_icon_title_format{"frame-icon-title-format"};
} symbols;

static Widget managed_menubar(const frame* f)
{
    Widget menubar = x_data(f)->menubar;
    return menubar && XtIsManaged(menubar) ? menubar : nullptr;
}

// ---- Finding frames

frame* x_frame_of_window(const device* d, Window window)
{
    return find_x_frame(d, [=](const frame* f) { return x_text_window(f) == window; });
}

frame* x_frame_of_any_window(const device* d, Window window)
{
    lisp_assert(is_x_device(d));
    return find_x_frame(d, [=](frame* f) {
        const x_frame_data* data = x_data(f);
        for (Widget w : {data->shell, data->container, data->frame_widget, managed_menubar(f)})
            if (w && XtWindow(w) == window)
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

// ---- Layout of the container

static int menubar_height(const frame* f)
{
    const WidgetRec* menubar = managed_menubar(f);
    return menubar ? menubar->core.height + 2 * menubar->core.border_width : 0;
}

static Dimension positive(int size)
{
    return Dimension(std::max(size, 1));
}

static void x_container_resize_callback(Widget, XtPointer closure, XtPointer call_data)
{
    auto* f = static_cast<frame*>(closure);
    const auto* size = static_cast<manager_size*>(call_data);
    if (!x_data(f))
        return;
    if (Widget menubar = managed_menubar(f)) {
        int border = menubar->core.border_width;
        XtConfigureWidget(menubar, 0, 0, positive(size->width - 2 * border), menubar->core.height,
                          Dimension(border));
    }
    int y = menubar_height(f);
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
    auto* size = static_cast<manager_size*>(call_data);
    if (!x_data(f))
        return;
    Widget text = x_data(f)->frame_widget;
    int above = menubar_height(f), border = 2 * text->core.border_width;
    XtWidgetGeometry proposed{}, preferred{};
    proposed.request_mode = (size->width ? CWWidth : 0) | (size->height ? CWHeight : 0);
    proposed.width = positive(size->width - border);
    proposed.height = positive(size->height - border - above);
    XtQueryGeometry(text, &proposed, &preferred);
    size->width = Dimension(preferred.width + border);
    size->height = Dimension(preferred.height + border + above);
}

// ---- Making the widgets

static bool is_first_x_frame()
{
    bool first = true;
    for_every_frame([&](const frame* f) { first &= !is_x_frame(f) || !x_data(f)->container; });
    return first;
}

// Take the initial title formats from the user's resources.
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
    add(XmNdeleteResponse, XmDO_NOTHING); // the editor handles WM_DELETE_WINDOW itself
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
    resolve_x_device(f->owner_device); // signals an error if the display is lost
    if (window_id != unbound_marker && window_id != nil)
        signal_error_formatted("support for external widgets was not enabled at compile-time");
    if (device_of(f)->selected_frame == nil)
        f->visibility = 1;
    auto* data = static_cast<x_frame_data*>(checked_malloc_zeroed(sizeof(x_frame_data)));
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
            return negative ? "-" + std::to_string(std::abs(value)) : "+" + std::to_string(value);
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
    bool is_first = !find_x_frame(device_of(f), [=](const frame* other) { return other != f; });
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
    if (!(geometry.flags & WidthValue))
        geometry.width = 80;
    if (!(geometry.flags & HeightValue))
        geometry.height = 40;
    frame_widget_set_char_size(text, int(geometry.width), int(geometry.height));
    x_set_shell_geometry(f, geometry);
}

static void x_frame_create_middle(frame* f, Lisp_Object)
{
    refresh_frame_face_properties(f);
    x_compute_initial_frame_size(f);
    refresh_frame_title_and_icon_name(f);
}

// ---- Showing a frame

// Does what XtPopup does, but neither realizes nor maps the shell.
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

static void x_frame_create_late(frame* f)
{
    x_frame_data* data = x_data(f);
    Widget shell = data->shell;
    if (data->owns_shell)
        x_shell_set_iconic(shell, frame_part(data->frame_widget).iconic);
    // Close open menus first, or Motif would never give the new frame any keys.
    xzw_menu_close_open(x_display(f));
    mark_popped_up(shell);
    shell->core.mapped_when_managed = False;
    XtRealizeWidget(shell);
    shell->core.mapped_when_managed = True;

    if (frame_part(data->frame_widget).initially_unmapped) {
        data->fully_visible = false;
        f->visibility = 0;
    } else {
        if (frame_part(data->frame_widget).iconic)
            f->visibility = 0; // until the window manager shows it
        XtMapWidget(shell);
    }
    if (data->owns_shell)
        x_introduce_to_window_manager(f);
    XtAddEventHandler(shell, NoEventMask, True, _XEditResCheckMessages, nullptr);
    XChangeProperty(x_display(f), x_text_window(f), x_data(device_of(f))->WM_PROTOCOLS, XA_ATOM, 32,
                    PropModeAppend, nullptr, 0);
}

// ---- Deleting a frame

// Whether the toolkit has already destroyed F's shell: it does so when it destroys the shell of F's parent.
static bool shell_is_destroyed(frame* f)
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
    x_move_selections(f);
    if (!shell_is_destroyed(f)) {
        frame_part(data->frame_widget).frame = nullptr;
        XtDestroyWidget(data->shell);
    }
    checked_free(data->geometry);
    checked_free(data);
    f->type_data = nullptr;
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

// ---- Size, position, icon, parent

static void x_frame_set_char_size(frame* f, int columns, int rows)
{
    frame_widget_set_char_size(x_data(f)->frame_widget, columns, rows);
}

int x_gravity_at(bool right_edge, bool bottom_edge)
{
    return right_edge ? (bottom_edge ? SouthEastGravity : NorthEastGravity)
                      : (bottom_edge ? SouthWestGravity : NorthWestGravity);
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
    XtVaSetValues(shell, XtNwinGravity, x_gravity_at(from_right, from_bottom), XtNx, x, XtNy, y,
                  nullptr);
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
    const frame* parent = !above ? nullptr : find_x_frame(device_of(f), [=](const frame* other) {
        return x_data(other)->shell == above;
    });
    return parent ? to_lisp(parent) : nil;
}

// Pass a property of the default face to the widget, which shows the background where no text is.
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
    define_window_manager_symbols();
    define_x_frame_property_primitives();
}

void x_frame_set_methods()
{
    x_window_manager_set_methods();
    console_type_ops& ops = x_console_ops;
    ops.frame_create_early_op = error_if_lost<x_frame_create_early>;
    ops.frame_create_middle_op = error_if_lost<x_frame_create_middle>;
    ops.frame_create_late_op = error_if_lost<x_frame_create_late>;
    ops.frame_destroy_op = even_if_lost<x_frame_destroy>;
    ops.frame_get_pointer_pos_op = unless_lost<x_frame_get_pointer_pos>;
    ops.frame_set_pointer_pos_op = unless_lost<x_frame_set_pointer_pos>;
    ops.frame_get_property_op = unless_lost<x_frame_get_property>;
    ops.frame_internal_property_p_op = x_frame_internal_property_p;
    ops.frame_list_properties_op = x_frame_list_properties;
    ops.frame_set_properties_op = unless_lost<x_frame_set_properties>;
    ops.frame_set_char_size_op = unless_lost<x_frame_set_char_size>;
    ops.frame_set_position_op = unless_lost<x_frame_set_position>;
    ops.frame_visible_p_op = [](frame* f) { return int(f->visibility); };
    ops.frame_fully_visible_p_op = [](frame* f) { return x_data(f)->fully_visible; };
    ops.frame_set_pointer_op = unless_lost<x_frame_set_pointer>;
    ops.frame_set_icon_op = unless_lost<x_frame_set_icon>;
    ops.frame_parent_op = x_frame_parent;
    ops.frame_default_face_op = unless_lost<x_frame_default_face>;
}
