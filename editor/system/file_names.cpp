// File names: their parts, absolute names, and names without symbolic links.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/start_up.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"
#include "text/buffer.hpp"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <pwd.h>
#include <string>
#include <string_view>
#include <sys/random.h>

using std::string;
using std::string_view;

static constinit struct {
    symbol_global expand_file_name{"expand-file-name"}, file_name_directory{"file-name-directory"},
        file_name_nondirectory{"file-name-nondirectory"},
        file_name_as_directory{"file-name-as-directory"},
        directory_file_name{"directory-file-name"},
        unhandled_file_name_directory{"unhandled-file-name-directory"},
        substitute_in_file_name{"substitute-in-file-name"}, file_truename{"file-truename"};
} symbols;

static string_view view(Lisp_Object x)
{
    return name_text(x);
}
static Lisp_Object to_string(string_view text)
{
    return string_from_external_bytes(text.data(), int(text.size()));
}

static Lisp_Object checked_string(Lisp_Object value)
{
    check_string(value);
    return value;
}

// ---- The parts of a name

// (file-name-directory FILENAME)
// Return the directory part of FILENAME, with its last slash; nil when it has none.
Lisp_Object file_name_directory(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.file_name_directory, {name}, name))
        return *value == nil ? nil : checked_string(*value);
    size_t slash = view(name).rfind('/');
    return slash == string_view::npos ? nil : to_string(view(name).substr(0, slash + 1));
}

// (file-name-nondirectory FILENAME)
// Return FILENAME without its directory part.
Lisp_Object file_name_nondirectory(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.file_name_nondirectory, {name}, name))
        return checked_string(*value);
    size_t slash = view(name).rfind('/');
    return slash == string_view::npos ? name : to_string(view(name).substr(slash + 1));
}

// (unhandled-file-name-directory FILENAME)
// Return the directory in which programs run for a buffer whose directory is FILENAME.
// It is the directory part of FILENAME, unless a file-name handler returns another one.
Lisp_Object unhandled_file_name_directory(Lisp_Object name)
{
    check_string(name);
    auto value = ask_file_name_handler(symbols.unhandled_file_name_directory, {name}, name);
    return value ? *value : file_name_directory(name);
}

// (file-name-as-directory FILENAME)
// Return FILENAME as the name of a directory: with a slash at its end.
Lisp_Object file_name_as_directory(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.file_name_as_directory, {name}, name))
        return checked_string(*value);
    string_view text = view(name);
    return !text.empty() && text.back() == '/' ? name : to_string(string(text) + '/');
}

// (directory-file-name DIRECTORY)
// Return the name of DIRECTORY as that of a file: without a slash at its end.
Lisp_Object directory_file_name(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.directory_file_name, {name}, name))
        return checked_string(*value);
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

// The part of NAME that counts: a "//" or "/~" begins a new name.
static string_view after_restart(string_view name)
{
    for (size_t i = name.size(); i-- > 1;)
        if (name[i - 1] == '/' && (name[i] == '/' || name[i] == '~'))
            return name.substr(i);
    return name;
}

static bool ends_component(string_view name, size_t i)
{
    return i >= name.size() || name[i] == '/';
}

static bool is_canonical(string_view name)
{
    if (name.empty() || name[0] != '/')
        return false;
    for (size_t i = 0; (i = name.find("/.", i)) != name.npos; ++i)
        if (ends_component(name, i + 2) || (name[i + 2] == '.' && ends_component(name, i + 3)))
            return false;
    return true;
}

// Removes "~" or "~USER" from the beginning of NAME. False: it names no home directory.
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
    bool went_up = false; // ".." in the root directory is the root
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
        } else if (text.substr(i, 3) == "/.." && ends_component(text, i + 3) &&
                   (went_up || !result.empty())) {
            size_t slash = result.rfind('/');
            result.resize(slash == string::npos ? 0 : slash);
            went_up = true;
            i += 3;
            if (result.empty() && i >= text.size())
                result.assign(1, '/');
        } else {
            result += text[i++];
        }
    }
    return result.empty() ? "/" : result;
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

static bool is_absolute(string_view name)
{
    string home;
    return (!name.empty() && name[0] == '/') || take_home_directory(name, &home);
}

// (expand-file-name NAME &optional DEFAULT-DIRECTORY)
// Return NAME as an absolute name without "." and "..".
// A relative NAME is in DEFAULT-DIRECTORY, by default that of the current
// buffer. "~" and "~USER" are home directories.
Lisp_Object expand_file_name(Lisp_Object name, Lisp_Object directory)
{
    check_string(name);
    gc_protect guard(name, directory);
    if (auto value = ask_file_name_handler(symbols.expand_file_name, {name}, name, directory))
        return checked_string(*value);
    if (directory == nil) {
        directory = current_buffer_record->directory;
        // An absolute name needs no directory. So a file can be saved even if `default-directory' has a wrong value.
        if (!is_string(directory) && is_absolute(after_restart(view(name))))
            directory = to_string("/");
    }
    if (directory == nil) {
        if (!preparing_for_armageddon)
            signal_error_with_object("default-directory is not set",
                                     buffer_to_lisp(current_buffer_record));
    } else {
        check_string(directory);
        if (auto value =
                ask_file_name_handler(symbols.expand_file_name, {directory}, name, directory))
            return *value;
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
// Return FILENAME with $VAR and ${VAR} replaced by the values of environment variables.
// $$ is a dollar. Everything before a "//" or "/~" is dropped.
Lisp_Object substitute_in_file_name(Lisp_Object name)
{
    check_string(name);
    if (auto value = ask_file_name_handler(symbols.substitute_in_file_name, {name}, name))
        return *value == nil ? nil : checked_string(*value);
    string_view rest = after_restart(view(name));
    if (rest.find('$') == rest.npos)
        return rest.size() == view(name).size() ? name : to_string(rest);
    string result = substituted(rest);
    return to_string(after_restart(result));
}

// ---- Other names

Lisp_Object expand_and_strip_dir_slash(Lisp_Object name, Lisp_Object directory)
{
    Lisp_Object expanded = expand_file_name(name, directory);
    string_view text = view(expanded);
    return text.size() > 1 && text.back() == '/' ? directory_file_name(expanded) : expanded;
}

// Like realpath, but keeps links such as /proc/1/root: their text is a name in another process's file system.
static string real_name(const string& path)
{
    char name[PATH_MAX];
    if (realpath(path.c_str(), name) && is_same_file(path.c_str(), name))
        return name;
    struct stat status;
    if (os_stat(path.c_str(), &status) != 0)
        return "";
    for (size_t start = 0, end; start < path.size(); start = end) {
        end = std::min(path.find('/', start + 1), path.size());
        string target = symlink_text(path.substr(0, end).c_str());
        if (target.empty())
            continue;
        if (target[0] != '/')
            target.insert(0, path, 0, start + 1);
        target.append(path, end);
        return is_same_file(path.c_str(), target.c_str()) ? real_name(target) : path;
    }
    return path;
}

// PATH without symbolic links. Its last parts need not exist. Returns "" and sets errno on failure.
static string resolved(const string& path, int links_followed = 0)
{
    string directory = real_name(path);
    if (!directory.empty())
        return directory;
    if (path[0] != '/') // "~" was replaced by HOME, which may be relative
        return (directory = real_name(".")).empty() ? "" : resolved(directory + '/' + path);
    if (errno != ENOENT || links_followed == 40)
        return {};
    size_t start = path.size();
    do
        start = path.rfind('/', start - 1);
    while (start > 0 && (directory = real_name(path.substr(0, start))).empty());
    string parent = start > 0 ? directory : "";
    if (parent == "/")
        parent.clear();
    size_t end = path.find('/', start + 1);
    string missing = parent + path.substr(start, end - start);
    string rest = end == string::npos ? "" : path.substr(end);
    // MISSING may be a link to a file that does not exist yet.
    string target = symlink_text(missing.c_str());
    if (target.empty())
        return missing + rest;
    return resolved((target[0] == '/' ? target : parent + '/' + target) + rest, links_followed + 1);
}

// The system may refuse to follow links that other users have put into a directory like /tmp. Then they must not be
// resolved here either.
static bool may_be_reached(const string& path)
{
    struct stat status;
    return os_stat(path.c_str(), &status) == 0 || errno == ENOENT;
}

// (file-truename FILENAME &optional DEFAULT)
// Return the name of the file FILENAME without symbolic links.
// FILENAME is expanded first, as by `expand-file-name' with DEFAULT. The last
// parts of the name need not exist.
static Lisp_Object file_truename(Lisp_Object name, Lisp_Object directory)
{
    check_string(name);
    name = expand_file_name(name, directory);
    gc_protect guard(name);
    if (auto value = ask_file_name_handler(symbols.file_truename, {name}, name))
        return checked_string(*value);
    string path(view(name)), result;
    if (path.size() > longest_file_name)
        errno = ENAMETOOLONG;
    else if (may_be_reached(path))
        result = resolved(path);
    if (result.empty())
        signal_file_error_errno("Finding truename", list_of_one(name));
    if (path.back() == '/' && result.back() != '/')
        result += '/';
    return to_string(result);
}

string random_name_end()
{
    static constexpr char characters[] =
        "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789";
    unsigned char chance[6] = {};
    getrandom(chance, sizeof chance, 0);
    string result;
    for (unsigned char byte : chance)
        result += characters[byte % (sizeof characters - 1)];
    return result;
}

string unused_file_name(const string& prefix)
{
    struct stat status;
    string name;
    do
        name = prefix + random_name_end();
    while (lstat(name.c_str(), &status) == 0);
    return name;
}

// (make-temp-name PREFIX)
// Return the name of a file that does not exist: PREFIX and six more characters.
static Lisp_Object make_temp_name(Lisp_Object prefix)
{
    check_string(prefix);
    return to_string(unused_file_name(string(view(prefix))));
}

constinit primitive file_name_primitives[] = {
    {"file-name-directory", file_name_directory},
    {"file-name-nondirectory", file_name_nondirectory},
    {"unhandled-file-name-directory", unhandled_file_name_directory},
    {"file-name-as-directory", file_name_as_directory},
    {"directory-file-name", directory_file_name},
    {"file-name-absolute-p", file_name_absolute_p},
    {"expand-file-name", expand_file_name, required(1)},
    {"substitute-in-file-name", substitute_in_file_name},
    {"file-truename", file_truename, required(1)},
    {"make-temp-name", make_temp_name},
};

void define_file_name_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(file_name_primitives);
}
