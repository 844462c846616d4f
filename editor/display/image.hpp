// Images: the formats that describe them, and the instances that a device displays.
#pragma once

#include "core/dynarr.hpp"
#include "core/errors.hpp"

enum class image_type : int32_t {
    nothing = 1,
    text,
    mono_pixmap,
    color_pixmap,
    pointer,
    subwindow,
};
constexpr int type_mask(image_type type)
{
    return 1 << (int(type) - 1);
}
constexpr int any_image_type = -1;

struct image_pixmap {
    int32_t width, height, depth;
    Lisp_Object hotspot_x, hotspot_y;
    Lisp_Object file_name, mask_file_name;
    Lisp_Object foreground, background;
};

struct image_instance : lcrecord_head {
    Lisp_Object device;
    Lisp_Object name;
    image_type instance_type;
    union {
        struct {
            Lisp_Object text_string;
        } text;
        image_pixmap pixmap;
    };
    void* device_data; // private to the console type
    static record_type_pair type;

    bool is_picture() const
    {
        return instance_type == image_type::mono_pixmap ||
               instance_type == image_type::color_pixmap;
    }
    // Whether the union holds `pixmap'.
    bool is_pixmap() const { return is_picture() || instance_type == image_type::pointer; }
};

struct image_format_keyword {
    symbol_global keyword;
    void (*validator)(Lisp_Object value); // signals an error when VALUE is invalid
};

// An image format. Its instantiators are vectors [FORMAT :KEYWORD VALUE ...].
struct image_instantiator_format_methods {
    symbol_global image_format_symbol;
    image_format_keyword* image_format_keywords;
    int keyword_count;
    void (*image_format_validate)(Lisp_Object instantiator) = nullptr;
    Lisp_Object (*image_format_normalize)(Lisp_Object instantiator,
                                          Lisp_Object console_type) = nullptr;
    int (*image_format_possible_dest_types)() = nullptr; // a mask of image types
    void (*image_format_instantiate)(Lisp_Object image_instance, Lisp_Object instantiator,
                                     Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                                     int destination_mask) = nullptr;
};

void register_image_instantiator_format(image_instantiator_format_methods* format);
image_instantiator_format_methods* lookup_image_format(Lisp_Object symbol, errb_mode errb);

extern constinit struct image_keywords {
    symbol_global file{":file"}, data{":data"}, face{":face"};
} image_keywords;

// ---- Helpers for the formats

void check_string_value(Lisp_Object value);
void check_integer_value(Lisp_Object value);
void instantiator_file_or_data(Lisp_Object instantiator); // signals an error if it has neither
void instantiator_data(Lisp_Object instantiator);
Lisp_Object instantiator_keyword_value_or(Lisp_Object instantiator, Lisp_Object keyword,
                                          Lisp_Object default_value);
inline Lisp_Object instantiator_keyword_value(Lisp_Object instantiator, Lisp_Object keyword)
{
    return instantiator_keyword_value_or(instantiator, keyword, nil);
}
Lisp_Object instantiator_to_alist(Lisp_Object instantiator);
Lisp_Object alist_to_instantiator(Lisp_Object format, Lisp_Object alist);
Lisp_Object read_image_file_contents(Lisp_Object file_name);
[[noreturn]] void signal_incompatible_image_types(Lisp_Object instantiator, int given_mask,
                                                  int wanted_mask);
void instantiate_string_image(Lisp_Object image_instance, Lisp_Object instantiator,
                              Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                              int destination_mask);

// ---- Instantiators and instances

void validate_image_instantiator(Lisp_Object instantiator);
Lisp_Object canonicalize_image_instantiator(Lisp_Object instantiator, Lisp_Object console_type,
                                            int destination_mask);
Lisp_Object new_image_instance(Lisp_Object device);
Lisp_Object image_specifier_instantiate(Lisp_Object specifier, Lisp_Object matchspec,
                                        Lisp_Object domain, Lisp_Object instantiator, int depth);

// ---- Specifiers of images (glyph.cpp)

int image_specifier_mask(Lisp_Object specifier); // the image types it allows
