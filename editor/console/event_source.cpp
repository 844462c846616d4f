// Functions that call the installed event source. Most signal an error if there is none.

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

// After a fatal signal, the window system's library may still hold its lock: calling it again would wait for ever.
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
    console* c = selected_console_or_null();
    if (controlling_console_is_live()) {
        c = as<console>(controlling_terminal_console);
        forget_typed_keys(c);
    }
    clear_event_record(e);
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
    if (!fake_quit_char_pending && !take_read_tty_key(e))
        source.es_next_event_op(e);
    bool may_be_forgotten =
        e->type_code == event_type_code::empty ||
        (e->type_code == event_type_code::key_press && e->channel == controlling_terminal_console);
    if (fake_quit_char_pending && may_be_forgotten)
        take_quit_character(e);
    else
        apply_keyboard_translate_table(e);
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
