// What the layers below are told while there are no consoles: none exists, none has to be restored.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"

constinit slot_family console_slot_family{};
[[gnu::weak]] Lisp_Object minibuffer_prompt;

[[gnu::weak]] Lisp_Object cdfw_console(Lisp_Object)
{
    return nil;
}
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
bool minibuffer_is_selected()
{
    return false;
}
Lisp_Object minibuffer_window_buffer()
{
    return nil;
}

FILE* device_output_file(Lisp_Object device, bool)
{
    signal_error_with_object("Must be tty or stream device", device);
}
