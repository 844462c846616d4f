// The record type of buffers, and the start-up of the buffer module.

#include "text/buffer.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/heap.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/printer.hpp"
#include "text/start_up_steps.hpp"
#include "text/undo.hpp"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

static int undo_threshold, undo_high_threshold;

static constinit struct {
    symbol_global protected_field{"protected-field"};
} symbols;

// ---- The record type

static Lisp_Object mark_buffer(Lisp_Object x, mark_function mark)
{
    buffer* b = as<buffer>(x);
    // If memory is short, old undo records are the first thing to drop.
    constexpr size_t little_room = 32 << 20;
    int part = arena_room() < little_room ? 100 : 1;
    b->undo_list = trim_undo_list(b->undo_list, undo_threshold / part, undo_high_threshold / part);
    const Lisp_Object* slots = &b->name;
    for (int i = 0; i < buffer_slot_count; ++i)
        mark(slots[i]);
    mark(b->extent_info);
    mark_list_conses_only(b->indirect_children);
    return buffer_to_lisp(b->base_buffer);
}

static void print_buffer(Lisp_Object x, Lisp_Object target, bool escape)
{
    const buffer* b = as<buffer>(x);
    if (print_readably) {
        if (!b->live())
            signal_error_formatted("printing unreadable object #<killed buffer>");
        signal_error_formatted("printing unreadable object #<buffer %s>", as_string(b->name).data);
    }
    if (!b->live()) {
        print_c_text("#<killed buffer>", target);
    } else if (escape) {
        print_c_text("#<buffer ", target);
        print_object(b->name, target, true);
        print_c_text(">", target);
    } else {
        print_object(b->name, target, false);
    }
}

constinit record_type_pair buffer::type{{.type_name = "buffer",
                                         .mark_method = mark_buffer,
                                         .print_method = print_buffer,
                                         .fixed_size = sizeof(buffer)}};

// ---- Start-up

static Lisp_Object make_scratch_buffer_current()
{
    return set_buffer(get_buffer_create(string_from_zstring("*scratch*")));
}

// Prefers $PWD, which may contain symbolic links, if it is correct.
static std::string working_directory()
{
    const char* name = std::getenv("PWD");
    if (name && name[0] == '/' && std::strlen(name) < 1024 && is_same_file(name, "."))
        return name;
    char found[PATH_MAX];
    if (!getcwd(found, sizeof found))
        exit_with_fatal_message("`getwd' failed: errno %d\n", errno);
    // Below /proc/1/root, for example, getcwd returns the name of another directory.
    return is_same_file(found, ".") ? found : "/proc/self/cwd";
}

void startup_buffer()
{
    make_scratch_buffer_current();
    std::string directory = working_directory();
    if (directory.back() != '/')
        directory += '/';
    current_buffer_record->directory = string_from_external_text(directory.c_str());
    // In a frame that has only a minibuffer, commands use the minibuffer's directory.
    as<buffer>(minibuffer_buffer)->directory = current_buffer_record->directory;
}

void late_setup_buffer()
{
    define_buffer_slot_variables();
    print_scratch_buffer = get_buffer_create(string_from_zstring(" prin1"));
    buffer_name_list = nil; // hides print_scratch_buffer from the user
    as<buffer>(make_scratch_buffer_current())->undo_list = t;
}

constinit forwarded_variable buffer_variables[] = {
    // *The number of bytes of undo information to keep.
    // A garbage collection adds up the changes, beginning with the last command. It
    // keeps the command that exceeds this limit, and forgets all older ones.
    {"undo-threshold", undo_threshold},
    // *The greatest number of bytes of undo information to keep.
    // A garbage collection adds up the changes as for `undo-threshold'. It forgets the
    // command that exceeds this limit, and all older ones, but never the last command.
    {"undo-high-threshold", undo_high_threshold},
};

void register_symbols_buffer()
{
    define_error_symbol(symbols.protected_field, "Attempt to modify a protected field",
                        errors.error);
    define_buffer_list_primitives();
    define_buffer_slot_primitives();
    define_change_primitives();
    define_kill_buffer_primitives();
}

void register_variables_buffer()
{
    buffer_name_list = nil;
    register_static_root(&buffer_name_list);
    current_buffer_record = nullptr;
    undo_threshold = 20000;
    undo_high_threshold = 30000;
    define_forwarded_variables(buffer_variables);
    define_buffer_list_variables();
    define_buffer_slot_hooks();
    define_kill_buffer_variables();
}
