#include "core/allocate.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"
#include "lisp/catch.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/changes.hpp"
#include "text/excursions.hpp"
#include "text/letters.hpp"
#include "text/marker.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <unistd.h>

static Lisp_Object after_insert_functions;

static constinit struct {
    symbol_global insert_file_contents{"insert-file-contents"}, file_error{"file-error"},
        format_decode{"format-decode"}, compute_truename{"compute-buffer-file-truename"};
} symbols;

constexpr int block_size = 65536;

struct file_read {
    buffer* b;
    Lisp_Object filename;
    bool visit, replace;
    Lisp_Object start, end; // of the part wanted, or nil
    struct stat status = {};
    int open_error = 0; // the errno value if it could not be opened
    bool regular = true;
    int inserted = 0;

    int flags() const { return visit ? insert_no_lock : 0; }
};

[[noreturn]] static void signal_read_error(const file_read& file)
{
    signal_error_formatted("IO error reading %s: %s", name_text(file.filename),
                           std::strerror(errno));
}

// ---- Keeping what the buffer and the file have in common

struct common_text {
    int head, tail;
};

static size_t equal_bytes_forward(text_run text, const unsigned char* bytes)
{
    return size_t(std::mismatch(text.begin(), text.end(), bytes).first - text.begin());
}
static size_t equal_bytes_backward(text_run text, const unsigned char* bytes_end)
{
    auto result = std::mismatch(text.rbegin(), text.rend(), std::reverse_iterator(bytes_end));
    return size_t(result.first - text.rbegin());
}

// Compares the text in [FROM, TO) with the SIZE bytes of the file.
static common_text compare_with_file(const file_read& file, int descriptor, int from, int to,
                                     int size)
{
    const buffer* b = file.b;
    int changes = b->text->modify_count, shorter = std::min(size, to - from);
    auto block = std::make_unique<unsigned char[]>(block_size);
    common_text common{0, 0};
    // The quit check may run Lisp that changes the text. Then the counts found so far are wrong.
    auto changed = [&] {
        quit_check();
        return !b->live() || b->text->modify_count != changes;
    };
    auto read_block = [&](int length, int offset) {
        for (int got = 0; got < length;) {
            ssize_t count =
                pread(descriptor, block.get() + got, size_t(length - got), offset + got);
            if (count == 0)
                errno = EIO; // the file has shrunk
            if (count <= 0 && errno != EINTR)
                signal_read_error(file);
            got += int(std::max<ssize_t>(count, 0));
        }
    };
    while (common.head < shorter) {
        if (changed())
            return {0, 0};
        int length = std::min(shorter - common.head, block_size), start = from + common.head;
        read_block(length, common.head);
        auto [first, second] = runs_between(b, start, start + length);
        size_t equal = equal_bytes_forward(first, block.get());
        if (equal == first.size())
            equal += equal_bytes_forward(second, block.get() + equal);
        common.head += int(equal);
        if (int(equal) < length)
            break;
    }
    // A byte cannot belong to both the head and the tail.
    int rest = shorter - common.head;
    while (common.tail < rest) {
        if (changed())
            return {0, 0};
        int length = std::min(rest - common.tail, block_size), end = to - common.tail;
        read_block(length, size - common.tail - length);
        auto [first, second] = runs_between(b, end - length, end);
        size_t equal = equal_bytes_backward(second, block.get() + length);
        if (equal == second.size())
            equal += equal_bytes_backward(first, block.get() + first.size());
        common.tail += int(equal);
        if (int(equal) < length)
            break;
    }
    return common;
}

// Returns how many of the SIZE bytes after FROM form whole letters. The caller deletes the text
// after them, and must not delete only a part of a letter.
static int size_of_head_letters(const buffer* b, int from, int size)
{
    char last[longest_letter];
    int count = std::min(size, longest_letter), end = from + size;
    copy_text(b, end - count, end, last);
    return size - size_of_begun_letter({last, size_t(count)});
}

static Lisp_Object restore_point(Lisp_Object place)
{
    const marker* m = as<marker>(place);
    if (m->owner && m->owner->live())
        goto_char(place, buffer_to_lisp(m->owner));
    return set_marker(place, nil, nil);
}

// Keeps the beginning and the end that the text has in common with the file. Deletes the text between them, and
// moves point there. Sets START and END to the part of the file that must be inserted there.
static void delete_differing_text(file_read& file, int descriptor, int size, int* start, int* end)
{
    buffer* b = file.b;
    int from = b->begv_char, to = b->zv_char;
    common_text common = compare_with_file(file, descriptor, from, to, size);
    if (!b->live())
        return;
    common.head = size_of_head_letters(b, from, common.head);
    from = std::clamp(from + common.head, b->begv_char, b->zv_char);
    to = std::clamp(to - common.tail, from, b->zv_char);
    delete_text_range(b, from, to, file.flags());
    if (b->live())
        move_buffer_point(b, std::clamp(from, b->begv_char, b->zv_char));
    *start = common.head;
    *end = size - common.tail;
}

// ---- Reading

// LENGTH -1 means up to the end of the file.
static void insert_from(file_read& file, int descriptor, int length)
{
    buffer* b = file.b;
    int position = b->point_char;
    auto block = std::make_unique<unsigned char[]>(block_size);
    while (length != 0 && b->live()) {
        int wanted = length < 0 ? block_size : std::min(length, block_size);
        ptrdiff_t count = read_allowing_quit(descriptor, block.get(), size_t(wanted));
        if (count < 0)
            signal_read_error(file);
        if (count == 0)
            return;
        position = std::min(position, b->zv_char);
        int inserted = insert_bytes_at(b, position, block.get(), int(count), file.flags());
        position += inserted;
        file.inserted += inserted;
        if (length > 0)
            length -= int(count);
    }
}

static void read_file(file_read& file)
{
    const char* path = name_text(file.filename);
    struct stat& status = file.status;
    bool exists = os_stat(path, &status) == 0;
    if (exists && !S_ISREG(status.st_mode)) {
        file.regular = false;
        return;
    }
    owned_descriptor descriptor(exists ? os_open(path, O_RDONLY | O_NONBLOCK | O_NOCTTY) : -1);
    if (descriptor < 0) {
        file.open_error = errno;
        return;
    }
    fstat(descriptor, &status); // again: the file may have been replaced since os_stat()
    if (status.st_size < 0)
        signal_error_formatted("File size is negative");
    if ((file.end == nil || file.replace) && status.st_size > most_positive_integer)
        signal_error_formatted("maximum buffer size exceeded");

    int start = file.start == nil ? 0 : unbox_int(file.start);
    int end = file.end == nil ? int(status.st_size) : unbox_int(file.end);
    if (file.replace)
        delete_differing_text(file, descriptor, int(status.st_size), &start, &end);
    if (start != 0 && lseek(descriptor, start, SEEK_SET) < 0)
        signal_file_error_errno("Setting file position", list_of_one(file.filename));
    // Files in /proc seem to be empty, but can be read.
    bool to_end = end < start || (file.end == nil && status.st_size == 0);
    insert_from(file, descriptor, to_end ? -1 : end - start);
}

// ---- After reading

static bool is_defined(Lisp_Object function)
{
    return as_symbol(function).function != unbound_marker;
}

static uint64_t digest_of_text(const buffer* b)
{
    text_digest digest;
    auto [first, second] = runs_between(b, b->begv_char, b->zv_char);
    for (text_run run : {first, second})
        digest.add(reinterpret_cast<const char*>(run.data()), run.size());
    return digest.result();
}

static void begin_visit(const file_read& file)
{
    buffer* b = file.b;
    if (file.regular && !file.open_error)
        note_visited_file(b, name_text(file.filename), file.status, digest_of_text(b));
    else
        b->visited = {file.open_error ? visited_file::no_file : visited_file::nothing};
    b->file_name = file.filename;
    if (is_defined(symbols.compute_truename))
        call_lisp_1(symbols.compute_truename, to_lisp(b));
}

// Marks the buffer as unmodified. Deletes its undo records, except with REPLACE: then undo can restore the old text.
static void note_unmodified(const file_read& file, bool unlock)
{
    buffer* b = file.b;
    if (file.replace)
        undo_forget_saved_states(b); // or undo could wrongly mark the buffer as unmodified
    else if (b->undo_list != t)
        b->undo_list = nil;
    b->text->save_count = b->autosave_modify_count = b->text->modify_count;
    b->saved_size = box_int(b->text->end_char - 1);
    b->auto_save_begins_anew = false;
    if (!unlock)
        return;
    if (b->file_truename != nil)
        release_file_lock(b->file_truename);
    release_file_lock(file.filename);
}

static Lisp_Object signal_not_regular(const file_read& file)
{
    return signal(symbols.file_error,
                  list_of_two(string_from_zstring("not a regular file"), file.filename));
}
static void signal_not_found(const file_read& file)
{
    errno = file.open_error;
    signal_file_error_errno("Opening input file", list_of_one(file.filename));
}

// Calls the functions that decode the inserted text. With REPLACE, they get all accessible text, not only the inserted
// part.
static void decode_text(file_read& file)
{
    buffer* b = file.b;
    int length = file.inserted, size = 0, changes = 0;
    if (file.replace && b->live()) {
        move_buffer_point(b, b->begv_char);
        length = size = b->zv_char - b->begv_char;
        changes = b->text->modify_count;
    }
    if (length > 0 && is_defined(symbols.format_decode)) {
        Lisp_Object value =
            call_lisp_3(symbols.format_decode, nil, box_int(length), box_bool(file.visit));
        check_integer(value);
        length = unbox_int(value);
    }
    Lisp_Object functions = length > 0 ? after_insert_functions : nil;
    gc_protect guard(functions);
    for (; is_cons(functions); functions = cdr_of(functions)) {
        Lisp_Object value = call_lisp_1(car_of(functions), box_int(length));
        if (value != nil) {
            check_natnum(value);
            length = unbox_int(value);
        }
        quit_check();
    }
    bool stays = file.replace && length == size && b->live() && b->text->modify_count == changes;
    if (!stays)
        file.inserted = length;
}

// (insert-file-contents-internal FILENAME &optional VISIT START END REPLACE)
// Insert the contents of the file FILENAME after point.
// Return its absolute name and the number of characters inserted. With VISIT,
// the buffer visits the file from now on and counts as saved, even if there is no
// such file and an error is signalled. START and END say which part of the file to
// insert, in bytes from its beginning. With REPLACE, the contents replace the
// accessible text, except for what both have in common at the beginning and at
// the end.
static Lisp_Object insert_file_contents_internal(Lisp_Object filename, Lisp_Object visit,
                                                 Lisp_Object start, Lisp_Object end,
                                                 Lisp_Object replace)
{
    buffer* b = current_buffer_record;
    if (b->base_buffer && visit != nil)
        signal_error_formatted("Cannot do file visiting in an indirect buffer");
    check_string(filename);
    Lisp_Object buffer = to_lisp(b), value = nil;
    file_read file{b, filename, visit != nil, replace != nil, start, end};
    gc_protect guard(buffer, value, file.filename);
    int depth = binding_depth();
    // An error in a change hook must not prevent reading: the user may need this file to correct the hook.
    if (file.visit || file.replace)
        bind_hook_veto(hook_veto::none);
    if (file.replace)
        push_unwind_handler(restore_point, copy_marker(b->point_marker, nil));
    int group = file.replace ? open_change_group(b, 1, b->text->end_char)
                             : open_change_group(b, b->point_char, b->point_char);
    file.filename = expand_file_name(filename);
    auto handled = ask_file_name_handler(symbols.insert_file_contents, {file.filename},
                                         file.filename, visit, start, end, replace);
    if (handled) {
        value = *handled;
    } else {
        if (file.visit && (start != nil || end != nil))
            signal_error_formatted("Attempt to visit less than an entire file");
        if (start != nil)
            check_integer(start);
        if (end != nil)
            check_integer(end);
        read_file(file);
        if (!file.visit && file.open_error)
            signal_not_found(file);
    }
    close_change_group(b, group);
    if (!file.regular && !file.visit)
        return signal_not_regular(file);
    if (file.visit && b->live()) {
        if (!handled)
            begin_visit(file);
        note_unmodified(file, value == nil);
        if (!file.regular)
            return signal_not_regular(file);
        if (handled && b->visited.known == visited_file::no_file)
            file.open_error = ENOENT;
        if (file.open_error)
            signal_not_found(file);
    }
    if (!handled)
        decode_text(file);
    if (file.visit && b->live() && is_modified(b))
        note_unmodified(file, value == nil);
    unwind_to_depth(depth);
    return value != nil ? value : list_of_two(file.filename, box_int(file.inserted));
}

constinit primitive reading_primitives[] = {
    {"insert-file-contents-internal", insert_file_contents_internal, required(1)},
};

constinit forwarded_variable reading_variables[] = {
    // Functions that change text after a file was inserted.
    // Each is called with point before the text and gets its length. It returns
    // the new length, or nil if that is the same.
    {"after-insert-file-functions", after_insert_functions},
};

void define_reading_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(reading_primitives);
}

void define_reading_variables()
{
    after_insert_functions = nil;
    define_forwarded_variables(reading_variables);
}
