#include "lisp/suspension.hpp"

#include "core/allocate.hpp"
#include "core/shared_symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/opaque.hpp"

Lisp_Object errors_suspended;
static Lisp_Object suppressed_warning_class; // nil: errors are ignored silently
static Lisp_Object suspended_errors_tag;

void leave_suspended_call(Lisp_Object error_symbol, Lisp_Object data)
{
    if (suppressed_warning_class != nil)
        queue_warning(suppressed_warning_class, shared.warning, cons(error_symbol, data));
    throw_to(suspended_errors_tag, nil);
}

static Lisp_Object restore_suppressed_warning_class(Lisp_Object saved)
{
    return suppressed_warning_class = saved;
}

static Lisp_Object restore_errors_suspended(Lisp_Object saved)
{
    return errors_suspended = saved;
}

error_suspension::error_suspension(Lisp_Object warning_class, errb_mode behaviour)
    : depth(binding_depth())
{
    Lisp_Object effective = behaviour == errb_mode::quiet ? nil : warning_class;
    // If both this suspension and an outer one have a warning class, the outer one's applies.
    if (effective == nil || suppressed_warning_class == nil) {
        push_unwind_handler(restore_suppressed_warning_class, suppressed_warning_class);
        suppressed_warning_class = effective;
    }
    push_unwind_handler(restore_errors_suspended, errors_suspended);
    errors_suspended = t;
}

Lisp_Object error_suspension::finish(Lisp_Object value) const
{
    return unwind_to_depth(depth, value);
}

Lisp_Object error_suspension::tag()
{
    return suspended_errors_tag;
}

void define_suspension_variables()
{
    errors_suspended = suppressed_warning_class = nil;
    suspended_errors_tag = opaque_from_long(0);
    register_static_root(&errors_suspended);
    register_static_root(&suppressed_warning_class);
    register_static_root(&suspended_errors_tag);
}
