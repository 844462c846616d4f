// What the layers below are told while there are no consoles: none exists, none has to be restored.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"

constinit slot_family console_slot_family{};
Lisp_Object command_start_buffer;
int command_start_point;
[[gnu::weak]] Lisp_Object minibuffer_prompt;
[[gnu::weak]] int command_loop_level;
int next_event_count;

console* selected_console_or_null()
{
    return nullptr;
}
bool is_console(Lisp_Object)
{
    return false;
}
void remove_every_console() {}
void all_consoles_restore_modes() {}
void empty_event_resource() {}
bool is_event(Lisp_Object)
{
    return false;
}
bool event_is_dead(Lisp_Object)
{
    return false;
}
bool minibuffer_is_selected()
{
    return false;
}
Lisp_Object nth_mouse_event_in_keys(Lisp_Object, int)
{
    return nil;
}
void note_interactive_input_read() {}
Lisp_Object minibuffer_window_buffer()
{
    return nil;
}

FILE* device_output_file(Lisp_Object device, bool)
{
    signal_error_with_object("Must be tty or stream device", device);
}
