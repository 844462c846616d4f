// Bitmaps: the format `xbm', and the format `xface' for the small faces in mail headers.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"

#include "x11/x_device.hpp"
#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include <X11/Xmu/Drawing.h>
#include <cstring>
#include <string>
#include <string_view>
#include <strings.h>
#include <vector>

// ---- Reading files

// The X library does not check the size that a file gives.
static bool is_possible_side(unsigned pixels)
{
    return pixels >= 1 && pixels <= 32767;
}

Lisp_Object read_bitmap_file_data(Lisp_Object name, x_hotspot* hotspot, bool invalid_allowed)
{
    constexpr const char* action = "Reading bitmap file";
    unsigned width, height;
    unsigned char* bits;
    x_hotspot found;
    int result =
        XmuReadBitmapDataFromFile(as_string(name).data, &width, &height, &bits, &found.x, &found.y);
    if (result == BitmapSuccess && (!is_possible_side(width) || !is_possible_side(height))) {
        XFree(bits);
        result = BitmapFileInvalid;
    }
    switch (result) {
    case BitmapSuccess: {
        size_t size = size_t((width + 7) / 8) * height;
        Lisp_Object string = string_from_bytes(reinterpret_cast<const char*>(bits), int(size));
        XFree(bits);
        if (hotspot)
            *hotspot = found;
        return list_of_three(box_int(width), box_int(height), string);
    }
    case BitmapOpenFailed:
        signal_file_error_detail("Opening bitmap file", "no such file or directory", name);
    case BitmapFileInvalid:
        if (invalid_allowed)
            return t;
        signal_file_error_detail(action, "invalid data in file", name);
    case BitmapNoMemory:
        signal_file_error_detail(action, "out of memory", name);
    }
    signal_file_error_detail2(action, "unknown error code", box_int(result), name);
}

static Lisp_Object find_companion_mask(Lisp_Object file)
{
    for (const char* ending : {"Mask", "msk"}) {
        Lisp_Object mask = find_bitmap_file(concat_two_strings(file, string_from_zstring(ending)));
        if (mask != nil)
            return mask;
    }
    return nil;
}

static Lisp_Object with_mask(Lisp_Object alist, Lisp_Object file)
{
    return x_with_file(alist, x_image_keywords.mask_file, file, x_image_keywords.mask_data,
                       read_bitmap_file_data(file, nullptr, false));
}

Lisp_Object x_with_companion_mask(Lisp_Object alist, Lisp_Object file)
{
    if (assq_unchecked(x_image_keywords.mask_data, alist) != nil)
        return alist;
    Lisp_Object mask = find_companion_mask(file);
    return mask == nil ? alist : with_mask(alist, mask);
}

Lisp_Object x_with_hotspot(Lisp_Object alist, const x_hotspot& hotspot)
{
    auto add = [&](Lisp_Object key, int coordinate) {
        if (coordinate != -1 && assq_unchecked(key, alist) == nil)
            alist = cons(cons(key, box_int(coordinate)), alist);
    };
    add(x_image_keywords.hotspot_x, hotspot.x);
    add(x_image_keywords.hotspot_y, hotspot.y);
    return alist;
}

// Return INSTANTIATOR with the contents of its picture file and its mask file added.
// READ(ALIST, FILE) returns ALIST with the contents of FILE, the picture file, added.
template <class Read>
static Lisp_Object normalize(Lisp_Object instantiator, Lisp_Object format, Read read)
{
    constexpr const char* action = "Opening bitmap file";
    Lisp_Object file =
        x_file_to_read(instantiator, image_keywords.file, image_keywords.data, action);
    Lisp_Object mask = x_file_to_read(instantiator, x_image_keywords.mask_file,
                                      x_image_keywords.mask_data, action);
    if (file == nil && mask == nil)
        return instantiator;
    Lisp_Object alist = instantiator_to_alist(instantiator);
    gc_protect guard(file, mask, alist);
    if (file != nil)
        alist = read(alist, file);
    if (mask != nil)
        alist = with_mask(alist, mask);
    else if (file != nil)
        alist = x_with_companion_mask(alist, file);
    return alist_to_instantiator(format, alist);
}

static Lisp_Object xbm_canonicalize(Lisp_Object instantiator, Lisp_Object)
{
    return normalize(
        instantiator, xbm_format.image_format_symbol, [](Lisp_Object alist, Lisp_Object file) {
            x_hotspot hotspot;
            Lisp_Object data = read_bitmap_file_data(file, &hotspot, false);
            return x_with_hotspot(
                x_with_file(alist, image_keywords.file, file, image_keywords.data, data), hotspot);
        });
}

static Lisp_Object xface_canonicalize(Lisp_Object instantiator, Lisp_Object)
{
    return normalize(
        instantiator, xface_format.image_format_symbol, [](Lisp_Object alist, Lisp_Object file) {
            gc_protect guard(alist);
            Lisp_Object data = read_image_file_contents(file);
            return x_with_file(alist, image_keywords.file, file, image_keywords.data, data);
        });
}

// ---- Making images

namespace {
struct bitmap {
    int width, height;
    const char* bits;
};
} // namespace

static bitmap inline_bitmap(Lisp_Object data)
{
    return {unbox_int(car_of(data)), unbox_int(car_of(cdr_of(data))),
            as_string(car_of(cdr_of(cdr_of(data)))).data};
}

static Pixmap make_pixmap(Display* display, const bitmap& b, unsigned long foreground,
                          unsigned long background, int depth)
{
    x_error_capture capture(display);
    Pixmap pixmap = XCreatePixmapFromBitmapData(
        display, DefaultRootWindow(display), const_cast<char*>(b.bits), unsigned(b.width),
        unsigned(b.height), foreground, background, unsigned(depth));
    capture.signal_failure("Unable to create pixmap",
                           list_of_two(box_int(b.width), box_int(b.height)));
    return pixmap;
}

// Draw the bitmap in two colours of the screen.
static void make_color_pixmap(image_instance* image, x_image_data* data, const bitmap& b)
{
    Display* display = x_image_display(image);
    int screen = DefaultScreen(display);
    auto& p = image->pixmap;
    p.foreground = x_color_for_image(p.foreground, image);
    p.background = x_color_for_image(p.background, image);
    auto pixel = [](Lisp_Object color, unsigned long otherwise) {
        return color == nil ? otherwise : x_data(as<color_instance>(color))->color.pixel;
    };
    p.depth = DefaultDepth(display, screen);
    data->pixmap = make_pixmap(display, b, pixel(p.foreground, BlackPixel(display, screen)),
                               pixel(p.background, WhitePixel(display, screen)), p.depth);
}

static void make_cursor(image_instance* image, x_image_data* data, const bitmap& b,
                        Lisp_Object instantiator)
{
    x_check_cursor_size(image, instantiator, b.width, b.height);
    Display* display = x_image_display(image);
    auto& p = image->pixmap;
    p.foreground = x_color_for_image(p.foreground, image);
    p.background = x_color_for_image(p.background, image);
    p.hotspot_x = instantiator_keyword_value(instantiator, x_image_keywords.hotspot_x);
    p.hotspot_y = instantiator_keyword_value(instantiator, x_image_keywords.hotspot_y);
    auto coordinate = [](Lisp_Object value) {
        return is_integer(value) ? unsigned(unbox_int(value)) : 0;
    };
    XColor foreground = x_cursor_foreground(p.foreground);
    XColor background = x_cursor_background(p.background);
    data->pixmap = make_pixmap(display, b, 1, 0, 1);
    x_make_cursor(image, instantiator, foreground, background, coordinate(p.hotspot_x),
                  coordinate(p.hotspot_y));
}

static void fill_instance_from_bitmap(Lisp_Object instance, Lisp_Object instantiator,
                                      Lisp_Object pointer_foreground,
                                      Lisp_Object pointer_background, int mask, const bitmap& b)
{
    using enum image_type;
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    Lisp_Object foreground = instantiator_keyword_value(instantiator, x_image_keywords.foreground);
    Lisp_Object background = instantiator_keyword_value(instantiator, x_image_keywords.background);
    bool colored = (mask & type_mask(color_pixmap)) && (foreground != nil || background != nil);
    image_type type =
        colored ? color_pixmap
                : x_choose_image_type(instantiator, mask, {mono_pixmap, color_pixmap, pointer});
    x_image_data* data = x_begin_image(image, type);
    auto& p = image->pixmap;
    p.width = b.width;
    p.height = b.height;
    p.file_name = instantiator_keyword_value(instantiator, image_keywords.file);
    p.mask_file_name = instantiator_keyword_value(instantiator, x_image_keywords.mask_file);
    Lisp_Object mask_data = instantiator_keyword_value(instantiator, x_image_keywords.mask_data);
    if (mask_data != nil)
        data->mask = make_pixmap(display, inline_bitmap(mask_data), 1, 0, 1);

    if (type == mono_pixmap) {
        data->pixmap = make_pixmap(display, b, 1, 0, 1);
        return;
    }
    p.foreground = foreground;
    p.background = background;
    if (type == color_pixmap)
        return make_color_pixmap(image, data, b);
    if (foreground == nil)
        p.foreground = pointer_foreground;
    if (background == nil)
        p.background = pointer_background;
    make_cursor(image, data, b, instantiator);
}

static void xbm_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                              Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                              int mask)
{
    Lisp_Object data = instantiator_keyword_value(instantiator, image_keywords.data);
    fill_instance_from_bitmap(instance, instantiator, pointer_foreground, pointer_background, mask,
                              inline_bitmap(data));
}

// ---- Faces

extern "C" int uncompface(char* text); // in place; the result is a list of hexadecimal words

constexpr int face_size = 48, face_word_bits = 16;

// The leftmost pixel is the highest bit of a word, but the lowest bit of a byte in a bitmap.
static std::string bitmap_from_words(const char* words)
{
    std::string bits(face_size * face_size / 8, '\0');
    int pixel = 0;
    while ((words = std::strstr(words, "0x")) && pixel < face_size * face_size) {
        char* end;
        unsigned long word = std::strtoul(words, &end, 16);
        words = end;
        for (int bit = face_word_bits - 1; bit >= 0; --bit, ++pixel)
            if (word >> bit & 1)
                bits[size_t(pixel / 8)] |= char(1 << pixel % 8);
    }
    return bits;
}

// Remove only "X-Face:". Other text before a colon may be part of the face.
static const char* without_header_name(const char* text)
{
    constexpr std::string_view name = "X-Face:";
    return strncasecmp(text, name.data(), name.size()) == 0 ? text + name.size() : text;
}

static void xface_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                                Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                                int mask)
{
    constexpr size_t room_for_words = 4096;
    Lisp_Object data = instantiator_keyword_value(instantiator, image_keywords.data);
    const char* text = without_header_name(as_string(data).data);
    std::vector<char> buffer(std::strlen(text) + room_for_words);
    std::strcpy(buffer.data(), text);
    auto fail = [&](const char* message) {
        signal_condition_noreturn(
            errors.error, list_of_three(string_from_message_text(message), data, shared.image));
    };
    switch (uncompface(buffer.data())) {
    case 0:
        break;
    case -1:
        fail("uncompface: insufficient or invalid data");
        break;
    case 1:
        fail("uncompface: excess data ignored");
        break;
    default:
        fail("uncompface: internal error");
    }
    std::string bits = bitmap_from_words(buffer.data());
    fill_instance_from_bitmap(instance, instantiator, pointer_foreground, pointer_background, mask,
                              {face_size, face_size, bits.data()});
}

// ---- The formats

static void validate_inline_bitmap(Lisp_Object value)
{
    check_cons(value);
    if (safe_length(value) != box_int(3) || nthcdr(box_int(3), value) != nil)
        signal_error_with_object("Must be list of 3 elements", value);
    Lisp_Object width = car_of(value), height = car_of(cdr_of(value));
    Lisp_Object bits = car_of(cdr_of(cdr_of(value)));
    if (!is_integer(width) || !is_integer(height) || !is_string(bits))
        signal_error_with_object("Must be (width height bits)",
                                 vector_of_three(width, height, bits));
    if (unbox_int(width) < 1)
        signal_error_with_object("Width must be > 0", width);
    if (unbox_int(height) < 1)
        signal_error_with_object("Height must be > 0", height);
    if (as_string(bits).size < (int64_t(unbox_int(width)) + 7) / 8 * unbox_int(height))
        signal_error_with_object("data is too short for W and H",
                                 vector_of_three(width, height, bits));
}

static int gives_bitmaps()
{
    return type_mask(image_type::mono_pixmap) | type_mask(image_type::color_pixmap) |
           type_mask(image_type::pointer);
}

static constinit image_format_keyword xbm_keywords[] = {
    {":data", validate_inline_bitmap},      {":file", check_string_value},
    {":mask-data", validate_inline_bitmap}, {":mask-file", check_string_value},
    {":hotspot-x", check_integer_value},    {":hotspot-y", check_integer_value},
    {":foreground", check_string_value},    {":background", check_string_value},
};
static constinit image_format_keyword xface_keywords[] = {
    {":data", check_string_value},       {":file", check_string_value},
    {":hotspot-x", check_integer_value}, {":hotspot-y", check_integer_value},
    {":foreground", check_string_value}, {":background", check_string_value},
};

constinit image_instantiator_format_methods xbm_format{
    .image_format_symbol = "xbm",
    .image_format_keywords = xbm_keywords,
    .keyword_count = int(std::size(xbm_keywords)),
    .image_format_validate = instantiator_file_or_data,
    .image_format_normalize = xbm_canonicalize,
    .image_format_possible_dest_types = gives_bitmaps,
    .image_format_instantiate = error_if_lost<xbm_make_instance>},
    xface_format{.image_format_symbol = "xface",
                 .image_format_keywords = xface_keywords,
                 .keyword_count = int(std::size(xface_keywords)),
                 .image_format_validate = instantiator_file_or_data,
                 .image_format_normalize = xface_canonicalize,
                 .image_format_possible_dest_types = gives_bitmaps,
                 .image_format_instantiate = error_if_lost<xface_make_instance>};
