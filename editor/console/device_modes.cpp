#include "console/device_modes.hpp"

#include "console/event_source.hpp"
#include "console/stream_console.hpp"
#include "console/tty_console.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "system/terminal_modes.hpp"

#include <fcntl.h>
#include <unistd.h>

void device_init_baud_rate(device* d)
{
    const console* c = as<console>(d->console);
    d->baud_rate = is_tty_console(c) ? bits_per_second(tty_data(c)->speed_code) : 38400;
}

// ---- Input signals. Only the controlling terminal has an interrupt character. For other terminals and displays,
// SIGIO makes the editor look for C-g.

static bool raises_interrupts(const device* d)
{
    return d->ops == &stream_console_type ||
           (d->ops == &tty_console_type &&
            tty_data(as<console>(d->console))->is_controlling_terminal);
}

static void set_input_signals(device* d, bool on)
{
    if (raises_interrupts(d) || d->input_signals == on)
        return;
    int flags = fcntl(d->input_descriptor, F_GETFL);
    if (flags < 0)
        return;
    if (on)
        fcntl(d->input_descriptor, F_SETOWN, getpid());
    fcntl(d->input_descriptor, F_SETFL, on ? flags | O_ASYNC : flags & ~O_ASYNC);
    d->input_signals = on;
}

void devices_enable_input_signals()
{
    for_each_device([](device* d) { set_input_signals(d, true); });
}
void devices_disable_input_signals()
{
    for_each_device([](device* d) { set_input_signals(d, false); });
}

// ---- Modes

void device_enter_editor_modes(device* d)
{
    if (d->in_editor_modes)
        return;
    d->in_editor_modes = true;
    if (d->ops == &tty_console_type)
        tty_enter_editor_modes(as<console>(d->console));
    set_input_signals(d, true);
}

void device_restore_modes(device* d)
{
    if (!d->in_editor_modes)
        return;
    d->in_editor_modes = false;
    const console* c = as<console>(d->console);
    if (d->ops == &tty_console_type)
        tty_restore_modes(as<console>(d->console));
    else if (d->ops == &stream_console_type)
        std::fflush(stream_data(c)->output);
    set_input_signals(d, false);
}

template <class Function> static void for_each_device_of(const console* c, Function function)
{
    for (Lisp_Object d = c->device_list; is_cons(d); d = cdr_of(d))
        function(as<device>(car_of(d)));
}

void console_enter_editor_modes(console* c)
{
    for_each_device_of(c, device_enter_editor_modes);
}
void console_restore_modes(console* c)
{
    for_each_device_of(c, device_restore_modes);
}
void all_consoles_restore_modes()
{
    for_each_device(device_restore_modes);
}

bool controlling_console_is_live()
{
    return controlling_terminal_console != nil && as<console>(controlling_terminal_console)->live();
}
bool is_used_without(const console* c)
{
    bool found = false;
    for_every_frame([&](frame* f) {
        const console* other = console_of(f);
        found |= other != c && !is_stream_frame(f) &&
                 (!is_tty_console(other) || tty_data(other)->has_saved_modes);
    });
    return found;
}
bool is_used_at_other_terminals()
{
    console* c =
        controlling_console_is_live() ? as<console>(controlling_terminal_console) : nullptr;
    if (!is_used_without(c) || !hung_up_terminal_is_closed())
        return false;
    // The next read from the closed terminal fails, and then its console is deleted. But a suspended console is not
    // read, so start to read its input again.
    if (c)
        watch_console_input(c);
    return true;
}
void controlling_console_enter_editor_modes()
{
    if (controlling_console_is_live())
        console_enter_editor_modes(as<console>(controlling_terminal_console));
}
void controlling_console_restore_modes()
{
    if (controlling_console_is_live())
        console_restore_modes(as<console>(controlling_terminal_console));
}
void console_redraw(const console* c)
{
    for_every_frame([=](frame* f) {
        if (console_of(f) != c)
            return;
        f->clear = true;
        mark_frame_changed(f, change_kind::frame);
    });
}

void controlling_console_redraw()
{
    console_redraw(as<console>(controlling_terminal_console));
}
