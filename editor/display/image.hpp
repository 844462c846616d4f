// Images: the formats they are described in, and the instances that a device shows.
#pragma once

#include "core/dynarr.hpp"
#include "core/errors.hpp"
#include "core/object.hpp"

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

struct image_instance : lcrecord_head {
    Lisp_Object device;
    Lisp_Object name;
    image_type instance_type;
    union {
        struct {
            Lisp_Object text_string;
        } text;
        struct {
            int32_t width, height, depth;
            Lisp_Object hotspot_x, hotspot_y;
            Lisp_Object file_name, mask_file_name;
            Lisp_Object foreground, background;
        } pixmap;
    };
    void* device_data; // the console type's own
    static record_type_pair type;
};

struct image_format_keyword {
    const char* keyword;
    void (*validator)(Lisp_Object value);
    bool multiple_allowed = false;
    Lisp_Object symbol{0}; // filled in at start-up
};

struct image_instantiator_format_methods {
    const char* name;
    image_format_keyword* image_format_keywords;
    int keyword_count;
    void (*image_format_validate)(Lisp_Object instantiator) = nullptr;
    Lisp_Object (*image_format_normalize)(Lisp_Object instantiator,
                                          Lisp_Object console_type) = nullptr;
    int (*image_format_possible_dest_types)() = nullptr;
    void (*image_format_instantiate)(Lisp_Object image_instance, Lisp_Object instantiator,
                                     Lisp_Object pointer_foreground, Lisp_Object pointer_background,
                                     int destination_mask) = nullptr;
    Lisp_Object image_format_symbol{0};
};

void register_image_format(image_instantiator_format_methods* format);
Lisp_Object new_image_instance(Lisp_Object device);
Lisp_Object instantiate_image_instantiator(Lisp_Object device, Lisp_Object instantiator,
                                           Lisp_Object pointer_foreground,
                                           Lisp_Object pointer_background, int destination_mask,
                                           errb_mode errb);
