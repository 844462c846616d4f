// Calls of the installed event source, and their refusals where there is none.

#include "console/event_source.hpp"

#include "console/console.hpp"
#include "console/event.hpp"
#include "console/tty_console.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "system/process.hpp"

event_source_ops* current_event_source;
volatile int event_source_reading, fake_quit_char_pending;

event_source_ops& event_source_or_error(const char* batch_text)
{
    if (!current_event_source)
        signal_error_formatted(noninteractive
                                   ? batch_text
                                   : "event-stream callbacks not initialized (internal error?)");
    return *current_event_source;
}

// ---- Events

bool backend_input_pending(bool user_only)
{
    return current_event_source &&
           (tty_key_is_read() || current_event_source->es_input_pending_op(user_only));
}

// The signal that ends the program may have come within the window system's library, which would wait for
// its own lock for ever.
void backend_poll_quit()
{
    if (current_event_source && !preparing_for_armageddon)
        current_event_source->es_poll_quit_op();
}

void backend_magic_event(event* e)
{
    event_source_or_error("Can't read events in -batch mode").es_magic_event_op(e);
}

static void take_quit_character(event* e)
{
    Lisp_Object terminal = controlling_terminal_console;
    console* c = is<console>(terminal) && as<console>(terminal)->live()
                     ? as<console>(terminal)
                     : selected_console_or_null();
    fake_quit_char_pending = 0;
    quit_flag = nil;
    byte_to_key_event(c->quit_char, e, c, true);
}

void backend_next_event(event* e)
{
    event_source_ops& source = event_source_or_error("Can't read events in -batch mode");
    clear_event_record(e);
    struct reading {
        reading() { event_source_reading = 1; }
        ~reading() { event_source_reading = 0; }
    } mark;
    if (!fake_quit_char_pending || !quit_character_is_typed()) {
        if (!take_read_tty_key(e))
            source.es_next_event_op(e);
        if (!fake_quit_char_pending || e->type_code != event_type_code::key_press ||
            e->channel != controlling_terminal_console) {
            apply_keyboard_translate_table(e);
            return;
        }
        // Keys that came together with the quit character are forgotten: which of them were typed before
        // it, nobody knows.
        forget_typed_keys();
        clear_event_record(e);
    }
    take_quit_character(e);
}

// ---- What the source watches

void watch_console_input(console* c)
{
    event_source_ops& source = event_source_or_error("Can't add consoles in -batch mode");
    if (!c->input_watched)
        source.es_watch_console_op(c);
    c->input_watched = true;
}

void unwatch_console_input(console* c)
{
    event_source_ops& source = event_source_or_error("Can't add consoles in -batch mode");
    if (c->input_watched)
        source.es_unwatch_console_op(c);
    c->input_watched = false;
}

void watch_process_output(process* p)
{
    event_source_ops& source = event_source_or_error("Can't start subprocesses in -batch mode");
    if (!p->output_watched)
        source.es_watch_process_op(p);
    p->output_watched = true;
}

void unwatch_process_output(process* p)
{
    event_source_ops& source = event_source_or_error("Can't start subprocesses in -batch mode");
    if (p->output_watched)
        source.es_unwatch_process_op(p);
    p->output_watched = false;
}
