// What the layers below are told while there are no consoles.

#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "display/window.hpp"

int in_display;
// No consoles, until there is a module for them.
[[gnu::weak]] Lisp_Object console_list_value, selected_console_value;
[[gnu::weak]] bool valid_console_type_p(Lisp_Object)
{
    return false;
}


// No syntactic context, until there is one.
[[gnu::weak]] void adjust_syntax_cache_after_change(buffer*, int, int, int) {}
[[gnu::weak]] void reset_syntax_cache_for_buffer(buffer*) {}
