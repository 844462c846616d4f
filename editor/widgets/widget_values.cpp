// Items of the widget library: making, copying and freeing their trees, and merging a new
// description into an old one so that only what differs has to be drawn again.

#include "widgets/widget_library.hpp"

#include "core/allocate.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

// ---- Records

static wlib_value last_free; // an item that is free always has a next one
static wlib_value* free_items = &last_free;

wlib_value* wlib_make_value()
{
    wlib_value* item = free_items;
    if (item == &last_free)
        return static_cast<wlib_value*>(std::calloc(1, sizeof(wlib_value)));
    free_items = item->next_free;
    *item = {};
    return item;
}

void wlib_free_value(wlib_value* item)
{
    if (item->next_free)
        std::abort();
    item->next_free = free_items;
    free_items = item;
}

static void free_toolkit_data(wlib_value* item)
{
    if (item->free_toolkit_data)
        std::free(item->toolkit_data);
    item->toolkit_data = nullptr;
    item->free_toolkit_data = false;
}

// All but the record itself.
static void free_parts(wlib_value* item)
{
    std::free(item->name);
    std::free(item->value);
    std::free(item->key);
    free_toolkit_data(item);
    std::free(item->scrollbar_data);
    wlib_free_value_tree(item->contents);
}

void wlib_free_value_tree(wlib_value* item)
{
    while (item) {
        wlib_value* next = item->next;
        free_parts(item);
        wlib_free_value(item);
        item = next;
    }
}

// ---- Copies

static char* copy_text(const char* text)
{
    return text ? checked_strdup(text) : nullptr;
}

static wlib_scrollbar_values* copy_scrollbar(const wlib_scrollbar_values* values)
{
    if (!values)
        return nullptr;
    auto* copy = static_cast<wlib_scrollbar_values*>(checked_malloc(sizeof(wlib_scrollbar_values)));
    *copy = *values;
    return copy;
}

static wlib_value* copy_item(const wlib_value* item, wlib_change change)
{
    wlib_value* copy = wlib_make_value();
    if (!copy)
        signal_memory_exhausted();
    copy->type = item->type;
    copy->name = copy_text(item->name);
    copy->value = copy_text(item->value);
    copy->key = copy_text(item->key);
    copy->enabled = item->enabled;
    copy->selected = item->selected;
    copy->change = change;
    copy->contents = wlib_copy_value_tree(item->contents, change);
    copy->call_data = item->call_data;
    copy->scrollbar_data = copy_scrollbar(item->scrollbar_data);
    return copy;
}

wlib_value* wlib_copy_value_tree(const wlib_value* item, wlib_change change)
{
    wlib_value* first = nullptr;
    for (wlib_value** place = &first; item; item = item->next, place = &(*place)->next)
        *place = copy_item(item, change);
    return first;
}

void wlib_replace_value(wlib_value* item, const wlib_value* tree)
{
    if (!item || !tree)
        std::abort();
    wlib_value* copy = wlib_copy_value_tree(tree, wlib_change::structural);
    free_parts(item);
    wlib_free_value_tree(item->next);
    *item = *copy;
    wlib_free_value(copy);
}

// ---- Merging

static bool same_text(const char* a, const char* b)
{
    return a == b || (a && b && std::strcmp(a, b) == 0);
}

static bool merge_text(char** old_text, const char* new_text)
{
    if (same_text(*old_text, new_text))
        return false;
    std::free(std::exchange(*old_text, copy_text(new_text)));
    return true;
}

template <class T> static bool merge_field(T* old_value, T new_value)
{
    return std::exchange(*old_value, new_value) != new_value;
}

static bool merge_scrollbar(wlib_scrollbar_values** old_values,
                            const wlib_scrollbar_values* new_values)
{
    if (!new_values) {
        std::free(std::exchange(*old_values, nullptr));
        return false;
    }
    if (!*old_values) {
        *old_values = copy_scrollbar(new_values);
        return true;
    }
    bool differs = std::memcmp(*old_values, new_values, sizeof *new_values) != 0;
    **old_values = *new_values;
    return differs;
}

// How much the item itself has changed.
static wlib_change merge_fields(wlib_value* old_item, const wlib_value* new_item)
{
    wlib_change change = wlib_change::none;
    auto note = [&](bool differs, wlib_change how) {
        if (differs)
            change = std::max(change, how);
    };
    note(merge_field(&old_item->type, new_item->type), wlib_change::structural);
    note(merge_text(&old_item->name, new_item->name), wlib_change::structural);
    note(merge_text(&old_item->value, new_item->value), wlib_change::visible);
    note(merge_text(&old_item->key, new_item->key), wlib_change::visible);
    note(merge_field(&old_item->enabled, new_item->enabled), wlib_change::visible);
    note(merge_field(&old_item->selected, new_item->selected), wlib_change::visible);
    note(merge_field(&old_item->call_data, new_item->call_data), wlib_change::invisible);
    note(merge_scrollbar(&old_item->scrollbar_data, new_item->scrollbar_data),
         wlib_change::visible);
    return change;
}

wlib_value* wlib_merge_value(wlib_value* old_item, const wlib_value* new_item, int depth)
{
    if (!old_item)
        return wlib_copy_value_tree(new_item, wlib_change::structural);
    if (!new_item) {
        wlib_free_value_tree(old_item);
        return nullptr;
    }
    wlib_change change = merge_fields(old_item, new_item);
    if (depth > 0) {
        bool had_contents = old_item->contents;
        old_item->contents = wlib_merge_value(old_item->contents, new_item->contents, depth - 1);
        if (old_item->contents ? old_item->contents->change != wlib_change::none : had_contents)
            change = std::max(change, wlib_change::invisible);
    }
    bool had_next = old_item->next;
    old_item->next = wlib_merge_value(old_item->next, new_item->next, depth);
    if (old_item->next)
        change = std::max(change, old_item->next->change);
    else if (had_next)
        change = wlib_change::structural;

    old_item->change = change;
    if (change != wlib_change::none)
        free_toolkit_data(old_item);
    return old_item;
}
