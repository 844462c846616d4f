// Output to terminals. The logical cursor is where the next output belongs. The terminal's own cursor is moved there
// only when there is output.

#include "console/device_modes.hpp"
#include "console/event_source.hpp"
#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "lisp/print_targets.hpp"
#include "text/letters.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <poll.h>
#include <termcap.h>
#include <unistd.h>

static tty_console_data* current_tty; // where tputs puts its characters

// ---- Writing

// Returns false if the terminal accepts nothing for MILLISECONDS. -1 means no limit. Errors are ignored: reading will
// report a lost terminal.
static bool write_to_terminal(int descriptor, const char* bytes, int count, int milliseconds)
{
    while (count > 0) {
        ssize_t written = write(descriptor, bytes, size_t(count));
        if (written >= 0) {
            bytes += written;
            count -= int(written);
        } else if (errno == EAGAIN) { // another program may have made the terminal non-blocking
            pollfd wait{descriptor, POLLOUT, 0};
            if (poll(&wait, 1, milliseconds) == 0)
                return false;
        } else if (errno != EINTR) {
            break;
        }
    }
    return true;
}

// A terminal with a broken connection must not block the editor for other terminals.
static void flush(tty_console_data* tty)
{
    if (tty->output.cur == 0)
        return;
    int patience = tty->is_stdio ? -1 : tty->is_stalled ? 0 : 2000;
    tty->is_stalled = !write_to_terminal(tty->outfd, tty->output.data, tty->output.cur, patience);
    copy_to_termscript(tty->output.data, tty->output.cur);
    tty->output.clear();
}

static void redraw(Lisp_Object c)
{
    if (as<console>(c)->live())
        console_redraw(as<console>(c));
}

void tty_flush_output(const console* c)
{
    bool has_missed_some = tty_data(c)->is_stalled;
    flush(tty_data(c));
    if (has_missed_some && !tty_data(c)->is_stalled)
        queue_magic_eval_event(redraw, to_lisp(c));
}

static void append(tty_console_data* tty, std::string_view text)
{
    tty->output.append(text.data(), int(text.size()));
}

static int put_collected(int character)
{
    current_tty->output.append(char(character));
    return character;
}

// Only tputs can make pauses, such as `$<5>', but it misses the pause in `$$<5>'. A cursor movement can end like that:
// some terminals get the column as one character, which may be `$'. So tputs gets only the text from the first `$<' on.
static void append_capability(tty_console_data* tty, const char* capability)
{
    if (!capability)
        return;
    const char* pause = std::strstr(capability, "$<");
    append(tty, pause ? std::string_view(capability, size_t(pause - capability)) : capability);
    if (!pause)
        return;
    current_tty = tty;
    ospeed = short(tty->speed_code);
    tputs(pause, 1, put_collected);
}

// ---- The cursors

static void repeat(tty_console_data* tty, const char* capability, int count)
{
    while (count-- > 0)
        append_capability(tty, capability);
}

static void move_terminal_cursor(tty_console_data* tty, int x, int y)
{
    const tty_capabilities& can = tty->can;
    if (can.move_to) {
        append_capability(tty, tgoto(can.move_to, x, y));
        return;
    }
    repeat(tty, can.down, y - tty->real_cursor_y);
    repeat(tty, can.up, tty->real_cursor_y - y);
    repeat(tty, can.right, x - tty->real_cursor_x);
    repeat(tty, can.left, tty->real_cursor_x - x);
}

static void sync_cursor(tty_console_data* tty)
{
    if (tty->real_cursor_x == tty->cursor_x && tty->real_cursor_y == tty->cursor_y)
        return;
    move_terminal_cursor(tty, tty->cursor_x, tty->cursor_y);
    tty->real_cursor_x = tty->cursor_x;
    tty->real_cursor_y = tty->cursor_y;
}

// After output, the terminal's cursor may not be where the editor expects it: the terminal may give a letter another
// width, or show a message of another program. So always move it.
void tty_sync_cursor(const console* c)
{
    tty_console_data* tty = tty_data(c);
    if (tty->output.cur > 0 && tty->can.move_to)
        tty->real_cursor_x = tty->real_cursor_y = -1;
    sync_cursor(tty);
}

void tty_set_logical_cursor(const console* c, int row, int column)
{
    tty_data(c)->cursor_x = column;
    tty_data(c)->cursor_y = row;
}

// ---- Text and capabilities

static void advance(tty_console_data* tty, int count)
{
    tty->cursor_x += count;
    tty->real_cursor_x = tty->cursor_x;
}

// Some terminals scroll when the last cell of the screen is written. On these, the cell stays blank.
static int columns_to_write(const tty_console_data* tty, int columns)
{
    bool is_last_line = tty->cursor_y >= tty->rows - 1;
    return tty->can.wraps_at_once && is_last_line
               ? std::min(columns, tty->columns - 1 - tty->cursor_x)
               : columns;
}

static std::string_view first_columns(std::string_view text, int columns)
{
    size_t size = 0;
    while (size < text.size()) {
        letter_size letter = first_letter(text.substr(size));
        columns -= letter.columns;
        if (columns < 0)
            break;
        size += size_t(letter.bytes);
    }
    return text.substr(0, size);
}

static void put_text(tty_console_data* tty, std::string_view text, int columns)
{
    sync_cursor(tty);
    int shown = columns_to_write(tty, columns);
    append(tty, shown < columns ? first_columns(text, shown) : text);
    advance(tty, columns);
}

// Terminals disagree about the widths of emoji, Indian vowels and the two halves of flags.
enum class letter_width { known, disputed, emoji };

// The disputed letters have three or more bytes.
static bool has_only_short_letters(std::string_view text)
{
    return std::none_of(text.begin(), text.end(), [](unsigned char byte) { return byte >= 0xe0; });
}

static letter_width width_of(std::string_view letter, int columns)
{
    if (has_only_short_letters(letter))
        return letter_width::known;
    char32_t code = first_character(letter).code;
    if (columns == 2) // Chinese letters are no signs. Digits can be emoji.
        return is_sign(code) || code < 0x80 ? letter_width::emoji : letter_width::known;
    return is_sign(code) && code < 0x10000 ? letter_width::known : letter_width::disputed;
}

// The first letters of TEXT that can be written together: all of the same kind, or one emoji.
static letter_size first_part(std::string_view text, letter_width* width)
{
    letter_size part{0, 0};
    do {
        letter_size letter = first_letter(text.substr(size_t(part.bytes)));
        letter_width next =
            width_of(text.substr(size_t(part.bytes), size_t(letter.bytes)), letter.columns);
        if (part.bytes == 0)
            *width = next;
        else if (next != *width)
            break;
        part.bytes += letter.bytes;
        part.columns += letter.columns;
    } while (*width != letter_width::emoji && size_t(part.bytes) < text.size());
    return part;
}

void tty_put_characters(const console* c, std::string_view text, int columns)
{
    tty_console_data* tty = tty_data(c);
    if (has_only_short_letters(text))
        return put_text(tty, text, columns);
    while (!text.empty()) {
        letter_width width = letter_width::known;
        letter_size part = first_part(text, &width);
        bool is_placed = width != letter_width::known && tty->can.move_to;
        if (is_placed) { // the letters may leave some of their columns as they were
            tty_put_blanks(c, part.columns);
            tty->cursor_x -= part.columns;
        }
        put_text(tty, text.substr(0, size_t(part.bytes)), part.columns);
        if (is_placed)
            tty->real_cursor_x = -1;
        text.remove_prefix(size_t(part.bytes));
    }
}

void tty_put_blanks(const console* c, int count)
{
    if (count <= 0)
        return;
    tty_console_data* tty = tty_data(c);
    sync_cursor(tty);
    for (int i = columns_to_write(tty, count); i > 0; --i)
        tty->output.append(' ');
    advance(tty, count);
}

void tty_put_escape(const console* c, std::string_view text)
{
    sync_cursor(tty_data(c));
    append(tty_data(c), text);
}

void tty_emit_capability(const console* c, const char* capability)
{
    if (!capability)
        return;
    sync_cursor(tty_data(c));
    append_capability(tty_data(c), capability);
}

// Also clears a blank just written before the cursor, so that lines copied with the mouse do not end with it.
void tty_clear_line_end(const console* c)
{
    tty_console_data* tty = tty_data(c);
    bool is_after_text = tty->real_cursor_x == tty->cursor_x && tty->real_cursor_y == tty->cursor_y;
    if (is_after_text && tty->cursor_x > 0 && tty->output.cur > 0 &&
        tty->output.data[tty->output.cur - 1] == ' ') {
        --tty->output.cur;
        tty->real_cursor_x = --tty->cursor_x;
    }
    sync_cursor(tty);
    append_capability(tty, tty->can.clear_line_end);
}

// Without can.move_to, the cursor can only move from a known place, so assume the top left corner.
static void forget_cursor(tty_console_data* tty)
{
    tty->real_cursor_x = tty->real_cursor_y = tty->can.move_to ? -1 : 0;
}

void tty_write_foreign_text(const console* c, const char* text, int length)
{
    tty_console_data* tty = tty_data(c);
    tty->output.append(text, length);
    forget_cursor(tty);
    flush(tty);
}

// ---- Taking the terminal and giving it back

// Sends SEQUENCE, which changes modes: 2004 marks pasted texts (tty_input.cpp), 1036 makes Alt send ESC in xterm.
// Only terminals that use ESC [ get it, because they ignore sequences that they do not know.
static void send_modes(tty_console_data* tty, const char* sequence)
{
    if (tty->can.move_to && std::strncmp(tty->can.move_to, "\033[", 2) == 0)
        append_capability(tty, sequence);
}

void tty_send_init_strings(const console* c)
{
    tty_console_data* tty = tty_data(c);
    for (const char* capability :
         {tty->can.start_motion, tty->can.cursor_normal, tty->can.keypad_on})
        append_capability(tty, capability);
    send_modes(tty, "\033[?2004h\033[?1036s\033[?1036h");
    forget_cursor(tty);
    flush(tty);
}

void tty_send_reset_strings(const console* c)
{
    tty_console_data* tty = tty_data(c);
    send_modes(tty, "\033[?2004l\033[?1036r");
    for (const char* capability :
         {tty->can.keypad_off, tty->can.cursor_normal, tty->can.end_motion})
        append_capability(tty, capability);
    forget_cursor(tty);
    flush(tty);
}

// ---- Bells

static int put_at_once(int character)
{
    put_collected(character);
    flush(current_tty);
    return character;
}

bool tty_visible_bell(device* d)
{
    tty_console_data* tty = tty_data(as<console>(d->console));
    if (!tty->can.visible_bell)
        return false;
    flush(tty);
    current_tty = tty;
    ospeed = short(tty->speed_code);
    // Send each character at once: the string can contain a pause, and the flash must begin before the pause.
    tputs(tty->can.visible_bell, 1, put_at_once);
    return true;
}

void tty_audible_bell(device* d, int volume, int, int)
{
    if (volume == 0)
        return;
    const console* c = as<console>(d->console);
    tty_emit_capability(c, tty_data(c)->can.audible_bell);
    tty_flush_output(c);
}
