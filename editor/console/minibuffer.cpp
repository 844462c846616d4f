// Questions in the minibuffer, and completion of names.

#include "console/command_loop.hpp"
#include "console/start_up_steps.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/define.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "display/redisplay.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <string_view>
#include <vector>

Lisp_Object minibuffer_buffer, echo_area_buffer;
static bool completion_ignore_case;
static Lisp_Object completion_regexp_list, minibuffer_setup_hook;

static constinit struct {
    symbol_global minibuffer_setup_hook{"minibuffer-setup-hook"},
        enable_recursive_minibuffers{"enable-recursive-minibuffers"};
} symbols;

// ---- Questions

static question* last_question;

question* question_in(Lisp_Object place)
{
    question* q = last_question;
    while (q && q->window != place && q->buffer != place)
        q = q->outer;
    return q;
}

static int minibuffer_depth()
{
    return last_question ? last_question->depth : 0;
}

bool minibuffer_is_selected()
{
    Lisp_Object w = selected_window_or_nil();
    return is_window(w) && as<window>(w)->is_minibuffer();
}

bool selected_frame_asks()
{
    Lisp_Object f = selected_frame();
    return f != nil && question_in(as<frame>(f)->minibuf_win);
}

// Shows the newest question of the minibuffer window WINDOW. If there is none, and WINDOW is the
// selected window of its frame, selects another one.
static void show_question(Lisp_Object window)
{
    if (!is_window(window) || !as<::window>(window)->live())
        return;
    const question* q = question_in(window);
    set_window_buffer(window, q ? q->buffer : minibuffer_buffer);
    frame* f = frame_of(as<::window>(window));
    if (q || f->selected_win != window)
        return;
    if (to_lisp(f) == selected_frame())
        select_window(f->last_nonmini_win);
    else
        set_frame_selected_window_raw(f, f->last_nonmini_win);
}

void move_questions(Lisp_Object from, Lisp_Object frame)
{
    Lisp_Object to = frame == nil ? nil : as<::frame>(frame)->minibuf_win;
    if (from == to || !question_in(from))
        return;
    while (question* q = question_in(from))
        q->window = to;
    show_question(from);
    show_question(to);
}

static Lisp_Object leave_question(Lisp_Object)
{
    const question* q = last_question;
    last_question = q->outer;
    show_question(q->window);
    if (const frame* f = as<frame>(q->frame); f->live())
        select_window(f->selected_win);
    return nil;
}

// (read-minibuffer-internal PROMPT)
// Show PROMPT and the current buffer in the minibuffer, and let the user edit the buffer.
// A command ends this by a throw to `exit'.
static Lisp_Object read_minibuffer_internal(Lisp_Object prompt)
{
    check_string(prompt);
    frame* f = selected_frame_or_error();
    question q{current_buffer(),       f->minibuf_win,     prompt,       to_lisp(f),
               minibuffer_depth() + 1, command_loop_level, last_question};
    gc_protect guard(q.buffer, q.window, q.prompt, q.frame);
    int depth = binding_depth();
    push_unwind_handler(leave_question, nil);
    last_question = &q;
    // The command that asks may have bound this variable. Commands that the user runs in the minibuffer must not see
    // its value.
    bind_dynamically(symbols.enable_recursive_minibuffers,
                     value_outside_bindings(symbols.enable_recursive_minibuffers));
    show_question(q.window);
    select_window(q.window);
    run_hook_disabling_on_error("Error in `minibuffer-setup-hook' (setting hook to nil)",
                                symbols.minibuffer_setup_hook, true);
    echo_area_clear(selected_frame(), nil, false);
    return unwind_to_depth(depth, run_command_loop(true));
}

// (minibuffer-depth)
// Return how many reads from the minibuffer are in progress.
static Lisp_Object minibuffer_depth_primitive()
{
    return box_int(minibuffer_depth());
}

// (active-minibuffer-window)
// Return the minibuffer window that input is being read in, or nil.
Lisp_Object active_minibuffer_window()
{
    return last_question ? last_question->window : nil;
}

// (innermost-question)
// Return the buffer of the newest unanswered question, or nil.
// Questions asked before the present recursive edit do not count.
static Lisp_Object innermost_question()
{
    return last_question && last_question->level == command_loop_level ? last_question->buffer
                                                                       : nil;
}

// ---- Completion

namespace {

struct candidate {
    Lisp_Object name;    // if it is no string, the candidate never matches
    Lisp_Object element; // what the predicate gets
};

struct completion {
    Lisp_Object text, predicate;
    bool blanks; // whether names that begin with a space can match

    bool starts_with_text(Lisp_Object name) const
    {
        int length = as_string(text).size;
        return is_string(name) && as_string(name).size >= length &&
               (blanks || as_string(name).data[0] != ' ') &&
               compare_completion_prefix(as_string(name).data, as_string(text).data, length,
                                         completion_ignore_case) < 0;
    }

    bool accepts(const candidate& c) const
    {
        if (completion_regexp_rejects(as_string(c.name).data))
            return false;
        return predicate == nil || call_lisp_1(predicate, c.element) != nil;
    }

    // Calls FUNCTION with the name of each element that begins with the text and is accepted.
    template <class Function> void for_each(Lisp_Object collection, const Function& function) const
    {
        Lisp_Object rest = collection;
        gc_protect guard(collection, rest);
        auto offer = [&](candidate c) {
            // Keeps the candidate alive even if the predicate removes it from the collection.
            gc_protect candidate_guard(c.name, c.element);
            quit_check();
            if (starts_with_text(c.name) && accepts(c))
                function(c.name);
        };
        if (is_vector(collection)) {
            for (int i = 0; i < as_vector(collection).size; ++i)
                for_each_in_bucket(as_vector(collection).contents[i], offer);
            return;
        }
        for (; is_cons(rest); rest = cdr_of(rest))
            if (is_cons(car_of(rest)))
                offer({car_of(car_of(rest)), car_of(rest)});
    }

    template <class Offer> static void for_each_in_bucket(Lisp_Object bucket, const Offer& offer)
    {
        if (is_integer(bucket)) // an empty one
            return;
        if (!is_symbol(bucket))
            signal_error_with_object("Bad obarry passed to try-completions", bucket);
        gc_protect guard(bucket);
        while (lisp_symbol* symbol = as<lisp_symbol>(bucket)) {
            offer({make_pointer(symbol->name, lisp_tag::string), bucket});
            bucket = to_lisp<lisp_symbol>(symbol->next);
        }
    }
};

} // namespace

static bool is_completion_function(Lisp_Object collection)
{
    if (is_cons(collection))
        return is_symbol(car_of(collection)) && car_of(collection) != nil;
    return collection != nil && !is_vector(collection);
}

static std::string_view text_of(Lisp_Object string)
{
    return {as_string(string).data, size_t(as_string(string).size)};
}

// The best match so far, and the size of the beginning that all matches share.
struct common_start {
    Lisp_Object text, best = nil;
    int size = 0, count = 0;

    void add(Lisp_Object name)
    {
        if (count++ == 0) {
            best = name;
            size = as_string(name).size;
            return;
        }
        int compared = std::min(size, as_string(name).size);
        int same = compare_completion_prefix(as_string(best).data, as_string(name).data, compared,
                                             completion_ignore_case);
        if (same < 0)
            same = compared;
        if (completion_ignore_case && is_better(name, same))
            best = name;
        size = same;
    }

    // Whether NAME should replace `best'. SAME is the size of the beginning that all matches share, NAME included.
    // A name of just this size is better than a longer one. If both names or neither have this size, the one that
    // begins with `text' in the same letter case is better.
    bool is_better(Lisp_Object name, int same) const
    {
        bool whole = as_string(name).size == same, best_whole = as_string(best).size == same;
        if (whole && as_string(name).size < as_string(best).size)
            return true;
        if (whole != best_whole)
            return false;
        return text_of(name).substr(0, text_of(text).size()) == text_of(text) &&
               text_of(best).substr(0, text_of(text).size()) != text_of(text);
    }
};

// (try-completion STRING COLLECTION &optional PREDICATE)
// Return the longest common beginning of all names that begin with STRING.
// Return t if STRING is the only such name, and nil if there is none.
// COLLECTION is a list of elements (NAME . REST), an obarray, or a function.
// A function is called with STRING, PREDICATE and nil, and gives the answer.
// Only elements for which PREDICATE is true count.
static Lisp_Object try_completion(Lisp_Object string, Lisp_Object collection, Lisp_Object predicate)
{
    check_string(string);
    if (is_completion_function(collection))
        return call_lisp(collection, string, predicate, nil);
    common_start matches{string};
    gc_protect guard(string, matches.best);
    completion{string, predicate, true}.for_each(collection,
                                                 [&](Lisp_Object name) { matches.add(name); });
    if (matches.count == 0)
        return nil;
    int typed = as_string(string).size;
    if (completion_ignore_case && matches.size == typed && as_string(matches.best).size > typed)
        return string;
    if (matches.count == 1 && matches.size == typed &&
        text_of(matches.best).substr(0, size_t(typed)) == text_of(string))
        return t;
    return string_from_bytes(as_string(matches.best).data, matches.size);
}

// (all-completions STRING COLLECTION &optional PREDICATE)
// Return a list of the names of COLLECTION that begin with STRING.
// Leave out names that begin with a space, unless STRING begins with one too.
// The arguments are as in `try-completion', but if COLLECTION is a function, it
// is called with STRING, PREDICATE and t.
static Lisp_Object all_completions(Lisp_Object string, Lisp_Object collection,
                                   Lisp_Object predicate)
{
    check_string(string);
    if (is_completion_function(collection))
        return call_lisp(collection, string, predicate, t);
    Lisp_Object names = nil;
    gc_protect guard(string, names);
    bool blanks = as_string(string).data[0] == ' ';
    completion{string, predicate, blanks}.for_each(
        collection, [&](Lisp_Object name) { names = cons(name, names); });
    return nreverse(names);
}

// ---- Start-up

constinit primitive minibuffer_primitives[] = {
    {"minibuffer-depth", minibuffer_depth_primitive},
    {"read-minibuffer-internal", read_minibuffer_internal},
    {"active-minibuffer-window", active_minibuffer_window},
    {"innermost-question", innermost_question},
    {"try-completion", try_completion, required(2)},
    {"all-completions", all_completions, required(2)},
};

constinit forwarded_variable minibuffer_variables[] = {
    // Functions to call when a read from the minibuffer begins.
    {"minibuffer-setup-hook", minibuffer_setup_hook},
    // *Non-nil means that completion ignores the case of letters.
    {"completion-ignore-case", completion_ignore_case},
    // A list of regular expressions; completion only offers names that match all of them.
    {"completion-regexp-list", completion_regexp_list},
};

void register_symbols_minibuffer()
{
    define_symbol_globals(symbols);
    define_echo_area_symbols();
    define_primitives(minibuffer_primitives);
}

void register_variables_minibuffer()
{
    minibuffer_setup_hook = completion_regexp_list = nil;
    define_forwarded_variables(minibuffer_variables);
}

void minibuffer_create_buffers()
{
    for (Lisp_Object* buffer : {&minibuffer_buffer, &echo_area_buffer})
        register_static_root(buffer);
    minibuffer_buffer = get_buffer_create(string_from_zstring(" *Minibuf-0*"));
    echo_area_buffer = get_buffer_create(string_from_zstring(" *Echo Area*"));
}
