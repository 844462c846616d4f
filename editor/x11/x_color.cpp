// Colours of X displays, in the default colormap of the default screen.

#include "x11/x_color.hpp"

#include "core/allocate.hpp"
#include "lisp/printer.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_lost_display.hpp"

#include <bit>
#include <cstdio>
#include <strings.h>
#include <vector>

static Colormap default_colormap(Display* display)
{
    return DefaultColormap(display, DefaultScreen(display));
}

// ---- Names

// The colours that the editor itself uses. Asking the server for each one would delay the start.
// test_x_drawing.py compares these values with the server's.
constexpr struct {
    const char* name;
    unsigned rgb;
} known_colors[] = {
    {"black", 0x000000},         {"white", 0xffffff},          {"gray30", 0x4d4d4d},
    {"gray35", 0x595959},        {"gray40", 0x666666},         {"gray75", 0xbfbfbf},
    {"gray80", 0xcccccc},        {"WhiteSmoke", 0xf5f5f5},     {"navy", 0x000080},
    {"blue", 0x0000ff},          {"light sky blue", 0x87cefa}, {"PaleTurquoise", 0xafeeee},
    {"DarkSlateGray", 0x2f4f4f}, {"cyan", 0x00ffff},           {"dark cyan", 0x008b8b},
    {"dark green", 0x006400},    {"DarkGreen", 0x006400},      {"ForestGreen", 0x228b22},
    {"light green", 0x90ee90},   {"LightGreen", 0x90ee90},     {"khaki", 0xf0e68c},
    {"SaddleBrown", 0x8b4513},   {"salmon", 0xfa8072},         {"firebrick", 0xb22222},
    {"red3", 0xcd0000},
};

bool x_parse_color(Display* display, Colormap colormap, const char* name, XColor* color)
{
    for (const auto& known : known_colors)
        if (strcasecmp(name, known.name) == 0) {
            auto part = [&](int shift) {
                return (unsigned short)((known.rgb >> shift & 255) * 257);
            };
            *color = {0, part(16), part(8), part(0), DoRed | DoGreen | DoBlue, 0};
            return true;
        }
    return XParseColor(display, colormap, name, color);
}

// ---- Allocation

// On a true-colour screen, the pixel follows from the colour, without asking the server.
static bool pixels_are_colors(Display* display, Colormap colormap)
{
    return DefaultVisual(display, DefaultScreen(display))->c_class == TrueColor &&
           colormap == default_colormap(display);
}

static void compose_pixel(Display* display, XColor* color)
{
    const Visual* visual = DefaultVisual(display, DefaultScreen(display));
    color->pixel = 0;
    auto add = [color](unsigned long mask, unsigned short* part) {
        unsigned long most = mask >> std::countr_zero(mask);
        unsigned long level = *part * (most + 1) >> 16;
        color->pixel |= level << std::countr_zero(mask);
        *part = (unsigned short)(level * 65535 / most);
    };
    add(visual->red_mask, &color->red);
    add(visual->green_mask, &color->green);
    add(visual->blue_mask, &color->blue);
}

void x_query_color(Display* display, Colormap colormap, XColor* color)
{
    if (!pixels_are_colors(display, colormap)) {
        XQueryColor(display, colormap, color);
        return;
    }
    const Visual* visual = DefaultVisual(display, DefaultScreen(display));
    auto part = [color](unsigned long mask) {
        int shift = std::countr_zero(mask);
        return (unsigned short)(((color->pixel & mask) >> shift) * 65535 / (mask >> shift));
    };
    color->red = part(visual->red_mask);
    color->green = part(visual->green_mask);
    color->blue = part(visual->blue_mask);
    color->flags = DoRed | DoGreen | DoBlue;
}

static int distance(const XColor& a, const XColor& b)
{
    auto square = [](int difference) { return difference * difference; };
    return square((a.red >> 8) - (b.red >> 8)) + square((a.green >> 8) - (b.green >> 8)) +
           square((a.blue >> 8) - (b.blue >> 8));
}

bool x_alloc_closest_color(Display* display, Colormap colormap, XColor* color)
{
    if (pixels_are_colors(display, colormap)) {
        compose_pixel(display, color);
        return true;
    }
    if (XAllocColor(display, colormap, color))
        return true;
    std::vector<XColor> cells(size_t(DisplayCells(display, DefaultScreen(display))));
    for (size_t i = 0; i < cells.size(); ++i)
        cells[i].pixel = i;
    XQueryColors(display, colormap, cells.data(), int(cells.size()));
    const XColor* best = &cells[0];
    for (const XColor& cell : cells)
        if (distance(cell, *color) < distance(*best, *color))
            best = &cell;
    color->red = best->red;
    color->green = best->green;
    color->blue = best->blue;
    return XAllocColor(display, colormap, color);
}

void x_free_colors(Display* display, Colormap colormap, unsigned long* pixels, int count)
{
    if (count > 0 && !pixels_are_colors(display, colormap))
        XFreeColors(display, colormap, pixels, count, 0);
}

// ---- Instances

static bool x_color_init(color_instance* c, Lisp_Object name, Lisp_Object device, errb_mode errb)
{
    Display* display = x_display(as<::device>(device));
    XColor color{};
    auto fail = [&](const char* message) {
        signal_error_with_object_per_behavior(message, name, shared.color, errb);
        return false;
    };
    if (!x_parse_color(display, default_colormap(display), as_string(name).data, &color))
        return fail("unrecognized color");
    if (!x_alloc_closest_color(display, default_colormap(display), &color))
        return fail("couldn't allocate color");
    auto* data = static_cast<x_color_data*>(checked_malloc(sizeof(x_color_data)));
    data->color = color;
    c->console_data = data;
    return true;
}

static void x_color_finalize(color_instance* c)
{
    if (!c->console_data)
        return;
    if (device* d = as<device>(c->instance_device); d->live())
        x_free_colors(x_display(d), default_colormap(x_display(d)), &x_data(c)->color.pixel, 1);
    checked_free(c->console_data);
    c->console_data = nullptr;
}

static void x_color_print(color_instance* c, Lisp_Object target, bool)
{
    const XColor& color = x_data(c)->color;
    char text[80];
    std::snprintf(text, sizeof text, " %ld=(%X,%X,%X)", long(color.pixel), color.red, color.green,
                  color.blue);
    print_c_text(text, target);
}

static bool x_color_equal(color_instance* a, color_instance* b, int)
{
    const XColor &first = x_data(a)->color, &second = x_data(b)->color;
    return first.red == second.red && first.green == second.green && first.blue == second.blue;
}

static uint32_t x_color_hash(color_instance* c, int)
{
    const XColor& color = x_data(c)->color;
    return (color.red * 65599U + color.green) * 65599U + color.blue;
}

static Lisp_Object x_color_rgb_components(color_instance* c)
{
    const XColor& color = x_data(c)->color;
    return list_of_three(box_int(color.red), box_int(color.green), box_int(color.blue));
}

static bool x_color_name_valid_p(device* d, Lisp_Object name)
{
    XColor color;
    return x_parse_color(x_display(d), default_colormap(x_display(d)), as_string(name).data,
                         &color);
}

void x_color_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.color_init_op = unless_lost<x_color_init>;
    ops.color_print_op = x_color_print;
    ops.color_finalize_op = even_if_lost<x_color_finalize>;
    ops.color_equal_op = x_color_equal;
    ops.color_hash_op = x_color_hash;
    ops.color_rgb_op = x_color_rgb_components;
    ops.color_name_valid_op = unless_lost<x_color_name_valid_p>;
}
