// Images on X displays: functions for all formats, the search for picture files, and the bitmaps of
// some built-in glyphs.

#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include "core/allocate.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/glyph.hpp"
#include "display/specifier.hpp"
#include "lisp/loader.hpp"
#include "lisp/printer.hpp"
#include "system/files.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"

#include <X11/Xmu/CurUtil.h>
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

constinit struct x_image_keywords x_image_keywords;
static Lisp_Object x_bitmap_file_path;

static constinit struct {
    symbol_global data_directory{"data-directory"}, xbm{"xbm"}, tessel_logo{"tessel-logo"},
        jpeg{"jpeg"}, gif{"gif"}, xpm{"xpm"}, xface{"xface"};
} symbols;

// ---- Instances

Display* x_image_display(const image_instance* image)
{
    const device* d = as<device>(image->device);
    if (!is_x_device(d))
        signal_error_with_object("Not an X device", image->device);
    return x_display(d);
}

Colormap x_image_colormap(Display* display)
{
    return DefaultColormap(display, DefaultScreen(display));
}

x_image_data* x_begin_image(image_instance* image, image_type type)
{
    auto* data = static_cast<x_image_data*>(checked_malloc_zeroed(sizeof(x_image_data)));
    image->device_data = data;
    auto& p = image->pixmap;
    p = {};
    for (Lisp_Object* field : {&p.hotspot_x, &p.hotspot_y, &p.file_name, &p.mask_file_name,
                               &p.foreground, &p.background})
        *field = nil;
    image->instance_type = type;
    return data;
}

image_type x_choose_image_type(Lisp_Object instantiator, int mask,
                               std::initializer_list<image_type> types)
{
    int possible = 0;
    for (image_type type : types) {
        if (mask & type_mask(type))
            return type;
        possible |= type_mask(type);
    }
    signal_incompatible_image_types(instantiator, mask, possible);
}

void x_check_cursor_size(const image_instance* image, Lisp_Object instantiator, int width,
                         int height)
{
    Display* display = x_image_display(image);
    unsigned best_width, best_height;
    if (!XQueryBestCursor(display, DefaultRootWindow(display), unsigned(width), unsigned(height),
                          &best_width, &best_height))
        signal_error_with_object("XQueryBestCursor() failed?", instantiator);
    if (int(best_width) < width || int(best_height) < height)
        signal_error_formatted_with_object(
            instantiator, "pointer too large (%dx%d): server requires %dx%d or smaller", width,
            height, int(best_width), int(best_height));
}

void x_make_cursor(image_instance* image, Lisp_Object instantiator, XColor foreground,
                   XColor background, unsigned hotspot_x, unsigned hotspot_y)
{
    Display* display = x_image_display(image);
    x_image_data* data = x_data(image);
    x_error_capture capture(display);
    Cursor cursor = XCreatePixmapCursor(display, data->pixmap, data->mask, &foreground, &background,
                                        hotspot_x, hotspot_y);
    capture.signal_failure("Unable to create pointer", instantiator);
    data->cursor = cursor;
}

static void x_image_print(image_instance* i, Lisp_Object target, bool)
{
    const x_image_data* data = x_data(i);
    if (!i->is_pixmap() || !data)
        return;
    char text[60];
    int length = std::snprintf(text, sizeof text, " (0x%lx", data->pixmap);
    if (data->mask)
        length += std::snprintf(text + length, sizeof text - size_t(length), "/0x%lx", data->mask);
    std::snprintf(text + length, sizeof text - size_t(length), ")");
    print_c_text(text, target);
}

static int pixel_count(const image_instance* i)
{
    return i->is_pixmap() && x_data(i) ? x_data(i)->pixel_count : 0;
}

// COPY still shares its device data with the image it was copied from. Give COPY its own: a
// pixmap that shows the bitmap in the two colours.
static bool x_colorize_image_instance(image_instance* copy, Lisp_Object foreground,
                                      Lisp_Object background)
{
    if (copy->instance_type != image_type::mono_pixmap || !x_data(copy))
        return false;
    Display* display = x_image_display(copy);
    Pixmap bitmap = x_data(copy)->pixmap;
    auto* data = static_cast<x_image_data*>(checked_malloc_zeroed(sizeof(x_image_data)));
    auto& p = copy->pixmap;
    unsigned width = unsigned(p.width), height = unsigned(p.height);
    p.depth = DefaultDepth(display, DefaultScreen(display));
    data->pixmap =
        XCreatePixmap(display, DefaultRootWindow(display), width, height, unsigned(p.depth));
    XGCValues colors;
    colors.foreground = x_data(as<color_instance>(foreground))->color.pixel;
    colors.background = x_data(as<color_instance>(background))->color.pixel;
    GC gc = XCreateGC(display, data->pixmap, GCForeground | GCBackground, &colors);
    XCopyPlane(display, bitmap, data->pixmap, gc, 0, 0, width, height, 0, 0, 1);
    XFreeGC(display, gc);
    copy->device_data = data;
    copy->instance_type = image_type::color_pixmap;
    p.foreground = foreground;
    p.background = background;
    return true;
}

// ---- Colours

Lisp_Object x_color_for_image(Lisp_Object color, const image_instance* image)
{
    return color == nil || is<color_instance>(color)
               ? color
               : make_color_instance(color, image->device, errb_mode::signal);
}

static XColor cursor_color(Lisp_Object color, unsigned short otherwise)
{
    if (is<color_instance>(color))
        return x_data(as<color_instance>(color))->color;
    XColor result{};
    result.red = result.green = result.blue = otherwise;
    return result;
}

XColor x_cursor_foreground(Lisp_Object color)
{
    return cursor_color(color, 0);
}

XColor x_cursor_background(Lisp_Object color)
{
    return cursor_color(color, 65535);
}

bool x_is_cursor_name(Lisp_Object name)
{
    return is_string(name) && XmuCursorNameToIndex(as_string(name).data) >= 0;
}

x_color_table::x_color_table(Display* display)
    : display(display),
      allocated(static_cast<unsigned long*>(checked_malloc(size * sizeof(unsigned long))))
{
}

x_color_table::~x_color_table()
{
    x_loss_scope scope(loss_mode::ignore);
    x_free_colors(display, x_image_colormap(display), allocated, allocated_count);
    checked_free(allocated);
}

void x_color_table::add(int red, int green, int blue)
{
    if (entry_count == size)
        return;
    XColor color{};
    color.red = (unsigned short)(red << 8);
    color.green = (unsigned short)(green << 8);
    color.blue = (unsigned short)(blue << 8);
    color.flags = DoRed | DoGreen | DoBlue;
    if (x_alloc_closest_color(display, x_image_colormap(display), &color))
        allocated[allocated_count++] = pixels[entry_count] = color.pixel;
    ++entry_count;
}

void x_color_table::give_to(x_image_data* image)
{
    image->pixels = allocated;
    image->pixel_count = allocated_count;
    allocated = nullptr;
    allocated_count = 0;
}

// ---- Files of pictures

static Lisp_Object find_along_xbmlangpath(Lisp_Object name)
{
    const char* path = environment_lookup("XBMLANGPATH");
    if (!path)
        return nil;
    SubstitutionRec file{'B', as_string(name).data};
    char* found = XtResolvePathname(x_display(as<device>(default_x_device)), "bitmaps", nullptr,
                                    nullptr, path, &file, 1, nullptr);
    if (!found)
        return nil;
    Lisp_Object result = string_from_external_text(found);
    XtFree(found);
    return result;
}

// Return the directories in the user's resources, then the standard directory.
static Lisp_Object default_bitmap_path()
{
    Lisp_Object path = list_of_one(string_from_zstring("/usr/include/X11/bitmaps"));
    char* type;
    XrmValue value;
    Display* display = x_display(as<device>(default_x_device));
    if (!XrmGetResource(XtDatabase(display), "bitmapFilePath", "BitmapFilePath", &type, &value) ||
        std::strcmp(type, "String") != 0)
        return path;
    std::string_view rest = value.addr;
    Lisp_Object directories = nil;
    for (size_t colon; !rest.empty(); rest.remove_prefix(std::min(colon + 1, rest.size()))) {
        colon = std::min(rest.find(':'), rest.size());
        directories = cons(string_from_external_bytes(rest.data(), int(colon)), directories);
    }
    return nconc_two(nreverse(directories), path);
}

// Reading a pipe or a device could block for ever.
static bool is_regular_file(Lisp_Object name)
{
    struct stat status;
    return os_stat(as_string(name).data, &status) == 0 && S_ISREG(status.st_mode);
}

Lisp_Object find_bitmap_file(Lisp_Object name)
{
    std::string_view text(as_string(name).data, size_t(as_string(name).size));
    if (text.starts_with('/') || text.starts_with("./") || text.starts_with("../")) {
        Lisp_Object full = expand_file_name(name);
        return is_regular_file(full) && file_readable_p(full) != nil ? full : nil;
    }
    if (default_x_device == nil)
        return nil;
    Lisp_Object found = find_along_xbmlangpath(name);
    if (found != nil)
        return found;
    if (x_bitmap_file_path == nil)
        x_bitmap_file_path = default_bitmap_path();
    Lisp_Object own = list_of_one(symbol_value_or_nil(symbols.data_directory));
    gc_protect guard(own);
    for (Lisp_Object directories : {x_bitmap_file_path, own})
        if (search_path_for_file(directories, name, "", &found, R_OK) >= 0)
            return found;
    return nil;
}

Lisp_Object x_file_to_read(Lisp_Object instantiator, Lisp_Object file, Lisp_Object data,
                           const char* action)
{
    Lisp_Object name = instantiator_keyword_value(instantiator, file);
    if (name == nil || instantiator_keyword_value(instantiator, data) != nil)
        return nil;
    Lisp_Object found = find_bitmap_file(name);
    if (found == nil)
        signal_file_error_detail(action, "no such file or directory", name);
    return found;
}

Lisp_Object x_with_entry(Lisp_Object alist, Lisp_Object key, Lisp_Object value)
{
    return cons(cons(key, value), remassq_unchecked(key, alist));
}

Lisp_Object x_with_file(Lisp_Object alist, Lisp_Object file_key, Lisp_Object file,
                        Lisp_Object data_key, Lisp_Object data)
{
    return x_with_entry(x_with_entry(alist, data_key, data), file_key, file);
}

// ---- Start-up

void register_symbols_x_glyphs()
{
    define_symbol_globals(symbols);
    define_symbol_globals(x_image_keywords);
}

void x_glyphs_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.image_print_op = x_image_print;
    ops.image_equal_op = [](image_instance* a, image_instance* b, int) {
        return pixel_count(a) == pixel_count(b);
    };
    ops.image_hash_op = [](image_instance* i, int) { return uint32_t(pixel_count(i)); };
    ops.image_colorize_op = unless_lost<x_colorize_image_instance>;
}

void x_glyphs_create_image_formats()
{
    for (image_instantiator_format_methods* format :
         {&xbm_format, &cursor_font_format, &font_format, &jpeg_format, &gif_format, &xpm_format,
          &xface_format, &autodetect_format})
        register_image_instantiator_format(format);
}

constinit forwarded_variable x_image_variables[] = {
    // The colours for symbolic names in XPM pictures: a list of elements (NAME FORM).
    // FORM is evaluated when the picture is read. Its value is a colour specifier,
    // a colour name, or nil, which keeps the picture's own colour.
    {"xpm-color-symbols", xpm_color_symbols},
    // Directories to search for picture files, after XBMLANGPATH and before `data-directory'.
    // If this is nil, the first search sets it from the X resource `bitmapFilePath'.
    {"x-bitmap-file-path", x_bitmap_file_path},
};

void register_variables_x_glyphs()
{
    for (Lisp_Object feature : {symbols.jpeg, symbols.gif, symbols.xpm, symbols.xface})
        provide(feature);
    xpm_color_symbols = x_bitmap_file_path = nil;
    define_forwarded_variables(x_image_variables);
}

// ---- Glyphs that are bitmaps on X displays

static void show_as_bitmap(Lisp_Object glyph, const x_built_in_bitmap& bitmap)
{
    Lisp_Object bits =
        string_from_bytes(reinterpret_cast<const char*>(bitmap.bits), int(bitmap.size));
    Lisp_Object data = list_of_three(box_int(bitmap.width), box_int(bitmap.height), bits);
    add_spec_to_specifier(as<::glyph>(glyph)->image_specifier,
                          vector_of_three(symbols.xbm, image_keywords.data, data), shared.global,
                          list_of_one(shared.x), nil);
}

void register_late_variables_x_glyphs()
{
    constexpr unsigned char right_arrow[] = {0x00, 0x18, 0x30, 0x60, 0xff,
                                             0xff, 0x60, 0x30, 0x18, 0x00};
    constexpr unsigned char curved_arrow[] = {0x00, 0xbc, 0xfc, 0xe0, 0xe0,
                                              0x72, 0x3e, 0x1e, 0x1e, 0x3e};
    constexpr unsigned char left_arrow[] = {0x00, 0x18, 0x0c, 0x06, 0xff,
                                            0xff, 0x06, 0x0c, 0x18, 0x00};
    auto built_in = [](built_in_glyph which) { return built_in_glyphs[int(which)]; };
    show_as_bitmap(built_in(built_in_glyph::truncation), {8, 10, right_arrow, sizeof right_arrow});
    show_as_bitmap(built_in(built_in_glyph::continuation),
                   {7, 10, curved_arrow, sizeof curved_arrow});
    show_as_bitmap(symbol_value(symbols.tessel_logo), x_logo);
    show_as_bitmap(built_in(built_in_glyph::hscroll), {8, 10, left_arrow, sizeof left_arrow});
}
