// What terminals send: keys, and pasted texts between two signs. Each such text becomes one event, so nothing in it
// is taken for keys, whatever it contains and whoever reads.
//
// The quit character comes as a signal, also that of a text: it counts as typed only where no text is on its way.

#include "console/command_loop.hpp"
#include "console/console.hpp"
#include "console/event.hpp"
#include "console/event_source.hpp"
#include "console/tty_console.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "text/letters.hpp"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <poll.h>
#include <string_view>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>

using std::string_view;

constexpr string_view beginning_sign = "\033[200~", end_sign = "\033[201~";
constexpr int moment = 50; // milliseconds: what a terminal sends at once comes with shorter ones
// A text that somebody wants to end, or that was given up, is over when nothing came for so many seconds:
// the sign of its end may be lost.
constexpr int patience = 1;
// When a text goes on after a while, it brings its end or more bytes within so many milliseconds. People type fewer,
// even with a key held down.
constexpr std::chrono::milliseconds longest_gap{300};
constexpr int most_typed_in_gap = 40;

static string_view bytes_of(const tty_input& input)
{
    return {input.bytes.data, size_t(input.bytes.cur)};
}

static void append(tty_input* input, string_view text)
{
    input->bytes.append(text.data(), int(text.size()));
}

static time_t seconds_now()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

static bool was_silent(const tty_input& input)
{
    return seconds_now() - input.last_read > patience;
}

static tty_input* controlling_input()
{
    return controlling_console_is_live()
               ? &tty_data(as<console>(controlling_terminal_console))->input
               : nullptr;
}

void tty_prepare_input(tty_console_data* tty)
{
    dynarr_grow_to(&tty->input.bytes, 2 * int(beginning_sign.size())); // for `forget_typed_keys'
}

// ---- Reading

struct reading {
    tty_input* input;
    explicit reading(tty_input* input) : input(input) { input->is_being_read = true; }
    ~reading() { input->is_being_read = false; }
};

// Returns what `read' does, and -1 with EAGAIN if nothing comes within MILLISECONDS.
static ptrdiff_t read_bytes(tty_input* input, int descriptor, size_t count, int milliseconds)
{
    pollfd watched{descriptor, POLLIN, 0};
    int ready;
    while ((ready = poll(&watched, 1, milliseconds)) < 0 && errno == EINTR) {
    }
    if (ready <= 0) {
        errno = EAGAIN;
        return -1;
    }
    char bytes[4096];
    ptrdiff_t size = read(descriptor, bytes, std::min(count, sizeof bytes));
    if (size > 0) {
        append(input, {bytes, size_t(size)});
        input->last_read = seconds_now();
    }
    return size;
}

// There is a byte. What else is read for this are keys. ESC may be typed alone, but hardly with what follows in the
// sign: then the rest is on its way, even if a slow connection has divided it. It may have divided it right behind ESC,
// which is a key by now, and does nothing in front of a text. But people type ESC and [ one by one, too, when they write
// codes of terminals. Then the next key comes later than the rest of a sign.
static bool text_begins(tty_input* input, int descriptor)
{
    bool is_behind_escape =
        input->is_behind_escape && bytes_of(*input).starts_with(beginning_sign[1]);
    if (is_behind_escape)
        dynarr_insert_range(&input->bytes, beginning_sign.data(), 1, 0);
    while (input->bytes.cur < int(beginning_sign.size()) &&
           beginning_sign.starts_with(bytes_of(*input)) &&
           read_bytes(input, descriptor, 1,
                      input->bytes.cur > 1 && !is_behind_escape ? 1000 * patience : moment) > 0) {
    }
    if (!bytes_of(*input).starts_with(beginning_sign)) {
        if (is_behind_escape)
            dynarr_delete_range(&input->bytes, 0, 1);
        return false;
    }
    input->is_pasting = true;
    input->is_unwanted = input->is_behind_escape = false;
    input->searched = int(beginning_sign.size());
    if (input == controlling_input() && fake_quit_char_pending) { // it was in the text
        fake_quit_char_pending = 0;
        quit_flag = nil;
    }
    return true;
}

// The text may hold the sign of its end, too. It has ended when nothing follows that.
static bool text_has_ended(const console* c, int descriptor)
{
    tty_input* input = &tty_data(c)->input;
    for (;;) {
        bool has_sign =
            bytes_of(*input).find(end_sign, size_t(input->searched)) != string_view::npos;
        if (!has_sign)
            input->searched =
                std::max(input->searched, input->bytes.cur - int(end_sign.size()) + 1);
        if (input->bytes.cur > most_positive_integer) {
            if (!input->is_unwanted)
                queue_misc_user_event(to_lisp(c), intern_zstring("error"),
                                      string_from_zstring("maximum buffer size exceeded"));
            input->is_unwanted = true;
            input->bytes.cur = input->searched = int(beginning_sign.size());
        }
        if (read_bytes(input, descriptor, SIZE_MAX, has_sign ? moment : 0) <= 0)
            return has_sign;
    }
}

// REST begins where a text ends. Says whether nothing but text was typed until the next one was pasted.
static bool text_leads_to_next(string_view rest)
{
    rest.remove_prefix(end_sign.size());
    auto is_command = [](char c) { return c != '\r' && ((unsigned char)c < ' ' || c == 0177); };
    auto typed_end = std::find_if(rest.begin(), rest.end(), is_command);
    return rest.substr(size_t(typed_end - rest.begin())).starts_with(beginning_sign);
}

// Leaves out the signs between texts that came together, also with what was typed between them, as a slow connection
// brings them. Puts newlines where terminals send the key RET. Returns the new size.
static int clean_text(char* text, int size)
{
    char* end = text;
    bool is_typed = false;
    for (int i = 0; i < size; ++i) {
        string_view rest{text + i, size_t(size - i)};
        if (rest.starts_with(end_sign) && text_leads_to_next(rest)) {
            is_typed = true;
            i += int(end_sign.size()) - 1;
        } else if (is_typed && rest.starts_with(beginning_sign)) {
            is_typed = false;
            i += int(beginning_sign.size()) - 1;
        } else if (!rest.starts_with("\r\n")) {
            *end++ = rest[0] == '\r' ? '\n' : rest[0];
        }
    }
    return int(end - text);
}

// The text ends at END; what is read next begins at NEXT.
static bool take_text(event* e, console* c, int end, int next)
{
    tty_input* input = &tty_data(c)->input;
    int start = int(beginning_sign.size());
    bool is_wanted = !input->is_unwanted;
    if (is_wanted) {
        char* text = input->bytes.data + start;
        e->type_code = event_type_code::misc_user;
        e->channel = to_lisp(c);
        e->misc_user = {intern_zstring("insert-pasted-text"),
                        string_from_bytes(text, clean_text(text, end - start))};
    }
    dynarr_delete_range(&input->bytes, 0, next);
    input->is_pasting = false;
    return is_wanted;
}

// ---- Keys

static bool has_key(const tty_input& input)
{
    return input.bytes.cur > 0 && !input.is_pasting;
}

static void delete_console_without_input(Lisp_Object console)
{
    console_io_error_delete(console);
}

// Not here and now: the source is still at work with the console.
static void delete_console_later(console* c)
{
    queue_magic_eval_event(delete_console_without_input, to_lisp(c));
    unwatch_console_input(c);
}

// Says whether a read that returned COUNT has found the terminal gone. Otherwise another program took what was there, or
// made the terminal non-blocking. Or the editor was stopped here: when it goes on, it has to see to its terminal first.
static bool terminal_is_gone(ptrdiff_t count)
{
    return count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR);
}

// The keys of a letter follow each other: those of somebody else between them would be a command between its halves,
// at which undoing ends. Returns false if the terminal is gone, and the rest with it.
static bool read_rest_of_letter(tty_input* input, int descriptor)
{
    while (size_of_begun_letter(bytes_of(*input)) > 0) {
        ptrdiff_t count = read_bytes(input, descriptor, 1, 0);
        if (count <= 0)
            return !terminal_is_gone(count);
    }
    return true;
}

static void take_key(event* e, console* c)
{
    const tty_console_data* tty = tty_data(c);
    auto byte = (unsigned char)tty->input.bytes[0];
    dynarr_delete_range(&tty_data(c)->input.bytes, 0, 1);
    tty_data(c)->input.is_behind_escape = byte == beginning_sign[0] && !has_key(tty->input);
    // What the terminal's own line editing takes for the Backspace key is that key here, too.
    if (byte == '\b' && tty->has_saved_modes && tty->saved_modes.c_cc[VERASE] == '\b')
        byte = 0177;
    byte_to_key_event(byte, e, c, true);
}

bool read_key_event_from_fd(event* e, console* c, int descriptor)
{
    tty_input* input = &tty_data(c)->input;
    reading mark(input);
    if (input->is_pasting && input->is_unwanted && was_silent(*input)) {
        input->is_pasting = false;
        input->bytes.clear();
    }
    bool text_was_silent = input->is_pasting && was_silent(*input);
    int size = input->bytes.cur;
    if (!has_key(*input)) {
        ptrdiff_t count = read_bytes(input, descriptor, 1, 0);
        if (terminal_is_gone(count))
            delete_console_later(c);
        if (count <= 0)
            return false;
    }
    if (input->is_pasting || text_begins(input, descriptor)) {
        // A slow connection may bring a text in small parts, and the first one alone looks like typed keys.
        if (text_was_silent)
            std::this_thread::sleep_for(longest_gap);
        bool has_ended = text_has_ended(c, descriptor);
        // A connection may break within a text while the terminal stays, for the next connection. Then the sign of the
        // end never comes, and what comes after a while was typed, or is another text.
        if (text_was_silent && !input->is_unwanted) {
            string_view text = bytes_of(*input).substr(0, size_t(size)),
                        rest = bytes_of(*input).substr(size_t(size));
            if (rest.starts_with(beginning_sign) ||
                (!has_ended && rest.size() <= most_typed_in_gap))
                return take_text(e, c, size - size_of_begun_letter(text), size);
        }
        if (!has_ended)
            return false;
        int end = int(bytes_of(*input).rfind(end_sign));
        return take_text(e, c, end, end + int(end_sign.size()));
    }
    if (!read_rest_of_letter(input, descriptor)) {
        input->bytes.clear(); // half a letter would spoil the text
        delete_console_later(c);
        return false;
    }
    take_key(e, c);
    return true;
}

// ---- Keys that were read with others

static console* console_with_key()
{
    console* found = nullptr;
    for_each_console([&](console* c) {
        if (!found && is_tty_console(c) && c->input_watched && has_key(tty_data(c)->input))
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
    return c && read_key_event_from_fd(e, c, console_input_descriptor(c));
}

// ---- Quitting

void look_for_quit_on_terminal(console* c)
{
    int descriptor = console_input_descriptor(c);
    // What was typed right behind other keys is a key as they are.
    if (descriptor < 0 || command_has_just_begun())
        return;
    // What stands behind the quit character waits until that has had its effect.
    while (quit_flag == nil && (has_input(descriptor) || tty_key_is_read())) {
        Lisp_Object key = make_event();
        if (!read_key_event_from_fd(as_event(key), c, descriptor)) {
            deallocate_event(key);
            return;
        }
        bool quits = is_quit_character(as_event(key));
        if (quits) {
            quit_flag = t;
            quitting_console = to_lisp(c);
        }
        // While somebody else's command runs, it also gives up what was typed here before.
        if (quits && to_lisp(c) == selected_console_value) {
            deallocate_event(key);
        } else {
            // If it has ended no command, it is read again from this queue: behind these.
            apply_keyboard_translate_table(as_event(key));
            deferred_event_queue.append(key);
        }
    }
}

void tty_forget_pasted_text(const console* c)
{
    if (c && is_tty_console(c) && tty_data(c)->input.is_pasting)
        tty_data(c)->input.is_unwanted = true;
}

bool quit_character_is_pasted()
{
    const tty_input* input = controlling_input();
    return input && input->is_pasting && !was_silent(*input);
}

bool quit_character_is_typed()
{
    tty_input* input = controlling_input();
    if (!input)
        return true;
    const console* c = as<console>(controlling_terminal_console);
    reading mark(input);
    int descriptor = console_input_descriptor(c);
    tty_forget_pasted_text(c);
    // The signal may come a bit before what stands around it can be read.
    return input->is_pasting || (!has_key(*input) && read_bytes(input, descriptor, 1, 2) <= 0) ||
           !text_begins(input, descriptor);
}

// A signal handler calls this, too: it allocates nothing.
void forget_typed_keys()
{
    tty_input* input = controlling_input();
    if (!input || input->is_being_read)
        return;
    bool is_pasting = input->is_pasting;
    size_t matched = 0; // of the sign that comes next
    auto sign = [&] { return is_pasting ? end_sign : beginning_sign; };
    auto follow = [&](string_view bytes) {
        for (char byte : bytes) {
            matched = byte == sign()[matched] ? matched + 1 : byte == '\033';
            if (matched == sign().size()) {
                is_pasting = !is_pasting;
                matched = 0;
            }
        }
    };
    follow(bytes_of(*input).substr(is_pasting ? beginning_sign.size() : 0));
    int descriptor = console_input_descriptor(as<console>(controlling_terminal_console)),
        waiting = 0;
    char bytes[256];
    while (ioctl(descriptor, FIONREAD, &waiting) == 0 && waiting > 0) {
        ptrdiff_t count = read(descriptor, bytes, std::min(size_t(waiting), sizeof bytes));
        if (count <= 0)
            break;
        follow({bytes, size_t(count)});
    }
    // The rest of a text is still to come.
    input->bytes.clear();
    if (is_pasting)
        append(input, beginning_sign);
    if (is_pasting || matched > 1) // ESC alone is a key
        append(input, sign().substr(0, matched));
    input->searched = int(beginning_sign.size());
    input->is_pasting = input->is_unwanted = is_pasting;
    input->last_read = seconds_now();
}
