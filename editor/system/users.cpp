// The user who runs the editor, and the name of the machine.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/services.hpp"
#include "system/start_up_steps.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits.h>
#include <netdb.h>
#include <pwd.h>
#include <string>
#include <unistd.h>

static Lisp_Object host_name; // nil until it is needed

static const char* login_name_of(uid_t id)
{
    const passwd* entry = getpwuid(id);
    return entry ? entry->pw_name : nullptr;
}

static const char* own_login_name()
{
    for (const char* variable : {"LOGNAME", "USER"})
        if (const char* name = std::getenv(variable))
            return name;
    return login_name_of(geteuid());
}

static Lisp_Object string_or_nil(const char* text)
{
    return text ? string_from_external_text(text) : nil;
}

// (user-login-name &optional UID)
// Return the name under which the user logged in, or that of the user with the number UID, or nil.
static Lisp_Object user_login_name(Lisp_Object id)
{
    if (id == nil)
        return string_or_nil(own_login_name());
    check_integer(id);
    return string_or_nil(login_name_of(uid_t(unbox_int(id))));
}

// (user-real-login-name)
// Return the name of the user who started the program.
// The program may have the rights of another user; see `user-uid'.
static Lisp_Object user_real_login_name()
{
    const char* name = login_name_of(getuid());
    return string_from_external_text(name ? name : "unknown");
}

// (user-uid)
// Return the number of the user whose rights the program has.
static Lisp_Object user_uid()
{
    return box_int(geteuid());
}

// (user-real-uid)
// Return the number of the user who started the program.
static Lisp_Object user_real_uid()
{
    return box_int(getuid());
}

// (user-full-name &optional USER)
// Return the full name of USER, a login name or a number, by default yours.
// It is nil for a user who does not exist. The environment variable NAME
// takes precedence.
static Lisp_Object user_full_name(Lisp_Object user)
{
    if (const char* name = std::getenv("NAME"))
        return string_from_external_text(name);
    if (user != nil && !is_string(user))
        check_integer(user);
    const char* found = user == nil       ? own_login_name()
                        : is_string(user) ? as_string(user).data
                                          : login_name_of(uid_t(unbox_int(user)));
    std::string login = found ? found : "";
    const passwd* entry = nullptr;
    if (found) {
        begin_blocking_call();
        entry = getpwnam(login.c_str());
        end_blocking_call();
    }
    if (entry)
        return string_from_bytes(entry->pw_gecos, int(std::strcspn(entry->pw_gecos, ",")));
    return user == nil ? string_from_zstring("unknown") : nil;
}

// ---- The machine

// The name with its domain, if the system knows it. The look-up may take long.
static std::string full_host_name()
{
    char name[HOST_NAME_MAX + 1] = "";
    gethostname(name, sizeof name - 1);
    std::string result = name;
    begin_blocking_call();
    if (const hostent* host = gethostbyname(name)) {
        result = host->h_name;
        for (char** alias = host->h_aliases; *alias && result.find('.') == std::string::npos;
             ++alias)
            if (std::strchr(*alias, '.'))
                result = *alias;
    }
    end_blocking_call();
    return result;
}

void compute_system_name()
{
    std::string name = full_host_name();
    std::replace_if(name.begin(), name.end(), [](char c) { return c == ' ' || c == '\t'; }, '-');
    host_name = string_from_external_text(name.c_str());
}

// (system-name)
// Return the name of this machine.
static Lisp_Object system_name()
{
    if (host_name == nil)
        compute_system_name();
    return copy_sequence(host_name);
}

// (quill-pid)
// Return the number of this process.
static Lisp_Object quill_pid()
{
    return box_int(getpid());
}

constinit primitive user_primitives[] = {
    {"user-login-name", user_login_name, required(0)},
    {"user-real-login-name", user_real_login_name},
    {"user-uid", user_uid},
    {"user-real-uid", user_real_uid},
    {"user-full-name", user_full_name, required(0)},
    {"system-name", system_name},
    {"quill-pid", quill_pid},
};

void register_symbols_users()
{
    define_primitives(user_primitives);
}

void register_variables_users()
{
    host_name = nil;
    register_static_root(&host_name);
}

void startup_editing()
{
    host_name = nil;
}
