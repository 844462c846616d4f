// `dump-quill': prepares the Lisp world for the dump, and writes it.

#include "core/dump.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/heap.hpp"
#include "core/memory_warning.hpp"
#include "core/pure_space.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/string_storage.hpp"
#include "core/symbols.hpp"
#include "core/typed_blocks.hpp"
#include "core/variables.hpp"

#include <cstdio>
#include <string>

// Variables whose values do not go into the dump.
constexpr const char* run_time_variables[] = {
    "process-environment",  "exec-directory",           "data-directory",    "site-directory",
    "doc-directory",        "configure-info-directory", "exec-path",         "load-path",
    "load-history",         "shell-file-name",          "command-line-args", "invocation-name",
    "invocation-directory", "default-directory",
};

static void forget_this_run()
{
    for (const char* name : run_time_variables) {
        Lisp_Object symbol = obarray_lookup(obarray, name, int(std::strlen(name)));
        if (!is_integer(symbol) && symbol_current_value(symbol) != unbound_marker)
            set(symbol, nil);
    }
}

static void prepare_heap_for_dump()
{
    forget_this_run();
    collect_garbage();
    for (lcrecord_head* record = lcrecord_chain; record; record = record->next)
        if (!record->free)
            if (auto finalize = record->head.type->finalize_method)
                finalize(record, true);
    clear_free_pure_space();
    clear_free_string_text();
}

// (dump-quill FILENAME SYMFILE)
// Write this program, as it is now, to the executable FILENAME.
// SYMFILE is the program's own file (nil: find it). Return nil.
static Lisp_Object dump_quill(Lisp_Object file, Lisp_Object symbol_file)
{
    check_string(file);
    if (!is_undumped())
        signal_error_formatted("`dump-quill' works only in tquill, before `run-quill-from-tquill'");
    file = expand_file_name(file);
    gc_protect guard(file, symbol_file);
    if (symbol_file != nil) {
        check_string(symbol_file);
        symbol_file = as_string(symbol_file).size == 0 ? nil : expand_file_name(symbol_file);
    }
    std::string new_name = as_string(file).data,
                old_name = symbol_file == nil ? "/proc/self/exe" : as_string(symbol_file).data;
    bool saved_purify_flag = purify_flag;
    purify_flag = false;
    print_pure_space_report(true, true);
    std::fflush(stderr);
    std::fflush(stdout);
    prepare_heap_for_dump();
    // The new program will warn when it uses much memory. It counts only the memory after this marker.
    static char marker[] = "End of Quill initialized data";
    set_memory_limit_warning(marker, memory_warning_text);
    write_dumped_image(new_name.c_str(), old_name.c_str());
    purify_flag = saved_purify_flag;
    return nil;
}

constinit primitive dump_primitives[] = {{"dump-quill", dump_quill}};

void define_dump_primitives()
{
    define_primitives(dump_primitives);
}
