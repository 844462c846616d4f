// What this layer is told while there are no terminals and no event source: nothing can be watched.

#include "core/errors.hpp"
#include "core/services.hpp"

[[gnu::weak]] volatile int event_source_reading, fake_quit_char_pending;
[[gnu::weak]] void poke_signal_event_pipe() {}
[[gnu::weak]] void backend_poll_quit() {}
[[gnu::weak]] void run_async_timeout(int) {}
[[gnu::weak]] void watch_process_output(process*)
{
    signal_error_formatted("Can't start subprocesses in -batch mode");
}
[[gnu::weak]] void unwatch_process_output(process*) {}

[[gnu::weak]] bool controlling_console_is_live()
{
    return false;
}
[[gnu::weak]] void controlling_console_enter_editor_modes() {}
[[gnu::weak]] void controlling_console_restore_modes() {}
[[gnu::weak]] void controlling_console_redraw() {}
[[gnu::weak]] void devices_enable_input_signals() {}
[[gnu::weak]] void devices_disable_input_signals() {}
[[gnu::weak]] bool set_descriptor_window_size(int, int, int)
{
    return false;
}

[[gnu::weak]] bool redisplay_is_running;
[[gnu::weak]] void run_redisplay() {}
