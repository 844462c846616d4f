// Copies trees of items, and merges a new tree into an old one, so that only the differences must
// be drawn again.

#include "widgets/widget_library.hpp"

#include <algorithm>
#include <cstring>
#include <utility>

static wlib_tree copy_item(const wlib_value& item, wlib_change change)
{
    auto copy = std::make_unique<wlib_value>();
    copy->type = item.type;
    copy->name = item.name;
    copy->value = item.value;
    copy->key = item.key;
    copy->enabled = item.enabled;
    copy->selected = item.selected;
    copy->change = change;
    copy->call_data = item.call_data;
    copy->scrollbar = item.scrollbar;
    copy->contents = wlib_copy_tree(item.contents.get(), change);
    return copy;
}

wlib_tree wlib_copy_tree(const wlib_value* item, wlib_change change)
{
    wlib_tree first;
    for (wlib_tree* place = &first; item; item = item->next.get(), place = &(*place)->next)
        *place = copy_item(*item, change);
    return first;
}

// ---- Merging

template <class T> static bool merge_field(T& old_value, const T& new_value)
{
    if (old_value == new_value)
        return false;
    old_value = new_value;
    return true;
}

static bool merge_scrollbar(std::optional<wlib_scrollbar_values>& old_values,
                            const std::optional<wlib_scrollbar_values>& new_values)
{
    bool differs = new_values && !(old_values && std::memcmp(&*old_values, &*new_values,
                                                             sizeof *new_values) == 0);
    old_values = new_values;
    return differs;
}

// Copy the fields, and return the greatest change.
static wlib_change merge_fields(wlib_value& old_item, const wlib_value& new_item)
{
    wlib_change change = wlib_change::none;
    auto note = [&](bool differs, wlib_change how) {
        if (differs)
            change = std::max(change, how);
    };
    note(merge_field(old_item.type, new_item.type), wlib_change::structural);
    note(merge_field(old_item.name, new_item.name), wlib_change::structural);
    note(merge_field(old_item.value, new_item.value), wlib_change::visible);
    note(merge_field(old_item.key, new_item.key), wlib_change::visible);
    note(merge_field(old_item.enabled, new_item.enabled), wlib_change::visible);
    note(merge_field(old_item.selected, new_item.selected), wlib_change::visible);
    note(merge_field(old_item.call_data, new_item.call_data), wlib_change::invisible);
    note(merge_scrollbar(old_item.scrollbar, new_item.scrollbar), wlib_change::visible);
    return change;
}

void wlib_merge_tree(wlib_tree& place, const wlib_value* new_item, int depth)
{
    if (!place || !new_item) {
        place = wlib_copy_tree(new_item, wlib_change::structural);
        return;
    }
    wlib_value& item = *place;
    wlib_change change = merge_fields(item, *new_item);
    if (depth > 0) {
        bool had_contents = bool(item.contents);
        wlib_merge_tree(item.contents, new_item->contents.get(), depth - 1);
        if (item.contents ? item.contents->change != wlib_change::none : had_contents)
            change = std::max(change, wlib_change::invisible);
    }
    bool had_next = bool(item.next);
    wlib_merge_tree(item.next, new_item->next.get(), depth);
    if (item.next)
        change = std::max(change, item.next->change);
    else if (had_next)
        change = wlib_change::structural;

    item.change = change;
    if (change != wlib_change::none)
        item.label.reset();
}
