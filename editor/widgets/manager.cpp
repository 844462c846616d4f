// QuillManager: contains the menubar and the frame widget. Its callbacks lay out the children, and
// compute its preferred size.

#include "widgets/frame_widget.hpp"
#include "widgets/widget_class.hpp"

#include <chrono>
#include <poll.h>

struct manager_widget {
    CorePart core;
    CompositePart composite;
    ConstraintPart constraint;
    XmManagerPart manager;
    XtCallbackList resize_callback, query_geometry_callback;
    XtPointer user_data;
};

static manager_widget* as_manager(Widget w)
{
    return reinterpret_cast<manager_widget*>(w);
}

// ---- Methods

static void realize(Widget w, Mask* mask, XSetWindowAttributes* attributes)
{
    attributes->bit_gravity = NorthWestGravity; // keeps the contents when the size changes
    *mask |= CWBitGravity;
    XtCreateWindow(w, InputOutput, CopyFromParent, *mask, attributes);
}

static void resize(Widget w)
{
    manager_size size{w->core.width, w->core.height};
    XtCallCallbackList(w, as_manager(w)->resize_callback, &size);
}

static XtGeometryResult query_geometry(Widget w, XtWidgetGeometry* request, XtWidgetGeometry* reply)
{
    int mask = int(request->request_mode) & (CWWidth | CWHeight);
    manager_size size{Dimension(mask & CWWidth ? request->width : 0),
                      Dimension(mask & CWHeight ? request->height : 0)};
    XtCallCallbackList(w, as_manager(w)->query_geometry_callback, &size);
    reply->request_mode = CWWidth | CWHeight;
    reply->width = size.width;
    reply->height = size.height;
    bool differs = ((mask & CWWidth) && request->width != reply->width) ||
                   ((mask & CWHeight) && request->height != reply->height);
    return differs ? XtGeometryAlmost : XtGeometryYes;
}

// Grant every request without a check: the frame code lays out the children anyway.
static XtGeometryResult geometry_manager(Widget child, XtWidgetGeometry* request, XtWidgetGeometry*)
{
    if (request->request_mode & XtCWQueryOnly)
        return XtGeometryYes;
    if (request->request_mode & CWWidth)
        child->core.width = request->width;
    if (request->request_mode & CWHeight)
        child->core.height = request->height;
    if (request->request_mode & CWBorderWidth)
        child->core.border_width = request->border_width;
    if (request->request_mode & CWX)
        child->core.x = request->x;
    if (request->request_mode & CWY)
        child->core.y = request->y;
    return XtGeometryYes;
}

static void change_managed(Widget w)
{
    if (XtIsRealized(w))
        return;
    XtWidgetGeometry request{}, reply{};
    XtQueryGeometry(w, &request, &reply);
    manager_change_size(w, reply.width, reply.height);
}

// Some window managers first send another size, and then the requested one. The toolkit takes the
// first for a refusal. So wait a moment for the second, because the next request is computed from
// the current size.
static void wait_for_size(Widget manager, Dimension width, Dimension height)
{
    using namespace std::chrono;
    Widget shell = XtParent(manager);
    Display* display = XtDisplay(shell);
    auto end = steady_clock::now() + milliseconds(100); // ends the wait if the size is refused
    for (;;) {
        XEvent event;
        while (XCheckTypedWindowEvent(display, XtWindow(shell), ConfigureNotify, &event))
            XtDispatchEvent(&event);
        auto left = duration_cast<milliseconds>(end - steady_clock::now()).count();
        if ((manager->core.width == width && manager->core.height == height) || left <= 0)
            return;
        pollfd connection{ConnectionNumber(display), POLLIN, 0};
        poll(&connection, 1, int(left));
    }
}

void manager_change_size(Widget manager, Dimension width, Dimension height)
{
    if (width == 0)
        width = manager->core.width;
    if (height == 0)
        height = manager->core.height;
    if (width != manager->core.width || height != manager->core.height) {
        Dimension offered_width, offered_height;
        XtGeometryResult answer =
            XtMakeResizeRequest(manager, width, height, &offered_width, &offered_height);
        if (answer == XtGeometryAlmost)
            XtMakeResizeRequest(manager, offered_width, offered_height, nullptr, nullptr);
        else if (answer == XtGeometryNo && XtIsRealized(manager))
            wait_for_size(manager, width, height);
    }
    resize(manager);
}

// ---- The class

WIDGET_CLASS_DATA static XtResource resources[] = {
    WIDGET_RESOURCE("resizeCallback", "Callback", XtRCallback, manager_widget, resize_callback,
                    XtRCallback, nullptr),
    WIDGET_RESOURCE("queryGeometryCallback", "Callback", XtRCallback, manager_widget,
                    query_geometry_callback, XtRCallback, nullptr),
    WIDGET_RESOURCE("userData", "UserData", XtRPointer, manager_widget, user_data, XtRPointer,
                    nullptr),
};

struct manager_class_record {
    CoreClassPart core_class;
    CompositeClassPart composite_class;
    ConstraintClassPart constraint_class;
    XmManagerClassPart manager_class;
};

WIDGET_CLASS_DATA static manager_class_record class_record = {
    .core_class =
        {
            .superclass = reinterpret_cast<WidgetClass>(&xmManagerClassRec),
            .class_name = RESOURCE_TEXT("QuillManager"),
            .widget_size = sizeof(manager_widget),
            .class_initialize = [] {},
            .realize = realize,
            .resources = resources,
            .num_resources = XtNumber(resources),
            .xrm_class = NULLQUARK,
            .compress_motion = True,
            .compress_exposure = XtExposeCompressSeries,
            .compress_enterleave = True,
            .resize = resize,
            .set_values_almost = XtInheritSetValuesAlmost,
            .version = XtVersion,
            .tm_table = XtInheritTranslations,
            .query_geometry = query_geometry,
            .display_accelerator = XtInheritDisplayAccelerator,
        },
    .composite_class =
        {
            .geometry_manager = geometry_manager,
            .change_managed = change_managed,
            .insert_child = XtInheritInsertChild,
            .delete_child = XtInheritDeleteChild,
        },
    .constraint_class = {},
    .manager_class = {.translations = XtInheritTranslations},
};

WidgetClass quill_manager_class = reinterpret_cast<WidgetClass>(&class_record);
