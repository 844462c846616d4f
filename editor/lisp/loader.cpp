#include "lisp/loader.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/documentation.hpp"
#include "lisp/printer.hpp"
#include "lisp/reader.hpp"
#include "lisp/start_up_steps.hpp"
#include "lisp/streams.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/marker.hpp"
#include "text/positions.hpp"
#include "text/text.hpp"

#include <fcntl.h>
#include <string>
#include <unistd.h>
#include <vector>

bool load_in_progress;
Lisp_Object load_path, load_file_name, current_load_list;

static Lisp_Object files_being_loaded; // descriptors, innermost first
static Lisp_Object annotation_file_cache;
static Lisp_Object after_load_alist, load_history, load_read_function, source_directory, values;
static bool warn_when_source_newer, warn_when_source_only, ignore_elc_files;

static constinit struct {
    symbol_global load{"load"}, load_internal{"load-internal"}, load_file_name{"load-file-name"},
        current_load_list{"current-load-list"}, locate_file_hash_table{"locate-file-hash-table"},
        locate_file_hash_time{"locate-file-hash-time"}, standard_input{"standard-input"},
        standard_output{"standard-output"}, symbolp{"symbolp"};
} symbols;

// ---- Finding files

static std::string text_of(Lisp_Object string)
{
    return std::string(as_string(string).data, size_t(as_string(string).size));
}

static std::vector<std::string> split_suffixes(const char* suffixes)
{
    std::vector<std::string> result{""};
    for (; *suffixes; ++suffixes) {
        if (*suffixes == ':')
            result.emplace_back();
        else
            result.back() += *suffixes;
    }
    return result;
}

struct file_search {
    Lisp_Object name;
    std::vector<std::string> suffixes;
    int mode;           // the permissions to check; below 0: open the file instead
    Lisp_Object* found; // receives the file's full name
};

// Looks in DIRECTORY for the name with each suffix. Returns -1 if there is no such file.
static int try_directory(const file_search& search, Lisp_Object directory)
{
    Lisp_Object expanded = expand_file_name(search.name, directory);
    if (file_name_absolute_p(expanded) == nil)
        expanded = expand_file_name(expanded, current_buffer_record->directory);
    if (file_name_absolute_p(expanded) == nil)
        return -1;
    std::string base = text_of(expanded);
    for (const std::string& suffix : search.suffixes) {
        std::string file = base + suffix;
        struct stat status;
        if (os_stat(file.c_str(), &status) < 0 || S_ISDIR(status.st_mode))
            continue;
        int result = search.mode < 0 ? os_open(file.c_str(), O_RDONLY | O_CLOEXEC)
                                     : os_access(file.c_str(), search.mode);
        if (result < 0)
            continue;
        *search.found = string_from_external_bytes(file.data(), int(file.size()));
        return result;
    }
    return -1;
}

static double seconds(const timespec& time)
{
    return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

// The directory's entries, cached as a property of its name until the directory changes.
static Lisp_Object directory_listing(Lisp_Object directory)
{
    std::string path = text_of(expand_file_name(directory));
    struct stat status = {};
    os_stat(path.c_str(), &status);
    double changed = seconds(status.st_mtim);
    Lisp_Object table = get(directory, symbols.locate_file_hash_table, nil);
    Lisp_Object listed = get(directory, symbols.locate_file_hash_time, nil);
    if (!is_hashtable(table) || !is_float(listed) || float_value(listed) != changed) {
        table = make_directory_name_table(path.c_str());
        put(directory, symbols.locate_file_hash_table, table);
        // A directory that changed in this clock tick can change again without getting a new time. So the next call
        // must read it again.
        timespec now;
        clock_gettime(CLOCK_REALTIME_COARSE, &now);
        put(directory, symbols.locate_file_hash_time,
            seconds(now) > changed ? box_float(changed) : nil);
    }
    return table;
}

static bool listing_has_candidate(const file_search& search, Lisp_Object table)
{
    std::string name = text_of(search.name);
    for (const std::string& suffix : search.suffixes) {
        std::string file = name + suffix;
        if (gethash(string_from_bytes(file.data(), int(file.size())), table, nil) != nil)
            return true;
    }
    return false;
}

static int try_listed_directory(const file_search& search, Lisp_Object directory)
{
    if (!is_string(directory) || is_pure_object(directory) ||
        file_name_absolute_p(directory) == nil)
        return try_directory(search, directory);
    return listing_has_candidate(search, directory_listing(directory))
               ? try_directory(search, directory)
               : -1;
}

// (locate-file-clear-hashing PATH)
// Forget the cached listings of the directories in PATH.
static Lisp_Object locate_file_clear_hashing(Lisp_Object path)
{
    for (; path != nil; path = cdr(path))
        if (is_string(car(path)) && !is_pure_object(car(path)))
            remprop(car(path), symbols.locate_file_hash_table);
    return nil;
}

int search_path_for_file(Lisp_Object directories, Lisp_Object name, const char* suffixes,
                         Lisp_Object* found, int mode)
{
    Lisp_Object found_name = nil;
    gc_protect guard(directories, name, found_name);
    file_search search{name, split_suffixes(suffixes), mode, &found_name};
    bool absolute = file_name_absolute_p(name) != nil;
    bool listed =
        !absolute && !std::memchr(as_string(name).data, '/', size_t(as_string(name).size));
    int result = -1;
    if (listed)
        for (Lisp_Object d = directories; is_cons(d) && result < 0; d = cdr_of(d))
            result = try_listed_directory(search, car_of(d));
    if (absolute) {
        result = try_directory(search, nil);
    } else if (result < 0) {
        for (Lisp_Object d = directories; is_cons(d) && result < 0; d = cdr_of(d))
            result = try_directory(search, car_of(d));
        if (listed && result >= 0)
            locate_file_clear_hashing(directories); // the listings lack the file that was found
    }
    if (found)
        *found = found_name;
    return result;
}

// (locate-file FILENAME PATH-LIST &optional SUFFIXES MODE)
// Return the full name of FILENAME in the first directory of PATH-LIST that contains it, or nil.
// SUFFIXES is a string of suffixes to try, separated by colons. MODE is the
// required access (default: 4, reading).
static Lisp_Object locate_file(Lisp_Object name, Lisp_Object path, Lisp_Object suffixes,
                               Lisp_Object mode)
{
    check_string(name);
    if (suffixes != nil)
        check_string(suffixes);
    while (mode != nil && (!is_integer(mode) || unbox_int(mode) < 0))
        mode = signal_wrong_type_continuable(predicates.natnump, mode);
    if (path == nil)
        return nil; // even for an absolute name, which `load' finds without a path
    Lisp_Object found;
    search_path_for_file(path, name, suffixes == nil ? "" : as_string(suffixes).data, &found,
                         mode == nil ? R_OK : unbox_int(mode));
    return found;
}

// ---- References into the file being loaded

static Lisp_Object read_reference(Lisp_Object reference)
{
    Lisp_Object position = cdr_of(reference);
    if (!is_integer(position))
        signal_error_with_object("Bogus doc string reference", reference);
    Lisp_Object text =
        read_doc_string_at(unbox_int(car(files_being_loaded)), nil, std::abs(unbox_int(position)));
    if (!is_string(text))
        signal_condition_noreturn(errors.error, text);
    return text;
}

static void resolve_function(compiled_function* f)
{
    if (is_cons(f->instructions)) {
        Lisp_Object code = car_of(read_from_string(read_reference(f->instructions), nil, nil));
        if (!is_cons(code))
            signal_error_with_object("invalid lazy-loaded byte code", code);
        f->instructions = purecopy(car_of(code));
        f->constants = purecopy(cdr_of(code));
    }
    // While the library is being built into the program, documentation strings stay in their files.
    Lisp_Object doc = compiled_function_doc_string(f);
    if (is_cons(doc) && !purify_flag)
        set_compiled_function_doc_string(f, read_reference(doc));
}

static Lisp_Object resolve_pending_doc_references(Lisp_Object previous)
{
    Lisp_Object pending = pending_doc_references;
    gc_protect guard(pending);
    pending_doc_references = previous;
    if (pending == nil)
        return nil;
    int descriptor = unbox_int(car(files_being_loaded));
    off_t next_form = lseek(descriptor, 0, SEEK_CUR);
    for (; is_cons(pending); pending = cdr_of(pending)) {
        Lisp_Object item = car_of(pending);
        if (is_cons(item)) {
            lisp_assert(!purify_flag);
            car_of(item) = read_reference(car_of(item));
        } else {
            resolve_function(as<compiled_function>(item));
        }
    }
    lseek(descriptor, next_form, SEEK_SET);
    return nil;
}

// ---- Evaluating the forms of a source

static void record_load_history(Lisp_Object source_name, bool replacing)
{
    if (purify_flag)
        return;
    bool found = false;
    for (Lisp_Object* link = &load_history; is_cons(*link);) {
        Lisp_Object entry = car_of(*link);
        if (!is_cons(entry) || !equal_recursive(car_of(entry), source_name, 0)) {
            link = &cdr_of(*link);
            continue;
        }
        found = true;
        if (replacing) {
            *link = cdr_of(*link);
            continue;
        }
        for (Lisp_Object tail = current_load_list; is_cons(tail); tail = cdr_of(tail))
            // A string is the name of the source, not a definition.
            if (!is_string(car_of(tail)) && memq_unchecked(car_of(tail), entry) == nil)
                cdr_of(entry) = cons(car_of(tail), cdr_of(entry));
        link = &cdr_of(*link);
    }
    if (replacing || !found)
        load_history = cons(reverse(current_load_list), load_history);
}

static buffer* buffer_of_source(Lisp_Object source)
{
    if (is<buffer>(source))
        return as<buffer>(source);
    return is_marker(source) ? static_cast<buffer*>(as<marker>(source)->owner) : nullptr;
}

static bool is_narrowed(const buffer* b)
{
    return b->begv_char != 1 || b->zv_char != b->text->end_char;
}

// Skips blanks and comments. Returns false at the end.
static bool at_form(Lisp_Object source)
{
    for (;;) {
        quit_check();
        int c = reader_get_char(source);
        if (c == ';')
            while (c != '\n' && c >= 0)
                c = reader_get_char(source);
        if (c < 0)
            return false;
        if (!std::strchr(" \t\n\f\r", c) || c == 0) {
            reader_unget_char(source, c);
            return true;
        }
    }
}

void load_forms_loop(Lisp_Object source, Lisp_Object source_name,
                     Lisp_Object (*evaluate)(Lisp_Object), bool print_values)
{
    gc_protect guard(source, source_name);
    int depth = binding_depth();
    buffer* b = buffer_of_source(source);
    Lisp_Object b_object = buffer_to_lisp(b);
    gc_protect buffer_guard(b_object);
    bind_dynamically(symbols.standard_input, source);
    bind_dynamically(symbols.current_load_list, nil);
    pending_function_annotation = nil;
    if (initialized)
        current_load_list = list_of_one(source_name);

    for (;;) {
        if (b && !b->live())
            signal_error_formatted("Reading from killed buffer");
        if (!at_form(source))
            break;
        Lisp_Object form = load_read_function != nil ? call_lisp_1(load_read_function, source)
                                                     : read_object(source);
        gc_protect form_guard(form);
        resolve_pending_doc_references(nil); // before `defvar' stores a reference
        Lisp_Object value = evaluate(form);
        if (print_values) {
            values = cons(value, values);
            if (standard_output == t)
                prin1(value, nil);
            else
                print(value, nil);
        }
    }
    // A read error ends the loop like the end of the file, but must be reported.
    if (is<lstream>(source) && stream_input_failed(as<lstream>(source)))
        signal_file_error_errno("Reading file", list_of_one(source_name));

    record_load_history(source_name,
                        is<lstream>(source) || is_narrowed(b ? b : current_buffer_record));
    unwind_to_depth(depth);
}

// ---- load

// The messages at the start and the end of a load.
struct load_notice {
    std::string name;   // of the loaded file
    std::string source; // set if it is newer than the compiled file
    bool source_only = false;
    bool silent;

    void show(const char* ending) const
    {
        if (!source.empty())
            echo_message("Loading %s...%s (file %s is newer)", name.c_str(), ending,
                         source.c_str());
        else if (source_only)
            echo_message("Loading %s...%s (file %s.elc does not exist)", name.c_str(), ending,
                         name.substr(name.rfind('/') + 1).c_str());
        else if (!silent)
            echo_message("Loading %s...%s", name.c_str(), ending);
    }
};

static load_notice notice_for(const std::string& file, const std::string& found, bool silent)
{
    load_notice notice{file, "", false, silent};
    if (ignore_elc_files) {
        notice.name = found.substr(found.rfind('/') + 1);
        return notice;
    }
    struct stat compiled, source;
    std::string source_name = found.substr(0, found.empty() ? 0 : found.size() - 1);
    if (warn_when_source_newer && found.ends_with(".elc") &&
        os_stat(found.c_str(), &compiled) == 0 && os_stat(source_name.c_str(), &source) == 0 &&
        source.st_mtime > compiled.st_mtime)
        notice.source = source_name.substr(source_name.rfind('/') + 1);
    notice.source_only = warn_when_source_only && found.ends_with(".el") && !file.ends_with(".el");
    return notice;
}

static Lisp_Object end_load(Lisp_Object stream)
{
    lstream_release(stream);
    load_in_progress = files_being_loaded != nil;
    return nil;
}

template <Lisp_Object* variable> static Lisp_Object restore(Lisp_Object saved)
{
    return *variable = saved;
}

static void load_stream(Lisp_Object stream, int descriptor, Lisp_Object file, Lisp_Object found)
{
    int depth = binding_depth();
    load_in_progress = true;
    push_unwind_handler(end_load, stream);
    push_unwind_handler(restore<&files_being_loaded>, files_being_loaded);
    push_unwind_handler(restore<&current_load_file>, current_load_file);
    push_unwind_handler(restore<&annotation_file_cache>, annotation_file_cache);
    push_unwind_handler(resolve_pending_doc_references, pending_doc_references);
    current_load_file = found;
    if (!purify_flag)
        note_file_of_references(found, descriptor);
    annotation_file_cache = nil;
    bind_dynamically(symbols.load_file_name, found);
    files_being_loaded = cons(box_int(descriptor), files_being_loaded);
    pending_doc_references = nil;
    load_forms_loop(stream, file, eval, false);
    unwind_to_depth(depth);
}

// (load-internal FILE &optional NOERROR NOMESSAGE NOSUFFIX)
// Load the Lisp file FILE, found in `load-path' with ".elc", ".el" or nothing added to its name.
// Return t. If there is no such file, signal an error, or if NOERROR is non-nil
// return nil. NOMESSAGE suppresses messages, NOSUFFIX the added suffixes.
Lisp_Object load_internal(Lisp_Object file, Lisp_Object noerror, Lisp_Object nomessage,
                          Lisp_Object nosuffix)
{
    check_string(file);
    Lisp_Object handler = find_file_name_handler(file, symbols.load), found = nil;
    if (handler != nil)
        return call_lisp(handler, symbols.load, file, noerror, nomessage, nosuffix);
    file = substitute_in_file_name(file);
    if (as_string(file).size == 0)
        return t;
    gc_protect guard(file, found);
    const char* suffixes = nosuffix != nil ? "" : ignore_elc_files ? ".el:" : ".elc:.el:";
    int descriptor = search_path_for_file(load_path, file, suffixes, &found, -1);
    if (descriptor < 0) {
        if (noerror != nil)
            return nil;
        signal_file_error_object("Cannot open load file", file);
    }
    load_notice notice = notice_for(text_of(file), text_of(found), nomessage != nil);
    notice.show("");
    Lisp_Object stream = fd_stream_open_input(descriptor, 0, -1, fd_stream_close);
    lstream_set_buffering(as<lstream>(stream), stream_buffering::block, 8192);
    load_stream(stream, descriptor, file, found);

    Lisp_Object after = assoc(file, after_load_alist);
    if (after != nil)
        progn(cdr_of(after));
    if (!noninteractive)
        notice.show("done");
    return t;
}

void close_files_being_loaded()
{
    for (Lisp_Object tail = files_being_loaded; is_cons(tail); tail = cdr_of(tail))
        os_close(unbox_int(car_of(tail)));
}

Lisp_Object loaded_file_annotation()
{
    if (current_load_file == nil)
        return nil;
    if (annotation_file_cache == nil)
        annotation_file_cache = purecopy(file_name_nondirectory(current_load_file));
    return annotation_file_cache;
}

// ---- Evaluating buffers

static void bind_output(Lisp_Object printflag)
{
    // Without PRINTFLAG, print nothing: `symbolp' is called with each character, and ignores it.
    bind_dynamically(symbols.standard_output,
                     printflag == nil ? Lisp_Object(symbols.symbolp) : printflag);
}

// (eval-buffer &optional BUFFER PRINTFLAG)
// Evaluate all forms in BUFFER (default: the current one).
// They act on the current buffer.
// PRINTFLAG is nil or a stream to print the values to; see `prin1'.
static Lisp_Object eval_buffer(Lisp_Object object, Lisp_Object printflag)
{
    object = object == nil ? current_buffer() : lookup_buffer(object, false);
    if (object == nil)
        signal_error_formatted("No such buffer.");
    int depth = binding_depth();
    gc_protect guard(object);
    bind_output(printflag);
    push_saved_excursion();
    // Reading the forms moves point in OBJECT, so save that point too. Then return to the buffer that was
    // current: the forms act on it.
    Lisp_Object here = current_buffer();
    set_buffer(object);
    push_saved_excursion();
    set_buffer(here);
    buffer* b = as<buffer>(object);
    move_buffer_point(b, b->begv_char);
    load_forms_loop(object, b->file_name, eval, printflag != nil);
    return unwind_to_depth(depth, nil);
}

// (eval-region START END &optional PRINTFLAG)
// Evaluate the forms between START and END.
// PRINTFLAG is nil or a stream to print the values to; see `prin1'.
static Lisp_Object eval_region(Lisp_Object start, Lisp_Object end, Lisp_Object printflag)
{
    int depth = binding_depth();
    buffer* b = current_buffer_record;
    int from, to;
    buffer_range_from_args(b, start, end, &from, &to, 0);
    bind_output(printflag);
    if (printflag == nil)
        push_saved_excursion();
    push_saved_restriction();
    move_buffer_point(b, from);
    narrow_buffer(b, from, to);
    load_forms_loop(buffer_to_lisp(b), b->file_name, eval, printflag != nil);
    return unwind_to_depth(depth, nil);
}

// ---- Start-up

constinit primitive loader_primitives[] = {
    {"load-internal", load_internal, required(1)},
    {"locate-file", locate_file, required(2)},
    {"locate-file-clear-hashing", locate_file_clear_hashing},
    {"eval-buffer", eval_buffer, required(0), interactive("bBuffer: ")},
    {"eval-region", eval_region, required(2), interactive("r")},
};

constinit forwarded_variable loader_variables[] = {
    // *The directories in which `load' searches for files.
    {"load-path", load_path},
    // Non-nil while a file is being loaded.
    {"load-in-progress", load_in_progress},
    // Forms to evaluate after loading files: ((FILE FORM...) ...), with FILE as passed to `load'.
    {"after-load-alist", after_load_alist},
    // *Non-nil means display a message if the source is newer than the compiled file that is loaded.
    {"load-warn-when-source-newer", warn_when_source_newer},
    // *Non-nil means display a message if a source file is loaded because there is no compiled file.
    {"load-warn-when-source-only", warn_when_source_only},
    // *Non-nil means load source files even if there are compiled files.
    {"load-ignore-elc-files", ignore_elc_files},
    // The definitions in each loaded file: ((SOURCE ITEM...) ...), the latest first.
    {"load-history", load_history},
    // The definitions so far in the file being loaded.
    {"current-load-list", current_load_list},
    // The full name of the file being loaded.
    {"load-file-name", load_file_name},
    // The function with which `load' reads each form from its source; nil means the normal reader.
    {"load-read-function", load_read_function},
    // Non-nil means read documentation strings when a file is loaded, not when they are needed.
    {"load-force-doc-strings", load_force_doc_strings},
    // The directory of the editor's sources; nil unless you set it.
    {"source-directory", source_directory},
    // The values printed by `eval-buffer' and `eval-region', the latest first.
    {"values", values},
};

void lread_init_load_path()
{
    values = files_being_loaded = annotation_file_cache = nil;
    load_in_progress = false;
    if (environment_lookup("QUILLLOADPATH") || !initialized)
        load_path = path_list_from_env("QUILLLOADPATH", "../lisp/prim");
    startup_reader();
}

void register_symbols_lread()
{
    define_symbol_globals(symbols);
    define_primitives(loader_primitives);
    fset(symbols.load, symbols.load_internal);
    define_reader_primitives();
}

void register_variables_lread()
{
    load_path = load_file_name = current_load_list = after_load_alist = load_history =
        load_read_function = source_directory = values = nil;
    define_forwarded_variables(loader_variables);
    files_being_loaded = annotation_file_cache = nil;
    register_static_root(&files_being_loaded);
    register_static_root(&annotation_file_cache);
    define_reader_variables();
}
