// What happens before and after a change of text: checks, file locks and hooks.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/extent_changes.hpp"
#include "text/marker.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax_scanner.hpp"

#include <algorithm>

static Lisp_Object before_change_functions, after_change_functions, before_change_function,
    after_change_function, first_change_hook, inhibit_read_only;

// Changes made by `first-change-hook' run the other hooks. Changes made by the other hooks run no hooks.
static bool in_change_hooks, in_first_change_hook;

static constinit struct {
    symbol_global before_change_functions{"before-change-functions"},
        after_change_functions{"after-change-functions"},
        before_change_function{"before-change-function"},
        after_change_function{"after-change-function"}, first_change_hook{"first-change-hook"},
        inhibit_read_only{"inhibit-read-only"};
} symbols;

// ---- Checks

// Returns the value of SYMBOL in B. VARIABLE must be SYMBOL's value in the current buffer.
static Lisp_Object value_seen_from(buffer* b, Lisp_Object variable, Lisp_Object symbol)
{
    return b == current_buffer_record ? variable
                                      : symbol_value_seen_from_buffer(symbol, to_lisp(b));
}

void check_buffer_modifiable(buffer* b, int from, int to)
{
    for (;;) {
        Lisp_Object inhibit = value_seen_from(b, inhibit_read_only, symbols.inhibit_read_only);
        if (inhibit == nil && b->read_only != nil) {
            signal(errors.buffer_read_only, list_of_one(to_lisp(b)));
            continue;
        }
        // If `inhibit' is a list, an extent can be changed if its `read-only' property is in the list.
        if ((inhibit == nil || is_cons(inhibit)) && from > 0)
            verify_extent_modifiable(to_lisp(b), from, to < 0 ? from : to, inhibit);
        return;
    }
}

// (barf-if-buffer-read-only &optional BUFFER START END)
// Signal `buffer-read-only' if BUFFER, or its text between START and END, is read-only.
static Lisp_Object barf_if_buffer_read_only(Lisp_Object buffer, Lisp_Object start, Lisp_Object end)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    int from = -1, to = -1;
    if (start != nil)
        buffer_range_from_args(b, start, end == nil ? start : end, &from, &to, 0);
    check_buffer_modifiable(b, from, to);
    return nil;
}

// ---- Hooks

static hook_veto veto;

static Lisp_Object restore_veto(Lisp_Object saved)
{
    veto = hook_veto(unbox_int(saved));
    return nil;
}

void bind_hook_veto(hook_veto next)
{
    push_unwind_handler(restore_veto, box_int(int(veto)));
    veto = next;
}

template <class... Argument>
static void run_change_hook(Lisp_Object hook, bool before, Argument... argument)
{
    constexpr int count = int(sizeof...(argument)) + 1;
    Lisp_Object args[] = {hook, box_int(argument)...};
    if (veto == hook_veto::none) {
        run_hook_args_in_buffer(current_buffer_record, count, args, hook_mode::all,
                                list_of_one(list_of_one(t)));
        return;
    }
    int depth = binding_depth();
    watch_for_endless_hook(hook);
    run_hook_dropping_mistakes(count, args, hook_mode::all,
                               !before && veto == hook_veto::before_changes);
    unwind_to_depth(depth);
}

static Lisp_Object leave_change_hooks(Lisp_Object buffer)
{
    in_change_hooks = false;
    return set_buffer_if_live(buffer);
}

static Lisp_Object leave_first_change_hook(Lisp_Object buffer)
{
    in_first_change_hook = false;
    return set_buffer_if_live(buffer);
}

static void run_first_change_hook(buffer* b)
{
    int depth = binding_depth();
    push_unwind_handler(leave_first_change_hook, current_buffer());
    make_buffer_current(b);
    in_first_change_hook = true;
    run_change_hook(symbols.first_change_hook, true);
    unwind_to_depth(depth);
}

// The hook with a list of functions, and the older variable with a single function.
struct change_hooks {
    const Lisp_Object &functions, &function;
    const symbol_global &functions_symbol, &function_symbol;
};

static constinit const change_hooks before_hooks{before_change_functions, before_change_function,
                                                 symbols.before_change_functions,
                                                 symbols.before_change_function};
static constinit const change_hooks after_hooks{after_change_functions, after_change_function,
                                                symbols.after_change_functions,
                                                symbols.after_change_function};

template <class... Argument>
static void run_change_hooks(buffer* b, const change_hooks& hooks, Argument... argument)
{
    if (preparing_for_armageddon ||
        (value_seen_from(b, hooks.functions, hooks.functions_symbol) == nil &&
         value_seen_from(b, hooks.function, hooks.function_symbol) == nil))
        return;
    int depth = binding_depth();
    push_unwind_handler(leave_change_hooks, current_buffer());
    make_buffer_current(b);
    in_change_hooks = true;
    for (Lisp_Object hook : {hooks.functions_symbol.symbol, hooks.function_symbol.symbol})
        run_change_hook(hook, &hooks == &before_hooks, argument...);
    unwind_to_depth(depth);
}

// Extents' functions and earlier hooks may have shortened the text: the range must end within it.
static void announce_finished_change(buffer* b, int start, int old_end, int new_end)
{
    int end = b->text->end_char;
    run_change_hooks(b, after_hooks, std::min(start, end), std::min(new_end, end), old_end - start);
}

// ---- Groups of changes

static bool has_group_range(const buffer_text_changes& changes)
{
    return changes.group_depth > 0 && changes.begin != 0;
}

static bool leaves_group_range(const buffer_text_changes& changes, int start, int end)
{
    return start < changes.begin || end > changes.new_end;
}

// Announces what the group has changed so far. Later changes are announced separately.
static void end_group_range(buffer* b)
{
    buffer_text_changes& changes = *b->text->changes;
    buffer_text_changes range = changes;
    changes.begin = 0;
    if (range.before_signalled && !in_change_hooks)
        announce_finished_change(b, range.begin, range.old_end, range.new_end);
}

static Lisp_Object change_group_unwind(Lisp_Object object)
{
    buffer* b = as<buffer>(object);
    if (b->live()) {
        b->text->changes->group_depth = 0;
        if (b->text->changes->begin)
            end_group_range(b);
    }
    return nil;
}

int open_change_group(buffer* b, int start, int end)
{
    buffer_text_changes& changes = *b->text->changes;
    int depth = -1;
    if (changes.group_depth > 0) {
        if (changes.begin && leaves_group_range(changes, start, end))
            end_group_range(b);
    } else {
        changes.begin = start;
        changes.old_end = changes.new_end = end;
        changes.before_signalled = 0;
        depth = binding_depth();
        push_unwind_handler(change_group_unwind, to_lisp(b));
    }
    // A hook may have killed the buffer; then there is nothing to do.
    if (b->live())
        ++b->text->changes->group_depth;
    return depth;
}

void close_change_group(buffer* b, int depth)
{
    if (b->live()) {
        lisp_assert(b->text->changes->group_depth > 0);
        --b->text->changes->group_depth;
    }
    if (depth >= 0)
        unwind_to_depth(depth);
}

// ---- Before and after a change

void run_before_change_hooks(buffer* b, int start, int end)
{
    if (in_change_hooks)
        return;
    if (has_group_range(*b->text->changes)) {
        const buffer_text_changes& changes = *b->text->changes;
        if (leaves_group_range(changes, start, end)) {
            end_group_range(b);
        } else if (changes.before_signalled) {
            return;
        } else {
            start = changes.begin;
            end = changes.new_end;
        }
    }
    if (b->live() && !is_modified(b) && !in_first_change_hook && !preparing_for_armageddon &&
        value_seen_from(b, first_change_hook, symbols.first_change_hook) != nil)
        run_first_change_hook(b);
    if (b->live())
        run_change_hooks(b, before_hooks, start, end);
    if (b->live())
        b->text->changes->before_signalled = 1;
}

void run_after_change_hooks(buffer* b, int start, int old_end, int new_end)
{
    int after = b->text->end_char - new_end;
    b->unchanged_at_end = b->unchanged_at_start < 0 ? after : std::min(b->unchanged_at_end, after);
    if (b->unchanged_at_start < 0 || b->unchanged_at_start >= start)
        b->unchanged_at_start = std::max(start - 1, 0);
    adjust_syntax_cache_after_change(b, start, old_end, new_end);
    adjust_kept_parse_after_change(b, start);
    if (in_change_hooks)
        return;
    buffer_text_changes& changes = *b->text->changes;
    if (has_group_range(changes)) {
        if (!leaves_group_range(changes, start, old_end)) {
            changes.new_end += new_end - old_end;
            return;
        }
        // A before-change hook has changed the text. Now START or OLD_END is outside the group's range.
        end_group_range(b);
        if (!b->live())
            return;
    }
    announce_finished_change(b, start, old_end, new_end);
}

// This may ask the user, and the text may change meanwhile, so START and END are updated.
static void lock_visited_file(buffer* b, int* start, int* end)
{
    Lisp_Object buffer = to_lisp(b), from = make_marker(), to = make_marker();
    gc_protect guard(buffer, from, to);
    set_marker(from, box_int(*start), buffer);
    set_marker(to, box_int(*end), buffer);
    if (*start < *end) // exclude text inserted before the range
        set_marker_insertion_type(from, t);
    take_file_lock(b->file_truename);
    if (!b->live())
        return;
    *start = marker_char_pos(as<marker>(from));
    *end = std::max(*start, marker_char_pos(as<marker>(to)));
    set_marker(from, nil, nil);
    set_marker(to, nil, nil);
}

bool announce_change(buffer* b, int* start, int* end, bool lock)
{
    check_buffer_modifiable(b, *start, *end);
    if (lock && b->live() && b->file_name != nil && !is_modified(b) && b->file_truename != nil)
        lock_visited_file(b, start, end);
    if (!b->live())
        return false;
    run_before_change_hooks(b, *start, *end);
    if (!b->live())
        return false;
    b->point_before_scroll = nil;
    return true;
}

constinit primitive change_primitives[] = {
    {"barf-if-buffer-read-only", barf_if_buffer_read_only, required(0)},
};

constinit forwarded_variable change_variables[] = {
    // Functions to call before each change of text, with the start and the end of the text to change.
    // Changes made by these functions do not call them again.
    {"before-change-functions", before_change_functions},
    // Functions to call after each change of text.
    // They are called with the start and the end of the new text, and the length
    // of the old text. Changes made by these functions do not call them again.
    // A function that fails while a command runs is removed, with a warning.
    {"after-change-functions", after_change_functions},
    // A function to call before each change of text.
    // Use `before-change-functions' instead.
    {"before-change-function", before_change_function},
    // A function to call after each change of text.
    // Use `after-change-functions' instead.
    {"after-change-function", after_change_function},
    // Functions to call before the first change of an unmodified buffer.
    {"first-change-hook", first_change_hook},
    // Non-nil allows changes of read-only text.
    // With a list, read-only extents can be changed only if their `read-only' property is in the list.
    {"inhibit-read-only", inhibit_read_only},
};

void define_change_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(change_primitives);
}

void register_variables_insdel()
{
    in_change_hooks = in_first_change_hook = false;
    veto = hook_veto::all;
    before_change_functions = after_change_functions = before_change_function =
        after_change_function = first_change_hook = inhibit_read_only = nil;
    define_forwarded_variables(change_variables);
}
