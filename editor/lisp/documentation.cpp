// Documentation texts: reading them from files, replacing the commands in them by their keys, and recording their
// offsets when the library is built into the program.
//
// The documentation file begins with a digest of its texts. An entry is 0x1f, `F' or `V', the name, a newline
// and the text, which ends at the next 0x1f. In the text, 0x01 0x01 represents 0x01, 0x01 `0' represents
// 0x00, and 0x01 `_' represents 0x1f.

#include "lisp/documentation.hpp"

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "lisp/reader.hpp"
#include "lisp/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

using std::string;

Lisp_Object internal_doc_file_name;

static constinit struct {
    symbol_global variable_documentation{"variable-documentation"}, lambda{"lambda"},
        autoload{"autoload"}, macro{"macro"}, where_is_internal{"where-is-internal"},
        key_description{"key-description"}, keymapp{"keymapp"},
        describe_bindings_internal{"describe-bindings-internal"},
        buffer_substring{"buffer-substring"}, erase_buffer{"erase-buffer"},
        doc_directory{"doc-directory"}, file_identity{"file-identity"};
} symbols;

// ---- Loaded files

// Identifies the present version of a file, since the offsets of its texts change when it is compiled again.
static string identity_of(int descriptor)
{
    struct stat status;
    if (fstat(descriptor, &status) < 0)
        return "";
    return std::to_string(status.st_ino) + ' ' + std::to_string(status.st_size) + ' ' +
           std::to_string(status.st_mtim.tv_sec) + '.' + std::to_string(status.st_mtim.tv_nsec);
}

void note_file_of_references(Lisp_Object file, int descriptor)
{
    put(file, symbols.file_identity, string_from_zstring(identity_of(descriptor).c_str()));
}

// The digest at the start of the documentation file that was loaded. In another file, the texts can have other offsets.
static constinit char noted_digest[32];

static bool is_as_loaded(Lisp_Object reference, int descriptor)
{
    if (is_cons(reference)) {
        Lisp_Object loaded = get(car_of(reference), symbols.file_identity, nil);
        return !is_string(loaded) || as_string(loaded).data == identity_of(descriptor);
    }
    char digest[sizeof noted_digest]{};
    return pread(descriptor, digest, sizeof digest, 0) >= 0 &&
           std::memcmp(digest, noted_digest, sizeof digest) == 0;
}

// ---- Reading texts

// Replaces the escapes. Returns the code of an invalid one, or -1.
static int unescape(string& text)
{
    size_t to = 0;
    for (size_t from = 0; from < text.size(); ++from) {
        char c = text[from];
        if (c == 1) {
            c = ++from < text.size() ? text[from] : char(0);
            if (c != 1 && c != '0' && c != '_')
                return (unsigned char)c;
            c = c == '0' ? 0 : c == '_' ? 0x1f : 1;
        }
        text[to++] = c;
    }
    text.resize(to);
    return -1;
}

Lisp_Object read_doc_string_at(int descriptor, Lisp_Object file, int position)
{
    if (lseek(descriptor, position, SEEK_SET) < 0)
        return list_of_three(string_from_zstring("Position out of range in doc string file"), file,
                             box_int(position));
    string text;
    char chunk[8192];
    for (;;) {
        ptrdiff_t count = os_read(descriptor, chunk, sizeof chunk);
        if (count < 0)
            return list_of_one(string_from_zstring("Read error on documentation file"));
        if (count == 0)
            break;
        const void* end = std::memchr(chunk, 0x1f, size_t(count));
        text.append(chunk, end ? size_t(static_cast<const char*>(end) - chunk) : size_t(count));
        if (end)
            break;
    }
    int weird = unescape(text);
    if (weird >= 0)
        return list_of_two(
            string_from_zstring("Invalid data in documentation file -- ^A followed by weird code"),
            box_int(weird));
    return string_from_external_bytes(text.data(), int(text.size()));
}

Lisp_Object fetch_doc_string(Lisp_Object reference)
{
    Lisp_Object file = internal_doc_file_name, position = reference;
    if (is_cons(reference)) {
        file = car_of(reference);
        position = cdr_of(reference);
    }
    if (!is_integer(position) || !is_string(file))
        return nil;
    string path = as_string(file).data;
    if (file_name_absolute_p(file) == nil) {
        Lisp_Object directory = symbol_value_or_nil(symbols.doc_directory);
        if (!is_string(directory))
            return nil;
        path = as_string(directory).data + path;
    }
    int descriptor = os_open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0 && purify_flag) {
        path = string("../lib-src/") + as_string(file).data;
        descriptor = os_open(path.c_str(), O_RDONLY | O_CLOEXEC);
    }
    if (descriptor < 0)
        signal_error_formatted("Cannot open doc string file \"%s\"", path.c_str());
    if (!is_as_loaded(reference, descriptor)) {
        os_close(descriptor);
        signal_error_formatted("\"%s\" has changed since it was loaded", path.c_str());
    }
    Lisp_Object text = read_doc_string_at(descriptor, file, std::abs(unbox_int(position)));
    os_close(descriptor);
    if (!is_string(text))
        signal_condition_noreturn(errors.error, text);
    return text;
}

Lisp_Object read_object_from_doc_file(Lisp_Object reference)
{
    Lisp_Object text = fetch_doc_string(reference);
    if (!is_string(text))
        signal_error_with_object("loading byte code failed", reference);
    return car_of(read_from_string(text, nil, nil));
}

// ---- Documentation of functions and properties

static Lisp_Object text_of(Lisp_Object doc)
{
    if (is_string(doc))
        return doc;
    bool is_reference = is_cons(doc) || (is_integer(doc) && unbox_int(doc) >= 0);
    return is_reference ? fetch_doc_string(doc) : nil;
}

static Lisp_Object list_documentation(Lisp_Object function)
{
    Lisp_Object rest = cdr(cdr(function));
    Lisp_Object doc = car(rest);
    // A number at the end of the body is what the function returns, not a reference to its documentation.
    return is_string(doc) || cdr(rest) != nil ? text_of(doc) : nil;
}

static bool is_keymap(Lisp_Object x)
{
    return fboundp(symbols.keymapp) != nil && call_lisp_1(symbols.keymapp, x) != nil;
}

static Lisp_Object raw_documentation(Lisp_Object object)
{
    for (;;) {
        Lisp_Object function = follow_function_indirection(object, true);
        if (is<subr>(function)) {
            int offset = as<subr>(function)->doc;
            return offset < 0 ? fetch_doc_string(box_int(-offset)) : nil;
        }
        if (is<compiled_function>(function))
            return text_of(compiled_function_doc_string(as<compiled_function>(function)));
        if (is_string(function) || is_vector(function))
            return string_from_zstring("Keyboard macro.");
        if (is_cons(function)) {
            Lisp_Object kind = car_of(function);
            if (kind == symbols.lambda || kind == symbols.autoload)
                return list_documentation(function);
            if (kind == symbols.macro) {
                quit_check(); // a macro may lead back to itself
                object = cdr_of(function);
                continue;
            }
        } else if (is_keymap(function)) {
            return string_from_zstring("Prefix command (definition is a keymap of subcommands).");
        }
        signal_condition_noreturn(errors.invalid_function, list_of_one(object));
    }
}

static Lisp_Object substitute_command_keys(Lisp_Object string);

// (documentation FUNCTION &optional RAW)
// Return the documentation of FUNCTION.
// Unless RAW is non-nil, replace references to commands with their keys.
static Lisp_Object documentation(Lisp_Object function, Lisp_Object raw)
{
    Lisp_Object text = raw_documentation(function);
    return raw == nil ? substitute_command_keys(text) : text;
}

// (documentation-property SYMBOL PROP &optional RAW)
// Return the documentation in SYMBOL's property PROP.
// Unless RAW is non-nil, replace references to commands with their keys.
static Lisp_Object documentation_property(Lisp_Object symbol, Lisp_Object property, Lisp_Object raw)
{
    Lisp_Object doc = get(symbol, property, nil);
    if (is_integer(doc))
        doc = fetch_doc_string(box_int(std::abs(unbox_int(doc))));
    else if (is_cons(doc))
        doc = fetch_doc_string(doc);
    return raw == nil && is_string(doc) ? substitute_command_keys(doc) : doc;
}

// ---- Offsets of texts, recorded when the library is built into the program

static void note_strange(const char* reason, const char* kind, const string& name, int position)
{
    echo_message("Note: Strange doc (%s) for %s %s @ %d", reason, kind, name.c_str(), position);
}

static void set_function_offset(Lisp_Object symbol, const string& name, int offset)
{
    Lisp_Object function = as_symbol(symbol).function;
    if (is_cons(function) && car_of(function) == symbols.macro)
        function = cdr_of(function);
    if (function == unbound_marker) {
        note_strange("not fboundp", "function", name, offset);
    } else if (is<subr>(function)) {
        if (as<subr>(function)->doc == 0)
            as<subr>(function)->doc = -offset;
    } else if (is<compiled_function>(function)) {
        compiled_function* f = as<compiled_function>(function);
        if (!f->flags.documentationp)
            note_strange("no doc slot", "bytecode", name, offset);
        else if (is_integer(compiled_function_doc_string(f)))
            set_compiled_function_doc_string(f, box_int(offset));
    } else if (is_cons(function) &&
               (car_of(function) == symbols.lambda || car_of(function) == symbols.autoload) &&
               is_cons(cdr(cdr(function))) && is_integer(car_of(cdr(cdr(function))))) {
        car_of(cdr(cdr(function))) = box_int(offset);
    } else {
        note_strange("weird function", "function", name, offset);
    }
}

static void set_variable_offset(Lisp_Object symbol, int offset, bool is_user_option)
{
    Lisp_Object old = get(symbol, symbols.variable_documentation, unbound_marker);
    if (old == unbound_marker || is_integer(old))
        put(symbol, symbols.variable_documentation, box_int(is_user_option ? -offset : offset));
}

static string read_whole_file(const string& path)
{
    int descriptor = os_open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0)
        signal_file_error_errno("Opening doc string file",
                                list_of_one(string_from_zstring(path.c_str())));
    string text;
    char chunk[65536];
    ptrdiff_t count;
    while ((count = os_read(descriptor, chunk, sizeof chunk)) > 0)
        text.append(chunk, size_t(count));
    os_close(descriptor);
    return text;
}

// (Snarf-documentation FILENAME)
// Remember where in the documentation file FILENAME each function's and variable's text begins.
static Lisp_Object snarf_documentation(Lisp_Object file)
{
    if (!purify_flag)
        signal_error_formatted("Snarf-documentation can only be called in an undumped Quill");
    check_string(file);
    string text = read_whole_file(string("../lib-src/") + as_string(file).data);
    internal_doc_file_name = file;
    text.copy(noted_digest, sizeof noted_digest);
    for (size_t at = 0; (at = text.find('\x1f', at)) != text.npos;) {
        size_t name_start = at + 2, line_end = text.find('\n', at);
        if (line_end == text.npos || line_end < name_start)
            signal_error_formatted("DOC file invalid at position %d", at);
        string name = text.substr(name_start, line_end - name_start);
        int offset = int(line_end) + 1;
        Lisp_Object symbol = obarray_lookup(obarray, name.data(), int(name.size()));
        char type = text[at + 1];
        if (type != 'F' && type != 'V')
            signal_error_formatted("DOC file invalid at position %d", at);
        if (!is_integer(symbol)) {
            if (type == 'F')
                set_function_offset(symbol, name, offset);
            else
                set_variable_offset(symbol, offset, text[size_t(offset)] == '*');
        }
        at = line_end;
    }
    return nil;
}

static bool function_doc_is_lost(Lisp_Object function)
{
    if (is_cons(function) && car_of(function) == symbols.macro)
        function = cdr_of(function);
    if (is<subr>(function))
        return as<subr>(function)->doc == 0;
    if (is<compiled_function>(function)) {
        const compiled_function* f = as<compiled_function>(function);
        Lisp_Object doc = compiled_function_doc_string(f);
        return f->flags.documentationp && (!is_integer(doc) || doc == box_int(0));
    }
    if (is_symbol(function))
        return false;
    if (is_cons(function) &&
        (car_of(function) == symbols.lambda || car_of(function) == symbols.autoload))
        return car(cdr(cdr(function))) == box_int(0);
    return !is_keymap(function);
}

// (Verify-documentation)
// Report functions and variables whose documentation was not found.
// Return t if there are none.
static Lisp_Object verify_documentation()
{
    bool complete = true;
    for_each_obarray_symbol(
        obarray,
        [](Lisp_Object symbol, void* all) {
            const char* name = symbol_name_of(symbol).data;
            const lisp_symbol& record = as_symbol(symbol);
            if (record.function != unbound_marker && function_doc_is_lost(record.function) &&
                (std::strncmp(name, "ad-Orig-", 8) != 0 || std::strlen(name) <= 9)) {
                echo_message("Warning: doc lost for function %s.", name);
                *static_cast<bool*>(all) = false;
            }
            if (symbol_current_value(symbol) != unbound_marker &&
                get(symbol, symbols.variable_documentation, nil) == box_int(0)) {
                echo_message("Warning: doc lost for variable %s.", name);
                *static_cast<bool*>(all) = false;
            }
        },
        &complete);
    if (!complete)
        echo_message("\nThis is usually because some files were preloaded by loaddefs.el or\n"
                     "site-load.el, but were not passed to make-docfile by Makefile.\n");
    return box_bool(complete);
}

// ---- Inserting keys of commands

static string text_of_string(Lisp_Object x)
{
    return string(as_string(x).data, size_t(as_string(x).size));
}

static string keys_of_command(const string& name, Lisp_Object keymap)
{
    Lisp_Object command = intern_zstring(name.c_str()), keys = nil;
    gc_protect guard(command, keys);
    if (fboundp(symbols.where_is_internal) != nil)
        keys = call_lisp(symbols.where_is_internal, command, keymap, t, nil, nil);
    return keys == nil ? "M-x " + name : text_of_string(call_lisp_1(symbols.key_description, keys));
}

static string bindings_of(Lisp_Object keymap)
{
    int depth = binding_depth();
    gc_protect guard(keymap);
    push_unwind_handler(set_buffer_if_live, current_buffer());
    set_buffer(print_scratch_buffer);
    call_lisp_0(symbols.erase_buffer); // an earlier description may have been interrupted
    call_lisp_1(symbols.describe_bindings_internal, keymap);
    string text = text_of_string(call_lisp_0(symbols.buffer_substring));
    unwind_to_depth(depth);
    return text;
}

// (substitute-command-keys STRING)
// Return STRING with the keys of commands inserted.
// \=\[COMMAND] is replaced by keys that run COMMAND, \=\{MAPVAR} by a description of
// the keymap in MAPVAR. \=\<MAPVAR> makes the following \=\[COMMAND] use that
// keymap. \=\= quotes the next character.
static Lisp_Object substitute_command_keys(Lisp_Object x)
{
    if (x == nil)
        return nil;
    check_string(x);
    const string text = text_of_string(x);
    string result;
    Lisp_Object keymap = nil; // set by \<MAPVAR>, used by each \[COMMAND] after it
    gc_protect guard(x, keymap);
    bool changed = false;
    for (size_t i = 0; i < text.size(); ++i) {
        char kind = text[i] == '\\' && i + 1 < text.size() ? text[i + 1] : char(0);
        if (kind == '=' && i + 2 < text.size()) {
            i += 2;
            result += text[i];
        } else if (kind == '[') {
            size_t end = std::min(text.find(']', i), text.size());
            result += keys_of_command(text.substr(i + 2, end - i - 2), keymap);
            i = end;
        } else if (kind == '{' || kind == '<') {
            size_t end = std::min(text.find_first_of("}>", i + 2), text.size());
            string name = text.substr(i + 2, end - i - 2);
            Lisp_Object map = symbol_current_value(intern_zstring(name.c_str()));
            map = map == unbound_marker ? nil : coerce_to_keymap(map, false, true);
            if (map == nil)
                result += "\nUses keymap \"" + name + "\", which is not currently defined.\n";
            else if (kind == '{')
                result += bindings_of(map);
            if (kind == '<')
                keymap = map;
            i = end;
        } else {
            result += text[i];
            continue;
        }
        changed = true;
    }
    return changed ? string_from_bytes(result.data(), int(result.size())) : x;
}

constinit primitive documentation_primitives[] = {
    {"documentation", documentation, required(1)},
    {"documentation-property", documentation_property, required(2)},
    {"Snarf-documentation", snarf_documentation},
    {"Verify-documentation", verify_documentation},
    {"substitute-command-keys", substitute_command_keys},
};

constinit forwarded_variable documentation_variables[] = {
    // The name of the documentation file.
    {"internal-doc-file-name", internal_doc_file_name},
};

void register_symbols_documentation()
{
    define_symbol_globals(symbols);
    define_primitives(documentation_primitives);
}

void register_variables_documentation()
{
    internal_doc_file_name = nil;
    define_forwarded_variables(documentation_variables);
}
