// QuillFrame: the window in which a frame's text is drawn. It determines the size of the frame, and
// its resources are the user's settings for frames.

#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/specifier.hpp"

#include "widgets/frame_widget.hpp"
#include "widgets/widget_class.hpp"
#include "widgets/widget_library.hpp"
#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_window_manager.hpp"

#include <X11/Xmu/CharSet.h>
#include <algorithm>
#include <strings.h>

// Return the shell if the frame decides the shell's size, else null.
static Widget own_shell(const frame* f)
{
    return x_data(f)->owns_shell ? x_data(f)->shell : nullptr;
}

// Return null while the frame is being deleted.
static frame* frame_of_widget(Widget w)
{
    frame* f = frame_part(w).frame;
    return f && x_data(f) ? f : nullptr;
}

// ---- Sizes

void frame_widget_update_size_increments(Widget w)
{
    lisp_assert(XtIsSubclass(w, frame_widget_class));
    const frame* f = frame_part(w).frame;
    int height, width;
    default_face_char_metrics(to_lisp(f), &height, &width);
    if (Widget shell = own_shell(f); shell && height > 0 && width > 0)
        x_shell_set_size_increments(shell, width, height);
}

static void resize(Widget w);

// Limit a size to what fits on the screen. Window managers do this for new windows, but not for
// windows that grow.
static void limit_to_screen(Widget w, int* columns, int* rows)
{
    frame* f = frame_part(w).frame;
    x_borders borders = x_borders_around(f);
    int width, height, menubar = std::max(XtParent(w)->core.height - w->core.height, 0);
    frame_pixels_to_chars(f, WidthOfScreen(XtScreen(w)) - borders.width,
                          HeightOfScreen(XtScreen(w)) - borders.height - menubar, &width, &height);
    *columns = std::min(*columns, width);
    *rows = std::min(*rows, height);
}

// Move a window that has grown beyond the right or bottom edge of the screen. Not all window
// managers do this.
static void move_onto_screen(Widget shell)
{
    if (!XtIsRealized(shell))
        return;
    Position left, top;
    XtTranslateCoords(shell, 0, 0, &left, &top);
    int x = std::min<int>(left, WidthOfScreen(XtScreen(shell)) - shell->core.width);
    int y = std::min<int>(top, HeightOfScreen(XtScreen(shell)) - shell->core.height);
    if (x != left || y != top)
        XtVaSetValues(shell, XtNwinGravity, x_gravity_at(x != left, y != top), XtNx, std::max(x, 0),
                      XtNy, std::max(y, 0), nullptr);
}

void frame_widget_set_char_size(Widget w, int columns, int rows)
{
    frame* f = frame_part(w).frame;
    auto* data = x_data(f);
    // When the font changes, the frame requests its present size again. Try the wanted size instead:
    // if it was too large for the screen, it may fit with the new font.
    if (columns == f->cols && rows == f->rows && columns == data->shown_columns &&
        rows == data->shown_rows) {
        columns = data->wanted_columns;
        rows = data->wanted_rows;
    }
    data->wanted_columns = columns;
    data->wanted_rows = rows;
    limit_to_screen(w, &columns, &rows);
    columns = std::max(columns, 3);
    rows = std::max(rows, 1);
    data->shown_columns = columns;
    data->shown_rows = rows;
    int width, height;
    frame_chars_to_pixels(f, columns, rows, &width, &height);
    if (Widget shell = own_shell(f))
        x_shell_set_size_in_cells(shell, columns, rows);
    bool has_this_size = w->core.width == width && w->core.height == height;
    bool grows = w->core.width < width || w->core.height < height;
    XtVaSetValues(w, XtNwidth, width, XtNheight, height, nullptr);
    if (Widget shell = own_shell(f); shell && grows)
        move_onto_screen(shell);
    if (has_this_size) // the toolkit does not call `resize' then, but the font may be new
        resize(w);
}

// ---- Methods

// A negative border would give the text more room than the window has.
static void limit_border(Widget w)
{
    frame_part(w).internal_border_width = std::max(frame_part(w).internal_border_width, 0);
}

static void initialize(Widget, Widget w, ArgList, Cardinal*)
{
    if (!frame_part(w).frame)
        exit_with_fatal_message("can't create a quill frame widget without a frame.");
    limit_border(w);
}

constexpr EventMask text_window_events =
    KeyPressMask | KeyReleaseMask | ButtonPressMask | ButtonReleaseMask | EnterWindowMask |
    LeaveWindowMask | PointerMotionMask | PointerMotionHintMask | ExposureMask |
    VisibilityChangeMask | StructureNotifyMask | SubstructureNotifyMask | FocusChangeMask |
    PropertyChangeMask;
constexpr EventMask shell_events =
    KeyPressMask | EnterWindowMask | LeaveWindowMask | VisibilityChangeMask | StructureNotifyMask;

static void realize(Widget w, Mask* mask, XSetWindowAttributes* attributes)
{
    attributes->event_mask = text_window_events;
    *mask |= CWEventMask;
    if (frame_part(w).use_backing_store) {
        attributes->backing_store = Always;
        *mask |= CWBackingStore;
    }
    XtCreateWindow(w, InputOutput, CopyFromParent, *mask, attributes);

    Widget shell = x_data(frame_part(w).frame)->shell;
    XtInsertEventHandler(w, text_window_events, True, x_widget_event_handler, nullptr, XtListHead);
    XtInsertEventHandler(shell, shell_events, True, x_widget_event_handler, nullptr, XtListHead);
    wlib_set_keyboard_focus(shell, w);
}

void frame_widget_fit_container(Widget w)
{
    Widget container = XtParent(w);
    XtWidgetGeometry request{}, preferred{};
    XtQueryGeometry(container, &request, &preferred);
    manager_change_size(container, preferred.width, preferred.height);
}

static void change_frame_size(Widget w, frame* f)
{
    int columns, rows;
    frame_pixels_to_chars(f, w->core.width, w->core.height, &columns, &rows);
    f->px_height = w->core.height;
    f->px_width = w->core.width;
    f->border_px = frame_part(w).internal_border_width;
    request_frame_size(f, rows, columns, false);
    if (Widget shell = own_shell(f))
        x_shell_set_size_in_cells(shell, columns, rows);
    // Keep a size that the container has given, even if it is not a whole number of characters. If
    // the editor chose the size, fit the container to it.
    if (!x_data(f)->size_is_given)
        frame_widget_fit_container(w);
}

static void resize(Widget w)
{
    if (frame* f = frame_of_widget(w))
        call_with_errors_as_warnings([=] { change_frame_size(w, f); });
}

// If a size of the widget has changed, copy it to its specifier.
static void copy_sizes_to_specifiers(const frame_widget_part& before, const frame_widget_part& now)
{
    const struct {
        int before, now;
        const char* specifier;
    } sizes[] = {
        {before.scrollbar_width, now.scrollbar_width, "scrollbar-width"},
        {before.scrollbar_height, now.scrollbar_height, "scrollbar-height"},
        {before.toolbar_sizes[0], now.toolbar_sizes[0], "top-toolbar-height"},
        {before.toolbar_sizes[1], now.toolbar_sizes[1], "bottom-toolbar-height"},
        {before.toolbar_sizes[2], now.toolbar_sizes[2], "left-toolbar-width"},
        {before.toolbar_sizes[3], now.toolbar_sizes[3], "right-toolbar-width"},
    };
    for (const auto& size : sizes)
        if (size.now != size.before)
            add_spec_to_specifier(symbol_value(intern_zstring(size.specifier)), box_int(size.now),
                                  to_lisp(now.frame), nil, nil);
}

static Boolean set_values(Widget current, Widget, Widget w, ArgList, Cardinal*)
{
    frame* f = frame_of_widget(w);
    if (!f)
        return False;
    limit_border(w);
    f->border_px = frame_part(w).internal_border_width;
    x_nested setting(frame_resource_setting_depth);
    if (frame_part(current).iconic != frame_part(w).iconic && own_shell(f))
        x_shell_set_iconic(own_shell(f), frame_part(w).iconic);
    if (!frame_specifier_change_depth)
        call_with_errors_as_warnings(
            [=] { copy_sizes_to_specifiers(frame_part(current), frame_part(w)); });
    return False;
}

static XtGeometryResult query_geometry(Widget w, XtWidgetGeometry* request, XtWidgetGeometry* reply)
{
    int mask = int(request->request_mode);
    int width = mask & CWWidth ? request->width : w->core.width;
    int height = mask & CWHeight ? request->height : w->core.height;
    if (frame* f = frame_of_widget(w))
        round_frame_pixel_size(f, width, height, &width, &height);
    const frame_widget_part& part = frame_part(w);
    reply->request_mode = CWWidth | CWHeight;
    reply->width = part.preferred_width ? part.preferred_width : Dimension(width);
    reply->height = part.preferred_height ? part.preferred_height : Dimension(height);
    bool differs = ((mask & CWWidth) && request->width != reply->width) ||
                   ((mask & CWHeight) && request->height != reply->height);
    return differs ? XtGeometryAlmost : XtGeometryYes;
}

// ---- Converter for scrollbar placements

static Boolean convert_scrollbar_placement(Display* display, XrmValue*, Cardinal*, XrmValue* from,
                                           XrmValue* to, XtPointer*)
{
    constexpr struct {
        const char* name;
        unsigned char placement;
    } table[] = {
        {"top_left", placement_on_top | placement_on_left},
        {"bottom_left", placement_on_left},
        {"top_right", placement_on_top},
        {"bottom_right", placement_bottom_right},
    };
    static unsigned char result;
    for (const auto& row : table) {
        if (strcasecmp(from->addr, row.name) != 0)
            continue;
        if (to->addr && to->size < sizeof result)
            return False;
        if (!to->addr)
            to->addr = reinterpret_cast<XPointer>(&result);
        *reinterpret_cast<unsigned char*>(to->addr) = row.placement;
        to->size = sizeof result;
        return True;
    }
    XtDisplayStringConversionWarning(display, from->addr, "scrollBarPlacement");
    return False;
}

static void class_initialize()
{
    XtSetTypeConverter(XtRString, "ScrollBarPlacement", convert_scrollbar_placement, nullptr, 0,
                       XtCacheNone, nullptr);
}

// ---- The class

#define FIELD(NAME, CLASS, TYPE, FIELD, DEFAULT)                                                   \
    WIDGET_RESOURCE(NAME, CLASS, TYPE, frame_widget, quill.FIELD, XtRImmediate, DEFAULT)
#define TEXT_FIELD(NAME, CLASS, TYPE, FIELD, DEFAULT)                                              \
    WIDGET_RESOURCE(NAME, CLASS, TYPE, frame_widget, quill.FIELD, XtRString, DEFAULT)

WIDGET_CLASS_DATA static XtResource resources[] = {
    // No border for the focus: it would cover text, and the text cursor shows the focus already.
    WIDGET_RESOURCE("highlightThickness", "HighlightThickness", "HorizontalDimension", frame_widget,
                    primitive.highlight_thickness, XtRImmediate, 0),
    FIELD("geometry", "Geometry", XtRString, geometry, nullptr),
    FIELD("iconic", "Iconic", XtRBoolean, iconic, False),
    FIELD("quillFrame", "QuillFrame", XtRPointer, frame, nullptr),
    FIELD("menubar", "Menubar", XtRBoolean, menubar, True),
    FIELD("initiallyUnmapped", "InitiallyUnmapped", XtRBoolean, initially_unmapped, False),
    FIELD("minibuffer", "Minibuffer", XtRBoolean, minibuffer, True),
    FIELD("unsplittable", "Unsplittable", XtRBoolean, unsplittable, False),
    FIELD("internalBorderWidth", "InternalBorderWidth", XtRInt, internal_border_width, 4),
    FIELD("scrollBarWidth", "ScrollBarWidth", XtRInt, scrollbar_width, -1),
    FIELD("scrollBarHeight", "ScrollBarHeight", XtRInt, scrollbar_height, -1),
    FIELD("scrollBarPlacement", "ScrollBarPlacement", "ScrollBarPlacement", scrollbar_placement,
          placement_bottom_right),
    FIELD("topToolBarHeight", "TopToolBarHeight", XtRInt, toolbar_sizes[0], -1),
    FIELD("bottomToolBarHeight", "BottomToolBarHeight", XtRInt, toolbar_sizes[1], -1),
    FIELD("leftToolBarWidth", "LeftToolBarWidth", XtRInt, toolbar_sizes[2], -1),
    FIELD("rightToolBarWidth", "RightToolBarWidth", XtRInt, toolbar_sizes[3], -1),
    TEXT_FIELD("topToolBarShadowColor", "TopToolBarShadowColor", XtRPixel, top_toolbar_shadow_pixel,
               "#000000"),
    TEXT_FIELD("bottomToolBarShadowColor", "BottomToolBarShadowColor", XtRPixel,
               bottom_toolbar_shadow_pixel, "#000000"),
    TEXT_FIELD("backgroundToolBarColor", "BackgroundToolBarColor", XtRPixel,
               background_toolbar_pixel, "Gray75"),
    FIELD("topToolBarShadowPixmap", "TopToolBarShadowPixmap", XtRPixmap, top_toolbar_shadow_pixmap,
          None),
    FIELD("bottomToolBarShadowPixmap", "BottomToolBarShadowPixmap", XtRPixmap,
          bottom_toolbar_shadow_pixmap, None),
    FIELD("toolBarShadowThickness", "ToolBarShadowThickness", XtRDimension,
          toolbar_shadow_thickness, 2),
    FIELD("interline", "Interline", XtRInt, interline, 0),
    FIELD("font", "Font", XtRFontStruct, font, nullptr),
    TEXT_FIELD("foreground", "Foreground", XtRPixel, foreground_pixel, XtDefaultForeground),
    TEXT_FIELD("cursorColor", "Foreground", XtRPixel, cursor_pixel, XtDefaultForeground),
    FIELD("barCursor", "BarCursor", XtRBoolean, bar_cursor, False),
    FIELD("visualBell", "VisualBell", XtRBoolean, visual_bell, False),
    FIELD("bellVolume", "BellVolume", XtRInt, bell_volume, 0),
    FIELD("useBackingStore", "UseBackingStore", XtRBoolean, use_backing_store, False),
    FIELD("preferredWidth", "PreferredWidth", XtRDimension, preferred_width, 0),
    FIELD("preferredHeight", "PreferredHeight", XtRDimension, preferred_height, 0),
};

WIDGET_CLASS_DATA static XtActionsRec actions[] = {{RESOURCE_TEXT("mapping"), x_mapping_action}};

struct frame_class_record {
    CoreClassPart core_class;
    XmPrimitiveClassPart primitive_class;
};

WIDGET_CLASS_DATA static frame_class_record class_record = {
    .core_class =
        {
            .superclass = reinterpret_cast<WidgetClass>(&xmPrimitiveClassRec),
            .class_name = RESOURCE_TEXT("QuillFrame"),
            .widget_size = sizeof(frame_widget),
            .class_initialize = class_initialize,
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
            .resize = resize,
            .expose = XtInheritExpose,
            .set_values = set_values,
            .set_values_almost = XtInheritSetValuesAlmost,
            .accept_focus = XtInheritAcceptFocus,
            .version = XtVersion,
            .tm_table = RESOURCE_TEXT("<Mapping>: mapping()\n"),
            .query_geometry = query_geometry,
            .display_accelerator = XtInheritDisplayAccelerator,
        },
    .primitive_class =
        {
            .border_highlight = XmInheritBorderHighlight,
            .border_unhighlight = XmInheritBorderUnhighlight,
        },
};

WidgetClass frame_widget_class = reinterpret_cast<WidgetClass>(&class_record);
