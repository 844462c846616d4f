// Colour and font instances. Each belongs to one device.
#pragma once

#include "core/errors.hpp"
#include "core/object.hpp"

struct color_instance : lcrecord_head {
    Lisp_Object instance_name, instance_device; // nil in null_color_instance
    void* console_data;                         // private to the console type
    static record_type_pair type;
};

struct font_instance : lcrecord_head {
    Lisp_Object instance_name, instance_device;
    uint16_t ascent_px, descent_px, width_px, height_px;
    bool is_proportional;
    void* console_data;
    static record_type_pair type;
};

extern Lisp_Object null_color_instance; // the default colour of a terminal
extern Lisp_Object null_font_instance;  // for faces whose font cannot be found

// These return nil if the device has no such colour or font, or signal an error if ERRB allows it.
Lisp_Object make_color_instance(Lisp_Object name, Lisp_Object device, errb_mode errb);
Lisp_Object make_font_instance(Lisp_Object name, Lisp_Object device, errb_mode errb);

[[noreturn]] void refuse_dump_of_window_system_object(Lisp_Object object);
