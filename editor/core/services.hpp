// core/, lisp/ and text/ include no headers of console/, display/ and system/. What they use from
// there is declared here.
#pragma once

#include "core/format_arguments.hpp"
#include "core/object.hpp"

#include <cstddef>
#include <cstdio>
#include <ctime>
#include <string>
#include <string_view>
#include <sys/stat.h>

struct buffer;
struct console;
struct extent_span_view;
struct frame;
struct window;

// ---- console/: consoles, events, the command loop, the echo area

// If no console is selected, returns console_defaults, which is null early in start-up.
console* selected_console_or_null();
bool is_console(Lisp_Object x);
// Writes to a terminal, or to the standard output or error of a stream device.
void write_to_device(Lisp_Object device, bool standard_output, const char* text, int length);
// The current buffer and its point when the running command began.
extern Lisp_Object command_start_buffer;
extern int command_start_point;
extern int next_event_count;

[[noreturn]] void enter_first_command_loop(Lisp_Object load_file);
void really_early_error_handler(Lisp_Object condition); // for errors before the command loop exists
void print_error_in_batch_mode(Lisp_Object condition);
void remove_every_console();
void all_consoles_restore_modes();
// Whether the terminal on which the editor was started still has a console.
bool controlling_console_is_live();
// Whether the terminal on which the editor was started is closed, but the editor is used elsewhere.
bool is_used_at_other_terminals();
void controlling_console_enter_editor_modes();
void controlling_console_restore_modes();
void controlling_console_redraw(); // at the next redisplay
// From now on, input raises SIGPOLL, except on stream devices and the controlling terminal.
void devices_enable_input_signals();
void devices_disable_input_signals();
void empty_event_resource();
struct block_counts {
    int live_count, free_count, block_count;
};
block_counts sweep_event_records();
bool is_event(Lisp_Object x);
Lisp_Object keymapp(Lisp_Object x);
// Returns the keymap that OBJECT is or names; with AUTOLOAD, loads its file if necessary. If there is none, returns
// nil or, with ERROR, signals an error.
Lisp_Object coerce_to_keymap(Lisp_Object object, bool error, bool autoload);
bool event_is_dead(Lisp_Object event);
extern Lisp_Object minibuffer_buffer, echo_area_buffer;
extern int command_loop_level;          // recursive edits in progress
bool minibuffer_is_selected();          // the selected window is a minibuffer's
Lisp_Object active_minibuffer_window(); // of the innermost minibuffer, or nil
// The Nth (from 0) event in the vector KEYS that is not a key press, or nil.
Lisp_Object nth_mouse_event_in_keys(Lisp_Object keys, int n);
Lisp_Object discard_input();            // discards what was typed, but not read yet
void reset_auto_save_keystroke_count(); // restarts the count of keystrokes until the next auto-save

// A minibuffer that waits for an answer. This record is a local variable of the function that asks.
struct question {
    Lisp_Object buffer, window, prompt;
    Lisp_Object frame; // the selected frame when the question was asked
    int depth, level;  // the number of open questions, and of recursive edits
    question* outer;   // the question asked before this one, or null
};
question* question_in(Lisp_Object place); // the innermost one in a window or buffer, or null
// Moves all questions from the minibuffer window FROM to that of FRAME, or to none if FRAME is nil.
void move_questions(Lisp_Object from, Lisp_Object frame);
bool selected_frame_asks(); // whether a message would hide a question in the selected frame

// For signal handling.
extern volatile int event_source_reading;   // 1 while the program waits for an event
extern volatile int fake_quit_char_pending; // the next event read is the quit character
void poke_signal_event_pipe();              // ends a wait for an event; preserves errno
void backend_poll_quit();                   // looks for the quit character without blocking
void run_async_timeout(int timer_id);

struct process;
void watch_process_output(process* p); // signals an error in batch mode
void unwatch_process_output(process* p);

struct device;
device* resolve_device_arg(Lisp_Object object); // nil: the selected one
void ring_device_bell(device* d, int volume, int pitch, int duration);
bool flash_device(device* d); // returns false if it cannot flash
bool locale_is_utf_8();       // calls `utf-8-locale-p'; false if that is not defined

// Returns the index of the first letter that differs within LENGTH bytes, or -1. IGNORE_CASE uses the
// current buffer's case table.
int compare_completion_prefix(const char* first, const char* second, int length, bool ignore_case);
bool completion_regexp_rejects(const char* name);

// Shows a message in the selected frame's echo area; in batch mode, on standard error.
void echo_message_va(const char* format, format_arguments arguments);
template <class... T> void echo_message(const char* format, const T&... arguments)
{
    echo_message_va(format, packed_arguments(arguments...));
}
void echo_message_clear();
void echo_area_show(Lisp_Object frame, Lisp_Object string, Lisp_Object label);
void echo_area_add_text(Lisp_Object frame, const char* text, Lisp_Object string, int offset,
                        int length, Lisp_Object label);
Lisp_Object echo_area_clear(Lisp_Object frame, Lisp_Object label, bool no_restore);
Lisp_Object echo_area_current_label(Lisp_Object frame);

// ---- display/: frames, windows, faces, redisplay

// What redisplay must update. Each value is a bit number (display/change_flags.hpp).
enum class change_kind {
    buffers,
    clip,
    extents,
    faces,
    frame,
    icon,
    menubar,
    modeline,
    point,
    size,
    toolbar,
    windows,
    window_tree,
};
void mark_changed_everywhere(change_kind kind);
extern bool redisplay_is_running; // for the profiler
void run_redisplay();
void mark_clip_changed_everywhere(Lisp_Object symbol, Lisp_Object* value, Lisp_Object in,
                                  int flags);

Lisp_Object selected_frame(); // nil if there is none
bool is_frame(Lisp_Object x);
frame* resolve_frame_arg(Lisp_Object frame_or_nil); // nil: the selected one; signals if it is dead
frame* selected_frame_or_error();
void for_each_frame(void (*function)(frame* f, void* data), void* data);
// The frame's list of (NAME . BUFFER) for all live buffers. It begins with the buffer most recently
// used in the frame.
Lisp_Object& frame_buffer_list(frame* f);
Lisp_Object frame_buffer_predicate(frame* f);
Lisp_Object get_buffer_window(Lisp_Object buffer, Lisp_Object frame, Lisp_Object devices);
bool is_glyph(Lisp_Object x);
// Changes the frame's mouse pointer to the one that shows a garbage collection. Returns the old
// pointer, or nil if nothing changed, as on terminals.
Lisp_Object show_collection_pointer(Lisp_Object frame);
void show_mouse_pointer(Lisp_Object frame, Lisp_Object pointer);
Lisp_Object get_face(Lisp_Object face_or_name); // signals if there is none
Lisp_Object face_name(Lisp_Object face);
int face_cache_index_for_extents(window* w, extent_span_view* view);
bool display_object_is_dead(Lisp_Object x); // frames, windows, devices, consoles
void remove_dead_specifier_locales();
void sweep_specifier_chain(bool (*is_marked)(Lisp_Object));
void remove_buffer_specifications(Lisp_Object buffer);
void replace_buffer_in_windows(Lisp_Object buffer);
void adjust_syntax_cache_after_change(buffer* b, int start, int old_end, int new_end);
void reset_syntax_cache_for_buffer(buffer* b);
void display_temp_output_buffer(Lisp_Object buffer, Lisp_Object display_argument);

// ---- system/: files, processes, signals

// The os_ functions, except os_fclose, succeed even if a signal interrupts their system calls.
int os_open(const char* path, int flags, int mode = 0);
int open_allowing_quit(const char* path, int flags); // opening a named pipe may wait
int os_close(int descriptor);
ptrdiff_t os_read(int descriptor, void* buffer, size_t size);
ptrdiff_t os_write_all(int descriptor, const void* data, size_t size);
ptrdiff_t read_allowing_quit(int descriptor, void* buffer, size_t size);
ptrdiff_t write_allowing_quit(int descriptor, const void* data, size_t size);
int os_access(const char* path, int mode);
int os_stat(const char* path, struct stat* result);
bool is_same_file(const char* path,
                  const char* other_path); // false if one of the two files does not exist
void make_descriptor_nonblocking(int descriptor);
bool set_descriptor_window_size(int descriptor, int rows,
                                int columns); // false: it is not a terminal
int os_fclose(FILE* file);
size_t os_fread_all(void* buffer, size_t item_size, size_t count, FILE* file);
size_t os_fwrite_all(const void* data, size_t item_size, size_t count, FILE* file);

using signal_handler = void (*)(int);
signal_handler install_signal_handler(int signal_number, signal_handler handler);
void install_fatal_signal_handlers();
constexpr size_t fatal_signal_stack_size = 4 << 20;
void stop_own_process_group(); // returns when the group is continued
int check_async_happenings();
int quit_check_if_signalled();
extern int quit_check_inhibited;
void begin_blocking_call();
void end_blocking_call();

void process_times_init();
void process_times_since_start(double* user, double* system, double* real);
void seed_random_generator(int seed);
int random_28_bits();

const char* environment_lookup(const char* name); // looks in process-environment; null if absent
void call_process_init_paths();
Lisp_Object exec_path_list();
void hang_up_buffer_processes(Lisp_Object buffer_or_nil);
std::string_view buffer_process_status(const buffer* b); // empty if it has no process
void mark_profiling_table(mark_function mark);
void compute_system_name();

// File names.
Lisp_Object expand_file_name(Lisp_Object name, Lisp_Object default_directory = nil);
Lisp_Object file_name_directory(Lisp_Object name);
Lisp_Object file_name_nondirectory(Lisp_Object name);
Lisp_Object file_name_absolute_p(Lisp_Object name);
Lisp_Object substitute_in_file_name(Lisp_Object name);
Lisp_Object find_file_name_handler(Lisp_Object name, Lisp_Object operation);
Lisp_Object make_directory_name_table(const char* directory);
[[noreturn]] void signal_file_error_errno(const char* message, Lisp_Object data);
[[noreturn]] void signal_file_error_object(const char* message, Lisp_Object object);
[[noreturn]] void signal_file_error_detail(const char* message, const char* detail,
                                           Lisp_Object object);
[[noreturn]] void signal_file_error_detail2(const char* message, const char* detail,
                                            Lisp_Object first, Lisp_Object second);

// Auto-saving and file locks.
Lisp_Object do_auto_save(Lisp_Object no_message, Lisp_Object current_only);
bool everything_is_auto_saved();
void take_file_lock(Lisp_Object truename);
void release_file_lock(Lisp_Object truename);
void unlock_buffer_if_modified(buffer* b);
void release_locks_of_modified_buffers();
void give_up_output_files(); // deletes unfinished output files when the program ends

Lisp_Object ding(Lisp_Object argument, Lisp_Object sound, Lisp_Object device);

std::string format_time_engine(std::string_view format, const struct tm& time);
