#include "widgets/xzw_backend.hpp"

#include "widgets/menu_widget.hpp"
#include "widgets/scrollbar_widget.hpp"
#include "x11/x_events.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

// ---- Menus

static wlib_instance* instance_of(XtPointer closure)
{
    return static_cast<wlib_instance*>(closure);
}

static void* call_data_of_menu(wlib_instance* instance, Widget widget)
{
    const wlib_value* item = wlib_value_for_widget(instance, widget);
    return item ? item->call_data : nullptr;
}

// Called when the menubar opens (ITEM is null), and before a submenu of INCREMENTAL_TYPE opens, so that the
// editor can fill it.
static void menu_opens(Widget widget, XtPointer closure, XtPointer item)
{
    wlib_instance* instance = instance_of(closure);
    if (wlib_widget_being_destroyed(widget))
        return;
    if (call_data_of_menu(instance, widget))
        std::abort();
    if (instance->entry->pre_activate)
        instance->entry->pre_activate(widget, instance->entry->id, item);
}

static void menu_is_left(Widget widget, XtPointer closure, XtPointer chosen)
{
    wlib_instance* instance = instance_of(closure);
    if (wlib_widget_being_destroyed(widget))
        return;
    const wlib_entry* entry = instance->entry;
    const auto* item = static_cast<wlib_value*>(chosen);
    // Copy these values first, because the callbacks may destroy the instance.
    int id = entry->id;
    wlib_callback post_activate = entry->post_activate;
    void* menu_data = call_data_of_menu(instance, widget);
    if (entry->selection && item && item->enabled && !item->contents)
        entry->selection(widget, id, item->call_data);
    if (post_activate)
        post_activate(widget, id, menu_data);
}

static Widget xzw_create_menubar(wlib_instance* instance)
{
    Widget menu = XtVaCreateWidget(instance->entry->widget_name.c_str(), xzw_menu_class,
                                   instance->parent, "menu", instance->entry->tree.get(), nullptr);
    XtAddCallback(menu, "open", menu_opens, instance);
    XtAddCallback(menu, "select", menu_is_left, instance);
    return menu;
}

static Widget xzw_create_popup_menu(wlib_instance* instance)
{
    Widget shell = XtCreatePopupShell(instance->entry->widget_name.c_str(),
                                      overrideShellWidgetClass, instance->parent, nullptr, 0);
    Widget menu =
        XtVaCreateManagedWidget("popup", xzw_menu_class, shell, "menu", instance->entry->tree.get(),
                                "horizontal", False, nullptr);
    XtAddCallback(menu, "select", menu_is_left, instance);
    return shell;
}

static Widget first_child(Widget shell)
{
    const CompositePart& composite = reinterpret_cast<CompositeWidget>(shell)->composite;
    return composite.num_children > 0 ? composite.children[0] : nullptr;
}

void xzw_popup_menu(Widget widget, XEvent* event)
{
    if (!XtIsShell(widget))
        return;
    if (event->type != ButtonPress && event->type != ButtonRelease)
        std::abort();
    xzw_menu_popup(first_child(widget), event);
}

// ---- Scrollbars. The widget's range is all positive integers, and is converted to the editor's.

constexpr int widget_maximum = 2147483647, widget_range = widget_maximum - 1;

static int editor_position(const wlib_scrollbar_values& values, int widget_value)
{
    double share = double(widget_value - 1) / widget_range;
    int position = int(share * (double(values.maximum) - values.minimum)) + values.minimum;
    return std::max(std::min(position, values.maximum - values.slider_size), values.minimum);
}

static wlib_scroll_action action_of(xzw_scrollbar_reason reason)
{
    switch (reason) {
    case xzw_scrollbar_reason::increment:
        return wlib_scroll_action::line_forward;
    case xzw_scrollbar_reason::decrement:
        return wlib_scroll_action::line_back;
    case xzw_scrollbar_reason::page_increment:
        return wlib_scroll_action::page_forward;
    case xzw_scrollbar_reason::page_decrement:
        return wlib_scroll_action::page_back;
    case xzw_scrollbar_reason::to_top:
        return wlib_scroll_action::to_start;
    case xzw_scrollbar_reason::to_bottom:
        return wlib_scroll_action::to_end;
    case xzw_scrollbar_reason::drag:
        return wlib_scroll_action::drag;
    default:
        return wlib_scroll_action::changed;
    }
}

static void scrollbar_used(Widget widget, XtPointer closure, XtPointer call_data)
{
    const wlib_instance* instance = instance_of(closure);
    if (!instance || wlib_widget_being_destroyed(widget))
        return;
    const auto* data = static_cast<xzw_scrollbar_call_data*>(call_data);
    const wlib_entry* entry = instance->entry;
    if (!entry->tree || !entry->tree->scrollbar || !entry->pre_activate)
        return;
    wlib_scrollbar_values& values = *entry->tree->scrollbar;
    wlib_scroll_event event{action_of(data->reason), editor_position(values, data->value),
                            data->event ? x_time_of_event(*data->event) : 0};
    values.slider_position = -1; // the slider has moved, so the next update must set it
    entry->pre_activate(widget, entry->id, &event);
}

enum { vertical = 1, horizontal = 2 }; // values of the widget's resource "orientation"

static Widget create_scrollbar(wlib_instance* instance, int orientation)
{
    XtCallbackRec callbacks[] = {{scrollbar_used, instance}, {nullptr, nullptr}};
    constexpr const char* callback_resources[] = {
        "decrementCallback",     "dragCallback",     "incrementCallback", "pageDecrementCallback",
        "pageIncrementCallback", "toBottomCallback", "toTopCallback",     "valueChangedCallback"};
    Arg arguments[16];
    Cardinal count = 0;
    auto add = [&](const char* name, XtArgVal value) {
        XtSetArg(arguments[count], const_cast<String>(name), value);
        ++count;
    };
    for (const char* resource : callback_resources)
        add(resource, XtArgVal(callbacks));
    add("minimum", 1);
    add("maximum", widget_maximum);
    add("increment", 1);
    add("pageIncrement", 1);
    add("orientation", orientation);
    return XtCreateWidget(instance->entry->widget_name.c_str(), xzw_scrollbar_class,
                          instance->parent, arguments, count);
}

static void update_scrollbar(Widget widget, const std::optional<wlib_scrollbar_values>& values)
{
    if (!values)
        return;
    XtVaSetValues(widget, XtNx, values->x, XtNy, values->y, XtNwidth, values->width, XtNheight,
                  values->height, nullptr);
    double range = double(values->maximum) - values->minimum;
    auto scaled = [=](double part) {
        return range > 0 ? std::min(part / range, 1.0) * widget_range : widget_range;
    };
    int slider = int(std::max(scaled(values->slider_size), 1.0));
    int value = int(std::max(scaled(values->slider_position - double(values->minimum)), 1.0));
    value = std::max(std::min(value, widget_maximum - slider), 1);
    int old_value, old_slider;
    xzw_scrollbar_get_values(widget, &old_value, &old_slider, nullptr, nullptr);
    if (value != old_value || slider != old_slider)
        xzw_scrollbar_set_values(widget, value, slider, 1, 1, false);
}

// ---- The functions of the back end

const wlib_creation xzw_creation_table[4] = {
    {"menubar", xzw_create_menubar},
    {"popup", xzw_create_popup_menu},
    {"vertical-scrollbar",
     [](wlib_instance* instance) { return create_scrollbar(instance, vertical); }},
    {"horizontal-scrollbar",
     [](wlib_instance* instance) { return create_scrollbar(instance, horizontal); }},
};

static bool is_menu(Widget widget)
{
    return widget && XtClass(widget) == xzw_menu_class;
}

bool wlib_is_xzw_widget(Widget widget)
{
    return is_menu(widget) || XtClass(widget) == xzw_scrollbar_class ||
           (XtClass(widget) == overrideShellWidgetClass && is_menu(first_child(widget)));
}

void xzw_update_one_widget(wlib_instance*, Widget widget, wlib_value* item, bool)
{
    if (is_menu(widget))
        XtVaSetValues(widget, "menu", item, nullptr);
    else if (XtClass(widget) == xzw_scrollbar_class)
        update_scrollbar(widget, item->scrollbar);
}

void xzw_destroy_instance(wlib_instance* instance)
{
    if (instance->widget)
        XtDestroyWidget(instance->widget);
}

const char* wlib_label_resource(Widget widget, const char* name)
{
    String label = nullptr;
    XtResource resource = {const_cast<char*>(XmNlabelString),
                           const_cast<char*>(XmCLabelString),
                           const_cast<char*>(XtRString),
                           sizeof(String),
                           0,
                           const_cast<char*>(XtRImmediate),
                           nullptr};
    XtGetSubresources(widget, &label, name, name, &resource, 1, nullptr, 0);
    return label;
}
