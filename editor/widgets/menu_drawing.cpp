// Measures and draws the items and panes of menus.

#include "widgets/font_list.hpp"
#include "widgets/menu_record.hpp"

#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_letters.hpp"

#include <algorithm>
#include <cstdlib>
#include <string_view>

// The result is valid until the next call.
static x_string& string_in_menu(Widget w, std::string_view text)
{
    static constinit x_string string{};
    string.begin(x_device_from_display(XtDisplay(w)), state_of(w).font, 0);
    string.add(text);
    return string;
}

static int text_width(Widget w, std::string_view text)
{
    return string_in_menu(w, text).width();
}

// ---- Fonts and contexts

void measure_menu_fonts(Widget w)
{
    xzw_menu_part& part = menu_part(w);
    part.font_ascent = part.font_descent = 0;
    std::vector<XFontStruct*> fonts = fonts_in(fonts_of(part));
    for (const XFontStruct* font : fonts) {
        part.font_ascent = std::max(part.font_ascent, Dimension(font->ascent));
        part.font_descent = std::max(part.font_descent, Dimension(font->descent));
    }
    if (part.font_ascent + part.font_descent == 0)
        std::abort();
    part.state->font = fonts[0];
}

void make_menu_gcs(Widget w)
{
    xzw_menu_part& part = menu_part(w);
    menu_state& state = *part.state;
    Pixel background = w->core.background_pixel;
    shadow_pixels shadows = shadows_of(w, part.foreground, background,
                                       {part.top_shadow_color, part.bottom_shadow_color});
    Pixel select = part.select_color;
    if (select == unset_pixel)
        select = DefaultVisualOfScreen(XtScreen(w))->map_entries > 2
                     ? scaled_pixel(w, background, 0.85, part.foreground)
                     : part.foreground;

    auto make = [&](menu_gc which, Pixel pixel, Pixel other, XGCValues fill = {},
                    unsigned long fill_mask = 0) {
        fill.foreground = pixel;
        fill.background = other;
        fill.graphics_exposures = False;
        state.gcs[which] =
            XCreateGC(XtDisplay(w), RootWindowOfScreen(XtScreen(w)),
                      fill_mask | GCForeground | GCBackground | GCGraphicsExposures, &fill);
    };
    make(foreground_gc, part.foreground, background);
    make(button_gc, part.button_foreground, background);
    make(background_gc, background, part.foreground);
    make(select_gc, select, background);
    XGCValues gray{};
    gray.fill_style = FillStippled;
    gray.stipple = state.gray_stipple;
    make(veil_gc, background, part.foreground, gray, GCFillStyle | GCStipple);
    auto color_of = [w](Pixel pixel) {
        XColor color{};
        color.pixel = pixel;
        x_query_color(XtDisplay(w), DefaultColormapOfScreen(XtScreen(w)), &color);
        return color;
    };
    state.foreground = color_of(part.foreground);
    state.button_foreground = color_of(part.button_foreground);

    auto make_shadow = [&](menu_gc which, Pixel pixel, Pixmap pixmap) {
        if (pixel == background && !pixmap) {
            pixel = part.foreground;
            pixmap = state.gray_stipple;
        }
        XGCValues fill{};
        unsigned long mask = fill_with_pattern(XtDisplay(w), pixmap, &fill);
        make(which, pixel, background, fill, mask);
    };
    make_shadow(top_shadow_gc, shadows.top, part.top_shadow_pixmap);
    make_shadow(bottom_shadow_gc, shadows.bottom, part.bottom_shadow_pixmap);
}

void free_menu_gcs(Widget w)
{
    for (GC gc : state_of(w).gcs)
        XFreeGC(XtDisplay(w), gc);
}

// ---- Separators

struct separator_style {
    std::string_view name;
    int rows;
    menu_gc upper_half, lower_half; // of each row
    bool dashed;
};
constexpr separator_style separator_styles[] = {
    {"singleLine", 1, foreground_gc, foreground_gc, false},
    {"doubleLine", 2, foreground_gc, foreground_gc, false},
    {"singleDashedLine", 1, foreground_gc, foreground_gc, true},
    {"doubleDashedLine", 2, foreground_gc, foreground_gc, true},
    {"noLine", 1, background_gc, background_gc, false},
    {"shadowEtchedOut", 1, top_shadow_gc, bottom_shadow_gc, false},
    {"shadowEtchedOutDash", 1, top_shadow_gc, bottom_shadow_gc, true},
    {"shadowEtchedInDash", 1, bottom_shadow_gc, top_shadow_gc, true},
    {"shadowDoubleEtchedOut", 2, top_shadow_gc, bottom_shadow_gc, false},
    {"shadowDoubleEtchedIn", 2, bottom_shadow_gc, top_shadow_gc, false},
    {"shadowDoubleEtchedOutDash", 2, top_shadow_gc, bottom_shadow_gc, true},
    {"shadowDoubleEtchedInDash", 2, bottom_shadow_gc, top_shadow_gc, true},
    {"shadowEtchedIn", 1, bottom_shadow_gc, top_shadow_gc, false}, // also for unknown names
};

static const separator_style& style_of(const wlib_value* item)
{
    const std::string& name = item->value;
    const separator_style* style = separator_styles;
    while (style != std::end(separator_styles) - 1 && style->name != name)
        ++style;
    return *style;
}

static int thickness_of(const separator_style& style, int shadow)
{
    return style.upper_half == style.lower_half ? 1 : shadow;
}

// The rows of a double line have one pixel between them.
static int height_of(const separator_style& style, int shadow)
{
    return style.rows * thickness_of(style, shadow) + style.rows - 1;
}

static void draw_lines(Widget w, Window window, GC gc, const pixel_area& area, int first, int count,
                       bool dashed)
{
    Display* display = XtDisplay(w);
    if (dashed)
        XSetLineAttributes(display, gc, 0, LineOnOffDash, CapButt, JoinMiter);
    for (int y = area.y + first; count > 0; ++y, --count)
        XDrawLine(display, window, gc, area.x, y, area.x + area.width - 1, y);
    if (dashed)
        XSetLineAttributes(display, gc, 0, LineSolid, CapButt, JoinMiter);
}

static void draw_separator(Widget w, Window window, const placed_item& placed)
{
    const menu_state& state = state_of(w);
    const separator_style& style = style_of(placed.item);
    int thickness = thickness_of(style, menu_part(w).shadow_thickness), upper = thickness / 2;
    for (int row = 0; row < style.rows; ++row) {
        int y = row * (thickness + 1);
        auto draw = [&](menu_gc gc, int first, int count) {
            draw_lines(w, window, state.gcs[gc], placed.area, y + first, count, style.dashed);
        };
        draw(style.upper_half, 0, upper);
        draw(style.lower_half, upper, thickness - upper);
    }
}

// ---- Sizes

static int font_height(const xzw_menu_part& part)
{
    return part.font_ascent + part.font_descent;
}
static int indicator_size(const xzw_menu_part& part)
{
    return std::min<int>(font_height(part),
                         part.indicator_size ? part.indicator_size : part.font_ascent);
}
static int arrow_size(const xzw_menu_part& part)
{
    return std::min(font_height(part), font_height(part) / 2 + 2 * part.shadow_thickness);
}
static bool has_indicator(const wlib_value* item)
{
    return item->type == TOGGLE_TYPE || item->type == RADIO_TYPE;
}
static bool is_submenu(const wlib_value* item)
{
    return item->type == CASCADE_TYPE || item->type == INCREMENTAL_TYPE;
}

struct item_size {
    int left, label, right, height;
    int width() const { return left + label + right; }
};

static item_size size_of_item(Widget w, wlib_value* item, bool in_bar)
{
    const xzw_menu_part& part = menu_part(w);
    int shadow = part.shadow_thickness;
    if (item->type == UNSPECIFIED_TYPE)
        std::abort();
    if (item->type == PUSHRIGHT_TYPE)
        return {};
    if (item->type == SEPARATOR_TYPE)
        return {0, 1, 0, height_of(style_of(item), shadow)};
    int side = part.horizontal_spacing + shadow;
    item_size size{side, text_width(w, label_of_item(w, item)), side,
                   font_height(part) + 2 * part.vertical_spacing + 2 * shadow};
    if (has_indicator(item))
        size.left += indicator_size(part) + part.arrow_spacing;
    if (in_bar)
        return size;
    if (is_submenu(item))
        size.right += arrow_size(part) + part.arrow_spacing;
    else if (!item->key.empty() && item->type != TEXT_TYPE)
        size.right += text_width(w, item->key) + part.arrow_spacing;
    return size;
}

void measure_menu_pane(Widget w, int pane)
{
    menu_state& state = state_of(w);
    bool in_bar = is_bar(w, pane);
    item_size widest{};
    int width = 0, height = 0;
    for (wlib_value* item = state.chain[size_t(pane)]->contents.get(); item;
         item = item->next.get()) {
        item_size size = size_of_item(w, item, in_bar);
        widest.left = std::max(widest.left, size.left);
        widest.label = std::max(widest.label, size.label);
        widest.right = std::max(widest.right, size.right);
        width += size.width();
        height = in_bar ? std::max(height, size.height) : height + size.height;
    }
    int frame = 2 * menu_part(w).shadow_thickness;
    menu_pane& p = state.panes[size_t(pane)];
    p.width = (in_bar ? width : widest.width()) + frame;
    p.height = height + frame;
    p.left_column = widest.left;
    p.label_column = widest.label;
}

std::vector<placed_item> menu_pane_items(Widget w, int pane)
{
    menu_state& state = state_of(w);
    const menu_pane& p = state.panes[size_t(pane)];
    bool in_bar = is_bar(w, pane);
    int frame = menu_part(w).shadow_thickness, x = frame, y = frame;
    std::vector<placed_item> result;
    for (wlib_value* item = state.chain[size_t(pane)]->contents.get(); item;
         item = item->next.get()) {
        item_size size = size_of_item(w, item, in_bar);
        if (!in_bar) {
            result.push_back({item, {x, y, p.width - 2 * frame, size.height}});
            y += size.height;
            continue;
        }
        if (item->type == PUSHRIGHT_TYPE) {
            int rest = 0;
            for (wlib_value* later = item->next.get(); later; later = later->next.get())
                rest += size_of_item(w, later, true).width();
            x = std::max(x, p.width - frame - rest);
        }
        result.push_back({item, {x, y, size.width(), size.height}});
        x += size.width();
    }
    return result;
}

// ---- Items

namespace {
struct item_painter {
    Widget w;
    int pane;
    const placed_item& placed;
    const xzw_menu_part& part = menu_part(w);
    const menu_state& state = *part.state;
    const menu_pane& p = state.panes[size_t(pane)];
    Display* display = XtDisplay(w);
    const wlib_value* item = placed.item;
    const pixel_area& area = placed.area;
    int shadow = part.shadow_thickness;
    bool in_bar = is_bar(w, pane);

    bool is_highlighted() const
    {
        size_t next = size_t(pane) + 1;
        return item->enabled && next < state.chain.size() && state.chain[next] == item;
    }
    GC gc(menu_gc which) const { return state.gcs[which]; }
    shadow_gcs raised() const { return {gc(top_shadow_gc), gc(bottom_shadow_gc)}; }
    int text_top() const { return area.y + shadow + part.vertical_spacing; }

    void draw_text(std::string_view text, int x) const;
    void draw_square(int x, int y, int size) const;
    void draw_diamond(int x, int y, int size) const;
    void draw_arrow(int x, int y, int size) const;
    void draw_frame() const;
    void draw() const;
};

XPoint point_at(double x, double y)
{
    return {short(x), short(y)};
}
} // namespace

// Don't use Motif's text drawing: it asks the server about the font each time, and crashes if the
// display is lost at that moment.
void item_painter::draw_text(std::string_view text, int x) const
{
    bool is_button = in_bar && item->type == BUTTON_TYPE;
    GC text_gc = gc(is_button ? button_gc : foreground_gc);
    XSetFont(display, text_gc, state.font->fid);
    x_string& string = string_in_menu(w, text);
    string.draw(
        p.window, text_gc, is_button ? state.button_foreground : state.foreground, x,
        text_top() + part.font_ascent, false,
        {short(area.x), short(area.y), (unsigned short)area.width, (unsigned short)area.height});
    if (!item->enabled && !is_submenu(item) && item->type != TEXT_TYPE)
        XFillRectangle(display, p.window, gc(veil_gc), x, text_top(), unsigned(string.width()),
                       unsigned(font_height(part)));
}

void item_painter::draw_square(int x, int y, int size) const
{
    int inner = std::max(size - 2 * shadow, 0);
    XFillRectangle(display, p.window, gc(item->selected ? select_gc : background_gc), x + shadow,
                   y + shadow, unsigned(inner), unsigned(inner));
    draw_shadow_frame(display, p.window, item->selected ? raised().exchanged() : raised(),
                      {x, y, size, size}, shadow);
}

void item_painter::draw_diamond(int x, int y, int size) const
{
    size += size % 2;
    int half = size / 2, inner = std::max(half - shadow, 0), middle_x = x + half,
        middle_y = y + half;
    // Returns a corner of the diamond with this RADIUS. WHICH is 0 for left, 1 top, 2 right, 3 bottom.
    auto corner = [=](int which, int radius) {
        constexpr int steps[4][2] = {{-1, 0}, {0, -1}, {1, 0}, {0, 1}};
        return point_at(middle_x + steps[which][0] * radius, middle_y + steps[which][1] * radius);
    };
    XPoint center[4];
    for (int i = 0; i < 4; ++i)
        center[i] = corner(i, inner);
    XFillPolygon(display, p.window, gc(item->selected ? select_gc : background_gc), center, 4,
                 Convex, CoordModeOrigin);
    shadow_gcs gcs = item->selected ? raised().exchanged() : raised();
    for (int i = 0; i < 4; ++i) {
        int next = (i + 1) % 4;
        XPoint facet[] = {corner(i, half), corner(next, half), corner(next, inner),
                          corner(i, inner)};
        XFillPolygon(display, p.window, i < 2 ? gcs.top : gcs.bottom, facet, 4, Convex,
                     CoordModeOrigin);
    }
}

// The arrow points to the right. The inner triangle is SHADOW pixels away from each side.
void item_painter::draw_arrow(int x, int y, int size) const
{
    double tip = 0.87 * size, slant = 1.73 * shadow, middle = y + size / 2.0;
    XPoint outer[] = {point_at(x, y), point_at(x + tip, middle), point_at(x, y + size)};
    XPoint inner[] = {point_at(x + shadow, y + slant), point_at(x + tip - 2 * shadow, middle),
                      point_at(x + shadow, y + size - slant)};
    XFillPolygon(display, p.window, gc(background_gc), outer, 3, Convex, CoordModeOrigin);
    shadow_gcs gcs = is_highlighted() ? raised().exchanged() : raised();
    for (int i = 0; i < 3; ++i) {
        int next = (i + 1) % 3;
        XPoint facet[] = {outer[i], outer[next], inner[next], inner[i]};
        XFillPolygon(display, p.window, i == 1 ? gcs.bottom : gcs.top, facet, 4, Convex,
                     CoordModeOrigin);
    }
}

void item_painter::draw_frame() const
{
    shadow_gcs gcs = raised(), erasing{gc(background_gc), gc(background_gc)};
    if (is_highlighted() || !in_bar || item->type != BUTTON_TYPE) {
        draw_shadow_frame(display, p.window, is_highlighted() ? gcs : erasing, area, shadow);
        return;
    }
    // An etched frame: one frame inside another.
    if (!item->selected)
        gcs = gcs.exchanged();
    int half = shadow / 2;
    draw_shadow_frame(display, p.window, gcs, area, half);
    draw_shadow_frame(display, p.window, gcs.exchanged(),
                      {area.x + half, area.y + half, area.width - 2 * half, area.height - 2 * half},
                      shadow - half);
}

void item_painter::draw() const
{
    if (item->type == PUSHRIGHT_TYPE)
        return;
    if (item->type == SEPARATOR_TYPE)
        return draw_separator(w, p.window, placed);
    const char* label = label_of_item(w, placed.item);
    int indicator = indicator_size(part), height = font_height(part);
    int label_x = area.x + shadow + part.horizontal_spacing;
    int indicator_x = label_x;
    if (!in_bar)
        label_x = area.x + p.left_column;
    else if (has_indicator(item))
        label_x += indicator + part.arrow_spacing;
    int after_label = in_bar ? label_x + text_width(w, label) + shadow : label_x + p.label_column;
    after_label += part.arrow_spacing;

    draw_text(label, label_x);
    if (item->type == TOGGLE_TYPE)
        draw_square(indicator_x, text_top() + (height - indicator) / 2, indicator);
    else if (item->type == RADIO_TYPE)
        draw_diamond(indicator_x, text_top() + (height - indicator) / 2, indicator);
    if (is_submenu(item) && item->contents && !in_bar)
        draw_arrow(after_label, text_top() + (height - arrow_size(part)) / 2, arrow_size(part));
    else if (!item->key.empty() && !in_bar && !is_submenu(item) && item->type != TEXT_TYPE)
        draw_text(item->key, after_label);
    if (item->type != TEXT_TYPE)
        draw_frame();
}

void draw_menu_item(Widget w, int pane, const placed_item& item)
{
    item_painter{w, pane, item}.draw();
}

void draw_menu_pane(Widget w, int pane)
{
    const menu_pane& p = state_of(w).panes[size_t(pane)];
    for (const placed_item& item : menu_pane_items(w, pane))
        draw_menu_item(w, pane, item);
    const menu_state& state = state_of(w);
    draw_shadow_frame(XtDisplay(w), p.window,
                      {state.gcs[top_shadow_gc], state.gcs[bottom_shadow_gc]},
                      {0, 0, p.width, p.height}, menu_part(w).shadow_thickness);
}
