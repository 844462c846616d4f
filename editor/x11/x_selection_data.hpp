// Programs exchange selections as properties of windows. This file converts Lisp values to property
// data and back, and reads and writes the properties.
#pragma once

#include "x11/x_records.hpp"

#include <string>

// ITEMS holds 1, 2 or 4 bytes for each item, depending on the format, in native byte order.
struct x_property_data {
    Atom type = None;
    int format = 8; // bits of an item
    std::string items;

    int item_size() const { return format / 8; }
};

Atom lisp_symbol_to_atom(const device* d, Lisp_Object symbol, bool only_if_exists);
Lisp_Object atom_to_lisp_symbol(const device* d, Atom atom); // nil if there is no such atom
x_property_data x_lisp_to_property_data(const device* d, Lisp_Object value);
Lisp_Object x_property_data_to_lisp(const device* d, const x_property_data& data);
// Simplify a value: a pair (HIGH . LOW) becomes an integer if it is small enough, and a vector of one
// element becomes that element.
Lisp_Object x_simplify_selection_value(Lisp_Object value);

size_t x_transfer_size(Display* display); // the most bytes in one request

// Return false when there is no such property.
bool x_read_property(Display* display, Window window, Atom property, bool then_delete,
                     x_property_data* data);
// Write the bytes FIRST to END - 1 of DATA's items. MODE is PropModeReplace or PropModeAppend.
void x_write_property(Display* display, Window window, Atom property, int mode,
                      const x_property_data& data, size_t first, size_t end);

// The other program during the transfer of a selection. It can exit at any time.
class selection_partner {
    static selection_partner* first; // all partners, newest first

    selection_partner* next;
    const Window window;
    bool is_watched = false, gone = false;

public:
    const device* const d;

    // Asks the server to report WINDOW's destruction and the events in the mask EVENTS.
    selection_partner(const device* d, Window window, long events);
    ~selection_partner();
    selection_partner(const selection_partner&) = delete;
    selection_partner& operator=(const selection_partner&) = delete;

    bool is_gone() const; // the program has exited, or the display is lost
    static bool exists() { return first; }
    static void note_destroyed(const XDestroyWindowEvent& event);
};

// Return the selection that OWNER wrote to PROPERTY of WINDOW. Signal an error if there is none.
Lisp_Object x_read_property_as_lisp(const selection_partner& owner, Window window, Atom property,
                                    Lisp_Object target, Atom selection);

// Wait until the partner writes a property (PropertyNewValue) or deletes it (PropertyDelete).
// Return false if the partner is gone, or did nothing for LIMIT seconds (0: no limit).
bool x_await_property_change(const selection_partner& partner, Window window, Atom property,
                             int state, int limit = 0);

// ---- In x_cut_buffers.cpp

void define_x_cut_buffer_primitives();
void x_motif_clipboard_copy(const device* d, Window window, Lisp_Object text, Time time);
