// Declarations that the image formats of X displays share.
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

// Return the display of the image's device. Signal an error if that is not an X device.
Display* x_image_display(const image_instance* image);
Colormap x_image_colormap(Display* display);
// Give IMAGE its type and empty data.
x_image_data* x_begin_image(image_instance* image, image_type type);
// Return the first of TYPES that MASK allows. Signal an error if there is none.
image_type x_choose_image_type(Lisp_Object instantiator, int mask,
                               std::initializer_list<image_type> types);
void x_check_cursor_size(const image_instance* image, Lisp_Object instantiator, int width,
                         int height);
// Create a mouse pointer from the image's pixmap and mask. Signal an error if the server refuses.
void x_make_cursor(image_instance* image, Lisp_Object instantiator, XColor foreground,
                   XColor background, unsigned hotspot_x, unsigned hotspot_y);

// Return COLOR as a colour instance of the image's device. COLOR may also be a name, or nil.
Lisp_Object x_color_for_image(Lisp_Object color, const image_instance* image);
XColor x_cursor_foreground(Lisp_Object color); // nil: black
XColor x_cursor_background(Lisp_Object color); // nil: white
bool x_is_cursor_name(Lisp_Object name);       // of the standard cursors

// The colours of a picture with one byte per pixel. They are freed unless an image takes them over.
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

    void add(int red, int green, int blue); // 0 to 255; allocates the closest available colour
    void give_to(x_image_data* image);
};

// ---- Instantiators (x_image.cpp)

Lisp_Object find_bitmap_file(Lisp_Object name); // its full name, or nil
// FILE and DATA are keywords. Return the name of the file to read, or nil if the instantiator has
// no FILE, or already has DATA. ACTION is for error messages.
Lisp_Object x_file_to_read(Lisp_Object instantiator, Lisp_Object file, Lisp_Object data,
                           const char* action);
// Return ALIST with (KEY . VALUE) at the front, and without its old entry for KEY.
Lisp_Object x_with_entry(Lisp_Object alist, Lisp_Object key, Lisp_Object value);
// Like x_with_entry, for two keys: a file and its contents.
Lisp_Object x_with_file(Lisp_Object alist, Lisp_Object file_key, Lisp_Object file,
                        Lisp_Object data_key, Lisp_Object data);

// ---- Bitmaps (x_image_bitmaps.cpp)

struct x_hotspot {
    int x = -1, y = -1; // -1: the file has none
};
// Return (WIDTH HEIGHT BITS). For an invalid file, return t if INVALID_ALLOWED, or signal an error.
Lisp_Object read_bitmap_file_data(Lisp_Object name, x_hotspot* hotspot, bool invalid_allowed);
Lisp_Object x_with_hotspot(Lisp_Object alist, const x_hotspot& hotspot);
// Add to ALIST the mask file that belongs to FILE, if there is one.
Lisp_Object x_with_companion_mask(Lisp_Object alist, Lisp_Object file);

// ---- XPM (x_image_xpm.cpp)

extern Lisp_Object xpm_color_symbols;
// Return the picture in a file as text. If the file is invalid, signal an error or, with
// INVALID_ALLOWED, return t.
Lisp_Object read_xpm_file_text(Lisp_Object name, bool invalid_allowed);
Lisp_Object eval_xpm_color_symbol_list();

// ---- The formats

extern constinit image_instantiator_format_methods xbm_format, xface_format, xpm_format,
    jpeg_format, gif_format, cursor_font_format, font_format, autodetect_format;

// ---- Built-in pictures (x_logo.cpp)

struct x_built_in_bitmap {
    int width, height;
    const unsigned char* bits;
    size_t size;
};
extern const x_built_in_bitmap x_logo;
