// What the layers below are told while there are no consoles: none exists, none has to be restored.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"

[[gnu::weak]] Lisp_Object minibuffer_prompt;

bool minibuffer_is_selected()
{
    return false;
}
Lisp_Object minibuffer_window_buffer()
{
    return nil;
}
