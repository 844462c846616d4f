// Putting text into buffers, taking it out, and rewriting it in place. Everything here ends in the
// operations of changes.hpp.

#include "text/insertion.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/characters.hpp"
#include "text/excursions.hpp"
#include "text/phases.hpp"
#include "text/positions.hpp"
#include "text/scan_runs.hpp"

#include <algorithm>

static constinit struct {
    symbol_global event_to_character{"event-to-character"}, copy_event{"copy-event"};
} symbols;

// ---- Characters and strings

// (char-to-string CHAR)
// Return a string that holds the character CHAR, or the one of the key event CHAR.
static Lisp_Object char_to_string(Lisp_Object character)
{
    if (is_event(character)) {
        Lisp_Object found = call_lisp(symbols.event_to_character, character, t, nil, nil);
        if (found == nil)
            found = signal_error_with_object_continuable(
                "character has no ASCII equivalent:", call_lisp_1(symbols.copy_event, character));
        character = found;
    }
    char byte = char(character_byte(character_argument(character)));
    return string_from_bytes(&byte, 1);
}

// (string-to-char STRING)
// Return the first character of STRING, 0 for an empty one.
static Lisp_Object string_to_char(Lisp_Object string)
{
    check_string(string);
    return box_char((unsigned char)as_string(string).data[0]);
}

// ---- Insertion

static void insert_object(buffer* b, Lisp_Object object, int flags)
{
    while (!is_string(object) && !is_integer(object))
        object = signal_wrong_type_continuable(predicates.char_or_string_p, object);
    if (is_string(object))
        insert_lisp_string_at(b, -1, object, flags);
    else
        insert_byte_char_at(b, -1, character_byte(object), flags);
    zquill_region_stays = false;
}

void insert_char_or_string(buffer* b, Lisp_Object object)
{
    insert_object(b, object, 0);
}

// (insert &rest ARGS)
// Insert the ARGS, strings or characters, at point, which moves behind them.
static Lisp_Object insert(int count, Lisp_Object* args)
{
    for (int i = 0; i < count; ++i)
        insert_object(current_buffer_record, args[i], 0);
    return nil;
}

// (insert-before-markers &rest ARGS)
// Insert the ARGS, strings or characters, at point. Markers there move behind them like point does.
static Lisp_Object insert_before_markers(int count, Lisp_Object* args)
{
    for (int i = 0; i < count; ++i)
        insert_object(current_buffer_record, args[i], insert_before_markers_flag);
    return nil;
}

// (insert-string STRING &optional BUFFER)
// Insert STRING at point of BUFFER.
static Lisp_Object insert_string(Lisp_Object string, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    check_string(string);
    insert_object(b, string, 0);
    return nil;
}

void insert_chars(buffer* b, unsigned char character, int count)
{
    unsigned char block[768];
    std::memset(block, character, sizeof block);
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer);
    while (count > 0 && b->live())
        count -= insert_bytes_at(b, -1, block, std::min(count, int(sizeof block)), 0);
    zquill_region_stays = false;
}

// (insert-char CHAR &optional COUNT IGNORED BUFFER)
// Insert COUNT copies of CHAR, by default one, at point of BUFFER.
static Lisp_Object insert_char(Lisp_Object character, Lisp_Object count, Lisp_Object,
                               Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    character = character_argument(character);
    if (count == nil)
        count = box_int(1);
    check_integer(count);
    insert_chars(b, character_byte(character), unbox_int(count));
    return nil;
}

// (insert-buffer-substring BUFFER &optional START END)
// Insert the text of BUFFER between START and END, by default all that is accessible, at point.
static Lisp_Object insert_buffer_substring(Lisp_Object buffer, Lisp_Object start, Lisp_Object end)
{
    auto* source = as<::buffer>(lookup_buffer(buffer, true));
    int from, to;
    buffer_range_from_args(source, start, end, &from, &to, position_nil_is_bound);
    if (from < to)
        insert_buffer_substring_at(current_buffer_record, -1, source, from, to - from, 0);
    zquill_region_stays = false;
    return nil;
}

// ---- Extraction and deletion

// (buffer-substring &optional START END BUFFER)
// Return the text of BUFFER between START and END, by default all that is accessible, as a string
// with its text properties.
static Lisp_Object buffer_substring(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    int from, to;
    buffer_range_from_args(b, start, end, &from, &to, position_nil_is_bound);
    return buffer_range_to_string(b, from, to - from);
}

// (delete-region START END &optional BUFFER)
// Delete the text between START and END.
static Lisp_Object delete_region(Lisp_Object start, Lisp_Object end, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    int from, to;
    buffer_range_from_args(b, start, end, &from, &to, 0);
    delete_text_range(b, from, to, 0);
    zquill_region_stays = false;
    return nil;
}

// ---- Changes in place

// Calls REPLACE with each run of bytes in [FROM, TO) for which IS_AFFECTED holds, as one change for
// the hooks. These may shorten the text.
template <class Affected, class Replace>
static void replace_runs(buffer* b, int from, int to, Affected is_affected, Replace replace)
{
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer);
    int group = open_change_group(b, from, to);
    while (b->live()) {
        quit_check();
        to = std::min(to, b->zv_char);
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
// Replace every FROMCHAR between START and END by TOCHAR.
// With NOUNDO non-nil, record nothing for undo and leave the buffer as modified as it was.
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
// Replace each character between START and END by the one at its index in the string TABLE; those
// beyond its end stay. Return the number of characters changed.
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
// Exchange the text between START1 and END1 with the one between START2 and END2, which comes after
// it.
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
    Lisp_Object first = buffer_range_to_string(b, from_1, to_1 - from_1), second = nil;
    gc_protect guard(first, second);
    // The functions of extents that are copied may have shortened the text.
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

constinit primitive insertion_primitives[] = {
    {"char-to-string", char_to_string},
    {"string-to-char", string_to_char},
    {"insert", insert},
    {"insert-before-markers", insert_before_markers},
    {"insert-string", insert_string, required(1)},
    {"insert-char", insert_char, required(1)},
    {"insert-buffer-substring", insert_buffer_substring, required(1)},
    {"buffer-substring", buffer_substring, required(0)},
    {"delete-region", delete_region, required(2), interactive("r")},
    {"subst-char-in-region", subst_char_in_region, required(4)},
    {"translate-region", translate_region},
    {"transpose-regions", transpose_regions, required(4)},
};

void define_insertion_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(insertion_primitives);
}
