#include "lisp/bindings.hpp"

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"
#include "lisp/catch.hpp"
#include "lisp/debugger.hpp"
#include "text/buffer.hpp"

#include <algorithm>

binding_stack_entry* binding_stack;
int binding_stack_depth;
int max_specpdl_size = 3000;

int binding_stack_size;

void setup_binding_stack()
{
    binding_stack_size = 50;
    binding_stack = static_cast<binding_stack_entry*>(
        checked_malloc(size_t(binding_stack_size) * sizeof(binding_stack_entry)));
}

static void resize(int size)
{
    binding_stack = static_cast<binding_stack_entry*>(
        checked_realloc(binding_stack, size_t(size) * sizeof(binding_stack_entry)));
    binding_stack_size = size;
}

static inline void push(Lisp_Object symbol, Lisp_Object saved, unwind_function function);

// Makes the stack larger than its limit, so that error handlers have room, and signals an error.
static void signal_overflow()
{
    constexpr int reserve = 200;
    resize(binding_stack_size + reserve);
    push(nil, nil, [](Lisp_Object) {
        binding_stack_size -= reserve;
        return nil;
    });
    signal_error_formatted_continuable("Variable binding depth exceeds max-specpdl-size");
}

static void make_room()
{
    if (binding_stack_size >= max_specpdl_size) {
        max_specpdl_size = std::max(max_specpdl_size, 400);
        if (binding_stack_size >= max_specpdl_size) {
            if (debug_on_error != nil || debug_on_signal != nil)
                max_specpdl_size = binding_stack_size + 100;
            signal_overflow();
            return;
        }
    }
    resize(std::min(2 * binding_stack_size, max_specpdl_size));
}

static inline void push(Lisp_Object symbol, Lisp_Object saved, unwind_function function)
{
    if (binding_stack_depth == binding_stack_size)
        make_room();
    binding_stack[binding_stack_depth++] = {symbol, saved, function};
}

void push_unwind_handler(unwind_function function, Lisp_Object argument)
{
    push(nil, argument, function);
}

// ---- Buffer-local bindings

static Lisp_Object symbol_being_unbound;

static void in_buffer(Lisp_Object buffer, Lisp_Object (*change)(Lisp_Object, Lisp_Object),
                      Lisp_Object symbol, Lisp_Object value)
{
    Lisp_Object previous = buffer_to_lisp(current_buffer_record);
    gc_protect guard(previous, value);
    if (buffer != previous)
        set_buffer(buffer);
    change(symbol, value);
    if (buffer != previous && as<::buffer>(previous)->live())
        set_buffer(previous);
}

static Lisp_Object restore_buffer_local_binding(Lisp_Object pair)
{
    Lisp_Object symbol = symbol_being_unbound;
    Lisp_Object value = car_of(pair), buffer = cdr_of(pair);
    release_cons(pair);
    buffer = lookup_buffer(buffer, false);
    if (buffer != nil && symbol_local_status(symbol, as<::buffer>(buffer)) != 0)
        in_buffer(buffer, set, symbol, value);
    return nil;
}

static Lisp_Object kill_buffer_local_binding(Lisp_Object buffer)
{
    Lisp_Object symbol = symbol_being_unbound;
    buffer = lookup_buffer(buffer, false);
    if (buffer != nil && symbol_local_status(symbol, as<::buffer>(buffer)) != 0)
        in_buffer(
            buffer, [](Lisp_Object s, Lisp_Object) { return kill_local_variable(s); }, symbol, nil);
    return nil;
}

// ---- Binding and unwinding

void bind_with_care(Lisp_Object symbol, Lisp_Object value)
{
    check_symbol(symbol);
    if (symbol == nil || symbol == t)
        signal_condition_noreturn(errors.setting_constant, list_of_two(symbol, value));
    if (has_own_value_cell(symbol)) {
        push(symbol, as_symbol(symbol).value, nullptr);
        as_symbol(symbol).value = value;
        return;
    }
    buffer* b = current_buffer_record;
    int status = symbol_local_status(symbol, b);
    if (status == 0)
        push(symbol, symbol_current_value(symbol), nullptr);
    else if (status > 0)
        push(symbol, transient_cons(symbol_current_value(symbol), buffer_to_lisp(b)),
             restore_buffer_local_binding);
    else
        push(symbol, buffer_to_lisp(b), kill_buffer_local_binding);
    set(symbol, value);
}

static void undo_newest()
{
    binding_stack_entry entry = binding_stack[--binding_stack_depth];
    if (entry.function) {
        symbol_being_unbound = entry.symbol;
        gc_protect guard(entry.symbol, entry.saved);
        entry.function(entry.saved);
    } else if (symbol_local_status(entry.symbol, current_buffer_record) != 0) {
        // The saved value is the default. `set' would change or create a value of the current buffer instead.
        set_default(entry.symbol, entry.saved);
    } else {
        set(entry.symbol, entry.saved);
    }
}

// Forgets the catches that were set up after the newest binding-stack entry: the entry's handler must
// not throw to them.
static void leave_inner_catches()
{
    while (catch_chain && catch_chain->binding_depth >= binding_stack_depth)
        catch_chain = catch_chain->next;
}

__attribute__((noinline)) static Lisp_Object unwind_with_care(int depth, Lisp_Object value)
{
    gc_protect guard(value);
    bool quitting = quit_flag != nil;
    quit_flag = nil;
    while (binding_stack_depth > depth) {
        leave_inner_catches();
        undo_newest();
    }
    if (quitting)
        quit_flag = t;
    return value;
}

Lisp_Object unwind_to_depth(int depth, Lisp_Object value)
{
    if (__builtin_expect(async_event_pending, 0))
        quit_check_if_signalled();
    // Fast path: if a variable's value is in its symbol, put the saved value back there.
    while (binding_stack_depth > depth) {
        const binding_stack_entry& entry = binding_stack[binding_stack_depth - 1];
        if (entry.function || !has_own_value_cell(entry.symbol))
            return unwind_with_care(depth, value);
        as_symbol(entry.symbol).value = entry.saved;
        --binding_stack_depth;
    }
    return value;
}

static binding_stack_entry* oldest_binding(Lisp_Object symbol)
{
    for (int i = 0; i < binding_stack_depth; ++i)
        if (binding_stack[i].symbol == symbol)
            return &binding_stack[i];
    return nullptr;
}

Lisp_Object value_outside_bindings(Lisp_Object symbol)
{
    check_symbol(symbol);
    const binding_stack_entry* binding = oldest_binding(symbol);
    return binding ? binding->saved : as_symbol(symbol).value;
}

void set_void_value_outside_bindings(Lisp_Object symbol, Lisp_Object value)
{
    binding_stack_entry* binding = oldest_binding(symbol);
    if (binding && binding->saved == unbound_marker)
        binding->saved = value;
}

void eval_reset_state()
{
    binding_stack_depth = 0;
    catch_chain = nullptr;
    active_handlers = nil;
    backtrace_chain = nullptr;
    quit_flag = nil;
    debug_on_next_call = false;
    eval_depth = 0;
    debugger_active = false;
}
