// Changing a region in place: replacing characters, and exchanging two regions.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "lisp/bindings.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/characters.hpp"
#include "text/excursions.hpp"
#include "text/positions.hpp"
#include "text/scan_runs.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

// Calls REPLACE with each run of bytes in [FROM, TO) for which IS_AFFECTED is true.
template <class Affected, class Replace>
static void replace_runs(buffer* b, int from, int to, Affected is_affected, Replace replace)
{
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer);
    int group = open_change_group(b, from, to);
    while (b->live()) {
        quit_check();
        to = std::min(to, b->zv_char); // hooks may have shortened the text
        if (from >= to)
            break;
        int start = first_with(b, from, to, is_affected);
        from = first_with(b, start, to, [&](unsigned char byte) { return !is_affected(byte); });
        if (start < from)
            replace(start, from);
    }
    close_change_group(b, group);
}

static Lisp_Object restore_undo_list(Lisp_Object saved)
{
    buffer* b = as<buffer>(car_of(saved));
    if (b->live())
        b->undo_list = cdr_of(saved);
    return nil;
}

static Lisp_Object restore_file_name(Lisp_Object saved)
{
    buffer* b = as<buffer>(car_of(saved));
    if (b->live())
        b->file_name = cdr_of(saved);
    return nil;
}

// (subst-char-in-region START END FROMCHAR TOCHAR &optional NOUNDO)
// Replace every FROMCHAR between START and END with TOCHAR.
// If NOUNDO is non-nil, record no undo information and do not mark the buffer as
// modified.
static Lisp_Object subst_char_in_region(Lisp_Object start, Lisp_Object end, Lisp_Object old_char,
                                        Lisp_Object new_char, Lisp_Object no_undo)
{
    buffer* b = current_buffer_record;
    int from, to;
    buffer_range_from_args(b, start, end, &from, &to, 0);
    unsigned char old_byte = character_byte(character_argument(old_char)),
                  new_byte = character_byte(character_argument(new_char));
    int depth = binding_depth();
    bool real = no_undo == nil;
    if (!real) {
        push_unwind_handler(restore_undo_list, cons(to_lisp(b), b->undo_list));
        push_unwind_handler(restore_file_name, cons(to_lisp(b), b->file_name));
        b->undo_list = t;
        b->file_name = nil;
    }
    replace_runs(
        b, from, to, [=](unsigned char byte) { return byte == old_byte; },
        [=](int run_start, int run_end) {
            transform_text(
                b, run_start, run_end,
                [=](unsigned char* text, int length) {
                    std::replace(text, text + length, old_byte, new_byte);
                },
                real);
            if (!real && b->live())
                set_buffer_modified_p(box_bool(is_modified(b)), to_lisp(b));
        });
    return unwind_to_depth(depth);
}

// (translate-region START END TABLE)
// Replace each character between START and END as the string TABLE says.
// A character with the code N becomes (aref TABLE N), or stays if TABLE is too short.
// Return the number of changes.
static Lisp_Object translate_region(Lisp_Object start, Lisp_Object end, Lisp_Object table)
{
    buffer* b = current_buffer_record;
    int from, to, changed = 0;
    buffer_range_from_args(b, start, end, &from, &to, 0);
    check_string(table);
    auto translated = [table](unsigned char byte) {
        const lisp_string& map = as_string(table);
        return byte < map.size ? (unsigned char)map.data[byte] : byte;
    };
    replace_runs(
        b, from, to, [=](unsigned char byte) { return translated(byte) != byte; },
        [&](int run_start, int run_end) {
            transform_text(b, run_start, run_end, [&](unsigned char* text, int length) {
                std::transform(text, text + length, text, translated);
                changed += length;
            });
        });
    return box_int(changed);
}

// (transpose-regions START1 END1 START2 END2 &optional LEAVE-MARKERS)
// Exchange the text between START1 and END1 with that between START2 and END2.
// The second region must follow the first.
static Lisp_Object transpose_regions(Lisp_Object start_1, Lisp_Object end_1, Lisp_Object start_2,
                                     Lisp_Object end_2, Lisp_Object)
{
    buffer* b = current_buffer_record;
    int from_1, to_1, from_2, to_2;
    buffer_range_from_args(b, start_1, end_1, &from_1, &to_1, 0);
    buffer_range_from_args(b, start_2, end_2, &from_2, &to_2, 0);
    if (from_2 < to_1)
        signal_error_formatted("transposed regions not properly ordered");
    if (from_1 == to_1 || from_2 == to_2)
        signal_error_formatted("transposed region may not be of length 0");
    // Check both first: an exchange that stops halfway would lose text.
    check_buffer_modifiable(b, from_1, to_1);
    check_buffer_modifiable(b, from_2, to_2);
    Lisp_Object first = buffer_range_to_string(b, from_1, to_1 - from_1), second = nil;
    gc_protect guard(first, second);
    // Copying the text may have run extents' functions, which can shorten it.
    if (!b->live() || to_2 > b->text->end_char)
        return nil;
    second = buffer_range_to_string(b, from_2, to_2 - from_2);
    delete_text_range(b, from_2, to_2, 0);
    insert_lisp_string_at(b, from_2, first, 0);
    delete_text_range(b, from_1, to_1, 0);
    insert_lisp_string_at(b, from_1, second, 0);
    zquill_region_stays = false;
    return nil;
}

constinit primitive region_change_primitives[] = {
    {"subst-char-in-region", subst_char_in_region, required(4)},
    {"translate-region", translate_region},
    {"transpose-regions", transpose_regions, required(4)},
};

void define_region_change_primitives()
{
    define_primitives(region_change_primitives);
}
