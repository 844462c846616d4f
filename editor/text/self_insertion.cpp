// Inserting typed characters. A character may first overwrite another or expand an abbrev, and then break the
// line or show the parenthesis that it closes.

#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "lisp/calls.hpp"
#include "text/abbrev.hpp"
#include "text/changes.hpp"
#include "text/characters.hpp"
#include "text/columns.hpp"
#include "text/letters.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <algorithm>
#include <string>

static Lisp_Object blink_paren_function, self_insert_face, self_insert_face_command;

static constinit struct {
    symbol_global overwrite_mode_binary{"overwrite-mode-binary"},
        last_command_char{"last-command-char"}, last_command_event{"last-command-event"},
        last_command{"last-command"}, typed_letter{"typed-letter"},
        executing_kbd_macro{"executing-kbd-macro"}, event_to_character{"event-to-character"},
        copy_event{"copy-event"}, put_text_property{"put-text-property"}, face{"face"},
        start_open{"start-open"}, end_open{"end-open"};
} symbols;

// ---- One character

// A tab is overwritten only if it is one column wide, or if `tab-width' is not from 1 to 20.
static bool overwrites_tab(buffer* b, int start)
{
    int width = is_integer(b->tab_width) ? unbox_int(b->tab_width) : 0;
    return width < 1 || width > 20 || (column_at_position(b, start, false) + 1) % width == 0;
}

// The number of bytes after point that LETTER overwrites. A combining mark overwrites only in binary mode.
static int size_of_overwritten(buffer* b, std::string_view letter)
{
    int size = int(letter.size()), start = b->point_char;
    if (b->overwrite_mode == nil || start == b->zv_char)
        return 0;
    if (b->overwrite_mode == symbols.overwrite_mode_binary)
        return std::min(size, b->zv_char - start);
    int next = text_byte(b, start);
    if (letter == "\n" || next == '\n' || first_letter(letter).bytes < size ||
        (next == '\t' && !overwrites_tab(b, start)))
        return 0;
    return letter_end(b, start) - start;
}

static void overwrite(buffer* b, std::string_view letter)
{
    if (int size = size_of_overwritten(b, letter))
        delete_text_range(b, b->point_char, b->point_char + size, 0);
}

// If C is a newline, point is before it while `auto-fill-function' runs, so that the finished line is filled.
static void insert_and_fill(buffer* b, unsigned char c)
{
    insert_byte_char_at(b, -1, c, 0);
    if (!b->live())
        return;
    if (c == '\n')
        move_buffer_point(b, std::max(b->point_char - 1, b->begv_char));
    call_lisp_0(b->auto_fill_function);
    if (c == '\n' && b->live())
        move_buffer_point(b, std::min(b->point_char + 1, b->zv_char));
}

static void give_face(int size)
{
    if (self_insert_face == nil ||
        symbol_value_or_nil(symbols.last_command) != self_insert_face_command)
        return;
    Lisp_Object end = box_int(current_buffer_record->point_char),
                start = box_int(unbox_int(end) - size);
    call_lisp(symbols.put_text_property, start, end, symbols.face, self_insert_face);
    call_lisp(symbols.put_text_property, start, end, symbols.start_open, t);
    call_lisp(symbols.put_text_property, start, end, symbols.end_open, nil);
    self_insert_face = nil;
}

static bool wants_blink(const buffer* b, unsigned char c)
{
    syntax_class kind = syntax_of(b->syntax_table, c).kind();
    return (kind == syntax_class::close || kind == syntax_class::math) &&
           blink_paren_function != nil && !noninteractive &&
           symbol_value_or_nil(symbols.executing_kbd_macro) == nil;
}

static void self_insert(std::string_view letter, bool more_follow)
{
    auto c = (unsigned char)letter[0];
    int size = int(letter.size());
    buffer* b = current_buffer_record;
    Lisp_Object buffer = to_lisp(b);
    gc_protect guard(buffer);
    overwrite(b, letter);
    if (b->live() && b->read_only == nil && !syntax_of(b->syntax_table, c).is_word())
        expand_typed_abbrev();
    if (!b->live())
        return;
    if ((c == ' ' || c == '\n') && !more_follow && b->auto_fill_function != nil)
        insert_and_fill(b, c);
    else
        insert_bytes_at(b, -1, (const unsigned char*)letter.data(), size, 0);
    if (!b->live())
        return;
    give_face(size);
    if (!more_follow && wants_blink(b, c))
        call_lisp_0(blink_paren_function);
}

static Lisp_Object typed_character()
{
    Lisp_Object character = symbol_value_or_nil(symbols.last_command_char);
    if (is_integer(character))
        return character;
    Lisp_Object event = symbol_value_or_nil(symbols.last_command_event);
    character = call_lisp(symbols.event_to_character, event, nil, nil, t);
    if (character == nil)
        signal_error_with_object("last typed character has no ASCII equivalent",
                                 call_lisp_1(symbols.copy_event, event));
    return character_argument(character);
}

// The letter that starts with the byte FIRST. Each further byte is another key, which is read here.
static std::string whole_letter(unsigned char first)
{
    std::string letter(1, char(first));
    if (size_of_begun_letter(letter) == 0)
        return letter;
    Lisp_Object text = call_lisp_1(symbols.typed_letter, box_char(first));
    check_string(text);
    return {as_string(text).data, size_t(as_string(text).size)};
}

// (self-insert-command COUNT)
// Insert the typed character COUNT times.
static Lisp_Object self_insert_command(Lisp_Object count)
{
    check_integer(count);
    std::string letter = whole_letter(character_byte(typed_character()));
    for (int left = unbox_int(count); left > 0; --left) {
        quit_check();
        self_insert(letter, left > 1);
    }
    return nil;
}

// (self-insert-internal CHARACTER)
// Insert CHARACTER as if it had been typed.
static Lisp_Object self_insert_internal(Lisp_Object character)
{
    char c = char(character_byte(character_argument(character)));
    self_insert({&c, 1}, false);
    return nil;
}

constinit primitive self_insertion_primitives[] = {
    {"self-insert-command", self_insert_command, interactive("*p")},
    {"self-insert-internal", self_insert_internal},
};

constinit forwarded_variable self_insertion_variables[] = {
    // A function to call when a closing parenthesis or a math delimiter was typed, or nil.
    {"blink-paren-function", blink_paren_function},
    // The face for the next typed character, or nil.
    // It is used only if `last-command' equals the value of `self-insert-face-command'.
    // After it has been used, this variable is nil again.
    {"self-insert-face", self_insert_face},
    // The command that `self-insert-face' belongs to.
    {"self-insert-face-command", self_insert_face_command},
};

void define_self_insertion_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(self_insertion_primitives);
}

void define_self_insertion_variables()
{
    blink_paren_function = self_insert_face = self_insert_face_command = nil;
    define_forwarded_variables(self_insertion_variables);
}
