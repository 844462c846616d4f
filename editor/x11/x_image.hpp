// What the formats of images on X displays share.
#pragma once

#include "display/image.hpp"

#include "x11/x_records.hpp"

#include <cstddef>
#include <initializer_list>

extern constinit struct x_image_keywords {
    symbol_global mask_file{":mask-file"}, mask_data{":mask-data"}, hotspot_x{":hotspot-x"},
        hotspot_y{":hotspot-y"}, foreground{":foreground"}, background{":background"},
        color_symbols{":color-symbols"};
} x_image_keywords;

// ---- Instances (x_image.cpp)

// The display that the image is for. Signals when it is none.
Display* x_image_display(const image_instance* image);
Colormap x_image_colormap(Display* display);
// Gives the image its type and nothing else yet.
x_image_data* x_begin_image(image_instance* image, image_type type);
// The first of these types that MASK allows; signals when there is none.
image_type x_choose_image_type(Lisp_Object instantiator, int mask,
                               std::initializer_list<image_type> types);
void x_check_cursor_size(const image_instance* image, Lisp_Object instantiator, int width,
                         int height);
// Makes the image's pixmap and mask a pointer; signals when the server refuses that.
void x_make_cursor(image_instance* image, Lisp_Object instantiator, XColor foreground,
                   XColor background, unsigned hotspot_x, unsigned hotspot_y);

// A colour, its name, or nil, as a colour of the device.
Lisp_Object x_color_for_image(Lisp_Object color, const image_instance* image);
XColor x_cursor_foreground(Lisp_Object color); // nil: black
XColor x_cursor_background(Lisp_Object color); // nil: white
bool x_is_cursor_name(Lisp_Object name);       // of the standard cursors

// The colours of a picture whose pixels are bytes. They are freed unless an image takes them over.
class x_color_table {
    Display* display;
    unsigned long* allocated;
    int entry_count = 0, allocated_count = 0;

public:
    static constexpr int size = 256;
    unsigned long pixels[size] = {};

    explicit x_color_table(Display* display);
    ~x_color_table();
    x_color_table(const x_color_table&) = delete;
    x_color_table& operator=(const x_color_table&) = delete;

    void add(int red, int green, int blue); // bytes; the closest colour that there is
    void give_to(x_image_data* image);
};

// ---- Instantiators (x_image.cpp)

Lisp_Object find_bitmap_file(Lisp_Object name); // its full name, or nil
// The file to read for the instantiator's FILE when it has no DATA; nil: none.
Lisp_Object x_file_to_read(Lisp_Object instantiator, Lisp_Object file, Lisp_Object data,
                           const char* action);
// ALIST with one entry for KEY, in front.
Lisp_Object x_with_entry(Lisp_Object alist, Lisp_Object key, Lisp_Object value);
// The same for a file and what is in it, in that order.
Lisp_Object x_with_file(Lisp_Object alist, Lisp_Object file_key, Lisp_Object file,
                        Lisp_Object data_key, Lisp_Object data);

// ---- Bitmaps (x_image_bitmaps.cpp)

struct x_hotspot {
    int x = -1, y = -1; // -1: the file has none
};
// (WIDTH HEIGHT BITS); with INVALID_ALLOWED t for what is no bitmap.
Lisp_Object read_bitmap_file_data(Lisp_Object name, x_hotspot* hotspot, bool invalid_allowed);
// The alist with the mask that belongs to the picture in FILE, if there is one.
Lisp_Object x_with_companion_mask(Lisp_Object alist, Lisp_Object file);

// ---- XPM (x_image_xpm.cpp)

extern Lisp_Object xpm_color_symbols;
Lisp_Object read_xpm_file_text(Lisp_Object name, bool invalid_allowed); // or t, as above
Lisp_Object eval_xpm_color_symbol_list();

// ---- The formats, each in its own file

extern constinit image_instantiator_format_methods xbm_format, xface_format, xpm_format,
    jpeg_format, gif_format, cursor_font_format, font_format, autodetect_format;

// ---- Pictures of the editor's own (x_logo.cpp)

struct x_built_in_bitmap {
    int width, height;
    const unsigned char* bits;
    size_t size;
};
extern const x_built_in_bitmap x_logo;
