// Event records. The command loop frees its events for reuse, so that typing allocates nothing. Code that keeps an
// event has to copy it.

#include "console/event.hpp"

#include "console/console.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/services.hpp"
#include "core/shared_symbols.hpp"
#include "core/typed_blocks.hpp"
#include "lisp/printer.hpp"

#include <string_view>

using enum event_type_code;

static_assert(sizeof(event) == 116);
static constinit typed_blocks<event, 17> event_blocks;

constinit Lisp_Object Vevent_resource{0};
const char* (*magic_event_type_name)(const event* e);

constinit event_symbols event_symbol;

// ---- The record's methods

static Lisp_Object event_mark_method(Lisp_Object object, mark_function mark)
{
    const event* e = as_event(object);
    switch (e->type_code) {
    case key_press:
        mark(e->key.keysym);
        mark(e->key.command_keysym);
        break;
    case event_type_code::process:
        mark(e->process.process);
        break;
    case timeout:
        mark(e->timeout.function);
        mark(e->timeout.object);
        break;
    case magic_eval:
        mark(e->magic_eval.object);
        break;
    case event_type_code::eval:
    case misc_user:
        mark(e->eval.function);
        mark(e->eval.object);
        break;
    default:
        break;
    }
    mark(e->channel);
    return e->next;
}

static void event_print_method(Lisp_Object object, Lisp_Object target, bool)
{
    event* e = as_event(object);
    auto described = [&](const char* head) {
        char text[256];
        format_event_description(text, e, false);
        print_c_text(head, target);
        print_c_text(text, target);
    };
    if (print_readably)
        signal_error_formatted("printing unreadable object #<event>");
    switch (e->type_code) {
    case empty:
        print_c_text("#<empty-event", target);
        break;
    case key_press:
        described("#<keypress-event ");
        break;
    case button_press:
        described("#<buttondown-event ");
        break;
    case button_release:
        described("#<buttonup-event ");
        break;
    case pointer_motion: {
        char text[60];
        std::snprintf(text, sizeof text, "#<motion-event %d, %d", e->motion.x, e->motion.y);
        print_c_text(text, target);
        break;
    }
    case event_type_code::process:
        print_c_text("#<process-event ", target);
        print_object(e->process.process, target, true);
        break;
    case timeout:
        print_c_text("#<timeout-event ", target);
        print_object(e->timeout.object, target, true);
        break;
    case magic:
    case magic_eval:
        described("#<magic-event ");
        break;
    case event_type_code::eval:
    case misc_user:
        print_c_text(e->type_code == misc_user ? "#<misc-user-event (" : "#<eval-event (", target);
        print_object(e->eval.function, target, true);
        print_c_text(" ", target);
        print_object(as_event(object)->eval.object, target, true);
        print_c_text(")", target);
        break;
    case dead:
        print_c_text("#<DEALLOCATED-EVENT", target);
        break;
    default:
        print_c_text("#<UNKNOWN-EVENT-TYPE", target);
    }
    print_c_text(">", target);
}

// How many bytes of a magic event's data are used.
static int magic_data_size(const event* e)
{
    Lisp_Object c = event_console_or_default(to_lisp(e));
    bool whole = is<console>(c) && as<console>(c)->ops->console_type_symbol == shared.x;
    return whole ? int(sizeof e->magic_data) : 1;
}

static bool event_equal_method(Lisp_Object first, Lisp_Object second, int depth)
{
    const event *a = as_event(first), *b = as_event(second);
    if (a->type_code != b->type_code || a->channel != b->channel)
        return false;
    switch (a->type_code) {
    case empty:
    case dead:
        return true;
    case key_press:
        return a->key.keysym == b->key.keysym && a->key.modifiers == b->key.modifiers;
    case button_press:
    case button_release:
        return a->button.button == b->button.button && a->button.modifiers == b->button.modifiers;
    case pointer_motion:
        return a->motion.x == b->motion.x && a->motion.y == b->motion.y;
    case event_type_code::process:
        return a->process.process == b->process.process;
    case timeout:
        return equal_recursive(a->timeout.function, b->timeout.function, depth + 1) &&
               equal_recursive(a->timeout.object, b->timeout.object, depth + 1);
    case magic:
        return std::memcmp(a->magic_data, b->magic_data, size_t(magic_data_size(a))) == 0;
    case magic_eval:
        return a->magic_eval.function == b->magic_eval.function &&
               equal_recursive(a->magic_eval.object, b->magic_eval.object, depth + 1);
    case event_type_code::eval:
    case misc_user:
        return equal_recursive(a->eval.function, b->eval.function, depth + 1) &&
               equal_recursive(a->eval.object, b->eval.object, depth + 1);
    }
    lisp_assert(!"unknown event type");
    return false;
}

static uint32_t event_hash_method(Lisp_Object object, int depth)
{
    const event* e = as_event(object);
    auto combine = [](uint32_t hash, uint32_t value) { return hash * 65599 + value; };
    auto inner = [&](Lisp_Object x) { return hash_object_for_equal(x, depth + 1); };
    uint32_t hash = combine(uint32_t(e->type_code), e->channel.word);
    switch (e->type_code) {
    case empty:
    case dead:
        return hash;
    case key_press:
        return combine(combine(hash, e->key.keysym.word), e->key.modifiers);
    case button_press:
    case button_release:
        return combine(combine(hash, uint32_t(e->button.button)), e->button.modifiers);
    case pointer_motion:
        return combine(combine(hash, uint32_t(e->motion.x)), uint32_t(e->motion.y));
    case event_type_code::process:
        return combine(hash, e->process.process.word);
    case timeout:
        return combine(combine(hash, inner(e->timeout.function)), inner(e->timeout.object));
    case magic:
        return combine(hash, hash_bytes(e->magic_data, magic_data_size(e)));
    case magic_eval:
        return combine(combine(hash, e->magic_eval.function), inner(e->magic_eval.object));
    case event_type_code::eval:
    case misc_user:
        return combine(combine(hash, inner(e->eval.function)), inner(e->eval.object));
    }
    lisp_assert(!"unknown event type");
    return 0;
}

constinit record_type_pair event::type{{.type_name = "event",
                                        .mark_method = event_mark_method,
                                        .print_method = event_print_method,
                                        .equal_method = event_equal_method,
                                        .hash_method = event_hash_method,
                                        .fixed_size = sizeof(event),
                                        .is_basic = true}};

// ---- Storage

void empty_event_resource()
{
    Vevent_resource = nil;
}

block_counts sweep_event_records()
{
    event_blocks.sweep(
        [](event* e) {
            bool marked = e->head.type == &event::type.marked;
            e->head.type = &event::type.type;
            return marked;
        },
        [](event*) {});
    return {event_blocks.live_count, event_blocks.free_count, event_blocks.block_count};
}

void clear_event_record(event* e)
{
    std::memset(static_cast<void*>(e), 0, sizeof *e);
    e->head.type = &event::type.type;
    e->next = nil;
    e->type_code = empty;
    e->channel = nil;
}

// (make-event)
// Return an empty event.
// Functions such as `next-event' can fill it again and again.
Lisp_Object make_event()
{
    event* e;
    if (Vevent_resource == nil) {
        e = event_blocks.take();
    } else {
        e = as_event(Vevent_resource);
        Vevent_resource = e->next;
    }
    clear_event_record(e);
    return to_lisp(e);
}

static void end_event(Lisp_Object object)
{
    if (!is<event>(object))
        signal_wrong_type(event_symbol.eventp, object);
    event* e = as_event(object);
    if (e->type_code == dead)
        signal_error_formatted("this event is already deallocated!");
    lisp_assert(int(e->type_code) < event_types);
    Lisp_Object next = e->next;
    auto* words = reinterpret_cast<uint32_t*>(e);
    for (size_t i = 0; i < sizeof *e / sizeof *words; ++i)
        words[i] = 0xdeadbeef;
    e->head.type = &event::type.type;
    e->type_code = dead;
    e->channel = nil;
    e->next = next;
}

Lisp_Object deallocate_event(Lisp_Object object)
{
    end_event(object);
    as_event(object)->next = Vevent_resource;
    Vevent_resource = object;
    return nil;
}

// (deallocate-event EVENT)
// Make EVENT unusable.
static Lisp_Object deallocate_event_of_program(Lisp_Object object)
{
    end_event(object); // Lisp code may still refer to it, so the record is not reused
    return nil;
}

Lisp_Object ensure_live_event(Lisp_Object object)
{
    if (!is<event>(object))
        signal_wrong_type(event_symbol.eventp, object);
    if (as_event(object)->type_code == dead)
        signal_wrong_type(event_symbol.event_live_p, object);
    return object;
}

// (copy-event EVENT1 &optional EVENT2)
// Make EVENT2 a copy of EVENT1 and return it; without EVENT2 the copy is a new event.
Lisp_Object copy_event(Lisp_Object source, Lisp_Object target)
{
    ensure_live_event(source);
    if (target == nil)
        target = make_event();
    ensure_live_event(target);
    if (source == target)
        signal_error_with_two_objects("copy-event called with `eq' events", source, target);
    lisp_assert(int(as_event(source)->type_code) < event_types);
    lisp_assert(int(as_event(target)->type_code) < event_types);
    Lisp_Object next = as_event(target)->next;
    *as_event(target) = *as_event(source);
    as_event(target)->next = next;
    return target;
}

bool is_event(Lisp_Object object)
{
    return is<event>(object);
}

bool event_is_dead(Lisp_Object object)
{
    return is<event>(object) && as_event(object)->type_code == dead;
}

bool command_event_type_p(const event* e)
{
    return e->type_code == key_press || e->type_code == button_press ||
           e->type_code == button_release || e->type_code == misc_user;
}

bool is_live_command_event(Lisp_Object x)
{
    return is<event>(x) && !event_is_dead(x) && command_event_type_p(as_event(x));
}

Lisp_Object event_console_or_default(Lisp_Object object)
{
    Lisp_Object c = cdfw_console(as_event(object)->channel);
    return c == nil ? selected_console_value : c;
}

// (eventp OBJECT)
// Return t if OBJECT is an event, live or not.
static Lisp_Object eventp(Lisp_Object object)
{
    return box_bool(is<event>(object));
}

// (event-live-p OBJECT)
// Return t if OBJECT is an event that was not deallocated.
static Lisp_Object event_live_p(Lisp_Object object)
{
    return box_bool(is<event>(object) && !event_is_dead(object));
}

constinit primitive event_primitives[] = {
    {"make-event", make_event},
    {"deallocate-event", deallocate_event_of_program},
    {"copy-event", static_cast<Lisp_Object (*)(Lisp_Object, Lisp_Object)>(copy_event), required(1)},
    {"eventp", eventp},
    {"event-live-p", event_live_p},
};

void register_symbols_event()
{
    Vevent_resource = nil;
    register_static_root(&Vevent_resource);
    define_symbol_globals(event_symbol);
    define_primitives(event_primitives);
    define_event_key_primitives();
    define_event_accessors();
}

void register_variables_event()
{
    define_event_key_variables();
}
