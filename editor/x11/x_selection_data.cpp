// Converts selections from Lisp values to typed data of window properties and back, and transfers
// large ones in pieces. Windows of other programs can disappear at any time.

#include "x11/x_selection_data.hpp"

#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/data.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/symbols.hpp"

#include "x11/x_device.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_selection.hpp"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

// ---- Atoms. nil means `PRIMARY', and t `SECONDARY'.

Atom lisp_symbol_to_atom(const device* d, Lisp_Object symbol, bool only_if_exists)
{
    if (symbol == nil)
        return XA_PRIMARY;
    if (symbol == t)
        return XA_SECONDARY;
    return XInternAtom(x_display(d), as_symbol(symbol).name->data, only_if_exists);
}

Lisp_Object atom_to_lisp_symbol(const device* d, Atom atom)
{
    char* name = atom == None ? nullptr : XGetAtomName(x_display(d), atom);
    if (!name)
        return nil;
    Lisp_Object symbol = intern_zstring(name);
    XFree(name);
    return symbol;
}

// ---- From Lisp

template <class T> static void append_item(std::string* items, T item)
{
    items->append(reinterpret_cast<const char*>(&item), sizeof item);
}

static void append_number(x_property_data* data, Lisp_Object number)
{
    uint32_t word = cons_to_word(number);
    if (data->format == 16)
        append_item(&data->items, uint16_t(word));
    else
        append_item(&data->items, word);
}

static x_property_data data_of_vector(const device* d, const lisp_vector& v)
{
    if (v.size > 0 && is_symbol(v.contents[0])) {
        x_property_data atoms{XA_ATOM, 32, {}};
        for (int i = 0; i < v.size; ++i) {
            if (!is_symbol(v.contents[i]))
                signal_error_formatted("all elements of the vector must be of the same type");
            append_item(&atoms.items, uint32_t(lisp_symbol_to_atom(d, v.contents[i], false)));
        }
        return atoms;
    }
    x_property_data numbers{XA_INTEGER, 16, {}};
    for (int i = 0; i < v.size; ++i) {
        if (is_cons(v.contents[i]))
            numbers.format = 32;
        else if (!is_integer(v.contents[i]))
            signal_error_formatted(
                "all elements of the vector must be integers or conses of integers");
    }
    for (int i = 0; i < v.size; ++i)
        append_number(&numbers, v.contents[i]);
    return numbers;
}

static bool is_word(Lisp_Object x) // (HIGH . LOW)
{
    return is_cons(x) && is_integer(car_of(x)) && is_integer(cdr_of(x));
}

static x_property_data data_of_value(const device* d, Lisp_Object value)
{
    if (is_string(value))
        return {XA_STRING, 8, std::string(as_string(value).data, size_t(as_string(value).size))};
    if (is_vector(value))
        return data_of_vector(d, as_vector(value));
    x_property_data data;
    if (is_symbol(value)) {
        data = {XA_ATOM, 32, {}};
        append_item(&data.items, uint32_t(lisp_symbol_to_atom(d, value, false)));
    } else if (is_integer(value) || is_cons(value)) {
        bool is_short =
            is_integer(value) && unbox_int(value) >= -32768 && unbox_int(value) <= 32767;
        data = {XA_INTEGER, is_short ? 16 : 32, {}};
        append_number(&data, value);
    } else {
        signal_error_with_object("unrecognized selection data", value);
    }
    return data;
}

x_property_data x_lisp_to_property_data(const device* d, Lisp_Object value)
{
    Lisp_Object null = intern_zstring("NULL");
    Atom type = None;
    if (is_cons(value) && is_symbol(car_of(value))) {
        if (car_of(value) == null)
            return {x_data(d)->selection.NULL_, 32, {}};
        type = lisp_symbol_to_atom(d, car_of(value), false);
        value = cdr_of(value);
        if (is_cons(value) && cdr_of(value) == nil)
            value = car_of(value);
    }
    if (value == null)
        return {x_data(d)->selection.NULL_, 32, {}};
    x_property_data data = data_of_value(d, value);
    if (type != None)
        data.type = type;
    return data;
}

// ---- To Lisp

template <class Item> static Item item_at(const x_property_data& data, size_t index)
{
    Item item;
    std::memcpy(&item, data.items.data() + index * sizeof item, sizeof item);
    return item;
}

// Return a single item by itself, and several items in a vector.
template <class Function>
static Lisp_Object value_of_items(const x_property_data& data, Function value_of)
{
    size_t count = data.items.size() / size_t(data.item_size());
    if (count == 1)
        return value_of(0);
    Lisp_Object vector = new_vector_filled(int(count), nil);
    gc_protect guard(vector);
    for (size_t i = 0; i < count; ++i) {
        quit_check(); // this may take long: the server is asked for the name of each atom
        as_vector(vector).contents[i] = value_of(i);
    }
    return vector;
}

// Whether DATA is too long for a string or buffer. Stop reading then: the sender may never end.
static bool is_too_long(const x_property_data& data)
{
    return data.items.size() > size_t(most_positive_integer);
}

Lisp_Object x_property_data_to_lisp(const device* d, const x_property_data& data)
{
    if (is_too_long(data))
        signal_error_formatted("maximum buffer size exceeded");
    if (data.type == x_data(d)->selection.NULL_)
        return intern_zstring("NULL");
    if (data.format == 8)
        return string_from_external_bytes(data.items.data(), int(data.items.size()));
    if (data.format == 16)
        return value_of_items(data, [&](size_t i) { return box_int(item_at<uint16_t>(data, i)); });
    if (data.type == XA_ATOM)
        return value_of_items(
            data, [&](size_t i) { return atom_to_lisp_symbol(d, item_at<uint32_t>(data, i)); });
    return value_of_items(data, [&](size_t i) { return word_to_cons(item_at<uint32_t>(data, i)); });
}

Lisp_Object x_simplify_selection_value(Lisp_Object value)
{
    if (is_cons(value) && is_integer(car_of(value)) && is_cons(cdr_of(value)) &&
        is_integer(car_of(cdr_of(value))) && cdr_of(cdr_of(value)) == nil)
        value = cons(car_of(value), car_of(cdr_of(value)));
    if (is_word(value)) {
        int high = unbox_int(car_of(value));
        return high == 0 ? cdr_of(value) : high == -1 ? box_int(-unbox_int(cdr_of(value))) : value;
    }
    if (!is_vector(value))
        return value;
    if (as_vector(value).size == 1)
        return x_simplify_selection_value(as_vector(value).contents[0]);
    Lisp_Object copy = copy_sequence(value);
    for (int i = 0; i < as_vector(copy).size; ++i)
        as_vector(copy).contents[i] = x_simplify_selection_value(as_vector(copy).contents[i]);
    return copy;
}

// ---- Reading and writing. The X library stores items of 32 bits as longs.

size_t x_transfer_size(Display* display)
{
    return std::min<size_t>(size_t(XMaxRequestSize(display)) * 4 - 100, 0xffffff);
}

static void append_received(x_property_data* data, const unsigned char* received, size_t count)
{
    if (data->format != 32) {
        data->items.append(reinterpret_cast<const char*>(received),
                           count * size_t(data->item_size()));
        return;
    }
    const auto* longs = reinterpret_cast<const long*>(received);
    for (size_t i = 0; i < count; ++i)
        append_item(&data->items, uint32_t(longs[i]));
}

bool x_read_property(Display* display, Window window, Atom property, bool then_delete,
                     x_property_data* data)
{
    *data = {};
    unsigned long rest = 1, count;
    unsigned char* received = nullptr;
    bool found = false;
    for (long offset = 0; rest > 0; offset = long(data->items.size() / 4)) {
        if (XGetWindowProperty(display, window, property, offset,
                               long(x_transfer_size(display) / 4), then_delete, AnyPropertyType,
                               &data->type, &data->format, &count, &rest, &received) != Success)
            break;
        if (data->type != None && data->format != 0) {
            found = true;
            append_received(data, received, count);
        }
        if (received)
            XFree(received);
        if (count == 0)
            break; // the property disappeared, or is empty
        if (is_too_long(*data)) {
            if (then_delete)
                XDeleteProperty(display, window, property);
            break;
        }
    }
    return found;
}

void x_write_property(Display* display, Window window, Atom property, int mode,
                      const x_property_data& data, size_t first, size_t end)
{
    const char* items = data.items.data() + first;
    int count = int((end - first) / size_t(data.item_size()));
    std::vector<long> longs;
    if (data.format == 32) {
        for (int i = 0; i < count; ++i)
            longs.push_back(long(item_at<uint32_t>(data, first / 4 + size_t(i))));
        items = reinterpret_cast<const char*>(longs.data());
    }
    XChangeProperty(display, window, property, data.type, data.format, mode,
                    reinterpret_cast<const unsigned char*>(items), count);
}

// ---- The other program

selection_partner* selection_partner::first;

selection_partner::selection_partner(const device* d, Window window, long events)
    : next(first), window(window), d(d)
{
    first = this;
    // Don't call XSelectInput for the editor's own windows: it would replace the toolkit's event mask.
    if (window == None || XtWindowToWidget(x_display(d), window))
        return;
    x_error_capture capture(x_display(d));
    XSelectInput(x_display(d), window, StructureNotifyMask | events);
    is_watched = !capture.failed();
    gone = !is_watched;
}

selection_partner::~selection_partner()
{
    first = next;
    if (!is_watched || is_gone())
        return;
    for (const selection_partner* other = first; other; other = other->next)
        if (other->d == d && other->window == window)
            return;
    x_error_capture capture(x_display(d));
    XSelectInput(x_display(d), window, NoEventMask);
}

bool selection_partner::is_gone() const
{
    return gone || x_data(d)->lost;
}

void selection_partner::note_destroyed(const XDestroyWindowEvent& event)
{
    for (selection_partner* partner = first; partner; partner = partner->next)
        if (x_display(partner->d) == event.display && partner->window == event.window)
            partner->gone = true;
}

// ---- Waiting for changes

namespace {
struct property_wait {
    Display* display;
    Window window;
    Atom property;
    int state;
    const selection_partner& partner;
    property_wait* next;
    int timeout = -1; // its number, or -1 if there is none
    bool over = false;

    static inline property_wait* first; // all waits, newest first
    ~property_wait() { first = next; }
};
} // namespace

static Lisp_Object cancel_limit(Lisp_Object id)
{
    cancel_timeout(unbox_int(id), false);
    return nil;
}

bool x_await_property_change(const selection_partner& partner, Window window, Atom property,
                             int state, int limit)
{
    property_wait wait{x_display(partner.d), window, property, state, partner,
                       property_wait::first};
    property_wait::first = &wait;
    int depth = binding_depth();
    if (limit > 0) {
        wait.timeout = schedule_timeout(int64_t(limit) * 1000, 0, nil, nil, false);
        push_unwind_handler(cancel_limit, box_int(wait.timeout));
    }
    wait_until_condition(
        [](void* argument) {
            const auto* wait = static_cast<property_wait*>(argument);
            return wait->over || wait->partner.is_gone() ||
                   (wait->timeout >= 0 && !timeout_pending_p(wait->timeout, false));
        },
        &wait);
    unwind_to_depth(depth);
    return wait.over;
}

// Delete data that came too late: its sender waits for the deletion before it sends more.
static void drop_late_answer(const XPropertyEvent& event)
{
    const device* d = x_device_from_display(event.display);
    if (event.state == PropertyNewValue && event.atom == x_data(d)->selection.QUILL_TMP &&
        !selection_partner::exists() && event.window == x_data(d)->inbox)
        XDeleteProperty(event.display, event.window, event.atom);
}

void x_on_property_notify(XPropertyEvent* event)
{
    for (property_wait* wait = property_wait::first; wait; wait = wait->next)
        if (!wait->over && wait->display == event->display && wait->window == event->window &&
            wait->property == event->atom && wait->state == event->state) {
            wait->over = true;
            return;
        }
    drop_late_answer(*event);
}

// The toolkit's own dispatcher. It drops the events of the inbox and of other programs' windows. The editor needs
// these events while it exchanges selections with other programs.
static XtEventDispatchProc dispatch_known_event;

static Boolean dispatch_event_of_partner(XEvent* event)
{
    if (!XtWindowToWidget(event->xany.display, event->xany.window)) {
        x_widget_event_handler(nullptr, nullptr, event, nullptr);
        return True;
    }
    return dispatch_known_event(event);
}

// ---- Reading a selection

// The owner sends the next piece when the previous one is deleted, and an empty piece at the end.
// Return false if the transfer was broken off.
static bool x_read_incr_transfer(const selection_partner& owner, Window window, Atom property,
                                 x_property_data* result)
{
    *result = {};
    for (;;) {
        x_property_data piece;
        if (!x_await_property_change(owner, window, property, PropertyNewValue) ||
            !x_read_property(x_display(owner.d), window, property, true, &piece))
            return false;
        result->type = piece.type;
        result->format = piece.format;
        result->items += piece.items;
        if (piece.items.empty() || is_too_long(*result))
            return true;
    }
}

Lisp_Object x_read_property_as_lisp(const selection_partner& owner, Window window, Atom property,
                                    Lisp_Object target, Atom selection)
{
    const device* d = owner.d;
    x_property_data data;
    bool found = x_read_property(x_display(d), window, property, true, &data);
    if (found && (data.type != x_data(d)->selection.INCR ||
                  x_read_incr_transfer(owner, window, property, &data)))
        return x_property_data_to_lisp(d, data);
    if (!found && XGetSelectionOwner(x_display(d), selection) == None)
        signal_error_with_object("no selection", atom_to_lisp_symbol(d, selection));
    static const char refused[] = "selection owner couldn't convert";
    if (found) // the owner did not finish an incremental transfer
        signal_error_with_two_objects(refused, target,
                                      atom_to_lisp_symbol(d, x_data(d)->selection.INCR));
    signal_error_with_object(refused, target);
}

// ---- Start-up

void x_init_selections(device* d)
{
    Display* display = x_display(d);
    x_selection_atoms& atoms = x_data(d)->selection;
    const x_named_atom table[] = {
        {"CLIPBOARD", atoms.CLIPBOARD},
        {"TIMESTAMP", atoms.TIMESTAMP},
        {"TEXT", atoms.TEXT},
        {"DELETE", atoms.DELETE},
        {"MULTIPLE", atoms.MULTIPLE},
        {"INCR", atoms.INCR},
        {"TARGETS", atoms.TARGETS},
        {"NULL", atoms.NULL_},
        {"ATOM_PAIR", atoms.ATOM_PAIR},
        {"COMPOUND_TEXT", atoms.COMPOUND_TEXT},
        {"_QUILL_TMP_", atoms.QUILL_TMP},
    };
    x_intern_atoms(display, table);
    // Some Wayland desktops send only the first piece of a long text to a window inside of another one. KWin sends all to
    // a frame's outermost window, but then no longer gives it the focus. So use a window that is neither.
    x_data(d)->inbox =
        XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(display, x_data(d)->inbox, PropertyChangeMask);
    for (int type : {PropertyNotify, DestroyNotify, SelectionNotify})
        dispatch_known_event = XtSetEventDispatcher(display, type, dispatch_event_of_partner);
}
