// The shells of frames, whose size hints make window managers resize by whole characters.

#include "widgets/frame_widget.hpp"
#include "widgets/widget_class.hpp"

#include <cstdlib>

struct top_level_quill_shell {
    CorePart core;
    CompositePart composite;
    ShellPart shell;
    WMShellPart wm;
    VendorShellPart vendor;
    TopLevelShellPart top_level;
    editor_shell_part quill;
};

struct transient_quill_shell {
    CorePart core;
    CompositePart composite;
    ShellPart shell;
    WMShellPart wm;
    VendorShellPart vendor;
    TransientShellPart transient;
    editor_shell_part quill;
};

static editor_shell_part* quill_part(Widget w)
{
    if (XtIsSubclass(w, top_level_quill_shell_class))
        return &reinterpret_cast<top_level_quill_shell*>(w)->quill;
    if (XtIsSubclass(w, transient_quill_shell_class))
        return &reinterpret_cast<transient_quill_shell*>(w)->quill;
    return nullptr;
}

// ---- Size hints

static void update_size_hints(Widget w, int width, int height)
{
    const editor_shell_part* cells = quill_part(w);
    const auto& hints = reinterpret_cast<WMShellWidget>(w)->wm.size_hints;
    if (hints.width_inc <= 0 || hints.height_inc <= 0)
        return; // the size of a character is not known yet
    int base_width = width - hints.width_inc * cells->width_cells;
    int base_height = height - hints.height_inc * cells->height_cells;
    XtVaSetValues(w, XtNbaseWidth, base_width, XtNbaseHeight, base_height, XtNminWidth,
                  base_width + hints.width_inc * cells->min_width_cells, XtNminHeight,
                  base_height + hints.height_inc * cells->min_height_cells, nullptr);
}

void shell_update_size_hints(Widget shell)
{
    if (!quill_part(shell))
        std::abort();
    update_size_hints(shell, shell->core.width, shell->core.height);
}

void shell_set_initial_state(Widget shell, bool iconic)
{
    if (!XtIsWMShell(shell))
        std::abort();
    auto& hints = reinterpret_cast<WMShellWidget>(shell)->wm.wm_hints;
    hints.flags |= StateHint;
    hints.initial_state = iconic ? IconicState : NormalState;
}

// ---- Methods

// Return the toolkit's class from which the editor's class of W is derived.
static WidgetClass toolkit_class(Widget w)
{
    WidgetClass c = XtClass(w);
    while (c == top_level_quill_shell_class || c == transient_quill_shell_class)
        c = c->core_class.superclass;
    return c;
}

static XtGeometryHandler toolkit_root_geometry_manager(Widget w)
{
    auto* shell_class = reinterpret_cast<ShellWidgetClass>(toolkit_class(w));
    auto* extension = static_cast<ShellClassExtension>(shell_class->shell_class.extension);
    while (extension && extension->record_type != NULLQUARK)
        extension = reinterpret_cast<ShellClassExtension>(extension->next_extension);
    if (!extension || !extension->root_geometry_manager)
        std::abort();
    return extension->root_geometry_manager;
}

static XtGeometryResult root_geometry_manager(Widget w, XtWidgetGeometry* request,
                                              XtWidgetGeometry* reply)
{
    update_size_hints(w, request->request_mode & CWWidth ? request->width : w->core.width,
                      request->request_mode & CWHeight ? request->height : w->core.height);
    return toolkit_root_geometry_manager(w)(w, request, reply);
}

static void change_managed(Widget w)
{
    if (!XtIsRealized(w)) {
        const CompositePart& composite = reinterpret_cast<CompositeWidget>(w)->composite;
        for (Cardinal i = 0; i < composite.num_children; ++i) {
            const WidgetRec* child = composite.children[i];
            if (child->core.managed) {
                update_size_hints(w, child->core.width, child->core.height);
                break;
            }
        }
    }
    reinterpret_cast<CompositeWidgetClass>(toolkit_class(w))->composite_class.change_managed(w);
}

// ---- The classes

constexpr int unspecified_position = 32767; // the window manager chooses

#define SHELL_RESOURCES(WIDGET)                                                                    \
    WIDGET_RESOURCE("x", "Position", XtRPosition, WIDGET, core.x, XtRImmediate,                    \
                    unspecified_position),                                                         \
        WIDGET_RESOURCE("y", "Position", XtRPosition, WIDGET, core.y, XtRImmediate,                \
                        unspecified_position),                                                     \
        WIDGET_RESOURCE("widthCells", "WidthCells", XtRInt, WIDGET, quill.width_cells,             \
                        XtRImmediate, 0),                                                          \
        WIDGET_RESOURCE("heightCells", "HeightCells", XtRInt, WIDGET, quill.height_cells,          \
                        XtRImmediate, 0),                                                          \
        WIDGET_RESOURCE("minWidthCells", "MinWidthCells", XtRInt, WIDGET, quill.min_width_cells,   \
                        XtRImmediate, 0),                                                          \
        WIDGET_RESOURCE("minHeightCells", "MinHeightCells", XtRInt, WIDGET,                        \
                        quill.min_height_cells, XtRImmediate, 0)

WIDGET_CLASS_DATA static XtResource top_level_resources[] = {
    SHELL_RESOURCES(top_level_quill_shell)};
WIDGET_CLASS_DATA static XtResource transient_resources[] = {
    SHELL_RESOURCES(transient_quill_shell)};

#define SHELL_CORE_CLASS(SUPERCLASS, NAME, WIDGET, RESOURCES)                                      \
    {.superclass = reinterpret_cast<WidgetClass>(&SUPERCLASS),                                     \
     .class_name = RESOURCE_TEXT(NAME),                                                            \
     .widget_size = sizeof(WIDGET),                                                                \
     .realize = XtInheritRealize,                                                                  \
     .resources = RESOURCES,                                                                       \
     .num_resources = XtNumber(RESOURCES),                                                         \
     .xrm_class = NULLQUARK,                                                                       \
     .compress_exposure = True,                                                                    \
     .visible_interest = True,                                                                     \
     .resize = XtInheritResize,                                                                    \
     .set_values_almost = XtInheritSetValuesAlmost,                                                \
     .version = XtVersion}

#define SHELL_COMPOSITE_CLASS                                                                      \
    {.geometry_manager = XtInheritGeometryManager,                                                 \
     .change_managed = change_managed,                                                             \
     .insert_child = XtInheritInsertChild,                                                         \
     .delete_child = XtInheritDeleteChild}

WIDGET_CLASS_DATA static ShellClassExtensionRec top_level_extension = {
    nullptr, NULLQUARK, XtShellExtensionVersion, sizeof(ShellClassExtensionRec),
    root_geometry_manager};
WIDGET_CLASS_DATA static ShellClassExtensionRec transient_extension = {
    nullptr, NULLQUARK, XtShellExtensionVersion, sizeof(ShellClassExtensionRec),
    root_geometry_manager};

WIDGET_CLASS_DATA static TopLevelShellClassRec top_level_class_record = {
    .core_class = SHELL_CORE_CLASS(topLevelShellClassRec, "TopLevelQuillShell",
                                   top_level_quill_shell, top_level_resources),
    .composite_class = SHELL_COMPOSITE_CLASS,
    .shell_class = {&top_level_extension},
};
WIDGET_CLASS_DATA static TransientShellClassRec transient_class_record = {
    .core_class = SHELL_CORE_CLASS(transientShellClassRec, "TransientQuillShell",
                                   transient_quill_shell, transient_resources),
    .composite_class = SHELL_COMPOSITE_CLASS,
    .shell_class = {&transient_extension},
};

WidgetClass top_level_quill_shell_class = reinterpret_cast<WidgetClass>(&top_level_class_record);
WidgetClass transient_quill_shell_class = reinterpret_cast<WidgetClass>(&transient_class_record);
