#include "core/allocate.hpp"
#include "core/equality.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "lisp/bindings.hpp"
#include "lisp/catch.hpp"
#include "system/output_file.hpp"
#include "system/start_up_steps.hpp"
#include "text/positions.hpp"
#include "text/text.hpp"
#include "text/undo.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

bool auto_saving_in_progress;
static Lisp_Object annotate_functions, annotations_so_far, auto_save_file_format, vms_stmlf_recfm;

static constinit struct {
    symbol_global write_region{"write-region"}, kill_buffer{"kill-buffer"},
        format_annotate_function{"format-annotate-function"};
} symbols;

// (car-less-than-car A B)
// Return t if the car of A is less than the car of B.
// Both cars are numbers.
static Lisp_Object car_less_than_car(Lisp_Object a, Lisp_Object b)
{
    return box_bool(arith_compare(car(a), car(b), comparison::less));
}

// (cdr-less-than-cdr A B)
// Return t if the cdr of A is less than the cdr of B.
// Both cdrs are numbers.
static Lisp_Object cdr_less_than_cdr(Lisp_Object a, Lisp_Object b)
{
    return box_bool(arith_compare(cdr(a), cdr(b), comparison::less));
}

// ---- What is written

// START is a string to write, or the position in the current buffer where the text to write begins.
struct written_text {
    Lisp_Object start, end;
    Lisp_Object annotations; // ((POSITION . TEXT) ...): TEXT goes before POSITION
};

static void annotate(written_text& text, Lisp_Object function, Lisp_Object format)
{
    const buffer* before = current_buffer_record;
    annotations_so_far = text.annotations;
    Lisp_Object found = format == nil ? call_lisp_2(function, text.start, text.end)
                                      : call_lisp_3(function, format, text.start, text.end);
    if (current_buffer_record != before) {
        text.start = box_int(current_buffer_record->begv_char);
        text.end = box_int(current_buffer_record->zv_char);
        text.annotations = nil;
    }
    length(found); // signals an error unless it is a sequence
    auto order = [](Lisp_Object later, Lisp_Object earlier, Lisp_Object) {
        return car_less_than_car(later, earlier) == nil ? -1 : 1;
    };
    text.annotations = merge_sorted_lists(text.annotations, found, nil, order);
}

// For auto-saving: if FUNCTION fails, the text is still written, without FUNCTION's annotations.
static void annotate_unless_error(written_text& text, Lisp_Object function)
{
    Lisp_Object original = current_buffer();
    gc_protect guard(original);
    bool failed;
    call_with_every_error_caught(
        [&] {
            annotate(text, function, nil);
            return nil;
        },
        &failed);
    if (failed)
        set_buffer_if_live(original);
}

// An annotation function may make another buffer current. Then that buffer's text is written instead.
static void collect_annotations(written_text& text)
{
    Lisp_Object formats = auto_saving_in_progress && auto_save_file_format != t
                              ? auto_save_file_format
                              : current_buffer_record->file_format;
    Lisp_Object functions = annotate_functions;
    gc_protect guard(formats, functions, text.start, text.end, text.annotations);
    for (; is_cons(functions); functions = cdr_of(functions))
        if (auto_saving_in_progress)
            annotate_unless_error(text, car_of(functions));
        else
            annotate(text, car_of(functions), nil);
    for (; is_cons(formats); formats = cdr_of(formats))
        annotate(text, symbols.format_annotate_function, car_of(formats));
}

// An unwind handler. If an annotation function has made another buffer current, returns to ORIGINAL, and kills the
// other buffer unless it visits a file.
static Lisp_Object leave_annotation_buffer(Lisp_Object original)
{
    if (current_buffer_record == as<buffer>(original))
        return nil;
    Lisp_Object scratch = current_buffer();
    set_buffer_if_live(original);
    if (as<buffer>(scratch)->file_name == nil)
        call_lisp_1(symbols.kill_buffer, scratch);
    return nil;
}

// ---- Writing

// With selective display, a carriage return starts a hidden line. It is written as a newline.
static bool write_run(output_file& output, text_run run, bool selective)
{
    if (!selective)
        return output.write(run.data(), run.size());
    for (unsigned char block[65536]; !run.empty();) {
        text_run part = run.first(std::min(run.size(), sizeof block));
        std::replace_copy(part.begin(), part.end(), block, (unsigned char)'\r',
                          (unsigned char)'\n');
        if (!output.write(block, part.size()))
            return false;
        run = run.subspan(part.size());
    }
    return true;
}

static bool write_part(output_file& output, const written_text& text, int from, int to)
{
    if (is_string(text.start))
        return output.write(as_string(text.start).data + from, size_t(to - from));
    const buffer* b = current_buffer_record;
    bool selective = b->selective_display == t;
    auto [first, second] = runs_between(b, from, to);
    return write_run(output, first, selective) && write_run(output, second, selective);
}

// Must not run Lisp code, which could move the text in memory while it is being written.
static bool write_text(output_file& output, const written_text& text)
{
    int from = 0, to;
    if (is_string(text.start)) {
        to = as_string(text.start).size;
    } else {
        // Lisp code may have deleted text since the positions were computed.
        int last = current_buffer_record->text->end_char;
        from = std::min(unbox_int(text.start), last);
        to = std::clamp(unbox_int(text.end), from, last);
    }
    if (!output.make_room(to - from))
        return false;
    for (Lisp_Object tail = text.annotations; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (!is_cons(entry) || !is_integer(car_of(entry)) || unbox_int(car_of(entry)) > to)
            break;
        int next = std::max(from, unbox_int(car_of(entry)));
        if (!write_part(output, text, from, next))
            return false;
        from = next;
        Lisp_Object inserted = cdr_of(entry);
        if (is_string(inserted) &&
            !output.write(as_string(inserted).data, size_t(as_string(inserted).size)))
            return false;
    }
    return write_part(output, text, from, to);
}

static void lock_unless_auto_saving(void (*change)(Lisp_Object), Lisp_Object name)
{
    if (!auto_saving_in_progress)
        change(name);
}

// An unwind handler.
static Lisp_Object give_lock_back(Lisp_Object name)
{
    release_file_lock(name);
    return nil;
}

static bool create_output(output_file& output, const char* path, bool visiting)
{
    const buffer* b = current_buffer_record;
    if (!auto_saving_in_progress) {
        bool is_true_name = visiting && is_string(b->file_truename) &&
                            std::strcmp(path, name_text(b->file_truename)) == 0;
        // A file that was deleted gets its old permissions again.
        bool known = is_true_name && S_ISREG(b->visited.mode);
        return output.create(path, known ? int(b->visited.mode & 0777) | 0600 : 0666, is_true_name);
    }
    // Users who cannot read the file must not be able to read its auto-save file.
    owned_descriptor visited(
        is_string(b->file_name) ? os_open(name_text(b->file_name), O_RDONLY | O_NONBLOCK | O_NOCTTY)
                                : -1);
    return output.create_anew(path, visited);
}

static void signal_writing_failed(Lisp_Object filename, int reason)
{
    signal_error_formatted("IO error writing %s: %s", name_text(filename),
                           reason == ESTALE ? "another program has changed the file"
                                            : std::strerror(reason));
}

static void open_output(output_file& output, Lisp_Object filename, bool append, bool visiting,
                        Lisp_Object lock_name)
{
    const char* path = name_text(filename);
    const char* failed = nullptr;
    if (append && output.append_to(path)) {
        if (lseek(output.to(), 0, SEEK_END) < 0)
            failed = "Lseek error";
    } else if (!create_output(output, path, visiting)) {
        failed = "Opening output file";
    }
    if (!failed)
        return;
    int reason = errno;
    lock_unless_auto_saving(release_file_lock, lock_name);
    if (reason == ESTALE)
        signal_writing_failed(filename, reason);
    errno = reason;
    signal_file_error_errno(failed, list_of_one(filename));
}

static void note_saved(buffer* b, Lisp_Object visited)
{
    if (!b->live())
        return;
    b->text->save_count = b->text->modify_count;
    b->saved_size = box_int(b->text->end_char - 1);
    b->auto_save_begins_anew = false;
    b->file_name = visited;
    mark_changed_everywhere(change_kind::modeline);
}

static void note_written(buffer* b, Lisp_Object filename, const struct stat& file,
                         std::optional<uint64_t> digest, Lisp_Object visited)
{
    undo_forget_saved_states(b);
    note_visited_file(b, name_text(filename), file, digest);
    note_saved(b, visited);
}

// After a failed write, the file holds only a part of the text. The next save must not report that as a change by
// others, and undo must not mark older text as saved.
static void note_partly_written(buffer* b, Lisp_Object filename)
{
    undo_forget_saved_states(b);
    struct stat status;
    if (os_stat(name_text(filename), &status) == 0)
        note_visited_file(b, name_text(filename), status);
}

static void report_written_file(Lisp_Object filename, Lisp_Object visit, Lisp_Object visited)
{
    Lisp_Object link = is_string(visit) ? nil : file_symlink_p(filename);
    if (is_string(link))
        echo_message("Wrote %s (symlink to %s)", name_text(filename), name_text(link));
    else
        echo_message("Wrote %s", name_text(visited));
}

// (write-region-internal START END FILENAME &optional APPEND VISIT LOCKNAME)
// Write the text between START and END to FILENAME, and add no final newline.
// START may also be a string to write, or nil for the whole buffer. With APPEND,
// add the text to the end of the file. If VISIT is t, the buffer visits FILENAME
// from now on and counts as saved; if it is a string, it names the file to visit.
// With any other non-nil VISIT, no message is shown. LOCKNAME is the file to lock
// while writing; by default VISIT if it is a string, else FILENAME.
Lisp_Object write_region_internal(Lisp_Object start, Lisp_Object end, Lisp_Object filename,
                                  Lisp_Object append, Lisp_Object visit, Lisp_Object lock_name)
{
    buffer* b = current_buffer_record;
    Lisp_Object original = to_lisp(b);
    int depth = binding_depth();
    bool visiting = visit == t || is_string(visit);
    if (b->base_buffer && visit != nil)
        signal_error_formatted("Cannot do file visiting in an indirect buffer");
    written_text text{start, end, nil};
    if (start != nil && !is_string(start)) {
        int from, to;
        buffer_range_from_args(b, start, end, &from, &to, 0);
        text.start = box_int(from);
        text.end = box_int(to);
    }
    Lisp_Object visited = filename;
    gc_protect guard(original, text.start, text.end, text.annotations, filename, visited,
                     lock_name);
    check_string(filename);
    filename = expand_file_name(filename);
    visited = is_string(visit) ? expand_file_name(visit) : filename;
    if (lock_name == nil)
        lock_name = visited;

    if (auto handled = ask_file_name_handler(symbols.write_region, {filename, visited}, text.start,
                                             text.end, filename, append, visit)) {
        if (visiting)
            note_saved(b, visited);
        return *handled;
    }

    bool unchanged = visiting && verify_visited_file_modtime(original) != nil;
    // If an annotation function fails, give the lock back only if it was taken here. A modified buffer had it before,
    // and must keep it.
    bool has_lock = auto_saving_in_progress || file_locked_p(lock_name) == t;
    lock_unless_auto_saving(take_file_lock_to_write, lock_name);
    if (!has_lock)
        push_unwind_handler(give_lock_back, lock_name);
    if (text.start == nil) {
        text.start = box_int(1);
        text.end = box_int(b->text->end_char);
    }
    push_unwind_handler(leave_annotation_buffer, original);
    collect_annotations(text);

    text_digest digest;
    output_file output;
    if (visiting)
        output.digest = &digest;
    // Let other editors finish writing the file. Then check its date again: it may have changed since the first check.
    owned_descriptor turn(visiting || append != nil ? take_turn(name_text(filename)) : -1);
    if (unchanged && verify_visited_file_modtime(original) == nil)
        signal_writing_failed(filename, ESTALE);
    open_output(output, filename, append != nil, visiting, lock_name);
    errno = 0;
    // A file that is written without a message is usually temporary, and need not be forced to the disk.
    bool quiet = auto_saving_in_progress || (visit != nil && !visiting);
    bool written = write_text(output, text) && output.finish(!quiet);
    int reason = errno;
    turn.close();
    unwind_to_depth(depth);

    if (visiting && written)
        note_written(b, filename, output.written(),
                     append == nil ? std::optional(digest.result()) : std::nullopt, visited);
    else if (visiting && !output.old_text_is_intact()) {
        output.give_up(); // first, because this may change the file's size
        note_partly_written(b, filename);
    }
    lock_unless_auto_saving(release_file_lock, lock_name);
    if (!written) {
        if (reason == EINTR)
            quit_check();
        signal_writing_failed(filename, reason);
    }
    if (!quiet)
        report_written_file(filename, visit, visited);
    return nil;
}

constinit primitive writing_primitives[] = {
    {"car-less-than-car", car_less_than_car},
    {"cdr-less-than-cdr", cdr_less_than_cdr},
    {"write-region-internal", write_region_internal, required(3)},
};

constinit forwarded_variable writing_variables[] = {
    // Functions that add to what `write-region' writes.
    // Each is called with the start and the end of the text and returns a list of
    // pairs (POSITION . STRING), sorted by POSITION: STRING is written before the
    // character at POSITION. A function may also make another buffer current;
    // then the accessible text of that buffer is written, and the buffer is killed
    // unless it visits a file.
    {"write-region-annotate-functions", annotate_functions},
    // While one of `write-region-annotate-functions' runs: what the earlier ones returned.
    {"write-region-annotations-so-far", annotations_so_far},
    // This has no effect. It is here for programs that set it.
    {"vms-stmlf-recfm", vms_stmlf_recfm},
    // The formats of auto-save files. t means those of the buffer.
    {"auto-save-file-format", auto_save_file_format},
};

void define_writing_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(writing_primitives);
}

void define_writing_variables()
{
    annotate_functions = annotations_so_far = vms_stmlf_recfm = nil;
    auto_save_file_format = t;
    define_forwarded_variables(writing_variables);
}
