// Properties of frames on X displays. Most of them are resources of the frame widget.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/symbols.hpp"
#include "display/change_flags.hpp"
#include "display/specifier.hpp"

#include "widgets/frame_widget.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_scrollbar.hpp"

#include <cstring>

Lisp_Object default_x_frame_plist;

static constinit struct {
    symbol_global x_resource_name{"x-resource-name"}, left{"left"}, top{"top"},
        border_width{"border-width"}, internal_border_width{"internal-border-width"},
        border_color{"border-color"}, top_toolbar_shadow_color{"top-toolbar-shadow-color"},
        bottom_toolbar_shadow_color{"bottom-toolbar-shadow-color"},
        background_toolbar_color{"background-toolbar-color"},
        toolbar_shadow_thickness{"toolbar-shadow-thickness"}, inter_line_space{"inter-line-space"},
        window_id{"window-id"};
} symbols;

constexpr struct {
    const char *property, *resource;
    bool is_integer;
} x_frame_property_table[] = {
    {"internal-border-width", "internalBorderWidth", true},
    {"top-toolbar-shadow-color", "topToolBarShadowColor", false},
    {"bottom-toolbar-shadow-color", "bottomToolBarShadowColor", false},
    {"background-toolbar-color", "backgroundToolBarColor", false},
    {"top-toolbar-shadow-pixmap", "topToolBarShadowPixmap", false},
    {"bottom-toolbar-shadow-pixmap", "bottomToolBarShadowPixmap", false},
    {"toolbar-shadow-thickness", "toolBarShadowThickness", true},
    {"scrollbar-placement", "scrollBarPlacement", false},
    {"inter-line-space", "interline", true},
    {"iconic", "iconic", false},
    {"bar-cursor", "barCursor", false},
    {"visual-bell", "visualBell", false},
    {"bell-volume", "bellVolume", true},
    {"pointer-background", "pointerBackground", false},
    {"pointer-color", "pointerColor", false},
    {"text-pointer", "textPointer", false},
    {"space-pointer", "spacePointer", false},
    {"modeline-pointer", "modePointer", false},
    {"gc-pointer", "gcPointer", false},
    {"initially-unmapped", "initiallyUnmapped", false},
    {"use-backing-store", "useBackingStore", false},
    {"border-color", "borderColor", false},
    {"border-width", "borderWidth", true},
    {"width", "width", true},
    {"height", "height", true},
    {"left", "x", true},
    {"top", "y", true},
};

// ---- Reading properties

struct window_position {
    int x, y;
};

// The position of the window manager's border around the shell, or of the shell if it has none.
static window_position outermost_window_position(const frame* f)
{
    if (!XtIsRealized(x_data(f)->shell))
        return {0, 0};
    Display* display = x_display(f);
    Window window = XtWindow(x_data(f)->shell), root, parent, *children;
    unsigned count;
    for (;; window = parent) {
        if (!XQueryTree(display, window, &root, &parent, &children, &count))
            return {0, 0};
        if (children)
            XFree(children);
        if (parent == root)
            break;
    }
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(display, window, &attributes))
        return {0, 0};
    return {attributes.x, attributes.y};
}

static Lisp_Object color_text(const frame* f, Pixel pixel)
{
    XColor color{};
    color.pixel = pixel;
    x_query_color(x_display(f), x_data(f)->frame_widget->core.colormap, &color);
    char text[20];
    std::snprintf(text, sizeof text, "#%04x%04x%04x", color.red, color.green, color.blue);
    return string_from_zstring(text);
}

// (x-window-id &optional FRAME)
// Return the number of FRAME's X window, in decimal, as a string.
Lisp_Object x_window_id(Lisp_Object frame)
{
    char text[24];
    std::snprintf(text, sizeof text, "%lu", x_text_window(resolve_x_frame(frame)));
    return string_from_zstring(text);
}

static const struct {
    const symbol_global& name;
    Lisp_Object (*value)(frame* f, const frame_widget_part& part);
} listed_properties[] = {
    {symbols.left,
     [](frame* f, const frame_widget_part&) { return box_int(outermost_window_position(f).x); }},
    {symbols.top,
     [](frame* f, const frame_widget_part&) { return box_int(outermost_window_position(f).y); }},
    {symbols.border_width,
     [](frame* f, const frame_widget_part&) {
         return box_int(x_data(f)->frame_widget->core.border_width);
     }},
    {symbols.internal_border_width,
     [](frame*, const frame_widget_part& part) { return box_int(part.internal_border_width); }},
    {symbols.border_color,
     [](frame* f, const frame_widget_part&) {
         return color_text(f, x_data(f)->frame_widget->core.border_pixel);
     }},
    {symbols.top_toolbar_shadow_color,
     [](frame* f, const frame_widget_part& part) {
         return color_text(f, part.top_toolbar_shadow_pixel);
     }},
    {symbols.bottom_toolbar_shadow_color,
     [](frame* f, const frame_widget_part& part) {
         return color_text(f, part.bottom_toolbar_shadow_pixel);
     }},
    {symbols.background_toolbar_color,
     [](frame* f, const frame_widget_part& part) {
         return color_text(f, part.background_toolbar_pixel);
     }},
    {symbols.toolbar_shadow_thickness,
     [](frame*, const frame_widget_part& part) { return box_int(part.toolbar_shadow_thickness); }},
    {symbols.inter_line_space,
     [](frame*, const frame_widget_part& part) { return box_int(part.interline); }},
    {symbols.window_id, [](frame* f, const frame_widget_part&) { return x_window_id(to_lisp(f)); }},
};

Lisp_Object x_frame_get_property(frame* f, Lisp_Object property)
{
    for (const auto& row : listed_properties)
        if (property == row.name)
            return row.value(f, frame_part(x_data(f)->frame_widget));
    return unbound_marker;
}

bool x_frame_internal_property_p(frame*, Lisp_Object property)
{
    if (is_string(property))
        return true;
    for (const auto& row : listed_properties)
        if (property == row.name)
            return true;
    return false;
}

Lisp_Object x_frame_list_properties(frame* f)
{
    Lisp_Object result = nil;
    for (const auto& row : listed_properties)
        result = prepend_two(row.value(f, frame_part(x_data(f)->frame_widget)), row.name, result);
    return result;
}

// ---- Setting properties

// The new size and position. They are set together, after the other properties.
struct frame_changes {
    bool width_given, height_given, x_given, y_given, border_changed;
    int width, height, x, y;
};

static void set_text_resource(Widget w, const char* resource, Lisp_Object value)
{
    XtVaSetValues(w, XtVaTypedArg, resource, XtRString, as_string(value).data,
                  as_string(value).size + 1, nullptr);
}

static void set_named_resource(Widget w, Lisp_Object name, Lisp_Object value)
{
    const char* resource = as_string(name).data;
    if (!*resource)
        return;
    if (is_string(value))
        set_text_resource(w, resource, value);
    else
        XtVaSetValues(w, XtVaTypedArg, resource, XtRInt, XtArgVal(unbox_int(value)), sizeof(int),
                      nullptr);
}

static bool note_geometry(const char* resource, Lisp_Object value, frame_changes* changes)
{
    const struct {
        const char* resource;
        bool& given;
        int& place;
    } rows[] = {
        {"width", changes->width_given, changes->width},
        {"height", changes->height_given, changes->height},
        {"x", changes->x_given, changes->x},
        {"y", changes->y_given, changes->y},
    };
    for (const auto& row : rows)
        if (std::strcmp(resource, row.resource) == 0) {
            check_integer(value);
            row.given = true;
            row.place = int16_t(unbox_int(value));
            return true;
        }
    return false;
}

static void set_frame_font(frame* f, Lisp_Object name)
{
    add_spec_to_specifier(face_spec(default_face_object, face_property::font), name, to_lisp(f),
                          nil, nil);
    refresh_frame_face_properties(f);
}

static void set_property(frame* f, Lisp_Object property, Lisp_Object value, frame_changes* changes)
{
    Widget w = x_data(f)->frame_widget;
    if (is_string(property))
        return set_named_resource(w, property, value);
    if (!is_symbol(property) || property == nil)
        return;
    Lisp_Object name = get(property, symbols.x_resource_name, nil);
    if (name == nil) {
        if (property == shared.font && is_string(value))
            set_frame_font(f, value);
        return;
    }
    check_string(name);
    const char* resource = as_string(name).data;
    if (note_geometry(resource, value, changes))
        return;
    if (std::strcmp(resource, "internalBorderWidth") == 0)
        changes->border_changed = true;
    if (get(property, predicates.integerp, nil) != nil) {
        check_integer(value);
        XtVaSetValues(w, resource, XtArgVal(unbox_int(value)), nullptr);
        if (std::strcmp(resource, "borderWidth") == 0)
            frame_widget_fit_container(w);
    } else if (value == t || value == nil) {
        XtVaSetValues(w, resource, XtArgVal(value == t), nullptr);
    } else {
        check_string(value);
        set_text_resource(w, resource, value);
    }
    if (std::strcmp(resource, "borderWidth") == 0 ||
        std::strcmp(resource, "scrollBarPlacement") == 0) {
        // Keep the size of the frame, but let the scrollbars leave their old places.
        manager_change_size(XtParent(w), 0, 0);
        f->clear = true;
        mark_frame_changed(f, change_kind::window_tree);
    }
    if (std::strcmp(resource, "scrollBarWidth") == 0 ||
        std::strcmp(resource, "scrollBarHeight") == 0)
        x_update_frame_scrollbars(f);
}

static void apply_changes_of_new_frame(frame* f, const frame_changes& changes, bool sized,
                                       bool placed)
{
    if (!sized && !placed)
        return;
    frame_widget_set_char_size(x_data(f)->frame_widget, changes.width, changes.height);
    x_geometry geometry{0, changes.x, changes.y, unsigned(changes.width), unsigned(changes.height)};
    if (changes.width_given || changes.height_given)
        geometry.flags |= WidthValue | HeightValue;
    if (placed)
        geometry.flags |=
            XValue | YValue | (changes.x < 0 ? XNegative : 0) | (changes.y < 0 ? YNegative : 0);
    x_set_shell_geometry(f, geometry);
}

void x_frame_set_properties(frame* f, Lisp_Object plist)
{
    Lisp_Object frame = to_lisp(f);
    gc_protect guard(plist, frame);
    frame_changes changes{};
    for (; is_cons(plist) && is_cons(cdr_of(plist)); plist = cdr_of(cdr_of(plist)))
        set_property(f, car_of(plist), car_of(cdr_of(plist)), &changes);

    bool sized = changes.width_given || changes.height_given || changes.border_changed;
    bool placed = changes.x_given || changes.y_given;
    if (!changes.width_given)
        changes.width = f->cols;
    if (!changes.height_given)
        changes.height = f->rows;
    if (changes.x_given != changes.y_given) {
        window_position now = outermost_window_position(f);
        (changes.x_given ? changes.y : changes.x) = changes.x_given ? now.y : now.x;
    }
    if (!f->created)
        return apply_changes_of_new_frame(f, changes, sized, placed);
    if (sized)
        request_frame_char_size(f, changes.width, changes.height, false);
    if (placed)
        f->type_ops->frame_set_position_op(f, changes.x, changes.y);
}

// ---- Start-up

constinit primitive x_frame_property_primitives[] = {
    {"x-window-id", x_window_id, required(0)},
};

void define_x_frame_property_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(x_frame_property_primitives);
}

constinit forwarded_variable x_frame_variables[] = {
    // Default properties of new frames on X displays.
    {"default-x-frame-plist", default_x_frame_plist},
};

void register_variables_x_frame()
{
    for (const auto& row : x_frame_property_table) {
        Lisp_Object property = intern_zstring(row.property);
        put_with_purecopy(property, symbols.x_resource_name, string_from_zstring(row.resource));
        if (row.is_integer)
            put_with_purecopy(property, predicates.integerp, t);
    }
    default_x_frame_plist = nil;
    define_forwarded_variables(x_frame_variables);
    x_console_ops.frame_plist_variable = &default_x_frame_plist;
}
