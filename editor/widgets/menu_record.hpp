// Data and functions that the files of the menu widget share.
#pragma once

#include "widgets/shadows.hpp"
#include "widgets/widget_library.hpp"

#include <string>
#include <vector>

// A window that shows the contents of one item: the widget's own window, or a pop-up.
struct menu_pane {
    Window window;
    int x, y; // on the screen
    int width, height;
    int left_column, label_column; // widths, the same for all items of a vertical pane
};

enum menu_gc {
    foreground_gc,
    button_gc,
    background_gc,
    veil_gc, // blanks every other pixel of items that are disabled
    top_shadow_gc,
    bottom_shadow_gc,
    select_gc,
    menu_gc_count,
};

struct menu_state {
    // The path from the root item to the selected item. Pane N shows the contents of item N.
    // The last item may have no contents; then it has no pane.
    std::vector<wlib_value*> chain;
    std::vector<menu_pane> panes; // reused; the first is the widget's own window
    GC gcs[menu_gc_count];
    XFontStruct* font;
    XColor foreground, button_foreground;
    Pixmap gray_stipple;
    bool popped_up, grabbed;
    // The next release of a button closes the menu, unless it ends a short click.
    bool next_release_exits;
    Time post_time, last_release_time;
    const wlib_value* last_selected; // the item last selected with the pointer
    int press_x, press_y;            // on the screen, where a button was last pressed
    bool pointer_rests;              // the pointer has stayed near that place
};

struct xzw_menu_part {
    XmFontList font_list, second_font_list, fallback_font_list; // the first one that is set is used
    Dimension font_ascent, font_descent;
    Pixel foreground, button_foreground;
    Dimension margin, horizontal_spacing, vertical_spacing, arrow_spacing, shadow_thickness;
    Dimension indicator_size; // 0: depends on the font
    Pixel top_shadow_color, bottom_shadow_color, select_color;
    Pixmap top_shadow_pixmap, bottom_shadow_pixmap;
    Cursor cursor;
    XtCallbackList open, select;
    wlib_value* menu;
    int horizontal;
    Boolean use_backing_store, bounce_down, resource_labels;
    menu_state* state;
};

struct xzw_menu_widget {
    CorePart core;
    xzw_menu_part menu;
};

inline xzw_menu_part& menu_part(Widget w)
{
    return reinterpret_cast<xzw_menu_widget*>(w)->menu;
}
inline menu_state& state_of(Widget w)
{
    return *menu_part(w).state;
}
inline bool is_bar(Widget w, int pane)
{
    return pane == 0 && menu_part(w).horizontal;
}
inline XmFontList fonts_of(const xzw_menu_part& part)
{
    if (part.font_list)
        return part.font_list;
    return part.second_font_list ? part.second_font_list : part.fallback_font_list;
}

// ---- Labels (menu_labels.cpp)

// Return NAME with VALUE in place of "%1", or at the end. "% 1" adds a blank before VALUE, and
// "%-1" adds one after it, unless VALUE is empty. "%%" stands for "%".
std::string menu_label(std::string_view name, std::string_view value);
std::string menu_resource_name(const char* label);
const char* label_of_item(Widget w, wlib_value* item);

// ---- Looks (menu_drawing.cpp)

void make_menu_gcs(Widget w);
void free_menu_gcs(Widget w);
void measure_menu_fonts(Widget w);
void measure_menu_pane(Widget w, int pane); // sets the pane's width, height and columns

struct placed_item {
    wlib_value* item;
    pixel_area area;
};
std::vector<placed_item> menu_pane_items(Widget w, int pane);

void draw_menu_pane(Widget w, int pane);
// Draw the item. It is highlighted if it is enabled and in menu_state::chain.
void draw_menu_item(Widget w, int pane, const placed_item& item);
