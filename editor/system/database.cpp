// Databases: files that hold pairs of strings, a key and its value.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "lisp/printer.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <vector>

extern "C" { // the header lacks this
#include <ndbm.h>
}

struct database : lcrecord_head {
    Lisp_Object file_name;
    int32_t mode, access;
    int32_t saved_errno; // of the last operation that failed
    DBM* handle;         // null once closed
    static record_type_pair type;
};

static constinit struct {
    symbol_global databasep{"databasep"}, dbm{"dbm"};
} symbols;

// ---- The record

static Lisp_Object mark_database(Lisp_Object x, mark_function)
{
    return as<database>(x)->file_name;
}

static const char* access_state(const database* d)
{
    if (!d->handle)
        return "closed";
    return d->access & O_WRONLY ? "writeonly" : d->access & O_RDWR ? "readwrite" : "readonly";
}

static void print_database(Lisp_Object x, Lisp_Object target, bool)
{
    const database* d = as<database>(x);
    refuse_to_print_readably("database", d);
    std::string text =
        std::string("#<database ") + name_text(d->file_name) + " (dbm/nil/" + access_state(d) + ")";
    print_c_text(text.c_str(), target);
    print_end_with_id(d, target);
}

static void close_handle(database* d)
{
    if (d->handle)
        dbm_close(d->handle);
    d->handle = nullptr;
}

static void finalize_database(void* record, bool for_disksave)
{
    auto* d = static_cast<database*>(record);
    if (for_disksave)
        signal_error_with_object("Can't dump a quill containing window system objects", to_lisp(d));
    close_handle(d);
}

constinit record_type_pair database::type{{
    .type_name = "database",
    .mark_method = mark_database,
    .print_method = print_database,
    .finalize_method = finalize_database,
    .fixed_size = sizeof(database),
}};

static database* check_database(Lisp_Object x)
{
    if (!is<database>(x))
        signal_wrong_type(symbols.databasep, x);
    return as<database>(x);
}
static database* check_open_database(Lisp_Object x)
{
    database* d = check_database(x);
    if (!d->handle)
        signal_error_with_object("Attempting to access closed database", x);
    return d;
}

// ---- Opening and closing

static int access_flags(Lisp_Object access)
{
    if (access == nil)
        return O_RDWR | O_CREAT;
    check_string(access);
    std::string letters = name_text(access);
    auto has = [&](char letter) { return letters.find(letter) != std::string::npos; };
    int flags = !has('w') ? O_RDONLY : has('r') ? O_RDWR : O_WRONLY;
    return has('+') ? flags | O_CREAT : flags;
}

// (open-database FILE &optional TYPE SUBTYPE ACCESS MODE)
// Open the database FILE and return it, or nil if that is not possible.
// TYPE is `dbm', the only one. ACCESS is a string: "r" to read, "w" to write,
// "rw" for both; "+" creates the database if there is none. By default it is
// "rw+". MODE is the permissions of a new database, by default 0755.
static Lisp_Object open_database(Lisp_Object file, Lisp_Object type, Lisp_Object,
                                 Lisp_Object access, Lisp_Object mode)
{
    check_string(file);
    int flags = access_flags(access);
    if (mode != nil)
        check_integer(mode);
    if (type != nil && type != symbols.dbm)
        signal_error_with_object("Unsupported database type", type);
    int permissions = mode == nil ? 0755 : unbox_int(mode);
    std::string path = name_text(expand_file_name(file));
    // To write, the library must also be able to read the file.
    int library_flags = flags & O_WRONLY ? (flags & ~O_WRONLY) | O_RDWR : flags;
    DBM* handle = dbm_open(path.data(), library_flags, permissions);
    if (!handle)
        return nil;
    auto* d = new_lcrecord_of<database>();
    d->file_name = file;
    d->mode = permissions;
    d->access = flags;
    d->handle = handle;
    return to_lisp(d);
}

// (close-database DATABASE)
// Close DATABASE: it can no longer be used.
static Lisp_Object close_database(Lisp_Object x)
{
    close_handle(check_open_database(x));
    return nil;
}

// ---- Asking about databases

// (databasep OBJECT)
// Return t if OBJECT is a database.
static Lisp_Object databasep(Lisp_Object x)
{
    return box_bool(is<database>(x));
}

// (database-live-p DATABASE)
// Return t if DATABASE is open.
static Lisp_Object database_live_p(Lisp_Object x)
{
    return box_bool(check_database(x)->handle);
}

// (database-type DATABASE)
// Return the type of DATABASE, a symbol.
static Lisp_Object database_type(Lisp_Object x)
{
    check_database(x);
    return symbols.dbm;
}

// (database-subtype DATABASE)
// Return nil: the type `dbm' has no subtypes.
static Lisp_Object database_subtype(Lisp_Object x)
{
    check_database(x);
    return nil;
}

// (database-file-name DATABASE)
// Return the file name with which DATABASE was opened.
static Lisp_Object database_file_name(Lisp_Object x)
{
    return check_database(x)->file_name;
}

// (database-last-error &optional DATABASE)
// Return the text of the last error of DATABASE; without DATABASE, of any system call.
static Lisp_Object database_last_error(Lisp_Object x)
{
    return string_from_external_text(
        std::strerror(x == nil ? errno : check_database(x)->saved_errno));
}

// ---- Keys and values

static datum to_datum(Lisp_Object string)
{
    return {as_string(string).data, as_string(string).size};
}
static Lisp_Object to_string(datum value)
{
    return string_from_bytes(value.dptr, value.dptr ? value.dsize : 0);
}

// If the library does not set errno after an error, this stores EACCES for a read-only database, and USUAL_ERROR for a
// writable one.
template <class Operation> static bool succeeds(database* d, int usual_error, Operation operation)
{
    errno = 0;
    if (operation() == 0)
        return true;
    bool read_only = (d->access & O_ACCMODE) == O_RDONLY;
    d->saved_errno = errno ? errno : read_only ? EACCES : usual_error;
    return false;
}

// (put-database KEY VALUE DATABASE &optional REPLACE)
// Store the string VALUE for the string KEY in DATABASE.
// If KEY has a value already, keep that unless REPLACE is non-nil. Return t if
// VALUE was stored.
static Lisp_Object put_database(Lisp_Object key, Lisp_Object value, Lisp_Object x,
                                Lisp_Object replace)
{
    database* d = check_open_database(x);
    check_string(key);
    check_string(value);
    return box_bool(succeeds(d, EEXIST, [=] {
        return dbm_store(d->handle, to_datum(key), to_datum(value),
                         replace == nil ? DBM_INSERT : DBM_REPLACE);
    }));
}

// (remove-database KEY DATABASE)
// Remove KEY and its value from DATABASE.
// Return nil, or t if that failed, for example because there is no such key.
static Lisp_Object remove_database(Lisp_Object key, Lisp_Object x)
{
    database* d = check_open_database(x);
    check_string(key);
    return box_bool(!succeeds(d, ENOENT, [=] { return dbm_delete(d->handle, to_datum(key)); }));
}

// (get-database KEY DATABASE &optional DEFAULT)
// Return the value for KEY in DATABASE, or DEFAULT if there is none.
static Lisp_Object get_database(Lisp_Object key, Lisp_Object x, Lisp_Object otherwise)
{
    database* d = check_open_database(x);
    check_string(key);
    datum value = dbm_fetch(d->handle, to_datum(key));
    return value.dptr ? to_string(value) : otherwise;
}

// (map-database FUNCTION DATABASE)
// Call FUNCTION with each key of DATABASE and its value.
static Lisp_Object map_database(Lisp_Object function, Lisp_Object x)
{
    database* d = check_open_database(x);
    // FUNCTION may change the database, so the keys are collected first.
    std::vector<std::string> keys;
    for (datum key = dbm_firstkey(d->handle); key.dptr; key = dbm_nextkey(d->handle))
        keys.emplace_back(key.dptr, size_t(key.dsize));
    for (const std::string& key : keys) {
        check_open_database(x);
        Lisp_Object name = string_from_bytes(key.data(), int(key.size()));
        call_lisp_2(function, name, to_string(dbm_fetch(d->handle, to_datum(name))));
    }
    return nil;
}

constinit primitive database_primitives[] = {
    {"open-database", open_database, required(1)},
    {"close-database", close_database},
    {"databasep", databasep},
    {"database-live-p", database_live_p},
    {"database-type", database_type},
    {"database-subtype", database_subtype},
    {"database-file-name", database_file_name},
    {"database-last-error", database_last_error, required(0)},
    {"put-database", put_database, required(3)},
    {"remove-database", remove_database},
    {"get-database", get_database, required(2)},
    {"map-database", map_database},
};

void register_symbols_database()
{
    define_symbol_globals(symbols);
    define_primitives(database_primitives);
}

void register_variables_database()
{
    provide(symbols.dbm);
}
