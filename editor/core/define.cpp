#include "core/define.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"

static Lisp_Object intern_static_name(const char* name)
{
    int length = int(std::strlen(name));
    Lisp_Object found = obarray_lookup(obarray, name, length);
    if (!is_integer(found))
        return found;
    return intern(pure_symbol_name_string(name, length, true), obarray);
}

void define_symbol_global(Lisp_Object* variable, const char* name)
{
    *variable = intern_static_name(name);
    register_static_root(variable);
}

void define_keyword_global(Lisp_Object* variable, const char* name)
{
    define_symbol_global(variable, name);
    set(*variable, *variable);
}

void define_symbol_global_array(symbol_global* first, size_t count)
{
    for (symbol_global* global = first; global < first + count; ++global) {
        if (global->name[0] == ':')
            define_keyword_global(&global->symbol, global->name);
        else
            define_symbol_global(&global->symbol, global->name);
    }
}

void define_error_symbol(Lisp_Object* variable, const char* name, const char* message,
                         Lisp_Object parent)
{
    define_symbol_global(variable, name);
    lisp_assert(is_symbol(parent));
    Lisp_Object inherited = parent == nil ? nil : get(parent, errors.error_conditions, nil);
    put_with_purecopy(*variable, errors.error_conditions, cons(*variable, inherited));
    put_with_purecopy(*variable, errors.error_message, string_from_zstring(message));
}

void define_primitive(subr* record)
{
    record->head.type = &subr::type.type;
    as_symbol(intern_static_name(record->name)).function = to_lisp(record);
}

void define_forwarded_variable_array(forwarded_variable* first, size_t count)
{
    for (forwarded_variable* row = first; row < first + count; ++row) {
        row->record.head.type = &symbol_value_forward::type.type;
        as_symbol(intern_static_name(row->name)).value = to_lisp(&row->record);
        value_kind kind = row->record.kind;
        if (kind == value_kind::object || kind == value_kind::const_object ||
            kind == value_kind::const_specifier)
            register_static_root(static_cast<Lisp_Object*>(row->record.target));
    }
}
