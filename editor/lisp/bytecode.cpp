// The byte-code interpreter: a stack machine for compiled functions.
//
// Its operands are on the value stack. The code is not trusted: an invalid opcode, an index out of range or an
// unbalanced stack signals an error.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/equality.hpp"
#include "core/errors.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/pure_space.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/value_stack.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/catch.hpp"
#include "lisp/documentation.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"

#include <algorithm>

static constinit struct {
    symbol_global byte_code{"byte-code"}, read_char{"read-char"},
        current_window_configuration{"current-window-configuration"},
        set_window_configuration{"set-window-configuration"}, standard_output{"standard-output"};
} symbols;

// ---- Instructions that call a primitive with operands from the stack
//
// The result replaces the COUNT operands on the stack. With ADD_BUFFER, the primitive gets more
// arguments: DEFAULTS times nil, and then the current buffer.
struct primitive_instruction {
    unsigned char opcode;
    const char* name;
    int count;
    int defaults = 0;
    bool add_buffer = false;
};

constexpr primitive_instruction primitive_instructions[] = {
    {62, "memq", 2},
    {71, "length", 1},
    {72, "aref", 2},
    {73, "aset", 3},
    {74, "symbol-value", 1},
    {75, "symbol-function", 1},
    {76, "set", 2},
    {77, "fset", 2},
    {78, "get", 2},
    {79, "substring", 3},
    {86, ">", 2},
    {87, "<", 2},
    {88, "<=", 2},
    {89, ">=", 2},
    {90, "-", 2},
    {92, "+", 2},
    {93, "max", 2},
    {94, "min", 2},
    {95, "*", 2},
    {96, "point", 0, 0, true},
    {98, "goto-char", 1, 0, true},
    {99, "insert", 1},
    {100, "point-max", 0, 0, true},
    {101, "point-min", 0, 0, true},
    {102, "char-after", 1, 0, true},
    {103, "following-char", 0, 0, true},
    {104, "preceding-char", 0, 0, true},
    {105, "current-column", 0, 0, true},
    {106, "indent-to", 1, 1, true},
    {108, "eolp", 0, 0, true},
    {109, "eobp", 0, 0, true},
    {110, "bolp", 0, 0, true},
    {111, "bobp", 0, 0, true},
    {112, "current-buffer", 0},
    {113, "set-buffer", 1},
    {116, "interactive-p", 0},
    {117, "forward-char", 1, 0, true},
    {118, "forward-word", 1, 0, true},
    {119, "skip-chars-forward", 2, 0, true},
    {120, "skip-chars-backward", 2, 0, true},
    {121, "forward-line", 1, 0, true},
    {122, "char-syntax", 1},
    {123, "buffer-substring", 2, 0, true},
    {124, "delete-region", 2, 0, true},
    {125, "narrow-to-region", 2, 0, true},
    {126, "widen", 0, 0, true},
    {127, "end-of-line", 1, 0, true},
    {147, "set-marker", 3},
    {148, "match-beginning", 1},
    {149, "match-end", 1},
    {150, "upcase", 1, 0, true},
    {151, "downcase", 1, 0, true},
    {152, "string-equal", 2},
    {153, "string-lessp", 2},
    {154, "equal", 2},
    {155, "nthcdr", 2},
    {156, "elt", 2},
    {157, "member", 2},
    {158, "assq", 2},
    {159, "nreverse", 1},
    {160, "setcar", 2},
    {161, "setcdr", 2},
    {164, "nconc", 2},
    {165, "/", 2},
    {166, "%", 2},
};

// For each opcode, its row of primitive_instructions and its primitive. Set after all primitives are defined.
static const primitive_instruction* instruction_of[256];
static const subr* primitive_of[256];

void late_setup_bytecode()
{
    for (const primitive_instruction& row : primitive_instructions) {
        Lisp_Object function = as_symbol(intern_zstring(row.name)).function;
        instruction_of[row.opcode] = &row;
        primitive_of[row.opcode] = is<subr>(function) ? as<subr>(function) : nullptr;
    }
}

[[noreturn]] __attribute__((cold)) static void bad_code(const char* what)
{
    signal_error_formatted("Invalid byte code: %s", what);
}

// Calls a function that the editor defines in Lisp, not as a primitive.
static Lisp_Object call_by_name(const char* name, int count, const Lisp_Object* operands)
{
    Lisp_Object* call = value_stack_take(count + 1);
    call[0] = intern_zstring(name);
    std::copy_n(operands, count, call + 1);
    Lisp_Object value = funcall_core(count + 1, call);
    value_stack_top = call;
    return value;
}

static Lisp_Object call_primitive(int opcode, Lisp_Object* operands)
{
    const primitive_instruction& row = *instruction_of[opcode];
    const subr* primitive = primitive_of[opcode];
    if (!primitive)
        return call_by_name(row.name, row.count, operands);
    if (primitive->max_args == any_arguments)
        return primitive->function.any(row.count, operands);
    if (primitive->max_args == row.count)
        return subr_call_fixed(*primitive, operands);
    Lisp_Object arguments[8];
    for (int i = 0; i < 8; ++i)
        arguments[i] = i < row.count ? operands[i] : nil;
    if (row.add_buffer)
        arguments[row.count + row.defaults] = buffer_to_lisp(current_buffer_record);
    return subr_call_fixed(*primitive, arguments);
}

// ---- Instructions that may take long

static Lisp_Object nth_element(Lisp_Object n, Lisp_Object list)
{
    check_integer(n);
    for (int i = unbox_int(n); i > 0; --i) {
        quit_check();
        list = cdr(list);
    }
    return car(list);
}

static Lisp_Object save_window_excursion(Lisp_Object forms)
{
    int depth = binding_depth();
    push_unwind_handler(
        [](Lisp_Object configuration) {
            return call_lisp_1(symbols.set_window_configuration, configuration);
        },
        call_lisp_0(symbols.current_window_configuration));
    return unwind_to_depth(depth, progn(forms));
}

static Lisp_Object catch_form(Lisp_Object tag, Lisp_Object form)
{
    return call_under_catch(tag, [form] { return eval(form); });
}

static Lisp_Object set_up_temp_output(Lisp_Object name)
{
    check_string(name);
    prepare_temp_output_buffer(as_string(name).data);
    return standard_output;
}

static Lisp_Object show_temp_output(Lisp_Object buffer, Lisp_Object value)
{
    display_temp_output_buffer(buffer, nil);
    return unwind_to_depth(binding_depth() - 1, value);
}

// ---- The machine

// Runs INSTRUCTIONS with a stack of SIZE values.
static Lisp_Object run(Lisp_Object instructions, Lisp_Object constants_vector, int size)
{
    using byte = unsigned char;
    const int entry_depth = binding_depth();
    const lisp_string& code = as_string(instructions);
    const lisp_vector& constants = as_vector(constants_vector);

    // The frame is on the value stack, which the collector marks up to value_stack_top. Set value_stack_top
    // before anything that may start a collection.
    Lisp_Object* const frame = value_stack_top;
    if (__builtin_expect(size + 2 > value_stack_limit - frame, 0))
        value_stack_overflow();
    frame[0] = instructions;
    frame[1] = constants_vector;
    Lisp_Object* const bottom = frame + 2;
    Lisp_Object* const full = bottom + size - 1;
    Lisp_Object* top = bottom - 1; // the stack is still empty

    const byte* text = reinterpret_cast<const byte*>(code.data);
    const byte* pc = text;

    auto push = [&](Lisp_Object x) {
        if (__builtin_expect(top == full, 0))
            bad_code("stack overflow");
        *++top = x;
    };
    // Checks that there are COUNT operands.
    auto need = [&](int count) {
        if (__builtin_expect(count == 1   ? top < bottom
                             : count == 2 ? top <= bottom
                                          : top - bottom < count - 1,
                             0))
            bad_code("stack underflow");
    };
    auto pop = [&] {
        need(1);
        return *top--;
    };
    // For instructions with two operands: returns the second; the first is then at TOP.
    auto pop_second = [&] {
        need(2);
        return *top--;
    };

    auto next_byte = [&]() -> int {
        if (__builtin_expect(pc - text >= code.size, 0))
            bad_code("cut short");
        return *pc++;
    };
    auto next_two_bytes = [&] {
        int low = next_byte();
        return low | next_byte() << 8;
    };
    // The opcodes 8 to 47 come in groups of eight: the operand is 0 to 5, the next byte, or the next two bytes.
    auto grouped_operand = [&](int opcode) {
        int low = opcode & 7;
        return __builtin_expect(low < 6, 1) ? low : low == 6 ? next_byte() : next_two_bytes();
    };
    auto constant = [&](int index) {
        if (__builtin_expect(index >= constants.size, 0))
            bad_code("no such constant");
        return constants.contents[index];
    };
    auto jump_target = [&](int opcode) {
        if (opcode < 170)
            return next_two_bytes();
        int offset = next_byte() - 128;
        return int(pc - text) + offset;
    };

    // push_variable and pop_variable return false, and do nothing, if symbol_value() or set() is needed.
    auto push_variable = [&](Lisp_Object symbol) {
        if (__builtin_expect(!has_ordinary_value(symbol), 0))
            return false;
        push(as_symbol(symbol).value);
        return true;
    };
    auto pop_variable = [&](Lisp_Object symbol) {
        if (__builtin_expect(!has_ordinary_value(symbol) || symbol == nil || symbol == t, 0))
            return false;
        as_symbol(symbol).value = pop();
        return true;
    };

    // Returns false if a quit check or a collection is due before the next instruction.
    auto jump_to = [&](int target) {
        if (__builtin_expect(target < 0 || target >= code.size, 0))
            bad_code("jump outside the code");
        pc = text + target;
        bool due = (async_event_pending != 0) | (quit_flag != nil) | collection_is_due();
        return __builtin_expect(!due, 1);
    };

    // Replaces two integers on the stack with FUNCTION(a, b). Returns false if they are not integers.
    auto on_integers = [&](auto function) {
        need(2);
        if (!is_integer(top[0]) || !is_integer(top[-1]))
            return false;
        int b = unbox_int(*top--);
        *top = function(unbox_int(*top), b);
        return true;
    };

    // Replaces the top COUNT values with FUNCTION(COUNT, values).
    auto combine = [&](int count, auto function) {
        need(count);
        Lisp_Object* first = top - count + 1;
        Lisp_Object value = function(count, first);
        top = first - 1;
        push(value);
    };

    for (;;) {
        // Simple instructions are executed here. The NUL after the byte codes is an invalid opcode, so running
        // past the end is detected.
        const byte opcode = *pc++;
        switch (opcode) {
        case 0 ... 7:
            bad_code("no such opcode");
        case 8 ... 13: // varref
            if (!push_variable(constant(opcode - 8)))
                break;
            continue;
        case 16 ... 21: // varset
            if (!pop_variable(constant(opcode - 16)))
                break;
            continue;
        case 57:
            need(1);
            *top = box_bool(is_symbol(*top));
            continue;
        case 58:
            need(1);
            *top = box_bool(is_cons(*top));
            continue;
        case 59:
            need(1);
            *top = box_bool(is_string(*top));
            continue;
        case 60:
            need(1);
            *top = box_bool(is_list(*top));
            continue;
        case 61: {
            Lisp_Object b = pop_second();
            *top = box_bool(*top == b);
            continue;
        }
        case 63:
            need(1);
            *top = box_bool(*top == nil);
            continue;
        case 64:
            need(1);
            if (!is_cons(*top))
                break;
            *top = car_of(*top);
            continue;
        case 65:
            need(1);
            if (!is_cons(*top))
                break;
            *top = cdr_of(*top);
            continue;
        case 66: {
            Lisp_Object b = pop_second();
            *top = cons(*top, b);
            continue;
        }
        case 67 ... 70: // list1 to list4
            combine(opcode - 66, list);
            continue;
        case 83:
            need(1);
            if (!is_integer(*top))
                break;
            *top = box_int(unbox_int(*top) - 1);
            continue;
        case 84:
            need(1);
            if (!is_integer(*top))
                break;
            *top = box_int(unbox_int(*top) + 1);
            continue;
        case 85:
            if (on_integers([](int a, int b) { return box_bool(a == b); }))
                continue;
            break;
        case 86:
            if (on_integers([](int a, int b) { return box_bool(a > b); }))
                continue;
            break;
        case 87:
            if (on_integers([](int a, int b) { return box_bool(a < b); }))
                continue;
            break;
        case 88:
            if (on_integers([](int a, int b) { return box_bool(a <= b); }))
                continue;
            break;
        case 89:
            if (on_integers([](int a, int b) { return box_bool(a >= b); }))
                continue;
            break;
        case 90:
            if (on_integers([](int a, int b) { return box_int(a - b); }))
                continue;
            break;
        case 92:
            if (on_integers([](int a, int b) { return box_int(a + b); }))
                continue;
            break;
        case 95:
            if (on_integers([](int a, int b) { return box_int(int64_t(a) * b); }))
                continue;
            break;
        case 166:
            if (top > bottom && *top != box_int(0) &&
                on_integers([](int a, int b) { return box_int(a % b); }))
                continue;
            break;
        case 129: // constant2
            push(constant(next_two_bytes()));
            continue;
        case 130:
        case 170: // goto
            if (jump_to(jump_target(opcode)))
                continue;
            break;
        case 131:
        case 171: { // goto if nil
            int target = jump_target(opcode);
            if (pop() != nil || jump_to(target))
                continue;
            break;
        }
        case 132:
        case 172: { // goto if not nil
            int target = jump_target(opcode);
            if (pop() == nil || jump_to(target))
                continue;
            break;
        }
        case 133:
        case 173: // goto if nil, else pop
        case 134:
        case 174: { // goto if not nil, else pop
            int target = jump_target(opcode);
            need(1);
            if ((*top == nil) != (opcode == 133 || opcode == 173))
                --top;
            else if (!jump_to(target))
                break;
            continue;
        }
        case 135:
            need(1);
            value_stack_top = frame;
            if (__builtin_expect(binding_depth() != entry_depth, 0))
                signal_error_formatted("binding stack not balanced (serious byte compiler bug)");
            return *top;
        case 136:
            pop();
            continue;
        case 137:
            need(1);
            push(*top);
            continue;
        case 162:
            need(1);
            *top = is_cons(*top) ? car_of(*top) : nil;
            continue;
        case 163:
            need(1);
            *top = is_cons(*top) ? cdr_of(*top) : nil;
            continue;
        case 167:
            need(1);
            *top = box_bool(is_integer(*top) || is_float(*top));
            continue;
        case 168:
            need(1);
            *top = box_bool(is_integer(*top));
            continue;
        case 192 ... 255:
            push(constant(opcode - 192));
            continue;
        }

        // The other instructions may run Lisp code or start a collection. Both need the current value_stack_top.
        value_stack_top = top + 1;
        switch (opcode) {
        case 8 ... 15: // varref
            push(symbol_value(constant(grouped_operand(opcode))));
            break;
        case 16 ... 23: { // varset
            Lisp_Object symbol = constant(grouped_operand(opcode));
            set(symbol, pop());
            break;
        }
        case 24 ... 31: { // varbind
            Lisp_Object symbol = constant(grouped_operand(opcode));
            bind_dynamically(symbol, pop());
            break;
        }
        case 32 ... 39: // call
            combine(grouped_operand(opcode) + 1, funcall_core);
            break;
        case 40 ... 47: { // unbind
            int depth = binding_depth() - grouped_operand(opcode);
            if (depth < entry_depth)
                bad_code("unbind without a binding");
            unwind_to_depth(depth);
            break;
        }
        case 56: {
            Lisp_Object list = pop_second();
            *top = nth_element(*top, list);
            break;
        }
        case 64:
            *top = car(*top);
            break;
        case 65:
            *top = cdr(*top);
            break;
        case 80 ... 82: // concat2 to concat4
            combine(opcode - 78, concat);
            break;
        case 83:
            *top = minus_one(*top);
            break;
        case 84:
            *top = plus_one(*top);
            break;
        case 85: {
            Lisp_Object b = pop_second();
            *top = box_bool(arith_compare(*top, b, comparison::equal));
            break;
        }
        case 91: // negate
            need(1);
            *top = arith_accumulate(operation::subtract, 1, top);
            break;
        case 114:
            push(call_lisp_0(symbols.read_char));
            quit_check();
            break;
        case 130 ... 134: // jumps, already done by the switch above
        case 170 ... 174:
            quit_check();
            if (collection_is_due())
                collect_garbage();
            break;
        case 138:
            push_saved_excursion();
            break;
        case 139:
            need(1);
            *top = save_window_excursion(*top);
            break;
        case 140:
            push_saved_restriction();
            break;
        case 141: {
            Lisp_Object form = pop_second();
            *top = catch_form(*top, form);
            break;
        }
        case 142: // unwind-protect
            push_unwind_handler(run_clean_up_forms, pop());
            break;
        case 143:
            need(3);
            top -= 2;
            *top = condition_case_core(top[1], *top, top[2]);
            break;
        case 144:
            need(1);
            *top = set_up_temp_output(*top);
            break;
        case 145: {
            Lisp_Object value = pop_second();
            if (!is<buffer>(*top) || binding_depth() == entry_depth)
                bad_code("no temporary buffer to show");
            *top = show_temp_output(*top, value);
            break;
        }
        case 146: // unbind-all
            unwind_to_depth(entry_depth);
            break;
        case 175: // listN
            combine(next_byte(), list);
            break;
        case 176: // concatN
            combine(next_byte(), concat);
            break;
        case 177: // insertN
            combine(next_byte(), primitive_of[99]->function.any);
            break;
        default:
            if (!instruction_of[opcode])
                bad_code("no such opcode");
            combine(instruction_of[opcode]->count, [opcode](int, Lisp_Object* operands) {
                return call_primitive(opcode, operands);
            });
        }
        // The collector may have moved the text.
        if (const byte* now = reinterpret_cast<const byte*>(code.data);
            __builtin_expect(now != text, 0)) {
            pc += now - text;
            text = now;
        }
    }
}

// (byte-code INSTRUCTIONS CONSTANTS STACK-DEPTH)
// Run compiled code.
// Return its value.
Lisp_Object byte_code(Lisp_Object instructions, Lisp_Object constants, Lisp_Object stack_depth)
{
    check_string(instructions);
    if (!is_vector(constants))
        return byte_code(instructions, signal_wrong_type_continuable(predicates.vectorp, constants),
                         stack_depth);
    check_natnum(stack_depth);
    return run(instructions, constants, unbox_int(stack_depth));
}

// (fetch-bytecode FUNCTION)
// Load the code of the compiled function FUNCTION from its file, if necessary.
// Return FUNCTION.
Lisp_Object fetch_bytecode(Lisp_Object function)
{
    if (!is<compiled_function>(function) || !is_cons(as<compiled_function>(function)->instructions))
        return function;
    gc_protect guard(function);
    Lisp_Object code = read_object_from_doc_file(as<compiled_function>(function)->instructions);
    if (!is_cons(code))
        signal_error_with_object("invalid lazy-loaded byte code", code);
    compiled_function* record = as<compiled_function>(function);
    record->instructions = purecopy(car_of(code));
    record->constants = purecopy(cdr_of(code));
    return function;
}

// ---- The record type of compiled functions

static Lisp_Object compiled_function_mark(Lisp_Object x, mark_function mark)
{
    const compiled_function* f = as<compiled_function>(x);
    mark(f->instructions);
    mark(f->arglist);
    mark(f->doc_and_interactive);
    mark(f->annotation);
    return f->constants;
}

static bool compiled_function_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    const compiled_function *f = as<compiled_function>(a), *g = as<compiled_function>(b);
    auto same = [depth](Lisp_Object x, Lisp_Object y) { return equal_recursive(x, y, depth + 1); };
    return f->flags.documentationp == g->flags.documentationp &&
           f->flags.interactivep == g->flags.interactivep && f->flags.domainp == g->flags.domainp &&
           same(f->instructions, g->instructions) && same(f->constants, g->constants) &&
           same(f->arglist, g->arglist) && same(f->doc_and_interactive, g->doc_and_interactive);
}

static uint32_t compiled_function_hash(Lisp_Object x, int depth)
{
    constexpr uint32_t multiplier = 65599;
    const compiled_function* f = as<compiled_function>(x);
    uint32_t flags = 4U * f->flags.documentationp + 2U * f->flags.interactivep + f->flags.domainp;
    return (flags * multiplier + hash_object_for_equal(f->instructions, depth + 1)) * multiplier +
           hash_object_for_equal(f->constants, depth + 1);
}

constinit record_type_pair compiled_function::type{{.type_name = "compiled-function",
                                                    .mark_method = compiled_function_mark,
                                                    .print_method = print_compiled_function,
                                                    .equal_method = compiled_function_equal,
                                                    .hash_method = compiled_function_hash,
                                                    .fixed_size = sizeof(compiled_function),
                                                    .is_basic = true}};

constinit primitive bytecode_primitives[] = {
    {"byte-code", byte_code},
    {"fetch-bytecode", fetch_bytecode},
};

void register_symbols_bytecode()
{
    define_symbol_globals(symbols);
    define_primitives(bytecode_primitives);
}
