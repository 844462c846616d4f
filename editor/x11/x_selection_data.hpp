// Selections travel as properties of windows. These are the rules between Lisp values and the data
// of properties, and the ways to read and write them.
#pragma once

#include "x11/x_records.hpp"

#include <string>

// ITEMS holds one byte, two or four for each item, by the format, in the order of this machine.
struct x_property_data {
    Atom type = None;
    int format = 8; // bits of an item
    std::string items;

    int item_size() const { return format / 8; }
};

Atom lisp_symbol_to_atom(const device* d, Lisp_Object symbol, bool only_if_exists);
Lisp_Object atom_to_lisp_symbol(const device* d, Atom atom); // nil: there is none
x_property_data x_lisp_to_property_data(const device* d, Lisp_Object value);
Lisp_Object x_property_data_to_lisp(const device* d, const x_property_data& data);
// What a program in the editor wants to see of a value that was made for others.
Lisp_Object x_simplify_selection_value(Lisp_Object value);

size_t x_transfer_size(Display* display); // the most bytes that one request carries

// False: there is no such property.
bool x_read_property(Display* display, Window window, Atom property, bool then_delete,
                     x_property_data* data);
// ITEMS FIRST to END - 1, in bytes. MODE: PropModeReplace, PropModeAppend.
void x_write_property(Display* display, Window window, Atom property, int mode,
                      const x_property_data& data, size_t first, size_t end);

// The program that a selection goes to or comes from, while that lasts. It can end at any time.
class selection_partner {
    static selection_partner* first; // those that there are, newest first

    selection_partner* next;
    const Window window;
    bool is_watched = false, gone = false;

public:
    const device* const d;

    // EVENTS of its window are asked for too.
    selection_partner(const device* d, Window window, long events);
    ~selection_partner();
    selection_partner(const selection_partner&) = delete;
    selection_partner& operator=(const selection_partner&) = delete;

    bool is_gone() const;                      // it, or the display
    bool came_between() const { return next; } // something is sent or received that waits for this
    // It is gone, and another program has SELECTION now.
    bool has_successor(Atom selection) const;
    static bool exists() { return first; }
    static void note_destroyed(const XDestroyWindowEvent& event);
};

// Reads what the owner of a selection has put there. If it has not, the result is `unbound_marker`
// when the owner has a successor, who can be asked in its place; else this signals an error.
Lisp_Object x_read_property_as_lisp(const selection_partner& owner, Window window, Atom property,
                                    Lisp_Object target, Atom selection);

// Until the partner writes a property (PropertyNewValue) or deletes it (PropertyDelete). False: it
// is gone, or has done nothing for PATIENCE seconds (0: no limit) and keeps the user or another
// program waiting. The user can quit.
bool x_await_property_change(const selection_partner& partner, Window window, Atom property,
                             int state, int patience = 0);

// ---- Primitives of the other files

void define_x_cut_buffer_primitives();
void x_motif_clipboard_copy(const device* d, Window window, Lisp_Object text, Time time);
