// The registry of the widget library: the trees of items by their numbers, and the widgets that
// show them. Callbacks may change a tree or destroy its widgets at any time.

#include "widgets/widget_library.hpp"

#include "widgets/motif_backend.hpp"
#include "widgets/xzw_backend.hpp"

#include <cstdio>
#include <cstdlib>
#include <fnmatch.h>
#include <string>
#include <strings.h>
#include <utility>

// The two back ends make and update widgets: the editor's own menus and scrollbars, and Motif
// dialogs.
struct back_end {
    bool (*owns)(Widget widget);
    void (*update)(wlib_instance* instance, Widget widget, wlib_value* item, bool deep);
    void (*read)(wlib_instance* instance, Widget widget, wlib_value* item); // null: nothing to read
    void (*destroy)(wlib_instance* instance);
    void (*pop)(wlib_instance* instance, bool up); // null: wlib_popup_menu shows the widget
};
constexpr back_end back_ends[] = {
    {wlib_is_xzw_widget, xzw_update_one_widget, nullptr, xzw_destroy_instance, nullptr},
    {wlib_is_motif_widget, motif_update_one_widget, motif_update_one_value, motif_destroy_instance,
     motif_pop_instance},
};

template <class Function>
static void for_owning_back_end(const wlib_instance* instance, Function function)
{
    for (const back_end& b : back_ends)
        if (instance->widget && b.owns(instance->widget))
            return function(b); // do not test the widget again: FUNCTION may destroy it
}

// ---- Finding

static wlib_entry* entries; // newest first

wlib_entry* wlib_find_entry(int id)
{
    wlib_entry* entry = entries;
    while (entry && entry->id != id)
        entry = entry->next;
    return entry;
}

static wlib_instance* find_instance(const wlib_entry* entry, Widget parent, bool popup)
{
    wlib_instance* instance = entry->instances;
    while (instance && (instance->parent != parent || instance->popup != popup))
        instance = instance->next;
    return instance;
}

static wlib_instance* instance_of_widget(Widget widget)
{
    for (wlib_entry* entry = entries; entry; entry = entry->next)
        for (wlib_instance* i = entry->instances; i; i = i->next)
            if (i->widget == widget)
                return i;
    return nullptr;
}

Widget wlib_get_widget(int id, Widget parent, bool popup)
{
    const wlib_entry* entry = wlib_find_entry(id);
    const wlib_instance* instance = entry ? find_instance(entry, parent, popup) : nullptr;
    return instance ? instance->widget : nullptr;
}

int wlib_get_widget_id(Widget widget)
{
    const wlib_instance* instance = widget ? instance_of_widget(widget) : nullptr;
    return instance ? instance->entry->id : 0;
}

Widget wlib_name_to_widget(wlib_instance* instance, const std::string& name)
{
    if (!instance->widget || name.empty())
        return nullptr;
    if (XtName(instance->widget) == name)
        return instance->widget;
    return XtNameToWidget(instance->widget, ("*" + name).c_str());
}

// Return the link to the item of that name, or else the link at the end of the list.
static wlib_tree& place_of_item(wlib_tree& items, const std::string& name)
{
    wlib_tree* place = &items;
    while (*place && (name.empty() || (*place)->name != name))
        place = &(*place)->next;
    return *place;
}

wlib_value* wlib_value_for_widget(wlib_instance* instance, Widget widget)
{
    return place_of_item(instance->entry->tree, XtName(widget)).get();
}

static int map_items(wlib_value* item, int (*function)(wlib_value* item, void* argument),
                     void* argument)
{
    if (!item)
        return 0;
    int result = map_items(item->contents.get(), function, argument);
    if (!result)
        result = map_items(item->next.get(), function, argument);
    return result ? result : function(item, argument);
}

int wlib_map_values(int id, int (*function)(wlib_value* item, void* argument), void* argument)
{
    const wlib_entry* entry = wlib_find_entry(id);
    if (!entry)
        std::abort();
    return map_items(entry->tree.get(), function, argument);
}

// ---- Updating widgets

static void update_instance(wlib_instance* instance, bool deep)
{
    for (wlib_value* item = instance->entry->tree.get(); item; item = item->next.get())
        if (item->change != wlib_change::none)
            if (Widget widget = wlib_name_to_widget(instance, item->name))
                for_owning_back_end(
                    instance, [&](const back_end& b) { b.update(instance, widget, item, deep); });
}

static void set_change_levels(wlib_value* items, wlib_change change)
{
    for (; items; items = items->next.get())
        items->change = change;
}

static void merge_into(wlib_tree& items, const wlib_value* new_item, bool deep)
{
    wlib_tree& place = place_of_item(items, new_item->name);
    wlib_tree rest = place ? std::move(place->next) : nullptr;
    wlib_merge_tree(place, new_item, deep ? 1000 : 1);
    place->next = std::move(rest);
}

void wlib_modify_values(int id, wlib_value* items, bool deep)
{
    wlib_entry* entry = wlib_find_entry(id);
    if (!entry)
        return;
    for (wlib_value* item = items; item; item = item->next.get()) {
        wlib_tree rest = std::move(item->next);
        merge_into(entry->tree, item, deep);
        item->next = std::move(rest);
    }
    for (wlib_instance* i = entry->instances; i; i = i->next)
        update_instance(i, deep);
    set_change_levels(entry->tree.get(), wlib_change::none);
}

// ---- Making widgets

static void forget_widget(Widget widget, XtPointer closure, XtPointer)
{
    auto* instance = static_cast<wlib_instance*>(closure);
    if (instance->widget == widget)
        instance->widget = nullptr;
}

// A dialog type is the letter of its kind, the number of buttons and "B", perhaps with "T" for
// radio buttons, or with "R" and the number of buttons on the right.
bool wlib_dialog_type(const char* type_name)
{
    for (const char* pattern : {"[eilpq][0-9]b", "[eilpq][0-9]bt", "[eilpq][0-9]br[0-9]"})
        if (fnmatch(pattern, type_name, FNM_CASEFOLD) == 0)
            return true;
    return false;
}

static Widget create(wlib_instance* instance)
{
    const char* type_name = instance->entry->type_name.c_str();
    for (const wlib_creation& creation : xzw_creation_table)
        if (strcasecmp(creation.type_name, type_name) == 0)
            return creation.create(instance);
    if (wlib_dialog_type(type_name))
        return motif_create_dialog(instance);
    std::fprintf(stderr, "No creation function for widget type %s\n", type_name);
    std::abort();
}

static wlib_instance* make_instance(wlib_entry* entry, Widget parent, bool popup)
{
    auto* instance = new wlib_instance{nullptr, parent, popup, entry, entry->instances};
    entry->instances = instance;
    instance->widget = create(instance);
    if (!instance->widget)
        std::abort();
    XtAddCallback(instance->widget, XtNdestroyCallback, forget_widget, instance);
    set_change_levels(entry->tree.get(), wlib_change::structural);
    update_instance(instance, true);
    set_change_levels(entry->tree.get(), wlib_change::none);
    return instance;
}

void wlib_register_widget(const char* type_name, const char* widget_name, int id,
                          const wlib_value* tree, wlib_callback pre_activate,
                          wlib_callback selection, wlib_callback post_activate)
{
    if (wlib_find_entry(id))
        return;
    entries = new wlib_entry{
        type_name, widget_name,  id,        wlib_copy_tree(tree, wlib_change::structural),
        false,     pre_activate, selection, post_activate,
        nullptr,   entries};
}

Widget wlib_make_widget(int id, Widget parent, bool popup)
{
    wlib_entry* entry = wlib_find_entry(id);
    if (!entry)
        return nullptr;
    const wlib_instance* instance = find_instance(entry, parent, popup);
    return instance ? instance->widget : make_instance(entry, parent, popup)->widget;
}

Widget wlib_create_widget(const char* type_name, const char* widget_name, int id,
                          const wlib_value* tree, Widget parent, bool popup,
                          wlib_callback pre_activate, wlib_callback selection,
                          wlib_callback post_activate)
{
    wlib_register_widget(type_name, widget_name, id, tree, pre_activate, selection, post_activate);
    return wlib_make_widget(id, parent, popup);
}

// ---- Destroying widgets

static void destroy_instance(wlib_instance* instance)
{
    if (instance->widget)
        XtRemoveCallback(instance->widget, XtNdestroyCallback, forget_widget, instance);
    for_owning_back_end(instance, [&](const back_end& b) { b.destroy(instance); });
    delete instance;
}

static void destroy_entry(wlib_entry* entry)
{
    wlib_entry** place = &entries;
    while (*place != entry)
        place = &(*place)->next;
    *place = entry->next;
    while (wlib_instance* instance = entry->instances) {
        entry->instances = instance->next;
        destroy_instance(instance);
    }
    delete entry;
}

void wlib_destroy_widget(Widget widget)
{
    wlib_instance* instance = widget ? instance_of_widget(widget) : nullptr;
    if (!instance)
        return;
    wlib_entry* entry = instance->entry;
    wlib_instance** place = &entry->instances;
    while (*place != instance)
        place = &(*place)->next;
    *place = instance->next;
    destroy_instance(instance);
    if (!entry->instances)
        destroy_entry(entry);
}

void wlib_destroy_all(int id)
{
    if (wlib_entry* entry = wlib_find_entry(id))
        destroy_entry(entry);
}

void wlib_destroy_everything()
{
    while (entries)
        destroy_entry(entries);
}

void wlib_destroy_all_popups()
{
    for (wlib_entry *entry = entries, *next; entry; entry = next) {
        next = entry->next;
        if (entry->instances && entry->instances->popup)
            destroy_entry(entry);
    }
}

// ---- Pop-ups

static bool is_shown(Widget popup)
{
    if (XtIsManaged(popup))
        return true;
    if (!wlib_is_motif_widget(popup) || !XtIsComposite(popup))
        return false;
    const CompositePart& composite = reinterpret_cast<CompositeWidget>(popup)->composite;
    return composite.num_children > 0 && XtIsManaged(composite.children[0]);
}

void wlib_set_window_type(Display* display, Window window, const char* type)
{
    Atom atom = XInternAtom(display, type, False);
    XChangeProperty(display, window, XInternAtom(display, "_NET_WM_WINDOW_TYPE", False), XA_ATOM,
                    32, PropModeReplace, reinterpret_cast<unsigned char*>(&atom), 1);
}

Widget wlib_raise_popups(Display* display)
{
    Widget first = nullptr;
    for (const wlib_entry* entry = entries; entry; entry = entry->next)
        for (const wlib_instance* i = entry->instances; i; i = i->next)
            if (i->popup && i->widget && XtDisplay(i->widget) == display && is_shown(i->widget)) {
                XMapRaised(XtDisplay(i->widget), XtWindow(i->widget));
                if (!first)
                    first = i->widget;
            }
    return first;
}

static void pop_all(int id, bool up)
{
    const wlib_entry* entry = wlib_find_entry(id);
    for (wlib_instance* i = entry ? entry->instances : nullptr; i; i = i->next) {
        if (!i->popup || !i->widget)
            continue;
        XtRealizeWidget(i->widget);
        for_owning_back_end(i, [&](const back_end& b) {
            if (b.pop)
                b.pop(i, up);
        });
    }
}

void wlib_pop_up_all(int id)
{
    pop_all(id, true);
}

void wlib_pop_down_all(int id)
{
    pop_all(id, false);
}

void wlib_popup_menu(Widget widget, XEvent* event)
{
    if (wlib_is_xzw_widget(widget))
        xzw_popup_menu(widget, event);
}

// ---- Reading widgets

static bool read_widget(wlib_instance* instance, wlib_value* item)
{
    Widget widget = wlib_name_to_widget(instance, item->name);
    if (!widget)
        return false;
    for_owning_back_end(instance, [&](const back_end& b) {
        if (b.read)
            b.read(instance, widget, item);
    });
    return true;
}

bool wlib_get_values(int id, wlib_value* items)
{
    const wlib_entry* entry = wlib_find_entry(id);
    bool found = false;
    for (; entry && entry->instances && items; items = items->next.get())
        found |= read_widget(entry->instances, items);
    return found;
}

wlib_value* wlib_get_all_values(int id)
{
    const wlib_entry* entry = wlib_find_entry(id);
    return entry && wlib_get_values(id, entry->tree.get()) ? entry->tree.get() : nullptr;
}

void wlib_update_other_instances(Widget widget, wlib_instance* instance)
{
    static bool at_work; // the updates below call this function again
    if (at_work || wlib_widget_being_destroyed(widget) || !instance->entry->instances->next)
        return;
    at_work = true;
    struct end {
        ~end() { at_work = false; }
    } at_end; // also after an exception
    if (wlib_value* item = wlib_value_for_widget(instance, widget);
        item && read_widget(instance, item))
        for (wlib_instance* i = instance->entry->instances; i; i = i->next)
            if (Widget other = i == instance ? nullptr : wlib_name_to_widget(i, item->name))
                for_owning_back_end(i, [&](const back_end& b) { b.update(i, other, item, true); });
}

// ---- Looks and focus

static void swap_colors(Widget widget)
{
    Pixel foreground, background;
    XtVaGetValues(widget, XtNforeground, &foreground, XtNbackground, &background, nullptr);
    XtVaSetValues(widget, XtNforeground, background, XtNbackground, foreground, nullptr);
}

void wlib_show_busy(Widget widget, bool busy)
{
    const wlib_instance* found = widget ? instance_of_widget(widget) : nullptr;
    if (!found || found->entry->busy == busy)
        return;
    for (wlib_instance* i = found->entry->instances; i; i = i->next)
        if (i->widget) {
            Widget sheet = XtNameToWidget(i->widget, "*sheet");
            swap_colors(sheet ? sheet : i->widget);
        }
    found->entry->busy = busy;
}

void wlib_set_keyboard_focus(Widget parent, Widget widget)
{
    motif_set_keyboard_focus(parent, widget);
}
