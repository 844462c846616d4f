// The operations of each kind of console: `stream' (plain input and output), `tty' (a character terminal), `x' (an X
// display). Other code mostly calls these operations instead of testing the kind.
//
// An operation that a kind lacks is null. Callers test for this, except with operations marked "required".
#pragma once

#include "core/errors.hpp"
#include "core/object.hpp"
#include "text/letters.hpp"

#include <string_view>

struct color_instance;
struct console;
struct device;
struct face_cache_element;
struct font_instance;
struct frame;
struct image_instance;
struct toolbar_button;
struct screen_line;
struct window;
struct window_scrollbar_record;
struct wlib_scrollbar_values;

struct console_type_ops {
    const char* console_type_name = nullptr;
    Lisp_Object console_type_symbol{0};
    Lisp_Object console_type_predicate{0};
    Lisp_Object image_conversion_list{0};

    // ---- Consoles
    void (*console_open_op)(console* c, Lisp_Object props) = nullptr;
    void (*console_mark_op)(console* c, mark_function mark) = nullptr;
    // Required. Returns whether the editor must watch a new console for input.
    bool (*console_wants_input_op)(console* c) = nullptr;
    void (*console_close_op)(console* c) = nullptr;
    // A connection can have several names, such as ":0" and "localhost:0". "canon" operations return the same value for
    // all of them; consoles and devices are looked up by this value. "semicanon" operations return the name that Lisp
    // code sees. For an invalid connection, "canon" operations return the unbound marker, or signal an error if ERRB
    // requests that.
    Lisp_Object (*console_conn_semicanon_op)(Lisp_Object connection, errb_mode errb) = nullptr;
    Lisp_Object (*device_conn_semicanon_op)(Lisp_Object connection, errb_mode errb) = nullptr;
    Lisp_Object (*console_conn_canon_op)(Lisp_Object connection, errb_mode errb) = nullptr;
    Lisp_Object (*device_conn_canon_op)(Lisp_Object connection, errb_mode errb) = nullptr;
    Lisp_Object (*device_conn_to_console_conn_op)(Lisp_Object connection, errb_mode errb) = nullptr;

    // ---- Devices
    void (*device_open_op)(device* d, Lisp_Object props) = nullptr;
    void (*device_open_finish_op)(device* d, Lisp_Object props) = nullptr;
    void (*device_close_op)(device* d) = nullptr;
    void (*device_mark_op)(device* d, mark_function mark) = nullptr;
    // Applies changes of the window size. Also takes the terminal back after the editor was stopped.
    void (*device_async_change_op)() = nullptr;
    // These return 0 or less if the value is not known.
    int (*device_pixel_width_op)(device* d) = nullptr;
    int (*device_pixel_height_op)(device* d) = nullptr;
    int (*device_mm_width_op)(device* d) = nullptr;
    int (*device_mm_height_op)(device* d) = nullptr;
    int (*device_bitplanes_op)(device* d) = nullptr;
    int (*device_color_cells_op)(device* d) = nullptr;

    // ---- Frames
    Lisp_Object* frame_plist_variable = nullptr; // default properties of new frames
    void (*frame_create_early_op)(frame* f,
                                  Lisp_Object props) = nullptr; // required; F has no minibuffer yet
    void (*frame_create_middle_op)(frame* f, Lisp_Object props) = nullptr;
    void (*frame_create_late_op)(frame* f) = nullptr;
    void (*frame_after_create_op)(frame* f, bool first_on_device, bool first_on_console) = nullptr;
    void (*frame_mark_op)(frame* f, mark_function mark) = nullptr;
    void (*frame_destroy_op)(frame* f) = nullptr;
    void (*frame_focus_op)(frame* f) = nullptr;
    void (*frame_raise_op)(frame* f) = nullptr;
    void (*frame_lower_op)(frame* f) = nullptr;
    // Finds the mouse pointer. 1: it is on a frame; 0: it is on none; -1: not known.
    int (*frame_get_pointer_pos_op)(device* d, Lisp_Object* frame, int* x, int* y) = nullptr;
    void (*frame_set_pointer_pos_op)(window* w, int x, int y) = nullptr;
    void (*frame_show_op)(frame* f) = nullptr;
    void (*frame_hide_op)(frame* f) = nullptr;
    void (*frame_iconify_op)(frame* f) = nullptr;
    Lisp_Object (*frame_get_property_op)(frame* f, Lisp_Object property) = nullptr;
    bool (*frame_internal_property_p_op)(frame* f, Lisp_Object property) = nullptr;
    Lisp_Object (*frame_list_properties_op)(frame* f) = nullptr;
    void (*frame_set_properties_op)(frame* f, Lisp_Object plist) = nullptr;
    void (*frame_set_char_size_op)(frame* f, int columns, int rows) = nullptr;
    void (*frame_set_position_op)(frame* f, int x, int y) = nullptr;
    int (*frame_visible_p_op)(frame* f) = nullptr; // below 0: other windows cover it
    bool (*frame_fully_visible_p_op)(frame* f) = nullptr;
    bool (*frame_iconified_p_op)(frame* f) = nullptr;
    void (*frame_set_title_op)(frame* f, const char* title) = nullptr;
    void (*frame_set_icon_name_op)(frame* f, const char* name) = nullptr;
    void (*frame_set_pointer_op)(frame* f) = nullptr;
    void (*frame_set_icon_op)(frame* f) = nullptr;
    void (*frame_popup_menu_op)(Lisp_Object menu, Lisp_Object event) = nullptr;
    Lisp_Object (*frame_parent_op)(frame* f) = nullptr;
    // Tells the window system about a change of the default face: PROPERTY (`foreground', `background' or
    // `font') is now INSTANCE.
    void (*frame_default_face_op)(frame* f, Lisp_Object property, Lisp_Object instance) = nullptr;

    // ---- Drawing; required, except first_letter_op
    int (*text_width_op)(face_cache_element* face, const unsigned char* characters,
                         int count) = nullptr;
    // The size of the first letter of TEXT. If this operation is null, letters of several bytes cannot be shown.
    letter_size (*first_letter_op)(std::string_view text) = nullptr;
    // Draws the runes of a block of LINE from FIRST up to END, or up to the end of the block if END is -1.
    // CURSOR_WIDTH is 0 if LINE has no text cursor.
    void (*output_block_op)(window* w, screen_line* line, int block, int first, int end,
                            int start_pixel, int cursor_start, int cursor_width,
                            int cursor_height) = nullptr;
    int (*divider_width_op)() = nullptr;
    int (*divider_height_op)() = nullptr;
    int (*eol_cursor_width_op)() = nullptr;
    void (*output_vertical_divider_op)(window* w, bool clear) = nullptr;
    void (*clear_to_window_end_op)(window* w, int top, int bottom) = nullptr;
    void (*clear_region_op)(Lisp_Object window_or_frame, int face_index, int x, int y, int width,
                            int height) = nullptr;
    void (*clear_frame_op)(frame* f) = nullptr;
    void (*output_begin_op)(device* d) = nullptr;
    void (*output_end_op)(device* d) = nullptr;
    bool (*flash_op)(device* d) = nullptr; // false: ring the bell instead
    void (*ring_bell_op)(device* d, int volume, int pitch, int duration) = nullptr;

    // ---- Colours, fonts, images
    bool (*color_init_op)(color_instance* c, Lisp_Object name, Lisp_Object device,
                          errb_mode errb) = nullptr;
    void (*color_mark_op)(color_instance* c, mark_function mark) = nullptr;
    void (*color_print_op)(color_instance* c, Lisp_Object stream, bool escape) = nullptr;
    void (*color_finalize_op)(color_instance* c) = nullptr;
    bool (*color_equal_op)(color_instance* a, color_instance* b, int depth) = nullptr;
    uint32_t (*color_hash_op)(color_instance* c, int depth) = nullptr;
    Lisp_Object (*color_rgb_op)(color_instance* c) = nullptr;
    bool (*color_name_valid_op)(device* d, Lisp_Object name) = nullptr;
    bool (*font_init_op)(font_instance* f, Lisp_Object name, Lisp_Object device,
                         errb_mode errb) = nullptr;
    void (*font_mark_op)(font_instance* f, mark_function mark) = nullptr;
    void (*font_print_op)(font_instance* f, Lisp_Object stream, bool escape) = nullptr;
    void (*font_finalize_op)(font_instance* f) = nullptr;
    Lisp_Object (*font_truename_op)(font_instance* f, errb_mode errb) = nullptr;
    Lisp_Object (*font_properties_op)(font_instance* f) = nullptr;
    Lisp_Object (*font_list_op)(Lisp_Object pattern, Lisp_Object device) = nullptr;
    void (*image_mark_op)(image_instance* i, mark_function mark) = nullptr;
    void (*image_print_op)(image_instance* i, Lisp_Object stream, bool escape) = nullptr;
    void (*image_finalize_op)(image_instance* i) = nullptr;
    bool (*image_equal_op)(image_instance* a, image_instance* b, int depth) = nullptr;
    uint32_t (*image_hash_op)(image_instance* i, int depth) = nullptr;
    bool (*image_colorize_op)(image_instance* i, Lisp_Object foreground,
                              Lisp_Object background) = nullptr;

    // ---- Toolbars, scrollbars, the menubar
    void (*toolbar_size_changed_op)(frame* f, int position, Lisp_Object old_value) = nullptr;
    void (*toolbar_visible_changed_op)(frame* f, int position, Lisp_Object old_value) = nullptr;
    void (*toolbar_output_frame_op)(frame* f) = nullptr; // required for toolbars
    void (*toolbar_init_frame_op)(frame* f) = nullptr;
    void (*toolbar_free_frame_op)(frame* f) = nullptr;
    void (*toolbar_output_button_op)(frame* f, Lisp_Object button) = nullptr;
    void (*toolbar_redraw_frame_op)(frame* f) = nullptr;
    void (*toolbar_redraw_exposed_op)(frame* f, int x, int y, int width, int height) = nullptr;
    bool (*scrollbar_keep_thumb_op)() = nullptr;
    void (*scrollbar_free_op)(window_scrollbar_record* s) = nullptr;
    void (*scrollbar_release_op)(window_scrollbar_record* s) = nullptr;
    // Required for scrollbars. So are scrollbar_update_values_op and scrollbar_update_status_op.
    void (*scrollbar_create_op)(window* w, bool vertical, window_scrollbar_record* s) = nullptr;
    void (*scrollbar_width_changed_op)(Lisp_Object specifier, frame* f,
                                       Lisp_Object old_value) = nullptr;
    void (*scrollbar_height_changed_op)(Lisp_Object specifier, frame* f,
                                        Lisp_Object old_value) = nullptr;
    void (*scrollbar_update_values_op)(window* w, window_scrollbar_record* s,
                                       const wlib_scrollbar_values& values) = nullptr;
    void (*scrollbar_update_status_op)(window* w, bool active, int size,
                                       window_scrollbar_record* s) = nullptr;
    void (*scrollbar_pointer_changed_op)(window* w) = nullptr;
    void (*menubar_update_frame_op)(frame* f) = nullptr;
    void (*menubar_free_frame_op)(frame* f) = nullptr;
};

extern console_type_ops dead_console_type; // of deleted consoles, devices and frames
extern console_type_ops stream_console_type, tty_console_type;

// Registers TYPE, whose name and operations must be set, and sets its symbols.
void register_console_type(console_type_ops* type);
console_type_ops* lookup_console_type(Lisp_Object symbol, errb_mode errb); // null: not registered
bool valid_console_type_p(Lisp_Object symbol);
Lisp_Object console_type_list(); // newest first
// In the order in which they were registered.
void for_each_console_type(void (*function)(console_type_ops* type, void* data), void* data);
template <class Function> void for_every_console_type(Function function)
{
    for_each_console_type(
        [](console_type_ops* type, void* data) { (*static_cast<Function*>(data))(type); },
        &function);
}
