// Killing a buffer. Many of the steps run Lisp, which may kill the buffer itself, or make it current again.

#include "core/allocate.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/format.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/extent_changes.hpp"
#include "text/marker.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

static Lisp_Object query_functions, delete_auto_save_files;

static constinit struct {
    symbol_global kill_buffer_hook{"kill-buffer-hook"},
        kill_buffer_query_functions{"kill-buffer-query-functions"}, yes_or_no_p{"yes-or-no-p"},
        xselect_kill_buffer_hook{"xselect-kill-buffer-hook"}, inhibit_quit{"inhibit-quit"},
        delete_auto_save_file{"delete-auto-save-file-if-necessary"},
        auto_save_killed_notes{"auto-save-killed-notes"};
} symbols;

static Lisp_Object buffer_to_kill(Lisp_Object object)
{
    if (object == nil)
        return current_buffer();
    if (is<buffer>(object))
        return object;
    Lisp_Object found = lookup_buffer(object, false);
    if (found == nil)
        signal_error_formatted("No buffer named %s", as_string(object).data);
    return found;
}

static void call_in_buffer_if_defined(buffer* b, Lisp_Object function)
{
    if (as_symbol(function).function == unbound_marker)
        return;
    bool failed;
    call_with_every_error_caught([&] { return call_lisp_in_buffer(b, 1, &function); }, &failed);
}

static bool user_agrees(buffer* b)
{
    if (noninteractive || !is_modified(b))
        return true;
    if (b->file_name == nil)
        call_in_buffer_if_defined(b, symbols.auto_save_killed_notes);
    if (b->file_name == nil && !is_string(b->auto_save_file_name))
        return true;
    return call_lisp_1(symbols.yes_or_no_p,
                       format_to_lisp_string("Buffer %s modified; kill anyway? ",
                                             as_string(b->name).data)) != nil;
}

static bool run_kill_hooks(Lisp_Object buffer)
{
    int depth = binding_depth();
    push_saved_excursion();
    set_buffer(buffer);
    Lisp_Object queries = symbols.kill_buffer_query_functions, hook = symbols.kill_buffer_hook;
    bool agreed = run_hook_dropping_mistakes(1, &queries, hook_mode::until_failure) != nil;
    if (agreed) {
        run_hook_dropping_mistakes(1, &hook, hook_mode::all);
        if (symbol_current_value(shared.window_system) == shared.x)
            call_lisp_0(symbols.xselect_kill_buffer_hook);
    }
    unwind_to_depth(depth);
    return agreed;
}

// If B is current, makes another buffer current. Returns false if B is still current, or was killed meanwhile.
static bool leave_buffer(const buffer* b)
{
    if (b->live() && b == current_buffer_record)
        set_buffer(other_buffer(to_lisp(b), nil, nil));
    return b->live() && b != current_buffer_record;
}

static void remove_from_lists(buffer* b)
{
    Lisp_Object entry = rassq_unchecked(to_lisp(b), buffer_name_list);
    buffer_name_list = delq_unchecked(entry, buffer_name_list);
    for_each_frame(
        [](frame* f, void* data) {
            Lisp_Object& list = frame_buffer_list(f);
            list = delq_unchecked(*static_cast<Lisp_Object*>(data), list);
        },
        &entry);
}

static void release_buffer(buffer* b)
{
    release_buffer_markers(b);
    kill_buffer_local_bindings(b);
    b->name = nil;
    release_buffer_text(b);
    free_buffer_extents(b);
    fill_buffer_slots(b, nil);
}

// (kill-buffer BUFFER)
// Kill BUFFER, a buffer or its name; nil means the current buffer.
// Return t if the buffer was killed. If it visits a file or is auto-saved, and
// has unsaved changes, ask first. The functions in `kill-buffer-query-functions'
// are called with the buffer current; if one returns nil, the buffer is not
// killed. Otherwise `kill-buffer-hook' runs next.
static Lisp_Object kill_buffer(Lisp_Object object)
{
    Lisp_Object buffer = buffer_to_kill(object);
    ::buffer* b = as<::buffer>(buffer);
    gc_protect guard(buffer);
    if (!b->live() || buffer == minibuffer_buffer || buffer == echo_area_buffer)
        return nil;
    if (!user_agrees(b) || (b->live() && !run_kill_hooks(buffer)))
        return nil;
    if (!b->live() || question_in(buffer) || !leave_buffer(b))
        return nil;
    unlock_buffer_if_modified(b);
    // The last buffer is kept, since windows must show one.
    if (!leave_buffer(b) || other_buffer(buffer, nil, nil) == buffer || !b->live())
        return nil;

    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    hang_up_buffer_processes(buffer);
    replace_buffer_in_windows(buffer);
    remove_from_lists(b);
    reset_syntax_cache_for_buffer(b);
    if (delete_auto_save_files != nil)
        call_in_buffer_if_defined(b, symbols.delete_auto_save_file);
    if (!leave_buffer(b))
        return unwind_to_depth(depth, nil);
    release_buffer(b);
    return unwind_to_depth(depth, t);
}

constinit primitive kill_buffer_primitives[] = {
    {"kill-buffer", kill_buffer, interactive("bKill buffer: ")},
};

constinit forwarded_variable kill_buffer_variables[] = {
    // Functions to call before killing a buffer, without arguments and with that buffer current.
    // If one returns nil, the buffer is not killed.
    {"kill-buffer-query-functions", query_functions},
    // *Non-nil means that killing a buffer deletes its auto-save file.
    {"delete-auto-save-files", delete_auto_save_files},
};

void define_kill_buffer_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(kill_buffer_primitives);
}

void define_kill_buffer_variables()
{
    query_functions = nil;
    delete_auto_save_files = t;
    define_forwarded_variables(kill_buffer_variables);
}
