// Auto-saving: from time to time, changed texts are written to files of their own, which survive a crash.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/quit.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"
#include "system/output_file.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <ctime>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

static Lisp_Object list_file_name;
static bool disable_when_buffer_shrinks;

static constinit struct {
    symbol_global write_region{"write-region"}, lambda{"lambda"}, sleep_for{"sleep-for"},
        auto_save_hook{"auto-save-hook"}, auto_save_error{"auto-save-error"},
        auto_saving{"auto-saving"}, choose_auto_save_file{"choose-auto-save-file"},
        auto_save_notes{"auto-save-notes"};
} symbols;

// After an auto-save that took longer than slow_seconds, the buffer is not auto-saved for pause_seconds.
constexpr int slow_seconds = 60, pause_seconds = 1200;

static int text_size(const buffer* b)
{
    return b->text->end_char - 1;
}
static int saved_size(const buffer* b)
{
    return is_integer(b->saved_size) ? unbox_int(b->saved_size) : 0;
}

// ---- Messages

static void show(const char* format, const buffer* b)
{
    Lisp_Object text =
        b ? format_to_lisp_string(format, as_string(b->name).data) : string_from_zstring(format);
    echo_area_show(selected_frame(), text, symbols.auto_saving);
}

// Gives the user time to read a message.
static void pause_one_second()
{
    if (!gc_in_progress && !noninteractive)
        call_lisp_1(symbols.sleep_for, box_int(1));
}

// Only the message for the FIRST failure blinks for three seconds. On a full disk, saving fails for every buffer, and
// the user would have to wait each time.
static void show_failure(Lisp_Object buffer, bool first)
{
    if (gc_in_progress || preparing_for_armageddon || !as<::buffer>(buffer)->live())
        return;
    echo_area_clear(selected_frame(), symbols.auto_saving, true);
    if (first)
        ding(t, symbols.auto_save_error, nil);
    for (const char* text : {"Auto-saving...error for %s", "Auto-saving...error!for %s",
                             "Auto-saving...error for %s"}) {
        if (!as<::buffer>(buffer)->live())
            return;
        show(text, as<::buffer>(buffer));
        if (!first)
            return;
        pause_one_second();
    }
}

// ---- Which buffers

// When the editor ends, an auto-save file that the user has deleted is written again.
static bool is_missing_at_the_end(Lisp_Object file)
{
    return preparing_for_armageddon && access(name_text(file), F_OK) != 0;
}

// A negative saved size usually turns auto-saving off. But when the text has shrunk a lot, is_postponed() makes the
// size negative so that the next auto-save writes to another file. auto_save_begins_anew marks this case.
static bool needs_auto_save(const buffer* b)
{
    return !b->base_buffer && is_string(b->auto_save_file_name) && is_modified(b) &&
           (saved_size(b) >= 0 || b->auto_save_begins_anew) &&
           (b->autosave_modify_count < b->text->modify_count ||
            is_missing_at_the_end(b->auto_save_file_name));
}

// The user may have deleted text by mistake: then the last auto-save file must stay.
static bool has_shrunk_a_lot(const buffer* b)
{
    return int64_t(saved_size(b)) * 10 > int64_t(text_size(b)) * 13 && saved_size(b) > 5000 &&
           is_string(b->file_name);
}

static bool is_postponed(buffer* b, time_t now, bool no_message)
{
    if (preparing_for_armageddon)
        return false;
    if (b->autosave_failure_time >= 0 && now - b->autosave_failure_time < pause_seconds)
        return true;
    if (no_message || !disable_when_buffer_shrinks || !has_shrunk_a_lot(b))
        return false;
    if (selected_frame_asks()) // the message would hide the question
        return true;
    echo_message("Buffer %s has shrunk a lot; auto save turned off there", as_string(b->name).data);
    b->saved_size = box_int(-1);
    b->auto_save_begins_anew = true;
    pause_one_second();
    return true;
}

// ---- Saving

// Lets the library choose the current buffer's auto-save file, or another one AFTER_FAILURE. Returns false if there is
// none.
static bool choose_auto_save_file(bool after_failure)
{
    if (gc_in_progress || as_symbol(symbols.choose_auto_save_file).function == unbound_marker)
        return false;
    bool failed;
    return call_with_every_error_caught(
               [=] { return call_lisp_1(symbols.choose_auto_save_file, box_bool(after_failure)); },
               &failed) != nil &&
           !failed;
}

// Lets the library choose auto-save files for changed buffers without a file.
static void choose_files_for_notes()
{
    if (gc_in_progress || as_symbol(symbols.auto_save_notes).function == unbound_marker)
        return;
    // `auto-save-notes' changes the current buffer inside `save-excursion', which restores nothing while the editor
    // ends. So restore the buffer here.
    Lisp_Object original = current_buffer();
    gc_protect guard(original);
    bool failed; // ignored: the other buffers are saved in any case
    call_with_every_error_caught([] { return call_lisp_0(symbols.auto_save_notes); }, &failed);
    set_buffer_if_live(original);
}

// If others have changed the visited file, gives the auto-save file an older date. Then a user who recovers the text
// later is asked before overwriting the newer file.
static void date_before_newer_file(const buffer* b)
{
    struct stat file;
    if (!is_string(b->file_name) || visited_file_changed_p() == nil ||
        os_stat(name_text(b->file_name), &file) != 0)
        return;
    timespec dates[] = {{0, UTIME_OMIT}, {file.st_mtime - 1, 0}};
    utimensat(AT_FDCWD, name_text(b->auto_save_file_name), dates, 0);
}

static bool write_auto_save_file()
{
    bool failed;
    call_with_every_error_caught(
        [] {
            write_region_internal(nil, nil, current_buffer_record->auto_save_file_name, nil,
                                  symbols.lambda, nil);
            date_before_newer_file(current_buffer_record);
            return nil;
        },
        &failed);
    return !failed;
}

// Returns false if the text could not be written. Then the next auto-save tries again.
static bool auto_save_buffer(buffer* b, time_t started, bool all_saved)
{
    Lisp_Object saved = to_lisp(b), original = current_buffer();
    gc_protect guard(saved, original);
    make_buffer_current(b);
    // Keep the old auto-save file, which has the longer text: a negative size makes the library choose another file.
    if (disable_when_buffer_shrinks && preparing_for_armageddon && has_shrunk_a_lot(b))
        b->saved_size = box_int(-1);
    choose_auto_save_file(false);
    bool written =
        write_auto_save_file() || (choose_auto_save_file(true) && write_auto_save_file());
    time_t now = std::time(nullptr);
    if (now - started > slow_seconds)
        b->autosave_failure_time = now;
    if (!written)
        show_failure(saved, all_saved);
    set_buffer_if_live(original);
    if (!written || !b->live())
        return written;
    b->autosave_modify_count = b->text->modify_count;
    b->saved_size = box_int(text_size(b));
    b->auto_save_begins_anew = false;
    return true;
}

bool everything_is_auto_saved()
{
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail))
        if (needs_auto_save(as<buffer>(cdr_of(car_of(tail)))))
            return false;
    return true;
}

static bool was_auto_saved(const buffer* b)
{
    return b->text->save_count < b->autosave_modify_count;
}

static void write_or_remove(const std::string& path, const std::string& text)
{
    if (text.empty()) {
        unlink(path.c_str());
        return;
    }
    mkdir(path.substr(0, path.rfind('/')).c_str(), 0700);
    output_file list;
    if (list.create_anew(path.c_str(), -1) && list.write(text.data(), text.size()))
        list.finish(false);
}

// Lists the auto-save files of all modified buffers for the next run of the editor. An entry has two lines: the
// name of the visited file, empty if there is none, and that of the auto-save file.
static void write_list_file(Lisp_Object name)
{
    std::string text;
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail)) {
        const buffer* b = as<buffer>(cdr_of(car_of(tail)));
        if (b->base_buffer || !is_string(b->auto_save_file_name) || !is_modified(b) ||
            !was_auto_saved(b))
            continue;
        std::string file = is_string(b->file_name) ? name_text(b->file_name) : "",
                    saved = name_text(b->auto_save_file_name);
        if ((file + saved).find('\n') == std::string::npos) // else the list could not be read
            text += file + "\n" + saved + "\n";
    }
    write_or_remove(name_text(name), text);
}

// An unwind handler.
static Lisp_Object restore_auto_saving(Lisp_Object saved)
{
    auto_saving_in_progress = saved != nil;
    return nil;
}

static Lisp_Object expanded_list_file_name()
{
    if (!is_string(list_file_name))
        return nil;
    bool failed;
    Lisp_Object name =
        call_with_every_error_caught([] { return expand_file_name(list_file_name); }, &failed);
    return failed || !is_string(name) ? nil : name;
}

// (do-auto-save &optional NO-MESSAGE CURRENT-ONLY)
// Auto-save every buffer that was changed since it was last saved or auto-saved.
// Buffers without an auto-save file are left out. With NO-MESSAGE, only report
// failures; with CURRENT-ONLY, only save the current buffer.
Lisp_Object do_auto_save(Lisp_Object no_message, Lisp_Object current_only)
{
    int depth = binding_depth();
    quit_check_if_signalled();
    push_unwind_handler(restore_quit_flag, quit_flag);
    quit_flag = nil;
    bool quiet = no_message != nil || selected_frame_asks() || preparing_for_armageddon;
    if (!preparing_for_armageddon)
        run_hook_trapping_errors("Error in `auto-save-hook'", symbols.auto_save_hook);
    choose_files_for_notes();
    Lisp_Object list_file = expanded_list_file_name(), buffers = nil;
    gc_protect guard(list_file, buffers);
    push_unwind_handler(restore_auto_saving, box_bool(auto_saving_in_progress));
    auto_saving_in_progress = true;

    const buffer* original = current_buffer_record;
    bool any = false, all_saved = true;
    // Buffers whose files have handlers come last, because these may write to slow remote files.
    for (bool with_handlers : {false, true}) {
        for (buffers = buffer_name_list; is_cons(buffers); buffers = cdr_of(buffers)) {
            buffer* b = as<buffer>(cdr_of(car_of(buffers)));
            time_t started = std::time(nullptr);
            if (!b->live() || (current_only != nil && b != original) || !needs_auto_save(b) ||
                (find_file_name_handler(b->auto_save_file_name, symbols.write_region) != nil) !=
                    with_handlers ||
                is_postponed(b, started, no_message != nil) || !b->live())
                continue;
            if (!any && !quiet)
                show("Auto-saving...", nullptr);
            any = true;
            all_saved &= auto_save_buffer(b, started, all_saved);
        }
    }
    if (any)
        reset_auto_save_keystroke_count();
    if (list_file != nil)
        write_list_file(list_file);
    if (any && all_saved && !quiet &&
        echo_area_clear(selected_frame(), symbols.auto_saving, false) == nil)
        show("Auto-saving...done", nullptr);
    return unwind_to_depth(depth);
}

// ---- The state of one buffer

// (set-buffer-auto-saved)
// Mark the current buffer as auto-saved: it is not auto-saved again until it changes.
static Lisp_Object set_buffer_auto_saved()
{
    buffer* b = current_buffer_record;
    b->autosave_modify_count = b->text->modify_count;
    b->saved_size = box_int(text_size(b));
    b->autosave_failure_time = -1;
    return nil;
}

// (clear-buffer-auto-save-failure)
// End the pause in auto-saving the current buffer, if there is one.
// After an auto-save that took more than a minute, a buffer is not auto-saved for 20 minutes.
static Lisp_Object clear_buffer_auto_save_failure()
{
    current_buffer_record->autosave_failure_time = -1;
    return nil;
}

// (recent-auto-save-p)
// Return t if the current buffer was auto-saved since it was last read or saved.
static Lisp_Object recent_auto_save_p()
{
    return box_bool(was_auto_saved(current_buffer_record));
}

constinit primitive auto_save_primitives[] = {
    {"do-auto-save", do_auto_save, required(0), interactive("")},
    {"set-buffer-auto-saved", set_buffer_auto_saved},
    {"clear-buffer-auto-save-failure", clear_buffer_auto_save_failure},
    {"recent-auto-save-p", recent_auto_save_p},
};

constinit forwarded_variable auto_save_variables[] = {
    // The file that lists all auto-save files, for recovery after a crash; nil means that there is none.
    {"auto-save-list-file-name", list_file_name},
    // *Non-nil means keep the old auto-save file when a buffer has become much smaller.
    // It may hold text that the user deleted by mistake. Later auto-saves write another file.
    {"disable-auto-save-when-buffer-shrinks", disable_when_buffer_shrinks},
};

void define_auto_save_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(auto_save_primitives);
}

void define_auto_save_variables()
{
    list_file_name = nil;
    disable_when_buffer_shrinks = true;
    auto_saving_in_progress = false;
    define_forwarded_variables(auto_save_variables);
}
