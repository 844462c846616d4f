// Sends the editor's selections to other programs, and gets theirs.

#include "x11/x_selection.hpp"

#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/data.hpp"
#include "core/features.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/opaque.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_selection_data.hpp"

#include <algorithm>

int x_selection_timeout;
static Lisp_Object selection_converter_alist, x_lost_selection_hooks, x_sent_selection_hooks;

static constinit struct {
    symbol_global reply_timeout{"x-selection-reply-timeout-internal"},
        lost_selection_hooks{"x-lost-selection-hooks"},
        sent_selection_hooks{"x-sent-selection-hooks"}, clipboard{"CLIPBOARD"}, primary{"PRIMARY"},
        secondary{"SECONDARY"}, timestamp{"TIMESTAMP"};
} symbols;

static Window own_window()
{
    return x_text_window(resolve_x_frame(nil));
}

static void run_hooks(const symbol_global& hook, std::initializer_list<Lisp_Object> arguments)
{
    Lisp_Object values[4] = {hook};
    std::copy(arguments.begin(), arguments.end(), values + 1);
    int count = int(arguments.size()) + 1;
    gc_protect_array guard(values, count);
    if (symbol_value_or_nil(hook) != nil)
        run_hook_args_with_mode(count, values, hook_mode::all);
}

// ---- Owned selections

static Lisp_Object entry_of_selection(const device* d, Lisp_Object selection)
{
    return assq_unchecked(selection, x_data(d)->owned_selections);
}

static Lisp_Object value_in_entry(Lisp_Object entry)
{
    return car_of(cdr_of(entry));
}

static uint32_t time_in_entry(Lisp_Object entry)
{
    uint32_t time;
    std::memcpy(&time, as<opaque>(car_of(cdr_of(cdr_of(entry))))->data, sizeof time);
    return time;
}

static void note_owned_selection(const device* d, Lisp_Object selection, Lisp_Object value,
                                 uint32_t time)
{
    Lisp_Object& owned = x_data(d)->owned_selections;
    Lisp_Object entry = list_of_three(selection, value, make_opaque_block(sizeof time, &time));
    owned = cons(entry, remassq_unchecked(selection, owned));
    if (selection == symbols.clipboard)
        x_data(d)->motif_lacks_clipboard = true;
}

static void x_take_selection(const device* d, Lisp_Object selection, Lisp_Object value)
{
    Window window = own_window();
    Atom atom = lisp_symbol_to_atom(d, selection, false);
    auto time = uint32_t(x_data(d)->mouse_timestamp);
    XSetSelectionOwner(x_display(d), atom, window, time);
    if (XGetSelectionOwner(x_display(d), atom) == window) // else another program has just taken it
        note_owned_selection(d, selection, value, time);
}

// Take a selection on a display that is not the selected one. The server may refuse the time of an
// old event, but always accepts CurrentTime.
static void x_take_selection_elsewhere(const device* d, Lisp_Object selection, Lisp_Object value)
{
    if (d->selected_frame == nil)
        return;
    XSetSelectionOwner(x_display(d), lisp_symbol_to_atom(d, selection, false),
                       x_text_window(as<frame>(d->selected_frame)), CurrentTime);
    note_owned_selection(d, selection, value, uint32_t(x_data(d)->last_server_timestamp));
}

// Give the selections of F to another frame before F is destroyed. Otherwise they would be lost, without an event.
void x_move_selections(const frame* f)
{
    const device* d = device_of(f);
    const frame* other = find_x_frame(d, [=](const frame* other) {
        return other != f && XtIsRealized(x_data(other)->frame_widget);
    });
    if (x_data(d)->lost)
        return;
    if (!other) {
        x_data(d)->owned_selections = nil;
        return;
    }
    for (Lisp_Object rest = x_data(d)->owned_selections; is_cons(rest); rest = cdr_of(rest)) {
        Atom atom = lisp_symbol_to_atom(d, car_of(car_of(rest)), false);
        if (XGetSelectionOwner(x_display(d), atom) == x_text_window(f))
            XSetSelectionOwner(x_display(d), atom, x_text_window(other), CurrentTime);
    }
}

static bool is_integer_pair(Lisp_Object x)
{
    if (!is_cons(x) || !is_integer(car_of(x)))
        return false;
    Lisp_Object rest = cdr_of(x);
    if (is_cons(rest) && cdr_of(rest) == nil)
        rest = car_of(rest);
    return is_integer(rest);
}

// Remove the type from (TYPE . VALUE) or (TYPE VALUE).
static Lisp_Object without_type(Lisp_Object value)
{
    if (!is_cons(value) || !is_symbol(car_of(value)))
        return value;
    value = cdr_of(value);
    return is_cons(value) && cdr_of(value) == nil ? car_of(value) : value;
}

// A text field of a dialog may have taken the selection: the server tells only other programs.
static bool owns(const device* d, Lisp_Object selection)
{
    return entry_of_selection(d, selection) != nil &&
           x_frame_of_window(
               d, XGetSelectionOwner(x_display(d), lisp_symbol_to_atom(d, selection, false)));
}

// Return nil if the editor does not own the selection, or cannot convert it to TARGET.
static Lisp_Object x_convert_owned_selection(const device* d, Lisp_Object selection,
                                             Lisp_Object target)
{
    Lisp_Object entry = entry_of_selection(d, selection);
    if (entry == nil)
        return nil;
    if (target == symbols.timestamp)
        return word_to_cons(time_in_entry(entry));
    check_symbol(target);
    Lisp_Object converter = cdr(assq(target, selection_converter_alist));
    if (converter == nil)
        return nil;
    Lisp_Object result = call_lisp(converter, selection, target, value_in_entry(entry));
    Lisp_Object value = without_type(result);
    if (!is_string(value) && !is_vector(value) && !is_symbol(value) && !is_integer(value) &&
        !is_integer_pair(value))
        signal_error_with_two_objects("unrecognized selection-conversion type", converter, result);
    return result;
}

// (x-fill-motif-clipboard LIMIT)
// Copy the editor's selection `CLIPBOARD' to Motif's clipboard, unless it is longer than LIMIT.
// Motif programs can then get the text even after the editor has ended.
// Copying takes long on a slow connection. If the text is there already, do nothing.
static Lisp_Object x_fill_motif_clipboard(Lisp_Object limit)
{
    check_integer(limit);
    for_each_x_device([=](device* d) {
        x_device_data* data = x_data(d);
        Lisp_Object entry = data && !data->lost ? entry_of_selection(d, symbols.clipboard) : nil;
        if (entry == nil || !data->motif_lacks_clipboard)
            return;
        data->motif_lacks_clipboard = false;
        Lisp_Object text = value_in_entry(entry);
        if (!is_string(text) || as_string(text).size > unbox_int(limit))
            return;
        Window owner = XGetSelectionOwner(data->display, data->selection.CLIPBOARD);
        const frame* f = x_frame_of_window(d, owner);
        if (!f)
            return; // another program has just taken it
        // Use the container's window for the copy. With the text window, other programs that ask for the selection
        // would get their answer from the toolkit, not from the editor.
        uint32_t time = time_in_entry(entry);
        unless_lost<x_motif_clipboard_copy>(d, XtWindow(x_data(f)->container), text, time);
        XSetSelectionOwner(data->display, data->selection.CLIPBOARD, owner, time);
    });
    return nil;
}

// ---- Requests from other programs

struct selection_request {
    XSelectionRequestEvent event;
    bool answered;
};

// PROPERTY None refuses the request.
static void send_notify(const XSelectionRequestEvent& request, Atom property)
{
    XEvent reply{};
    reply.xselection.type = SelectionNotify;
    reply.xselection.requestor = request.requestor;
    reply.xselection.selection = request.selection;
    reply.xselection.target = request.target;
    reply.xselection.property = property;
    reply.xselection.time = request.time;
    x_error_capture capture(request.display); // the requestor may be gone
    XSendEvent(request.display, request.requestor, False, NoEventMask, &reply);
}

// Write the bytes FIRST to END - 1.
static void write_for(const XSelectionRequestEvent& request, const x_property_data& data,
                      size_t first, size_t end)
{
    x_error_capture capture(request.display); // the requestor may be gone
    x_write_property(request.display, request.requestor, request.property, PropModeReplace, data,
                     first, end);
}

// Return false if the requestor is gone or does not respond.
static bool send_in_pieces(const device* d, const XSelectionRequestEvent& request,
                           const x_property_data& data, size_t piece)
{
    if (request.requestor == x_data(d)->inbox)
        signal_error_formatted("attempt to transfer an INCR to ourself!");
    auto total = uint32_t(data.items.size());
    x_property_data announcement{x_data(d)->selection.INCR, 32,
                                 std::string(reinterpret_cast<char*>(&total), sizeof total)};
    selection_partner requestor(d, request.requestor, PropertyChangeMask);
    write_for(request, announcement, 0, sizeof total);
    send_notify(request, request.property);
    // An empty piece ends the transfer.
    for (size_t first = 0;; first += piece) {
        if (!x_await_property_change(requestor, request.requestor, request.property, PropertyDelete,
                                     x_selection_timeout))
            return false;
        size_t start = std::min(first, data.items.size());
        write_for(request, data, start, std::min(start + piece, data.items.size()));
        if (start == data.items.size())
            return true;
    }
}

static bool x_answer_selection_request(const device* d, const XSelectionRequestEvent& request,
                                       const x_property_data& data)
{
    size_t piece = x_transfer_size(request.display) & ~size_t(3); // whole items, of up to 4 bytes
    // Some Wayland desktops pass each piece on through a pipe, and drop the rest of the text if they find the pipe full
    // when the next piece arrives. So don't let a piece end with a full pipe.
    constexpr size_t pipe_size = 65536;
    if (piece > pipe_size)
        piece = (piece - 4) / pipe_size * pipe_size + 4;
    if (data.items.size() > piece)
        return send_in_pieces(d, request, data, piece);
    write_for(request, data, 0, data.items.size());
    send_notify(request, request.property);
    return true;
}

// The requestor gets an answer even after an error.
static Lisp_Object x_selection_request_unwind(Lisp_Object opaque)
{
    const auto* request = static_cast<selection_request*>(opaque_pointer(opaque));
    opaque_pointer_release(opaque);
    if (!request->answered)
        send_notify(request->event, None);
    return nil;
}

// The server's time wraps around after 49 days.
static bool is_older(Time time, Lisp_Object entry)
{
    return time != CurrentTime && int32_t(uint32_t(time) - time_in_entry(entry)) < 0;
}

void x_on_selection_request(XSelectionRequestEvent* event)
{
    device* d = x_device_from_display(event->display);
    selection_request request{*event, false};
    if (request.event.property == None)
        request.event.property = event->target; // old programs expect the data there
    Lisp_Object selection = atom_to_lisp_symbol(d, event->selection), target = nil;
    Lisp_Object entry = entry_of_selection(d, selection), value = nil;
    gc_protect guard(selection, target, value);

    int depth = binding_depth();
    push_unwind_handler(x_selection_request_unwind, opaque_from_pointer(&request));
    if (entry != nil && !is_older(event->time, entry)) {
        target = atom_to_lisp_symbol(d, event->target);
        value = x_convert_owned_selection(d, selection, target);
    }
    if (value != nil) {
        x_property_data data = x_lisp_to_property_data(d, value);
        request.answered = x_answer_selection_request(d, request.event, data);
    }
    unwind_to_depth(depth);
    run_hooks(symbols.sent_selection_hooks, {selection, target, box_bool(request.answered)});
}

void x_on_selection_clear(XSelectionClearEvent* event)
{
    const device* d = x_device_from_display(event->display);
    Lisp_Object selection = atom_to_lisp_symbol(d, event->selection);
    Lisp_Object entry = entry_of_selection(d, selection);
    if (entry == nil || is_older(event->time, entry))
        return;
    x_data(d)->owned_selections = delq_unchecked(entry, x_data(d)->owned_selections);
    run_hooks(symbols.lost_selection_hooks, {selection});
}

// ---- Requests to other programs

static struct {
    Window window; // 0: no reply is awaited
    Atom selection, target;
    bool timed_out;
} awaited_reply;

static Lisp_Object stop_waiting_for_reply(Lisp_Object timeout)
{
    awaited_reply.window = None;
    if (timeout != nil)
        cancel_timeout(unbox_int(timeout), false);
    return nil;
}

// Return null if REPLY is the awaited one.
static const char* complaint_about(const XSelectionEvent& reply)
{
    if (awaited_reply.window == None)
        return "received an unexpected SelectionNotify event";
    if (reply.requestor != awaited_reply.window)
        return "received a SelectionNotify event for the wrong window";
    if (reply.selection != awaited_reply.selection || reply.target != awaited_reply.target)
        return "received the wrong selection type in SelectionNotify!";
    return nullptr;
}

void x_on_selection_notify(XSelectionEvent* event)
{
    if (const char* complaint = complaint_about(*event))
        echo_message(complaint);
    else
        awaited_reply.window = None;
}

static Lisp_Object x_request_selection(const device* d, Lisp_Object selection, Lisp_Object target)
{
    Window window = x_data(d)->inbox;
    Atom property = x_data(d)->selection.QUILL_TMP;
    Atom selection_atom = lisp_symbol_to_atom(d, selection, false);
    Atom target_atom = lisp_symbol_to_atom(d, target, false);
    selection_partner owner(d, XGetSelectionOwner(x_display(d), selection_atom), NoEventMask);
    XConvertSelection(x_display(d), selection_atom, target_atom, property, window,
                      x_data(d)->mouse_timestamp);
    awaited_reply = {window, selection_atom, target_atom, false};

    int depth = binding_depth();
    Lisp_Object timeout = nil;
    if (x_selection_timeout > 0)
        timeout = box_int(schedule_timeout(int64_t(x_selection_timeout) * 1000, 0,
                                           symbols.reply_timeout, nil, false));
    push_unwind_handler(stop_waiting_for_reply, timeout);
    wait_until_condition(
        [](void* owner) {
            return awaited_reply.window == None ||
                   static_cast<selection_partner*>(owner)->is_gone();
        },
        &owner);
    unwind_to_depth(depth);
    if (awaited_reply.timed_out)
        signal_error_formatted("timed out waiting for reply from selection owner");
    return x_read_property_as_lisp(owner, window, property, target, selection_atom);
}

// ---- Primitives

static Lisp_Object selection_argument(Lisp_Object selection)
{
    check_symbol(selection);
    return selection == nil ? symbols.primary : selection == t ? symbols.secondary : selection;
}

// (x-own-selection-internal SELECTION-NAME SELECTION-VALUE &optional DEVICE)
// Offer SELECTION-VALUE to other programs as the selection SELECTION-NAME, and return it.
// `selection-converter-alist' converts the value for programs that request it.
// DEVICE is by default the selected device.
static Lisp_Object x_own_selection_internal(Lisp_Object selection, Lisp_Object value,
                                            Lisp_Object device)
{
    const ::device* d = resolve_x_device(device);
    selection = selection_argument(selection);
    if (value == nil)
        signal_error_formatted("selection-value may not be nil.");
    if (d == resolve_device_arg(nil))
        x_take_selection(d, selection, value);
    else
        x_take_selection_elsewhere(d, selection, value);
    return value;
}

// (x-get-selection-internal SELECTION-SYMBOL TARGET-TYPE)
// Return the selection SELECTION-SYMBOL in the form TARGET-TYPE, from the program that owns it.
static Lisp_Object x_get_selection_internal(Lisp_Object selection, Lisp_Object target)
{
    const device* d = resolve_x_device(nil);
    selection = selection_argument(selection);
    check_symbol(target);
    Lisp_Object value = owns(d, selection) ? x_convert_owned_selection(d, selection, target) : nil;
    return value == nil ? x_request_selection(d, selection, target)
                        : x_simplify_selection_value(without_type(value));
}

// (x-disown-selection-internal SELECTION &optional TIMESTAMP)
// Give up the selection SELECTION.
// Return t if the editor owned it. TIMESTAMP is a time of the server, (HIGH .
// LOW), by default that of the last key, button or pointer event.
static Lisp_Object x_disown_selection_internal(Lisp_Object selection, Lisp_Object timestamp)
{
    const device* d = resolve_x_device(nil);
    selection = selection_argument(selection);
    if (!owns(d, selection))
        return nil;
    XSelectionClearEvent event{};
    event.display = x_display(d);
    event.selection = lisp_symbol_to_atom(d, selection, false);
    event.time = timestamp == nil ? x_data(d)->mouse_timestamp : cons_to_word(timestamp);
    XSetSelectionOwner(event.display, event.selection, None, event.time);
    x_on_selection_clear(&event); // the server may send no event
    return t;
}

// (x-selection-owner-p &optional SELECTION)
// Return t if the editor owns the selection SELECTION.
// SELECTION nil means `PRIMARY', and t means `SECONDARY'.
static Lisp_Object x_selection_owner_p(Lisp_Object selection)
{
    const device* d = resolve_device_arg(nil);
    selection = selection_argument(selection);
    return box_bool(is_x_device(d) && owns(d, selection));
}

// (x-selection-exists-p &optional SELECTION)
// Return t if any program owns the selection SELECTION.
// SELECTION nil means `PRIMARY', and t means `SECONDARY'.
static Lisp_Object x_selection_exists_p(Lisp_Object selection)
{
    const device* d = resolve_x_device(nil);
    selection = selection_argument(selection);
    return box_bool(XGetSelectionOwner(x_display(d), lisp_symbol_to_atom(d, selection, false)) !=
                    None);
}

// (x-selection-reply-timeout-internal ARG)
// Stop waiting for the owner of a selection, which has taken too long.
static Lisp_Object x_selection_reply_timeout_internal(Lisp_Object)
{
    awaited_reply.window = None;
    awaited_reply.timed_out = true;
    return nil;
}

// ---- Start-up

constinit primitive x_selection_primitives[] = {
    {"x-own-selection-internal", x_own_selection_internal, required(2)},
    {"x-get-selection-internal", x_get_selection_internal},
    {"x-disown-selection-internal", x_disown_selection_internal, required(1)},
    {"x-selection-owner-p", x_selection_owner_p, required(0)},
    {"x-fill-motif-clipboard", x_fill_motif_clipboard},
    {"x-selection-exists-p", x_selection_exists_p, required(0)},
    {"x-selection-reply-timeout-internal", x_selection_reply_timeout_internal},
};

constinit forwarded_variable x_selection_variables[] = {
    // An alist of (TARGET . FUNCTION) that converts selections for other programs.
    // TARGET is a symbol, the requested form. FUNCTION is called with the selection,
    // TARGET and the value of the selection. It returns a string, symbol or integer,
    // a vector of symbols or integers, an integer of 32 bits as (HIGH . LOW), or one
    // of these with its type, (TYPE . VALUE). It returns nil if it cannot convert
    // the value.
    {"selection-converter-alist", selection_converter_alist},
    // Functions called with a selection after the editor has lost it or given it up.
    {"x-lost-selection-hooks", x_lost_selection_hooks},
    // Functions called after another program has requested a selection.
    // Their arguments are the selection, the requested form, and t if it was sent.
    {"x-sent-selection-hooks", x_sent_selection_hooks},
    // *How many seconds to wait for the program that owns a selection to reply.
    // A program that takes a selection in pieces has the same time for each piece.
    // 0 or less means no limit.
    {"x-selection-timeout", x_selection_timeout},
};

void register_symbols_x_selection()
{
    define_symbol_globals(symbols);
    define_primitives(x_selection_primitives);
    define_x_cut_buffer_primitives();
}

void register_variables_x_selection()
{
    selection_converter_alist = nil;
    x_lost_selection_hooks = x_sent_selection_hooks = unbound_marker;
    define_forwarded_variables(x_selection_variables);
    provide(intern_zstring("cut-buffer"));
}
