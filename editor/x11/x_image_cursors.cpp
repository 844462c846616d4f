// Mouse pointers from fonts (the image formats `cursor-font' and `font'), and the format
// `autodetect' for plain strings.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"

#include "x11/x_device.hpp"
#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include <X11/Xmu/CurUtil.h>
#include <cstdio>
#include <cstring>
#include <utility>

static Lisp_Object data_of(Lisp_Object instantiator)
{
    return instantiator_keyword_value(instantiator, image_keywords.data);
}

static Lisp_Object color_or(Lisp_Object instantiator, Lisp_Object keyword, Lisp_Object otherwise)
{
    Lisp_Object color = instantiator_keyword_value(instantiator, keyword);
    return color == nil ? otherwise : color;
}

namespace {
class loaded_font {
    Display* display;

public:
    Font id;

    loaded_font(Display* display, const char* name, Lisp_Object instantiator) : display(display)
    {
        x_error_capture capture(display);
        id = XLoadFont(display, name);
        if (capture.failed())
            signal_condition_noreturn(errors.error,
                                      list_of_three(string_from_message_text("couldn't load font"),
                                                    string_from_external_text(name), instantiator));
    }
    ~loaded_font()
    {
        x_loss_scope scope(loss_mode::ignore);
        XUnloadFont(display, id);
    }
    loaded_font(const loaded_font&) = delete;
    loaded_font& operator=(const loaded_font&) = delete;
};
} // namespace

// ---- Standard cursors

static void recolor_cursor_if_asked(image_instance* image, Lisp_Object instantiator, int shape,
                                    Lisp_Object foreground, Lisp_Object background)
{
    if (foreground == nil && background == nil)
        return;
    auto& p = image->pixmap;
    p.foreground = x_color_for_image(foreground, image);
    p.background = x_color_for_image(background, image);
    XColor colors[] = {x_cursor_foreground(p.foreground), x_cursor_background(p.background)};
    // XCreateFontCursor may return a cursor of the user's theme, whose colours cannot be changed. So
    // load the cursor font, and make the plain cursor from it.
    Display* display = x_image_display(image);
    loaded_font source(display, "cursor", instantiator), mask(display, "cursor", instantiator);
    Cursor colored = XCreateGlyphCursor(display, source.id, mask.id, unsigned(shape),
                                        unsigned(shape + 1), &colors[0], &colors[1]);
    XFreeCursor(display, std::exchange(x_data(image)->cursor, colored));
}

static void cursor_font_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                                      Lisp_Object pointer_foreground,
                                      Lisp_Object pointer_background, int mask)
{
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    image_type type = x_choose_image_type(instantiator, mask, {image_type::pointer});
    Lisp_Object name = data_of(instantiator);
    if (!x_is_cursor_name(name))
        signal_error_with_object("Unrecognized cursor-font name", name);
    int shape = XmuCursorNameToIndex(as_string(name).data);
    x_begin_image(image, type)->cursor = XCreateFontCursor(display, unsigned(shape));
    recolor_cursor_if_asked(
        image, instantiator, shape,
        color_or(instantiator, x_image_keywords.foreground, pointer_foreground),
        color_or(instantiator, x_image_keywords.background, pointer_background));
}

// ---- Characters as cursors

namespace {
constexpr int longest_font_name = 1023;

// Parses "FONT font character [[mask-font] mask-character]".
struct cursor_characters {
    char source_font[longest_font_name + 1], mask_font[longest_font_name + 1];
    int source, mask = 0;
    bool has_mask;

    bool parse(const char* text)
    {
        char extra;
        mask_font[0] = '\0';
        int count = std::sscanf(text, "FONT %1023s %d %1023s %d %c", source_font, &source,
                                mask_font, &mask, &extra);
        if (count == 3 && std::sscanf(mask_font, "%d %c", &mask, &extra) == 1) {
            mask_font[0] = '\0';
            count = 4;
        }
        has_mask = count == 4;
        return count == 2 || count == 4;
    }
};
} // namespace

static void font_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                               Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                               int mask)
{
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    Lisp_Object text = data_of(instantiator);
    if (!is_string(text) || std::strncmp(as_string(text).data, "FONT ", 5) != 0)
        signal_error_with_object("Invalid font-glyph instantiator", instantiator);
    image_type type = x_choose_image_type(instantiator, mask, {image_type::pointer});
    Lisp_Object foreground = x_color_for_image(
        color_or(instantiator, x_image_keywords.foreground, pointer_foreground), image);
    Lisp_Object background = x_color_for_image(
        color_or(instantiator, x_image_keywords.background, pointer_background), image);
    cursor_characters characters;
    if (!characters.parse(as_string(text).data))
        signal_error_with_object("invalid cursor specification", text);

    loaded_font source(display, characters.source_font, instantiator);
    loaded_font other(display,
                      characters.mask_font[0] ? characters.mask_font : characters.source_font,
                      instantiator);
    XColor colors[] = {x_cursor_foreground(foreground), x_cursor_background(background)};
    x_error_capture capture(display);
    Cursor cursor = XCreateGlyphCursor(display, source.id, characters.has_mask ? other.id : None,
                                       unsigned(characters.source), unsigned(characters.mask),
                                       &colors[0], &colors[1]);
    capture.signal_failure("invalid cursor specification", text); // if the font lacks a character
    x_begin_image(image, type)->cursor = cursor;
    image->pixmap.foreground = foreground;
    image->pixmap.background = background;
}

// ---- Strings

static Lisp_Object autodetect_canonicalize(Lisp_Object instantiator, Lisp_Object)
{
    Lisp_Object name = data_of(instantiator);
    Lisp_Object file = name == nil ? nil : find_bitmap_file(name);
    if (file == nil)
        return instantiator;
    Lisp_Object alist = instantiator_to_alist(instantiator);
    gc_protect guard(file, alist);
    auto add_file = [&](Lisp_Object data) {
        alist = x_with_file(alist, image_keywords.file, file, image_keywords.data, data);
    };
    x_hotspot hotspot;
    if (Lisp_Object data = read_bitmap_file_data(file, &hotspot, true); data != t) {
        add_file(data);
        alist = x_with_hotspot(alist, hotspot);
        return alist_to_instantiator(xbm_format.image_format_symbol,
                                     x_with_companion_mask(alist, file));
    }
    if (Lisp_Object data = read_xpm_file_text(file, true); data != t) {
        add_file(data);
        alist = x_with_entry(alist, x_image_keywords.color_symbols, eval_xpm_color_symbol_list());
        return alist_to_instantiator(xpm_format.image_format_symbol, alist);
    }
    return instantiator;
}

static void autodetect_make_instance(Lisp_Object instance, Lisp_Object instantiator,
                                     Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                                     int mask)
{
    bool is_cursor =
        (mask & type_mask(image_type::pointer)) && x_is_cursor_name(data_of(instantiator));
    auto make = is_cursor ? cursor_font_make_instance : instantiate_string_image;
    make(instance, instantiator, pointer_foreground, pointer_background, mask);
}

// ---- The formats

static int gives_pointer()
{
    return type_mask(image_type::pointer);
}

static int gives_anything()
{
    return type_mask(image_type::text) | type_mask(image_type::mono_pixmap) |
           type_mask(image_type::color_pixmap) | type_mask(image_type::pointer);
}

static constinit image_format_keyword cursor_font_keywords[] = {
    {":data", check_string_value},
    {":foreground", check_string_value},
    {":background", check_string_value},
};
static constinit image_format_keyword font_keywords[] = {
    {":data", check_string_value},
    {":foreground", check_string_value},
    {":background", check_string_value},
};
static constinit image_format_keyword autodetect_keywords[] = {{":data", check_string_value}};

constinit image_instantiator_format_methods cursor_font_format{
    .image_format_symbol = "cursor-font",
    .image_format_keywords = cursor_font_keywords,
    .keyword_count = int(std::size(cursor_font_keywords)),
    .image_format_validate = instantiator_data,
    .image_format_possible_dest_types = gives_pointer,
    .image_format_instantiate = error_if_lost<cursor_font_make_instance>},
    font_format{.image_format_symbol = "font",
                .image_format_keywords = font_keywords,
                .keyword_count = int(std::size(font_keywords)),
                .image_format_validate = instantiator_data,
                .image_format_possible_dest_types = gives_pointer,
                .image_format_instantiate = error_if_lost<font_make_instance>},
    autodetect_format{.image_format_symbol = "autodetect",
                      .image_format_keywords = autodetect_keywords,
                      .keyword_count = int(std::size(autodetect_keywords)),
                      .image_format_validate = instantiator_data,
                      .image_format_normalize = autodetect_canonicalize,
                      .image_format_possible_dest_types = gives_anything,
                      .image_format_instantiate = error_if_lost<autodetect_make_instance>};
