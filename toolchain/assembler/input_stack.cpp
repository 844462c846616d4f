// Files are read in blocks, but supplied in whole lines: the text after the last newline waits for
// the next block. A suspended input keeps its buffer, since reading will continue there.
#include "input_stack.hpp"

#include "arena.hpp"
#include "conditionals.hpp"
#include "messages.hpp"
#include "options.hpp"
#include "source_file.hpp"

#include <algorithm>
#include <byte_string.hpp>
#include <memory>
#include <utility>
#include <vector>

int macro_nest;

// An input: a file, whose lines are collected in a buffer, or the text of an expansion.
struct input_save {
    // A newline (so that every line follows one), the lines, and a NUL.
    std::unique_ptr<char[]> buffer_start;
    size_t buffer_length = 0;
    char* partial_where = nullptr; // end of the whole lines, where a partial line can begin
    size_t partial_size = 0;
    char save_source = 0; // first byte of the partial line; a NUL replaces it in the buffer

    const char* physical_input_file = nullptr;
    const char* logical_input_file = nullptr;
    unsigned physical_input_line = 0;
    unsigned reading = 0;        // see present_reading()
    int logical_input_line = -1; // -1: none

    int sb_index = -1; // how much of from_sb was read; -1 for a file
    sb from_sb;

    input_file_save file;
    char* saved_position = nullptr; // where the reader stopped
};

static input_save now;
static std::vector<input_save> suspended;

static void grow_buffer(size_t length)
{
    // Room for a partial line and the block read after it.
    std::unique_ptr<char[]> larger(new char[1 + 2 * length + 1]);
    larger[0] = '\n';
    if (now.buffer_start)
        memcpy(larger.get() + 1, now.buffer_start.get() + 1, 2 * now.buffer_length);
    now.buffer_start = std::move(larger);
    now.buffer_length = length;
}

void input_scrub_begin()
{
    now = {};
    grow_buffer(input_file_buffer_size);
    do_scrub_begin();
}

void input_scrub_end()
{
    now = {};
}

static void push(char* position)
{
    now.file = input_file_push();
    now.saved_position = position;
    input_save next;
    next.physical_input_file = now.physical_input_file;
    next.physical_input_line = now.physical_input_line;
    next.reading = now.reading;
    suspended.push_back(std::exchange(now, std::move(next)));
}

// Resumes the suspended input. Returns the end of its buffered lines, or nullptr if no input is
// suspended.
static char* pop(char** start)
{
    if (suspended.empty())
        return nullptr;
    now = std::move(suspended.back());
    suspended.pop_back();
    input_file_pop(std::move(now.file));
    *start = now.saved_position;
    return now.partial_where;
}

char* input_scrub_new_file(const char* name)
{
    input_file_open(name, !flag_no_comments);
    now.physical_input_file = *name ? notes.copy(name) : "{standard input}";
    now.physical_input_line = 0;
    static unsigned readings;
    now.reading = ++readings;
    now.logical_input_file = nullptr;
    now.logical_input_line = -1;
    now.partial_size = 0;
    return now.buffer_start.get() + 1;
}

char* input_scrub_include_file(const char* name, char* position)
{
    auto is_file = [](const input_save& input) { return input.sb_index < 0; };
    if (std::count_if(suspended.begin(), suspended.end(), is_file) >= max_include_nest)
        koda_fatal("include files nested too deeply");
    push(position);
    grow_buffer(input_file_buffer_size);
    return input_scrub_new_file(name);
}

void input_scrub_include_sb(const sb& text, char* position)
{
    if (macro_nest > max_macro_nest)
        koda_fatal("macros nested too deeply");
    ++macro_nest;
    // Messages about the expansion show the line of the macro call.
    const char* logical_file = now.logical_input_file;
    int logical_line = now.logical_input_line;
    push(position);
    now.logical_input_file = logical_file;
    now.logical_input_line = logical_line;
    sb_add_char(now.from_sb, '\n');
    sb_add_sb(now.from_sb, text);
    if (now.from_sb.ptr[now.from_sb.len - 1] != '\n')
        sb_add_char(now.from_sb, '\n');
    sb_terminate(now.from_sb);
    now.sb_index = 1;
}

static char* next_of_expansion(char** start)
{
    if (now.sb_index >= now.from_sb.len) {
        cond_finish_check(macro_nest);
        --macro_nest;
        return pop(start);
    }
    *start = now.from_sb.ptr + now.sb_index;
    now.sb_index = now.from_sb.len;
    return now.partial_where = now.from_sb.ptr + now.from_sb.len;
}

char* input_scrub_next_buffer(char** start)
{
    if (now.sb_index >= 0)
        return next_of_expansion(start);

    char* text = now.buffer_start.get() + 1;
    size_t size = now.partial_size;
    if (size > 0) {
        memmove(text, now.partial_where, size);
        text[0] = now.save_source;
    }
    const char* complaint = "Partial line at end of file ignored";
    for (;;) {
        char* end = input_file_give_next_buffer(text + size);
        if (!end) {
            if (size > 0) {
                bump_line_counters();
                koda_warn("%s", complaint);
            }
            now.partial_size = 0;
            return pop(start);
        }
        auto newline = static_cast<char*>(memrchr(text + size, '\n', size_t(end - text) - size));
        if (newline) {
            now.partial_where = newline + 1;
            now.partial_size = size_t(end - now.partial_where);
            now.save_source = std::exchange(*now.partial_where, '\0');
            *start = text;
            return now.partial_where;
        }
        // The line is longer than what was read, so read more of it.
        complaint = "partial line at end of file ignored";
        size = size_t(end - text);
        if (size > now.buffer_length)
            grow_buffer(2 * now.buffer_length);
        text = now.buffer_start.get() + 1;
    }
}

bool input_scrub_leave_include(char** start, char** end)
{
    auto is_file = [](const input_save& input) { return input.sb_index < 0; };
    if (std::count_if(suspended.begin(), suspended.end(), is_file) + is_file(now) < 2)
        return false;
    for (bool left = false; !left; *end = pop(start)) {
        left = is_file(now);
        if (left)
            input_file_close();
        else
            --macro_nest;
    }
    return true;
}

void input_scrub_close()
{
    char* position;
    input_file_close();
    while (pop(&position))
        input_file_close();
    macro_nest = 0;
}

bool seen_at_least_1_file()
{
    return now.physical_input_file != nullptr;
}

void bump_line_counters()
{
    if (now.sb_index >= 0)
        return;
    ++now.physical_input_line;
    if (now.logical_input_line >= 0)
        ++now.logical_input_line;
}

void new_logical_line(const char* name, int line)
{
    if (name)
        now.logical_input_file = notes.copy(name);
    if (line >= 0)
        now.logical_input_line = line;
    else if (line == -2 && now.logical_input_line > 0)
        --now.logical_input_line;
}

unsigned present_reading()
{
    return now.reading;
}

void koda_where(const char** name, unsigned* line)
{
    if (now.logical_input_file && now.logical_input_line >= 0) {
        *name = now.logical_input_file;
        *line = unsigned(now.logical_input_line);
    } else {
        *name = now.physical_input_file;
        *line = now.physical_input_file ? now.physical_input_line : 0;
    }
}
