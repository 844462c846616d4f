// What typing does besides running commands: it records events, auto-saves texts, and shows the help of `help-form'.

#include "console/command_builder.hpp"
#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/event_source.hpp"
#include "console/keymap.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "display/frame.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/printer.hpp"
#include "lisp/streams.hpp"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <utility>

using event_type_code::button_press;
using event_type_code::key_press;
using event_type_code::misc_user;

event_queue current_command_keys;
int next_event_count;

static int auto_save_interval, keys_since_auto_save;
static bool pause_is_awaited, typed_meanwhile;

constexpr int recent_event_count = 100;
static Lisp_Object recent_events_ring; // its event records are reused
static int recent_events_index;        // where the next event goes

static Lisp_Object dribble_stream;

Lisp_Object help_char, help_form;
static Lisp_Object last_input_event, last_input_char, last_input_time;

static constinit struct {
    symbol_global auto_save_in_pause{"auto-save-in-pause"};
} symbols;

// ---- Auto-saves

void reset_auto_save_keystroke_count()
{
    keys_since_auto_save = 0;
}

static void auto_save_now()
{
    keys_since_auto_save = 0;
    do_auto_save(nil, nil);
}

static void auto_save_when_due()
{
    if (auto_save_interval > 0 && keys_since_auto_save > std::max(auto_save_interval, 20) &&
        !user_input_pending())
        auto_save_now();
}

// Auto-saves when the user next stops typing, even after fewer keys than `auto-save-interval'.
static void await_pause()
{
    constexpr int milliseconds = 15'000;
    if (auto_save_interval > 0 && !noninteractive && !std::exchange(pause_is_awaited, true))
        schedule_timeout(milliseconds, 0, symbols.auto_save_in_pause, nil, false);
}

// (auto-save-in-pause IGNORED)
// Auto-save if nothing was typed since the last call; otherwise try again later.
static Lisp_Object auto_save_in_pause(Lisp_Object)
{
    pause_is_awaited = false;
    if (std::exchange(typed_meanwhile, false))
        await_pause();
    else
        auto_save_now();
    return nil;
}

// ---- The last events

void keep_event(Lisp_Object* variable, Lisp_Object event, const char* complaint)
{
    if (*variable == event)
        return;
    bool was_given_back = event_is_dead(*variable);
    if (was_given_back || !is<struct event>(*variable))
        *variable = make_event();
    if (was_given_back)
        signal_error_formatted(complaint);
    copy_event(event, *variable);
}

static void note_input_time()
{
    timeval now;
    gettimeofday(&now, nullptr);
    if (!is_cons(last_input_time))
        last_input_time = cons(nil, nil);
    car_of(last_input_time) = box_int(now.tv_sec >> 16 & 0xffff);
    cdr_of(last_input_time) = box_int(now.tv_sec & 0xffff);
}

static void record_recent_event(Lisp_Object event)
{
    Lisp_Object& slot = as_vector(recent_events_ring).contents[recent_events_index];
    slot = copy_event(event, slot);
    recent_events_index = (recent_events_index + 1) % recent_event_count;
}

static void dribble_write_event(Lisp_Object event)
{
    const struct event* e = as_event(event);
    lstream* stream = as<lstream>(dribble_stream);
    int byte = -1;
    if (e->type_code == key_press && e->key.modifiers == 0) {
        Lisp_Object keysym = e->key.keysym;
        if (is_integer(keysym))
            byte = unbox_int(keysym);
        else if (keysym == event_symbol.return_)
            byte = '\n';
        else if (keysym == event_symbol.space)
            byte = ' ';
        else if (as_symbol(keysym).name->size == 1)
            byte = as_symbol(keysym).name->data[0];
    }
    if (byte >= 0)
        lstream_put_byte(stream, byte);
    else
        princ(event, dribble_stream);
    lstream_flush_pending_output(stream);
}

// (open-dribble-file FILE)
// Log all user input to FILE; if FILE is nil, stop logging.
// The input includes passwords, so only the user may read the file.
static Lisp_Object open_dribble_file(Lisp_Object file)
{
    if (dribble_stream != nil) {
        lstream_do_close(as<lstream>(dribble_stream));
        dribble_stream = nil;
    }
    if (file == nil)
        return nil;
    file = expand_file_name(file);
    int descriptor = os_open(as_string(file).data, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    if (descriptor < 0)
        signal_error_formatted("Unable to create dribble file");
    struct stat found;
    if (fstat(descriptor, &found) == 0 && S_ISREG(found.st_mode))
        fchmod(descriptor, 0600); // an old file keeps its permissions when it is opened
    dribble_stream = fd_stream_open_output(descriptor, 0, -1, fd_stream_close);
    return nil;
}

static void record_fresh_event(Lisp_Object event)
{
    current_command_keys.append(copy_event(event));
    record_recent_event(event);
    if (dribble_stream != nil)
        dribble_write_event(event);
}

// ---- Help on typing

static Lisp_Object print_help(Lisp_Object text)
{
    return princ(text, nil);
}

// Shows the value of `help-form' until the next key. A space only ends the help; any other key is then handled.
static void show_help_form(command_builder* builder, Lisp_Object event)
{
    std::string echo_text = builder->echo_buffer;
    int position = builder->echo_position;
    int depth = binding_depth();
    push_unwind_handler(restore_configuration_unwind, current_window_configuration(nil));
    Lisp_Object text = ::eval(help_form);
    if (is_string(text))
        call_with_output_to_temp_buffer("*Help*", print_help, text, nil);
    next_command_event(event, nil);
    unwind_to_depth(depth);
    mark_changed_everywhere(change_kind::window_tree);
    run_redisplay();
    if (event_matches_key(as_event(event), box_char(' ')))
        next_command_event(event, nil);
    set_echo_text(builder, 0, echo_text);
    builder->echo_position = position;
}

void note_user_event(Lisp_Object event, bool is_fresh)
{
    struct event* e = as_event(event);
    Lisp_Object where = event_console_or_default(event);
    console* c = as<console>(where);
    auto* builder = as<command_builder>(c->command_builder);
    if (e->type_code == key_press) {
        ++keys_since_auto_save;
        auto_save_when_due();
        ++next_event_count;
    }
    typed_meanwhile = true;
    await_pause();
    if (is_fresh && (e->type_code == key_press || e->type_code == button_press))
        echo_key(builder, e);
    keep_event(&last_input_event, event, "Someone deallocated last-input-event!");
    last_input_char = event_to_character(last_input_event, nil, nil, nil);
    note_input_time();
    if (is_fresh) {
        record_fresh_event(event);
        kbd_macro_record_event(event, c);
    }
    if (help_form != nil && event_matches_key(e, help_char))
        show_help_form(builder, event);
}

// ---- What was typed

// (recent-keys)
// Return a vector of the last 100 events that the user caused, the oldest first.
static Lisp_Object recent_keys()
{
    Lisp_Object* ring = as_vector(recent_events_ring).contents;
    bool is_full = ring[recent_events_index] != nil;
    int first = is_full ? recent_events_index : 0;
    int count = is_full ? recent_event_count : recent_events_index;
    Lisp_Object result = new_vector_filled(count, nil);
    for (int i = 0; i < count; ++i)
        as_vector(result).contents[i] = copy_event(ring[(first + i) % recent_event_count]);
    return result;
}

// (this-command-keys)
// Return a vector of the events that called the running command.
static Lisp_Object this_command_keys()
{
    Lisp_Object result = new_vector_filled(event_chain_length(current_command_keys.head), nil);
    Lisp_Object e = current_command_keys.head;
    for (int i = 0; e != nil; e = as_event(e)->next)
        as_vector(result).contents[i++] = copy_event(e);
    return result;
}

// (reset-this-command-lengths)
// Do nothing.
// Older programs call this.
static Lisp_Object reset_this_command_lengths()
{
    return nil;
}

Lisp_Object nth_mouse_event_in_keys(Lisp_Object keys, int n)
{
    for (int i = 0; i < as_vector(keys).size; ++i) {
        Lisp_Object key = as_vector(keys).contents[i];
        if (is_live_command_event(key) && as_event(key)->type_code != key_press && n-- == 0)
            return key;
    }
    return nil;
}

// ---- Start-up

constinit primitive typed_event_primitives[] = {
    {"auto-save-in-pause", auto_save_in_pause, required(1)},
    {"recent-keys", recent_keys},
    {"this-command-keys", this_command_keys},
    {"reset-this-command-lengths", reset_this_command_lengths},
    {"open-dribble-file", open_dribble_file, interactive("FOpen dribble file: ")},
};

constinit forwarded_variable typed_event_variables[] = {
    // *The number of keys after which texts are auto-saved; 1 to 19 count as 20.
    // If it is 0 or less, neither typing nor pauses cause auto-saves.
    {"auto-save-interval", auto_save_interval},
    // The last event that the user caused.
    // The next event overwrites this object.
    {"last-input-event", last_input_event},
    // The character of `last-input-event', or nil.
    {"last-input-char", last_input_char},
    // The time of the last event of the user: a cons of the upper and lower 16 bits of its seconds.
    // The next event overwrites the cons.
    {"last-input-time", last_input_time},
    // *The key that shows `help-form', and after a prefix runs `prefix-help-command'.
    {"help-char", help_char},
    // When non-nil, a form that is evaluated when `help-char' is typed.
    // If it gives a string, that is shown until the next key.
    {"help-form", help_form},
};

void define_typed_event_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(typed_event_primitives);
}

void define_typed_event_variables()
{
    auto_save_interval = 300;
    last_input_event = last_input_char = last_input_time = help_form = nil;
    help_char = box_char(8);
    define_forwarded_variables(typed_event_variables);
    recent_events_ring = new_vector_filled(recent_event_count, nil);
    dribble_stream = nil;
    current_command_keys = {nil, nil};
    for (Lisp_Object* root : {&recent_events_ring, &dribble_stream, &current_command_keys.head})
        register_static_root(root);
}
