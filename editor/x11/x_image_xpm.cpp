// The image format `xpm': colour pictures, which may use symbolic names for colours.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "display/color_font.hpp"
#include "display/specifier.hpp"
#include "display/window.hpp"
#include "lisp/eval.hpp"

#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include <X11/xpm.h>
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

Lisp_Object xpm_color_symbols;

// ---- Reading files

namespace {
struct xpm_file : XpmImage, XpmInfo {
    xpm_file() : XpmImage{}, XpmInfo{} {}
    ~xpm_file()
    {
        XpmFreeXpmImage(this);
        XpmFreeXpmInfo(this);
    }
    xpm_file(const xpm_file&) = delete;
    xpm_file& operator=(const xpm_file&) = delete;
};
} // namespace

static std::string color_line(const XpmColor& color)
{
    std::string line = color.string;
    auto add = [&line](const char* key, const char* value) {
        if (value)
            line += std::string("\t") + key + ' ' + value;
    };
    add("s", color.symbolic);
    add("m", color.m_color);
    add("g4", color.g4_color);
    add("g", color.g_color);
    add("c", color.c_color);
    return line;
}

// Return the picture as text, without comments and extensions.
static std::string text_of_picture(const xpm_file& file)
{
    std::string values;
    for (unsigned value : {file.width, file.height, file.ncolors, file.cpp})
        values += std::to_string(value) + ' ';
    if (file.valuemask & XpmHotspot)
        values += std::to_string(file.x_hotspot) + ' ' + std::to_string(file.y_hotspot) + ' ';
    values.pop_back();

    std::string text = "/* XPM */\rstatic char *pixmap[] = {\r\"" + values;
    for (unsigned i = 0; i < file.ncolors; ++i)
        text += "\",\r\"" + color_line(file.colorTable[i]);
    for (unsigned y = 0; y < file.height; ++y) {
        text += "\",\r\"";
        for (unsigned x = 0; x < file.width; ++x)
            text += file.colorTable[file.data[size_t(y) * file.width + x]].string;
    }
    return text + "\"};\r";
}

Lisp_Object read_xpm_file_text(Lisp_Object name, bool invalid_allowed)
{
    xpm_file file;
    int result = XpmReadFileToXpmImage(as_string(name).data, &file, &file);
    switch (result) {
    case XpmSuccess: {
        std::string text = text_of_picture(file);
        return string_from_bytes(text.data(), int(text.size()));
    }
    case XpmOpenFailed:
        signal_file_error_detail("Opening pixmap file", "no such file or directory", name);
    case XpmFileInvalid:
        if (invalid_allowed)
            return t;
        signal_error_with_object("invalid XPM data in file", name);
    case XpmNoMemory:
        signal_file_error_detail("Reading pixmap file", "out of memory", name);
    }
    signal_file_error_detail2("Parsing pixmap file", "unknown error code", box_int(result), name);
}

// ---- Colours by name

static bool is_color_specifier(Lisp_Object x)
{
    return is<specifier>(x) &&
           as<specifier>(x)->type_methods->specifier_type_symbol == shared.color;
}

static void validate_xpm_color_symbols(Lisp_Object value)
{
    Lisp_Object rest = value;
    for (int count = is_list(value) ? unbox_int(safe_length(value)) : 0; count > 0;
         --count, rest = cdr_of(rest)) {
        Lisp_Object entry = car_of(rest);
        if (!is_cons(entry) || !is_string(car_of(entry)) ||
            (!is_string(cdr_of(entry)) && !is_color_specifier(cdr_of(entry))))
            break;
    }
    if (rest != nil)
        signal_error_with_object("Invalid color symbol alist", value);
}

Lisp_Object eval_xpm_color_symbol_list()
{
    Lisp_Object result = nil, rest = xpm_color_symbols;
    gc_protect guard(result, rest);
    for (; rest != nil; rest = cdr_of(rest)) {
        check_cons(rest);
        check_cons(car_of(rest));
        Lisp_Object name = car_of(car_of(rest)), form = cdr_of(car_of(rest));
        check_string(name);
        check_cons(form);
        Lisp_Object value = eval(car_of(form));
        if (value == nil)
            continue;
        if (!is_string(value) && !is_color_specifier(value))
            signal_error_with_object(
                "Result from xpm-color-symbols eval must be nil, string, or color", value);
        result = cons(cons(name, value), result);
    }
    return result;
}

static Lisp_Object xpm_canonicalize(Lisp_Object instantiator, Lisp_Object)
{
    Lisp_Object file = x_file_to_read(instantiator, image_keywords.file, image_keywords.data,
                                      "Opening pixmap file");
    Lisp_Object color_symbols =
        instantiator_keyword_value_or(instantiator, x_image_keywords.color_symbols, unbound_marker);
    if (file == nil && color_symbols != unbound_marker)
        return instantiator;
    Lisp_Object alist = instantiator_to_alist(instantiator);
    gc_protect guard(alist);
    if (file != nil)
        alist = x_with_file(alist, image_keywords.file, file, image_keywords.data,
                            read_xpm_file_text(file, false));
    if (color_symbols == unbound_marker) {
        color_symbols = eval_xpm_color_symbol_list();
        alist = x_with_entry(alist, x_image_keywords.color_symbols, color_symbols);
    }
    return alist_to_instantiator(xpm_format.image_format_symbol, alist);
}

// Return the colour instance for VALUE on the image's device, or nil.
static Lisp_Object color_of_symbol(Lisp_Object value, const image_instance* image)
{
    if (is_string(value))
        return make_color_instance(value, image->device, errb_mode::quiet);
    lisp_assert(is_color_specifier(value));
    Lisp_Object domain = selected_window(image->device);
    Lisp_Object color =
        instantiate_specifier_quietly(value, domain == nil ? image->device : domain);
    return is<color_instance>(color) && as<color_instance>(color)->console_data ? color : nil;
}

namespace {
struct color_override {
    std::string symbol, color; // "#rrrrggggbbbb"
};
} // namespace

static std::vector<color_override> build_xpm_color_overrides(const image_instance* image,
                                                             Lisp_Object alist)
{
    std::vector<color_override> overrides;
    for (; is_cons(alist); alist = cdr_of(alist)) {
        Lisp_Object name = car_of(car_of(alist)), value = cdr_of(car_of(alist));
        Lisp_Object instance = value == nil ? nil : color_of_symbol(value, image);
        if (instance == nil)
            continue;
        const XColor& color = x_data(as<color_instance>(instance))->color;
        char text[sizeof "#rrrrggggbbbb"];
        std::snprintf(text, sizeof text, "#%04x%04x%04x", color.red, color.green, color.blue);
        overrides.push_back({as_string(name).data, text});
    }
    return overrides;
}

// ---- Making images

namespace {
struct xpm_attributes : XpmAttributes {
    xpm_attributes() : XpmAttributes{} {}
    ~xpm_attributes() { XpmFreeAttributes(this); }
    xpm_attributes(const xpm_attributes&) = delete;
    xpm_attributes& operator=(const xpm_attributes&) = delete;
};
} // namespace

// Called by the Xpm library. Return 1, or on failure 0 (no colour is free) or -1 (invalid NAME).
static int allocate_color(Display* display, Colormap colormap, char* name, XColor* color, void*)
{
    if (name && !x_parse_color(display, colormap, name, color))
        return -1;
    return x_alloc_closest_color(display, colormap, color);
}

static int free_colors(Display* display, Colormap colormap, Pixel* pixels, int count, void*)
{
    x_free_colors(display, colormap, pixels, count);
    return True;
}

static bool is_same_color(const XColor& a, const XColor& b)
{
    return a.red == b.red && a.green == b.green && a.blue == b.blue;
}

// Replaces allocate_color for mouse pointers. These are bitmaps: a pixel is 1 for the first colour.
static int note_pointer_color(Display* display, Colormap colormap, char* name, XColor* color,
                              void* closure)
{
    if (name && !x_parse_color(display, colormap, name, color))
        return -1;
    auto* colors = static_cast<std::vector<XColor>*>(closure);
    colors->push_back(*color);
    color->pixel = is_same_color(*color, colors->front());
    return 1;
}

static int free_no_colors(Display*, Colormap, Pixel*, int, void*)
{
    return True;
}

// POINTER_COLORS receives the colours of a mouse pointer, and is null for other images.
static int make_pixmaps(const image_instance* image, Lisp_Object instantiator, Lisp_Object text,
                        bool monochrome, std::vector<XColor>* pointer_colors,
                        xpm_attributes* attributes)
{
    attributes->valuemask = XpmReturnPixels | XpmAllocColor | XpmFreeColors | XpmColorClosure;
    attributes->alloc_color = pointer_colors ? note_pointer_color : allocate_color;
    attributes->free_colors = pointer_colors ? free_no_colors : free_colors;
    attributes->color_closure = pointer_colors;
    if (monochrome) {
        attributes->valuemask |= XpmColorKey | XpmDepth;
        attributes->color_key = XPM_MONO;
        attributes->depth = 1;
    }
    std::vector<color_override> overrides = build_xpm_color_overrides(
        image, instantiator_keyword_value(instantiator, x_image_keywords.color_symbols));
    std::vector<XpmColorSymbol> symbols;
    for (color_override& o : overrides)
        symbols.push_back({o.symbol.data(), o.color.data(), 0});
    if (!symbols.empty()) {
        attributes->valuemask |= XpmColorSymbols;
        attributes->colorsymbols = symbols.data();
        attributes->numsymbols = unsigned(symbols.size());
    }
    Display* display = x_image_display(image);
    x_image_data* data = x_data(image);
    x_error_capture capture(display);
    int result =
        XpmCreatePixmapFromBuffer(display, DefaultRootWindow(display), as_string(text).data,
                                  &data->pixmap, &data->mask, attributes);
    if (capture.failed()) {
        data->pixmap = data->mask = None;
        result = XpmNoMemory;
    }
    // XpmFreeAttributes would free the colour symbols, but they belong to this function.
    attributes->colorsymbols = nullptr;
    attributes->numsymbols = 0;
    attributes->valuemask &= ~(unsigned long)XpmColorSymbols;
    return result;
}

static void free_pixmaps(Display* display, x_image_data* data)
{
    for (Pixmap* pixmap : {&data->pixmap, &data->mask}) {
        if (*pixmap)
            XFreePixmap(display, *pixmap);
        *pixmap = None;
    }
}

[[noreturn]] static void signal_xpm_error(int result, Lisp_Object text)
{
    constexpr const char* action = "Parsing pixmap data";
    if (result == XpmColorFailed || result == XpmColorError)
        signal_file_error_detail("Reading pixmap data", "color allocation failed", text);
    if (result == XpmFileInvalid)
        signal_error_with_object("invalid XPM data", text);
    if (result == XpmNoMemory)
        signal_file_error_detail(action, "out of memory", text);
    signal_file_error_detail2(action, "unknown error code", box_int(result), text);
}

static void keep_pixels(x_image_data* data, const xpm_attributes& attributes)
{
    if (attributes.npixels == 0)
        return;
    size_t size = attributes.npixels * sizeof(unsigned long);
    data->pixels = static_cast<unsigned long*>(checked_malloc(size));
    std::memcpy(data->pixels, attributes.pixels, size);
    data->pixel_count = int(attributes.npixels);
}

static void make_cursor(image_instance* image, Lisp_Object instantiator,
                        const xpm_attributes& attributes, const std::vector<XColor>& colors,
                        Lisp_Object pointer_foreground, Lisp_Object pointer_background)
{
    auto& p = image->pixmap;
    unsigned x = 0, y = 0;
    if (attributes.valuemask & XpmHotspot) {
        x = attributes.x_hotspot;
        y = attributes.y_hotspot;
        p.hotspot_x = box_int(x);
        p.hotspot_y = box_int(y);
    }
    x_check_cursor_size(image, instantiator, p.width, p.height);
    XColor foreground, background;
    if (colors.size() < 2) {
        p.foreground = x_color_for_image(pointer_foreground, image);
        p.background = x_color_for_image(pointer_background, image);
        foreground = x_cursor_foreground(p.foreground);
        background = x_cursor_background(p.background);
    } else {
        foreground = colors.front();
        auto other = std::find_if(colors.begin(), colors.end(), [&](const XColor& color) {
            return !is_same_color(color, foreground);
        });
        background = other == colors.end() ? foreground : *other;
    }
    x_make_cursor(image, instantiator, foreground, background, x, y);
}

static int real_depth(Display* display, Pixmap pixmap)
{
    Window root;
    int x, y;
    unsigned width, height, border, depth;
    lisp_assert(XGetGeometry(display, pixmap, &root, &x, &y, &width, &height, &border, &depth));
    return int(depth);
}

static void xpm_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                              Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                              int mask)
{
    using enum image_type;
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    Lisp_Object source = instantiator_keyword_value(instantiator, image_keywords.data);
    image_type type = x_choose_image_type(instantiator, mask, {color_pixmap, mono_pixmap, pointer});
    x_image_data* data = x_begin_image(image, type);
    xpm_attributes attributes;
    std::vector<XColor> pointer_colors;
    int result = make_pixmaps(image, instantiator, source, type != color_pixmap,
                              type == pointer ? &pointer_colors : nullptr, &attributes);
    if ((result == XpmColorFailed || result == XpmColorError) && type == color_pixmap &&
        (mask & type_mask(mono_pixmap))) {
        image->instance_type = type = mono_pixmap;
        free_pixmaps(display, data);
        XpmFreeAttributes(&attributes);
        static_cast<XpmAttributes&>(attributes) = {};
        result = make_pixmaps(image, instantiator, source, true, nullptr, &attributes);
    }
    if (result != XpmSuccess)
        signal_xpm_error(result, source);
    if (type != pointer)
        keep_pixels(data, attributes);
    image->pixmap.width = int(attributes.width);
    image->pixmap.height = int(attributes.height);
    image->pixmap.file_name = instantiator_keyword_value(instantiator, image_keywords.file);
    if (type == color_pixmap)
        image->pixmap.depth = real_depth(display, data->pixmap);
    else if (type == pointer)
        make_cursor(image, instantiator, attributes, pointer_colors, pointer_foreground,
                    pointer_background);
}

// ---- The format

static int gives_pixmaps()
{
    return type_mask(image_type::mono_pixmap) | type_mask(image_type::color_pixmap) |
           type_mask(image_type::pointer);
}

static constinit image_format_keyword xpm_keywords[] = {
    {":data", check_string_value},
    {":file", check_string_value},
    {":color-symbols", validate_xpm_color_symbols},
};

constinit image_instantiator_format_methods xpm_format{
    .image_format_symbol = "xpm",
    .image_format_keywords = xpm_keywords,
    .keyword_count = int(std::size(xpm_keywords)),
    .image_format_validate = instantiator_file_or_data,
    .image_format_normalize = xpm_canonicalize,
    .image_format_possible_dest_types = gives_pixmaps,
    .image_format_instantiate = error_if_lost<xpm_make_instance>};
