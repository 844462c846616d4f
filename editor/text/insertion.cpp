// Inserting, extracting and deleting text.

#include "text/insertion.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/characters.hpp"
#include "text/excursions.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"

#include <algorithm>

static constinit struct {
    symbol_global event_to_character{"event-to-character"}, copy_event{"copy-event"};
} symbols;

// ---- Characters and strings

// (char-to-string CHAR)
// Return a string with the character CHAR. If CHAR is a key event, use its character.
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
// Return the first character of STRING, or 0 if it is empty.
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
// Insert the ARGS, strings or characters, at point, and move point after them.
static Lisp_Object insert(int count, Lisp_Object* args)
{
    for (int i = 0; i < count; ++i)
        insert_object(current_buffer_record, args[i], 0);
    return nil;
}

// (insert-before-markers &rest ARGS)
// Insert the ARGS, strings or characters, at point, and move point after them.
// Markers at point move after them too.
static Lisp_Object insert_before_markers(int count, Lisp_Object* args)
{
    for (int i = 0; i < count; ++i)
        insert_object(current_buffer_record, args[i], insert_before_markers_flag);
    return nil;
}

// (insert-string STRING &optional BUFFER)
// Insert STRING at point in BUFFER.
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
// Insert COUNT (default: 1) copies of CHAR at point in BUFFER.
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
// Insert at point the text that BUFFER has between START and END.
// The default is BUFFER's accessible region.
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
// Return the text of BUFFER between START and END as a string, with its text properties.
// The default is the accessible region.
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
};

void define_insertion_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(insertion_primitives);
}
