// The labels of menu items, the places of sliders, and merging new menu items into old ones.

#include "widgets/menu_labels.cpp"
#include "widgets/scrollbar_geometry.hpp"
#include "widgets/widget_values.cpp"

#include <gtest/gtest.h>

const char* wlib_label_resource(Widget, const char*)
{
    return nullptr;
}

static wlib_tree item(const char* name, wlib_tree contents = nullptr, wlib_tree next = nullptr)
{
    auto result = std::make_unique<wlib_value>();
    result->type = contents ? CASCADE_TYPE : BUTTON_TYPE;
    result->name = name;
    result->contents = std::move(contents);
    result->next = std::move(next);
    return result;
}

// A button, followed by a menu with two items.
static wlib_tree menus()
{
    return item("Edit", nullptr, item("File", item("Open", nullptr, item("Save"))));
}

struct merge_case {
    const char* what;
    void (*change)(wlib_value* file);
    wlib_change file, open;
};

TEST(items, merging_reports_the_greatest_change)
{
    using enum wlib_change;
    const merge_case cases[] = {
        {"nothing", [](wlib_value*) {}, none, none},
        {"call data", [](wlib_value* f) { f->contents->call_data = f; }, invisible, invisible},
        {"a value", [](wlib_value* f) { f->contents->value = "x"; }, invisible, visible},
        {"a name", [](wlib_value* f) { f->contents->name[0] = 'X'; }, invisible, structural},
        {"the last item is gone", [](wlib_value* f) { f->contents->next = nullptr; }, invisible,
         structural},
        {"an item more", [](wlib_value* f) { f->contents->next->next = item("Quit"); }, invisible,
         structural},
        {"the menu is enabled", [](wlib_value* f) { f->enabled = true; }, visible, none},
    };
    for (const merge_case& c : cases) {
        wlib_tree items = menus(), new_items = menus();
        c.change(new_items->next.get());
        wlib_merge_tree(items, new_items.get(), 1000);
        EXPECT_EQ(items->next->change, c.file) << c.what;
        EXPECT_EQ(items->next->contents->change, c.open) << c.what;
    }
}

TEST(items, a_shallow_merge_leaves_the_contents_of_menus)
{
    wlib_tree items = menus(), new_items = item("Edit", nullptr, item("File"));
    new_items->next->type = CASCADE_TYPE;
    wlib_merge_tree(items, new_items.get(), 0);
    EXPECT_EQ(items->next->contents->name, "Open");
    EXPECT_EQ(items->next->change, wlib_change::none);
}

TEST(labels, values_are_inserted_at_percent_one)
{
    const struct {
        const char *name, *value, *label;
    } cases[] = {
        {"Save", "", "Save"},
        {"Save", "x", "Save x"},
        {"Save %1 now", "x", "Save x now"},
        {"Save %-1", "x", "Save x "},
        {"Save %-1", "", "Save "},
        {"Save% 1", "x", "Save x"},
        {"100%%", "", "100%"},
        {"50% off", "x", "50% off x"},
        {"%", "x", "% x"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(menu_label(c.name, c.value), c.label) << c.name;
    EXPECT_EQ(menu_resource_name("Open in Other+ Window..."), "openInOtherPWindow");
}

TEST(sliders, places_and_values)
{
    const struct {
        scrollbar_numbers numbers;
        int trough;
        slider_place place;
    } cases[] = {
        {{0, 100, 10, 0}, 72, {0, 8, 64}}, // the shortest slider
        {{0, 100, 10, 90}, 72, {64, 8, 0}},   {{0, 100, 50, 25}, 200, {50, 100, 50}},
        {{0, 100, 0, 100}, 200, {192, 8, 0}}, {{0, 100, 50, 25}, 5, {0, 5, 0}},
        {{0, 0, 0, 0}, 100, {0, 100, 0}},
    };
    for (const auto& c : cases) {
        slider_place place = place_of_slider(c.numbers, c.trough);
        EXPECT_EQ(place.above, c.place.above) << c.trough << " " << c.numbers.value;
        EXPECT_EQ(place.slider, c.place.slider) << c.trough << " " << c.numbers.value;
        EXPECT_EQ(place.below, c.place.below) << c.trough << " " << c.numbers.value;
    }
    EXPECT_EQ(value_of_place({0, 100, 50, 0}, 200, 50), 25);
    EXPECT_EQ(value_of_place({0, 100, 10, 0}, 72, 0), 0);
    // The last place of the slider gives the last value.
    EXPECT_GE(value_of_place({0, 100, 10, 0}, 72, 64), 90);
    EXPECT_EQ(value_of_place({0, 2147483647, 1, 0}, 100, 100), 2147483647);
}
