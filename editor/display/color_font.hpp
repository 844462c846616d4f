// Colours and fonts as one device has them.
#pragma once

#include "core/errors.hpp"
#include "core/object.hpp"

struct color_instance : lcrecord_head {
    Lisp_Object instance_name, instance_device; // nil in the null instance
    void* console_data;                         // the console type's own
    static record_type_pair type;
};

struct font_instance : lcrecord_head {
    Lisp_Object instance_name, instance_device;
    uint16_t ascent_px, descent_px, width_px, height_px;
    bool is_proportional;
    void* console_data;
    static record_type_pair type;
};

// What a terminal uses by itself.
extern Lisp_Object null_color_instance, null_font_instance;

// These give nil when the device has none of that name.
Lisp_Object make_color_instance(Lisp_Object name, Lisp_Object device, errb_mode errb);
Lisp_Object make_font_instance(Lisp_Object name, Lisp_Object device, errb_mode errb);

[[noreturn]] void refuse_dump_of_window_system_object(Lisp_Object object);
