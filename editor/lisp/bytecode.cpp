// The byte-code interpreter: a stack machine for compiled functions.
//
// Its stack lies on the value stack. The text of the instructions may move when Lisp runs, so the program
// counter is an index. Nothing that the code holds is trusted: an unassigned opcode, an index out of
// range or an unbalanced stack is an error.

#include "core/allocate.hpp"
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
#include "lisp/phases.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"

#include <algorithm>

static constinit struct {
    symbol_global byte_code{"byte-code"}, read_char{"read-char"},
        current_window_configuration{"current-window-configuration"},
        set_window_configuration{"set-window-configuration"}, standard_output{"standard-output"};
} symbols;

// ---- Instructions that call a primitive with what is on the stack
//
// COUNT operands are replaced by the result. With ADD_BUFFER the current buffer is one more argument,
// behind DEFAULTS arguments that are nil.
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

// For each such opcode its row and the primitive, found when all are defined. Static records do not
// move, so a dumped program has them too.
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

[[noreturn]] static void bad_code(const char* what)
{
    signal_error_formatted("Invalid byte code: %s", what);
}

// ---- The machine

namespace {
class machine {
    Lisp_Object* const frame; // the instructions, the constants, and then the stack
    Lisp_Object* const stack;
    Lisp_Object* const limit;
    Lisp_Object* top; // the last slot in use
    int pc = 0;

    // The NUL behind the text is an opcode without meaning, so running off the end is caught.
    int fetch() { return (unsigned char)as_string(frame[0]).data[pc++]; }
    int fetch_two()
    {
        if (pc + 2 > as_string(frame[0]).size)
            bad_code("cut short");
        int low = fetch();
        return low | fetch() << 8;
    }

    void push(Lisp_Object x)
    {
        if (__builtin_expect(top + 1 >= limit, 0))
            bad_code("stack overflow");
        *++top = x;
    }
    // Makes sure that COUNT operands are there.
    void need(int count) const
    {
        if (__builtin_expect(top - stack + 1 < count, 0))
            bad_code("stack underflow");
    }
    Lisp_Object pop()
    {
        need(1);
        return *top--;
    }

    Lisp_Object constant(int index) const
    {
        const lisp_vector& constants = as_vector(frame[1]);
        if (__builtin_expect(index >= constants.size, 0))
            bad_code("no such constant");
        return constants.contents[index];
    }

    // Opcodes come in groups of eight: the operand is 0 to 5, the next byte, or the next two.
    int grouped_operand(int opcode)
    {
        int low = opcode & 7;
        return low < 6 ? low : low == 6 ? fetch() : fetch_two();
    }

    void jump_to(int target)
    {
        quit_check();
        if (target < 0 || target >= as_string(frame[0]).size)
            bad_code("jump outside the code");
        pc = target;
    }

    int jump_target(int opcode)
    {
        if (opcode < 170)
            return fetch_two();
        int offset = fetch() - 128;
        return pc + offset;
    }

    // The top COUNT slots become one with the value of FUNCTION(COUNT, slots).
    template <class Function> void combine(int count, Function function)
    {
        need(count);
        Lisp_Object* first = top - count + 1;
        Lisp_Object value = function(count, first);
        if (count == 0) {
            push(value);
        } else {
            top = first;
            *top = value;
        }
    }

    void call_primitive(int opcode)
    {
        const primitive_instruction* row = instruction_of[opcode];
        if (!row)
            bad_code("no such opcode");
        const subr* primitive = primitive_of[opcode];
        if (!primitive) {
            call_by_name(*row);
            return;
        }
        combine(row->count, [&](int count, Lisp_Object* operands) {
            if (primitive->max_args == any_arguments)
                return primitive->function.any(count, operands);
            Lisp_Object arguments[8] = {};
            for (int i = 0; i < 8; ++i)
                arguments[i] = i < count ? operands[i] : nil;
            if (row->add_buffer)
                arguments[count + row->defaults] = buffer_to_lisp(current_buffer_record);
            return subr_call_fixed(*primitive, arguments);
        });
    }

    // The name is no primitive of this program: whatever Lisp function it names is called.
    void call_by_name(const primitive_instruction& row)
    {
        combine(row.count, [&](int count, Lisp_Object* operands) {
            value_stack_scope scope;
            Lisp_Object* call = value_stack_take(count + 1);
            call[0] = intern_zstring(row.name);
            std::copy_n(operands, count, call + 1);
            return funcall_core(count + 1, call);
        });
    }

    void nth()
    {
        Lisp_Object list = pop();
        need(1);
        check_integer(*top);
        for (int n = unbox_int(*top); n > 0; --n) {
            quit_check();
            list = cdr(list);
        }
        *top = car(list);
    }

    void save_window_excursion()
    {
        need(1);
        int depth = binding_depth();
        push_unwind_handler(
            [](Lisp_Object configuration) {
                return call_lisp_1(symbols.set_window_configuration, configuration);
            },
            call_lisp_0(symbols.current_window_configuration));
        *top = unwind_to_depth(depth, progn(*top));
    }

    void catch_form()
    {
        Lisp_Object form = pop();
        need(1);
        *top = call_under_catch(*top, [form] { return eval(form); });
    }

    void condition_case()
    {
        Lisp_Object handlers = pop(), form = pop();
        need(1);
        *top = condition_case_core(form, *top, handlers);
    }

    void show_temp_output()
    {
        Lisp_Object value = pop();
        need(1);
        display_temp_output_buffer(*top, nil);
        *top = value;
        unwind_to_depth(binding_depth() - 1);
    }

public:
    machine(Lisp_Object instructions, Lisp_Object constants, int depth)
        : frame(value_stack_take(depth + 2)), stack(frame + 2), limit(stack + depth), top(stack - 1)
    {
        frame[0] = instructions;
        frame[1] = constants;
    }

    Lisp_Object run(int entry_depth);
    void leave() const { value_stack_top = frame; }
};

static_assert(std::is_trivially_destructible_v<machine>);
} // namespace

Lisp_Object machine::run(int entry_depth)
{
    for (;;) {
        int opcode = fetch();
        switch (opcode) {
        case 8 ... 15: { // varref
            Lisp_Object symbol = constant(grouped_operand(opcode));
            Lisp_Object value = is_symbol(symbol) ? as_symbol(symbol).value : unbound_marker;
            push(is_symbol_value_record(value) ? symbol_value(symbol) : value);
            break;
        }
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
                bad_code("more unbound than bound");
            unwind_to_depth(depth);
            break;
        }
        case 56:
            nth();
            break;
        case 57: // symbolp
            need(1);
            *top = box_bool(is_symbol(*top));
            break;
        case 58: // consp
            need(1);
            *top = box_bool(is_cons(*top));
            break;
        case 59: // stringp
            need(1);
            *top = box_bool(is_string(*top));
            break;
        case 60: // listp
            need(1);
            *top = box_bool(is_list(*top));
            break;
        case 61: { // eq
            Lisp_Object b = pop();
            need(1);
            *top = box_bool(*top == b);
            break;
        }
        case 63: // not
            need(1);
            *top = box_bool(*top == nil);
            break;
        case 64:
            need(1);
            *top = car(*top);
            break;
        case 65:
            need(1);
            *top = cdr(*top);
            break;
        case 66: { // cons
            Lisp_Object b = pop();
            need(1);
            *top = cons(*top, b);
            break;
        }
        case 67 ... 70: // list1 to list4
            combine(opcode - 66, list);
            break;
        case 80 ... 82: // concat2 to concat4
            combine(opcode - 78, concat);
            break;
        case 83: // sub1
            need(1);
            *top = is_integer(*top) ? box_int(unbox_int(*top) - 1) : minus_one(*top);
            break;
        case 84: // add1
            need(1);
            *top = is_integer(*top) ? box_int(unbox_int(*top) + 1) : plus_one(*top);
            break;
        case 85 ... 89: { // = > < <= >=
            constexpr comparison codes[] = {comparison::equal, comparison::greater, comparison::less,
                                            comparison::less_or_equal, comparison::greater_or_equal};
            Lisp_Object b = pop();
            need(1);
            *top = box_bool(arith_compare(*top, b, codes[opcode - 85]));
            break;
        }
        case 90:   // diff
        case 92: { // plus
            need(2);
            if (is_integer(*top) && is_integer(top[-1])) {
                int b = unbox_int(*top--);
                *top = box_int(opcode == 92 ? unbox_int(*top) + b : unbox_int(*top) - b);
            } else {
                call_primitive(opcode);
            }
            break;
        }
        case 91: // negate
            need(1);
            *top = is_integer(*top) ? box_int(-unbox_int(*top))
                                    : arith_accumulate(operation::subtract, 1, top);
            break;
        case 114: { // read-char
            Lisp_Object character = call_lisp_0(symbols.read_char);
            push(character);
            quit_check();
            break;
        }
        case 129:
            push(constant(fetch_two()));
            break;
        case 130:
        case 170: // goto
            jump_to(jump_target(opcode));
            break;
        case 131:
        case 171: // goto if nil
        case 132:
        case 172: { // goto if not nil
            int target = jump_target(opcode);
            bool wants_nil = opcode == 131 || opcode == 171;
            if ((pop() == nil) == wants_nil)
                jump_to(target);
            break;
        }
        case 133:
        case 173: // goto if nil, else pop
        case 134:
        case 174: { // goto if not nil, else pop
            int target = jump_target(opcode);
            bool wants_nil = opcode == 133 || opcode == 173;
            need(1);
            if ((*top == nil) == wants_nil)
                jump_to(target);
            else
                --top;
            break;
        }
        case 135: // return
            return pop();
        case 136: // discard
            pop();
            break;
        case 137: // dup
            need(1);
            push(*top);
            break;
        case 138:
            push_saved_excursion();
            break;
        case 139:
            save_window_excursion();
            break;
        case 140:
            push_saved_restriction();
            break;
        case 141:
            catch_form();
            break;
        case 142: // unwind-protect
            push_unwind_handler(progn, pop());
            break;
        case 143:
            condition_case();
            break;
        case 144: // temp-output-buffer-setup
            need(1);
            check_string(*top);
            prepare_temp_output_buffer(as_string(*top).data);
            *top = standard_output;
            break;
        case 145:
            show_temp_output();
            break;
        case 146: // unbind-all
            unwind_to_depth(entry_depth);
            break;
        case 162: // car-safe
            need(1);
            *top = is_cons(*top) ? car_of(*top) : nil;
            break;
        case 163: // cdr-safe
            need(1);
            *top = is_cons(*top) ? cdr_of(*top) : nil;
            break;
        case 167: // numberp
            need(1);
            *top = box_bool(is_integer(*top) || is_float(*top));
            break;
        case 168: // integerp
            need(1);
            *top = box_bool(is_integer(*top));
            break;
        case 175:
            combine(fetch(), list);
            break;
        case 176:
            combine(fetch(), concat);
            break;
        case 177: { // insertN
            const subr* insert = primitive_of[99];
            if (!insert)
                bad_code("no such opcode");
            combine(fetch(), insert->function.any);
            break;
        }
        case 192 ... 255:
            push(constant(opcode - 192));
            break;
        default:
            call_primitive(opcode);
        }
    }
}

// (byte-code INSTRUCTIONS CONSTANTS STACK-DEPTH)
// Run compiled code. Return the value it returns.
Lisp_Object byte_code(Lisp_Object instructions, Lisp_Object constants, Lisp_Object stack_depth)
{
    check_string(instructions);
    while (!is_vector(constants))
        constants = signal_wrong_type_continuable(predicates.vectorp, constants);
    check_natnum(stack_depth);
    int depth = binding_depth();
    machine m(instructions, constants, unbox_int(stack_depth));
    Lisp_Object value = m.run(depth);
    m.leave();
    if (binding_depth() != depth)
        signal_error_formatted("binding stack not balanced (serious byte compiler bug)");
    return value;
}

// (fetch-bytecode FUNCTION)
// Read the code of the compiled function FUNCTION if it is still in its file. Return FUNCTION.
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
    uint32_t flags =
        4U * f->flags.documentationp + 2U * f->flags.interactivep + f->flags.domainp;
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
