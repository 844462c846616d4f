// Which names can complete what was typed.

#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "text/case_tables.hpp"
#include "text/letters.hpp"
#include "text/search.hpp"

int compare_completion_prefix(const char* first, const char* second, int length, bool ignore_case)
{
    for (int i = 0; i < length;) {
        auto [bytes, code] = first_character({first + i, size_t(length - i)}, has_letters());
        char32_t other = first_character({second + i, size_t(length - i)}, has_letters()).code;
        if (code != other && !(ignore_case && with_case(current_buffer_record, code, false) ==
                                                  with_case(current_buffer_record, other, false)))
            return i;
        i += bytes;
    }
    return -1;
}

bool completion_regexp_rejects(const char* name)
{
    Lisp_Object tail = symbol_value_or_nil(intern_zstring("completion-regexp-list"));
    for (; is_cons(tail); tail = cdr_of(tail))
        if (is_string(car_of(tail)) && match_regexp_in_text(car_of(tail), name, nil, 0, -1, false,
                                                            errb_mode::signal, true) < 0)
            return true;
    return false;
}
