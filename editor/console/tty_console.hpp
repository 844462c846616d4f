// Character terminals.
#pragma once

#include "console/console.hpp"
#include "console/device.hpp"
#include "core/dynarr.hpp"

#include <string_view>
#include <termios.h>

struct face_cache_element;

enum class tty_meta_mode : uint8_t {
    none,       // the terminal has no meta key
    eighth_bit, // the meta key sets the eighth bit
    characters, // the eighth bit is part of the character
};

// What the terminal database says about the terminal. The strings may be null.
struct tty_capabilities {
    char *move_to, *up, *down, *left, *right;
    char *clear_screen, *clear_line_end;
    char *standout_on, *standout_off, *underline_on, *underline_off;
    char *blink_on, *bold_on, *dim_on, *all_attributes_off;
    char *visible_bell, *audible_bell;
    char *cursor_normal, *start_motion, *end_motion, *keypad_on, *keypad_off;
    bool attributes_glitch; // attributes take up room on the screen, so they are not used
    bool underline_glitch;  // the same for underlines only
    bool wraps_at_once;     // the cursor leaves a line as soon as its last column is written
};

struct tty_console_data {
    int infd, outfd;           // the same unless the console is on standard input and output
    Lisp_Object terminal_type; // a string
    Lisp_Object controlling_process;
    int cursor_x, cursor_y;           // where the next output goes
    int real_cursor_x, real_cursor_y; // where the terminal's cursor is; -1: not known
    int rows, columns;
    speed_t speed_code;
    tty_meta_mode meta_mode;
    bool flow_control;
    bool is_controlling_terminal, is_stdio;
    termios saved_modes; // as they were before the editor changed them
    bool has_saved_modes;
    tty_capabilities can;
    Dynarr<char> output; // not written yet
    bool is_stalled;     // the terminal did not accept the last output
    Dynarr<char> input;  // read, but not part of an event yet
};

// The console of the editor's controlling terminal, or nil.
extern Lisp_Object controlling_terminal_console;

inline bool is_tty_console(const console* c)
{
    return c->ops == &tty_console_type;
}
inline tty_console_data* tty_data(const console* c)
{
    return static_cast<tty_console_data*>(c->data);
}

void tty_enter_editor_modes(const console* c);
void tty_update_editor_modes(const console* c); // applies quit_char, flow_control and meta_mode
void tty_restore_modes(const console* c);

// ---- The terminal database (tty_capabilities.cpp)

enum class tty_capability_result { no_entry, no_cursor_motion, no_size, ok };
tty_capability_result tty_read_capabilities(device* d, const char* terminal_type);
void tty_free_capabilities(tty_console_data* tty);

// ---- Output (tty_output.cpp): collected, and written when a batch of it is complete

void tty_set_logical_cursor(const console* c, int row, int column);
// The next four functions write at the logical cursor. The first two also move it to the end of
// what they have written.
void tty_put_characters(const console* c, std::string_view text, int columns);
void tty_put_blanks(const console* c, int count);
void tty_put_escape(const console* c, std::string_view text);
void tty_emit_capability(const console* c, const char* capability); // null: writes nothing
void tty_clear_line_end(const console* c); // call only if the terminal can do that
void tty_sync_cursor(const console* c);    // moves the terminal's cursor to the logical one
void tty_flush_output(const console* c);
// Text from outside of redisplay. It leaves the terminal's cursor at an unknown place.
void tty_write_foreign_text(const console* c, const char* text, int length);
void tty_send_init_strings(const console* c);
void tty_send_reset_strings(const console* c);

// ---- Drawing (tty_redisplay.cpp); one cell of the screen is one pixel

void tty_park_cursor_at_bottom(const console* c);
int tty_text_width(face_cache_element* face, const unsigned char* characters, int count);
int tty_line_width(); // the thickness of dividers and cursors
void tty_draw_block(window* w, screen_line* line, int block, int first, int end, int start_pixel,
                    int cursor_start, int cursor_width, int cursor_height);
void tty_draw_vertical_divider(window* w, bool clear);
void tty_blank_window_bottom(window* w, int top, int bottom);
void tty_blank_rectangle(Lisp_Object window_or_frame, int face_index, int x, int y, int width,
                         int height);
void tty_erase_screen(frame* f);
void tty_finish_output(device* d); // also places the cursor of the selected frame
bool tty_visible_bell(device* d);
void tty_audible_bell(device* d, int volume, int pitch, int duration);

// ---- Frames, colours and fonts (tty_frame.cpp, tty_colors.cpp)

extern Lisp_Object default_tty_frame_plist;
void tty_frame_create(frame* f, Lisp_Object props);
void tty_frame_after_create(frame* f, bool first_on_device, bool first_on_console);
void tty_frame_show(frame* f);
void tty_frame_hide(frame* f);
int tty_frame_visible(frame* f);

// The strings that make a terminal use the colour. Both are nil if the colour is not registered.
struct tty_color_strings {
    Lisp_Object foreground, background;
};
tty_color_strings tty_color_of(Lisp_Object color_instance);
bool tty_color_init(color_instance* c, Lisp_Object name, Lisp_Object device, errb_mode errb);
void tty_color_mark(color_instance* c, mark_function mark);
bool tty_color_equal(color_instance* a, color_instance* b, int depth);
uint32_t tty_color_hash(color_instance* c, int depth);
bool tty_color_name_valid(device* d, Lisp_Object name);
bool tty_font_init(font_instance* f, Lisp_Object name, Lisp_Object device, errb_mode errb);
Lisp_Object tty_font_list(Lisp_Object pattern, Lisp_Object device);
