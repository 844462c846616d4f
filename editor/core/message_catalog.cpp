// Lisp functions for message translation. They return texts unchanged, as there are no catalogues.

#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/start_up.hpp"
#include "lisp/loader.hpp"

static constinit struct {
    symbol_global domain{"domain"}, defer_gettext{"defer-gettext"};
} symbols;

// (ignore-defer-gettext OBJ)
// Return TEXT if OBJ is a list (defer-gettext TEXT), else OBJ.
static Lisp_Object ignore_defer_gettext(Lisp_Object object)
{
    if (is_cons(object) && car_of(object) == symbols.defer_gettext)
        return car(cdr(object));
    return object;
}

// (gettext STRING)
// Return STRING: there are no translations.
static Lisp_Object gettext(Lisp_Object string)
{
    return string;
}

// (dgettext DOMAIN STRING)
// Return STRING: there are no translations.
static Lisp_Object dgettext(Lisp_Object domain, Lisp_Object string)
{
    check_string(domain);
    check_string(string);
    return string;
}

// (bind-text-domain DOMAIN PATHNAME)
// Do nothing: there are no message catalogues.
static Lisp_Object bind_text_domain(Lisp_Object domain, Lisp_Object path)
{
    check_string(domain);
    check_string(path);
    return nil;
}

// (set-domain DOMAIN)
// Return DOMAIN while a file is being loaded, else nil.
static Lisp_Object set_domain(Lisp_Object domain)
{
    check_string(domain);
    return load_in_progress ? domain : nil;
}

constinit primitive message_catalog_primitives[] = {
    {"ignore-defer-gettext", ignore_defer_gettext},
    {"gettext", gettext},
    {"dgettext", dgettext},
    {"bind-text-domain", bind_text_domain},
    {"set-domain", set_domain},
};

void register_symbols_message_catalog()
{
    define_symbol_globals(symbols);
    define_primitives(message_catalog_primitives);
}
