// File names: their parts, their absolute form, and the Lisp handlers that may take over for some names.

#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/start_up.hpp"
#include "lisp/calls.hpp"
#include "system/phases.hpp"
#include "text/buffer.hpp"
#include "text/search.hpp"

#include <cerrno>
#include <cstring>
#include <pwd.h>
#include <string>
#include <string_view>

using std::string;
using std::string_view;

static Lisp_Object file_name_handler_alist, inhibit_handlers, inhibit_operation;

static constinit struct {
    symbol_global file_error{"file-error"}, file_already_exists{"file-already-exists"},
        expand_file_name{"expand-file-name"}, file_name_directory{"file-name-directory"},
        file_name_nondirectory{"file-name-nondirectory"},
        file_name_as_directory{"file-name-as-directory"},
        directory_file_name{"directory-file-name"},
        unhandled_file_name_directory{"unhandled-file-name-directory"},
        substitute_in_file_name{"substitute-in-file-name"};
} symbols;

static string_view view(Lisp_Object x)
{
    // Names end at a NUL, whatever the string holds behind it.
    return string_view(as_string(x).data);
}
static Lisp_Object to_string(string_view text)
{
    return string_from_external_bytes(text.data(), int(text.size()));
}

// ---- Errors

static Lisp_Object errno_text()
{
    string text = std::strerror(errno);
    if (text.size() > 1 && text[1] != '/')
        text[0] = char(std::tolower((unsigned char)text[0]));
    return to_string(text);
}

void signal_file_error_errno(const char* message, Lisp_Object data)
{
    Lisp_Object reason = errno_text();
    signal_condition_noreturn(symbols.file_error,
                              cons(string_from_message_text(message), cons(reason, data)));
}

void signal_file_error_object(const char* message, Lisp_Object object)
{
    signal_condition_noreturn(symbols.file_error,
                              list_of_two(string_from_message_text(message), object));
}

// ---- Handlers

// (find-file-name-handler FILENAME &optional OPERATION)
// Return the function that handles OPERATION for files like FILENAME, or nil.
Lisp_Object find_file_name_handler(Lisp_Object name, Lisp_Object operation)
{
    check_string(name);
    Lisp_Object inhibited = operation == inhibit_operation ? inhibit_handlers : nil;
    for (Lisp_Object tail = file_name_handler_alist; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object entry = car_of(tail);
        if (is_cons(entry) && is_string(car_of(entry)) &&
            string_match(car_of(entry), name, nil, nil) != nil &&
            memq(cdr_of(entry), inhibited) == nil)
            return cdr_of(entry);
        quit_check();
    }
    return nil;
}

static Lisp_Object checked_string(Lisp_Object value)
{
    check_string(value);
    return value;
}

// ---- The parts of a name

static Lisp_Object directory_part(Lisp_Object name)
{
    size_t slash = view(name).rfind('/');
    return slash == string_view::npos ? nil : to_string(view(name).substr(0, slash + 1));
}

// (file-name-directory FILENAME)
// Return the directory part of FILENAME, with its last slash; nil when it has none.
Lisp_Object file_name_directory(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.file_name_directory);
    if (handler == nil)
        return directory_part(name);
    Lisp_Object value = call_lisp_2(handler, symbols.file_name_directory, name);
    return value == nil ? nil : checked_string(value);
}

// (file-name-nondirectory FILENAME)
// Return FILENAME without its directory part.
Lisp_Object file_name_nondirectory(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.file_name_nondirectory);
    if (handler != nil)
        return checked_string(call_lisp_2(handler, symbols.file_name_nondirectory, name));
    size_t slash = view(name).rfind('/');
    return slash == string_view::npos ? name : to_string(view(name).substr(slash + 1));
}

// (unhandled-file-name-directory FILENAME)
// Return a directory that programs can use as their own for FILENAME.
static Lisp_Object unhandled_file_name_directory(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.unhandled_file_name_directory);
    return handler != nil ? call_lisp_2(handler, symbols.unhandled_file_name_directory, name)
                          : file_name_directory(name);
}

// (file-name-as-directory FILENAME)
// Return FILENAME in the form that names it as a directory: with a slash at its end.
static Lisp_Object file_name_as_directory(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.file_name_as_directory);
    if (handler != nil)
        return checked_string(call_lisp_2(handler, symbols.file_name_as_directory, name));
    string_view text = view(name);
    return !text.empty() && text.back() == '/' ? name : to_string(string(text) + '/');
}

// (directory-file-name DIRECTORY)
// Return DIRECTORY in the form that names it as a file: without a slash at its end.
static Lisp_Object directory_file_name(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.directory_file_name);
    if (handler != nil)
        return checked_string(call_lisp_2(handler, symbols.directory_file_name, name));
    string_view text = view(name);
    return text.size() > 1 && text.back() == '/' ? to_string(text.substr(0, text.size() - 1))
                                                 : name;
}

// (file-name-absolute-p FILENAME)
// Return t if FILENAME begins with a slash or a tilde.
Lisp_Object file_name_absolute_p(Lisp_Object name)
{
    check_string(name);
    string_view text = view(name);
    return box_bool(!text.empty() && (text[0] == '/' || text[0] == '~'));
}

// ---- Absolute names

// Whatever stands before the last "//" or "/~" of a name does not count.
static string_view after_restart(string_view name)
{
    for (size_t i = name.size(); i-- > 1;)
        if (name[i - 1] == '/' && (name[i] == '/' || name[i] == '~'))
            return name.substr(i);
    return name;
}

static bool ends_component(string_view name, size_t i) { return i >= name.size() || name[i] == '/'; }

static bool is_canonical(string_view name)
{
    if (name.empty() || name[0] != '/')
        return false;
    for (size_t i = 0; (i = name.find("/.", i)) != name.npos; ++i)
        if (ends_component(name, i + 2) || (name[i + 2] == '.' && ends_component(name, i + 3)))
            return false;
    return true;
}

// Takes "~" or "~USER" off the front of NAME. False when it names no home directory.
static bool take_home_directory(string_view& name, string* home)
{
    if (name.empty() || name[0] != '~')
        return false;
    string user(name.substr(1, name.find('/') == name.npos ? name.npos : name.find('/') - 1));
    if (user.empty()) {
        const char* value = environment_lookup("HOME");
        *home = value ? value : "";
    } else {
        begin_blocking_call();
        const passwd* entry = getpwnam(user.c_str());
        end_blocking_call();
        if (!entry)
            return false;
        *home = entry->pw_dir;
    }
    name.remove_prefix(1 + user.size());
    return true;
}

static string canonical(string_view text)
{
    string result;
    for (size_t i = 0; i < text.size();) {
        if (text[i] != '/') {
            result += text[i++];
        } else if (text.substr(i, 2) == "//") {
            result.clear();
            ++i;
        } else if (text.substr(i, 2) == "/." && ends_component(text, i + 2)) {
            i += 2;
            if (result.empty() && i >= text.size())
                result.assign(1, '/');
        } else if (text.substr(i, 3) == "/.." && ends_component(text, i + 3) && !result.empty()) {
            size_t slash = result.rfind('/');
            result.resize(slash == string::npos ? 0 : slash);
            i += 3;
            if (result.empty() && i >= text.size())
                result.assign(1, '/');
        } else {
            result += text[i++];
        }
    }
    return result;
}

static string with_directory(string_view name, string_view directory)
{
    if (!directory.empty() && directory.back() == '/')
        directory.remove_suffix(1);
    string result(directory);
    if (!name.empty() && name[0] != '/' && (result.empty() || result.back() != '/'))
        result += '/';
    return result.append(name);
}

// (expand-file-name NAME &optional DEFAULT-DIRECTORY)
// Return NAME as an absolute name without "." and "..". A relative one is taken to be in
// DEFAULT-DIRECTORY (default: the current buffer's); "~" and "~USER" are home directories.
Lisp_Object expand_file_name(Lisp_Object name, Lisp_Object directory)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.expand_file_name);
    if (handler != nil)
        return checked_string(call_lisp_3(handler, symbols.expand_file_name, name, directory));
    gc_protect guard(name, directory);
    if (directory == nil)
        directory = current_buffer_record->directory;
    if (directory == nil) {
        if (!preparing_for_armageddon)
            signal_error_with_object("default-directory is not set",
                                     buffer_to_lisp(current_buffer_record));
    } else {
        check_string(directory);
        handler = find_file_name_handler(directory, symbols.expand_file_name);
        if (handler != nil)
            return call_lisp_3(handler, symbols.expand_file_name, name, directory);
        if (directory != name && !(view(directory).size() >= 3 && view(directory)[0] == '/') &&
            view(directory) != "/")
            directory = expand_file_name(directory, nil);
    }

    string_view rest = after_restart(view(name));
    if (is_canonical(rest))
        return rest.size() == view(name).size() ? name : to_string(rest);
    string home;
    if (take_home_directory(rest, &home))
        return to_string(canonical(with_directory(rest, home)));
    if (rest.empty() || rest[0] != '/')
        if (directory != nil)
            return to_string(canonical(with_directory(rest, view(directory))));
    return to_string(canonical(rest));
}

// ---- Environment variables in names

static string substituted(string_view name)
{
    string result;
    for (size_t i = 0; i < name.size();) {
        if (name[i] != '$') {
            result += name[i++];
            continue;
        }
        if (++i == name.size())
            signal_error_formatted("Bad format environment-variable substitution");
        if (name[i] == '$') {
            result += name[i++];
            continue;
        }
        string variable;
        if (name[i] == '{') {
            size_t end = name.find('}', i);
            if (end == name.npos)
                signal_error_formatted("Missing \"}\" in environment-variable substitution");
            variable = name.substr(i + 1, end - i - 1);
            i = end + 1;
        } else {
            while (i < name.size() && (std::isalnum((unsigned char)name[i]) || name[i] == '_'))
                variable += name[i++];
        }
        const char* value = environment_lookup(variable.c_str());
        if (!value)
            signal_error_formatted("Substituting nonexistent environment variable \"%s\"",
                                   variable.c_str());
        result += value;
    }
    return result;
}

// (substitute-in-file-name FILENAME)
// Return FILENAME with $VAR and ${VAR} replaced by the values of environment variables; $$ is a dollar.
// What stands before a "//" or "/~" is dropped.
Lisp_Object substitute_in_file_name(Lisp_Object name)
{
    check_string(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.substitute_in_file_name);
    if (handler != nil) {
        Lisp_Object value = call_lisp_2(handler, symbols.substitute_in_file_name, name);
        return value == nil ? nil : checked_string(value);
    }
    string_view rest = after_restart(view(name));
    if (rest.find('$') == rest.npos)
        return rest.size() == view(name).size() ? name : to_string(rest);
    string result = substituted(rest);
    return to_string(after_restart(result));
}

constinit primitive file_name_primitives[] = {
    {"find-file-name-handler", find_file_name_handler, required(1)},
    {"file-name-directory", file_name_directory},
    {"file-name-nondirectory", file_name_nondirectory},
    {"unhandled-file-name-directory", unhandled_file_name_directory},
    {"file-name-as-directory", file_name_as_directory},
    {"directory-file-name", directory_file_name},
    {"file-name-absolute-p", file_name_absolute_p},
    {"expand-file-name", expand_file_name, required(1)},
    {"substitute-in-file-name", substitute_in_file_name},
};

constinit forwarded_variable file_name_variables[] = {
    // Functions that take over for some files: ((REGEXP . HANDLER) ...).
    // HANDLER is called with the operation and its arguments for names that REGEXP matches.
    {"file-name-handler-alist", file_name_handler_alist},
    // File-name handlers that are not used for `inhibit-file-name-operation'.
    {"inhibit-file-name-handlers", inhibit_handlers},
    // The operation for which `inhibit-file-name-handlers' counts.
    {"inhibit-file-name-operation", inhibit_operation},
};

void register_symbols_file_io()
{
    define_symbol_globals(symbols);
    define_error_symbol(symbols.file_error, "File error", errors.io_error);
    define_error_symbol(symbols.file_already_exists, "File already exists", symbols.file_error);
    define_primitives(file_name_primitives);
}

void register_variables_file_io()
{
    file_name_handler_alist = inhibit_handlers = inhibit_operation = nil;
    define_forwarded_variables(file_name_variables);
}
