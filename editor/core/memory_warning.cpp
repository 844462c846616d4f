#include "core/memory_warning.hpp"

#include "core/shared_symbols.hpp"
#include "lisp/calls.hpp"

#include <cstring>
#include <utility>

static const char* remembered_text;

void memory_warning_text(const char* text)
{
    // The warnings at 75, 85 and 95 % come once. The one above 95 % comes at each growth, so it must not replace them.
    if (!remembered_text || std::strchr(text, '%'))
        remembered_text = text;
}

void queue_memory_warning()
{
    if (const char* text = std::exchange(remembered_text, nullptr))
        queue_warning_formatted(shared.memory, shared.critical,
                                "%s\n"
                                "Killing some buffers may delay running out of memory.\n"
                                "However, certainly by the time you receive the 95%% warning,\n"
                                "you should clean up, kill this Quill, and start a new one.",
                                text);
}
