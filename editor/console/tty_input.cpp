// Input from terminals: keys, and pasted texts between two escape sequences. Each text becomes one event, so nothing
// in it runs commands.

#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/event.hpp"
#include "console/event_source.hpp"
#include "console/tty_console.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "text/letters.hpp"

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <string_view>
#include <unistd.h>

using std::string_view;

constexpr string_view start_sequence = "\033[200~", end_sequence = "\033[201~";

// Milliseconds to wait for the next byte.
constexpr int short_pause = 50;     // within a letter, or after the end sequence of a pasted text
constexpr int sequence_pause = 500; // after ESC, which a slow connection may separate from the rest
constexpr int text_pause = 5000;    // within a pasted text, which may lack its end

static string_view bytes_read(const tty_console_data* tty)
{
    return {tty->input.data, size_t(tty->input.cur)};
}

// Returns the result of `read', or -1 with EAGAIN if nothing arrives within MILLISECONDS.
static ptrdiff_t read_bytes(tty_console_data* tty, size_t count, int milliseconds)
{
    pollfd watched{tty->infd, POLLIN, 0};
    int ready;
    while ((ready = poll(&watched, 1, milliseconds)) < 0 && errno == EINTR) {
    }
    if (ready <= 0) {
        errno = EAGAIN;
        return -1;
    }
    char bytes[4096];
    ptrdiff_t size = read(tty->infd, bytes, std::min(count, sizeof bytes));
    if (size > 0)
        tty->input.append(bytes, int(size));
    return size;
}

// ---- Pasted texts

static bool text_begins(tty_console_data* tty)
{
    while (tty->input.cur < int(start_sequence.size()) &&
           start_sequence.starts_with(bytes_read(tty)) && read_bytes(tty, 1, sequence_pause) > 0) {
    }
    return bytes_read(tty).starts_with(start_sequence);
}

// Removes all start and end sequences. Restores newlines, which terminals send as RET.
static std::string clean_text(string_view bytes)
{
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        string_view rest = bytes.substr(i);
        if (rest.starts_with(start_sequence) || rest.starts_with(end_sequence))
            i += end_sequence.size() - 1;
        else if (!rest.starts_with("\r\n"))
            text += rest[0] == '\r' ? '\n' : rest[0];
    }
    return text;
}

static std::string read_text(tty_console_data* tty)
{
    bool has_end = false;
    int searched = 0;
    do {
        has_end =
            has_end || bytes_read(tty).find(end_sequence, size_t(searched)) != string_view::npos;
        searched = std::max(0, tty->input.cur - int(end_sequence.size()));
    } while (read_bytes(tty, SIZE_MAX, has_end ? short_pause : text_pause) > 0);
    string_view bytes = bytes_read(tty);
    // The text itself may contain end sequences, so the last one counts.
    size_t end = has_end ? bytes.rfind(end_sequence) + end_sequence.size() : bytes.size();
    size_t half_letter = has_end ? 0 : size_t(size_of_begun_letter(bytes));
    std::string text = clean_text(bytes.substr(0, end - half_letter));
    dynarr_delete_range(&tty->input, 0, int(end));
    return text;
}

static void take_text(event* e, console* c)
{
    std::string text = read_text(tty_data(c));
    e->type_code = event_type_code::misc_user;
    e->channel = to_lisp(c);
    e->misc_user = {intern_zstring("insert-pasted-text"),
                    string_from_bytes(text.data(), int(text.size()))};
}

// ---- Keys

static void take_key(event* e, console* c)
{
    tty_console_data* tty = tty_data(c);
    auto byte = (unsigned char)tty->input[0];
    dynarr_delete_range(&tty->input, 0, 1);
    // If line editing erases with ^H, the terminal's Backspace key sends that instead of DEL.
    if (byte == '\b' && tty->has_saved_modes && tty->saved_modes.c_cc[VERASE] == '\b')
        byte = 0177;
    byte_to_key_event(byte, e, c, true);
}

static void delete_console_without_input(Lisp_Object console)
{
    console_io_error_delete(console);
}

// Reads the first byte of a key, or the next byte of a letter that has begun. Returns false if there is none.
static bool read_byte(console* c)
{
    ptrdiff_t count = read_bytes(tty_data(c), 1, tty_data(c)->input.cur > 0 ? short_pause : 0);
    // After EAGAIN (there is no input) and EINTR (a signal arrived), the terminal can still be read.
    if (count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR)) {
        // Delete the console later: the event source is still using it.
        queue_magic_eval_event(delete_console_without_input, to_lisp(c));
        unwatch_console_input(c);
    }
    return count > 0;
}

bool read_key_event_from_fd(event* e, console* c)
{
    tty_console_data* tty = tty_data(c);
    while ((tty->input.cur == 0 || size_of_begun_letter(bytes_read(tty)) > 0) && read_byte(c)) {
    }
    if (tty->input.cur == 0)
        return false;
    if (text_begins(tty))
        take_text(e, c);
    else
        take_key(e, c);
    return true;
}

// ---- Input that was read already

static console* console_with_key()
{
    console* found = nullptr;
    for_each_console([&](console* c) {
        if (!found && is_tty_console(c) && c->input_watched && tty_data(c)->input.cur > 0)
            found = c;
    });
    return found;
}

bool tty_key_is_read()
{
    return console_with_key() != nullptr;
}

bool take_read_tty_key(event* e)
{
    console* c = console_with_key();
    return c && read_key_event_from_fd(e, c);
}

// ---- Quitting

static bool tty_has_key(const console* c)
{
    return tty_data(c)->input.cur > 0 || has_input(tty_data(c)->infd);
}

// Reads a key for later, or sets quit_flag if it is the quit character. Returns false if there is no key.
static bool defer_key(console* c)
{
    Lisp_Object key = make_event();
    if (!read_key_event_from_fd(as_event(key), c)) {
        deallocate_event(key);
        return false;
    }
    if (is_quit_character(as_event(key))) {
        quit_flag = t;
        deallocate_event(key);
    } else {
        apply_keyboard_translate_table(as_event(key));
        deferred_event_queue.append(key);
    }
    return true;
}

void look_for_quit_on_terminal(console* c)
{
    // The rest of a letter from another terminal comes first: keys must not come between its bytes.
    for (console* begun; (begun = console_with_key()) && begun != c;)
        if (!defer_key(begun))
            return;
    while (quit_flag == nil && tty_has_key(c) && defer_key(c)) {
    }
}

void forget_typed_keys(console* c)
{
    event key;
    do
        clear_event_record(&key);
    while (tty_has_key(c) && read_key_event_from_fd(&key, c));
}
