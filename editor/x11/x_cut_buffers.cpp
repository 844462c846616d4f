// Two ways to exchange text besides selections: cut buffers, and the clipboard of Motif programs.
// Cut buffers are properties of the first screen's root window. So they keep their text when the
// program that stored it ends.

#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/symbols.hpp"
#include "text/letters.hpp"

#include "x11/x_device.hpp"
#include "x11/x_selection_data.hpp"

#include <Xm/CutPaste.h>
#include <algorithm>
#include <iterator>
#include <string>
#include <unistd.h>

constexpr Atom cut_buffer_atoms[] = {XA_CUT_BUFFER0, XA_CUT_BUFFER1, XA_CUT_BUFFER2,
                                     XA_CUT_BUFFER3, XA_CUT_BUFFER4, XA_CUT_BUFFER5,
                                     XA_CUT_BUFFER6, XA_CUT_BUFFER7};

static Atom cut_buffer_argument(const device* d, Lisp_Object x)
{
    check_symbol(x);
    Atom atom = lisp_symbol_to_atom(d, x, true);
    if (std::find(std::begin(cut_buffer_atoms), std::end(cut_buffer_atoms), atom) ==
        std::end(cut_buffer_atoms))
        signal_error_with_object("Doesn't name a cutbuffer", x);
    return atom;
}

// Create missing cut buffers, because they can be rotated only if all of them exist.
static void x_ensure_cut_buffers(Display* display)
{
    for (Atom atom : cut_buffer_atoms)
        XChangeProperty(display, RootWindow(display, 0), atom, XA_STRING, 8, PropModeAppend,
                        nullptr, 0);
}

// (x-get-cutbuffer-internal CUTBUFFER)
// Return the text in CUTBUFFER, or nil if there is none.
// CUTBUFFER is one of the symbols `CUT_BUFFER0' to `CUT_BUFFER7'.
static Lisp_Object x_get_cutbuffer_internal(Lisp_Object cutbuffer)
{
    const device* d = resolve_x_device(nil);
    Display* display = x_display(d);
    x_property_data data;
    if (!x_read_property(display, RootWindow(display, 0), cut_buffer_argument(d, cutbuffer), false,
                         &data))
        return nil;
    if (data.type != XA_STRING || data.format != 8)
        signal_error_with_two_objects("Cut buffer doesn't contain 8-bit STRING data",
                                      atom_to_lisp_symbol(d, data.type), box_int(data.format));
    return data.items.empty() ? nil : x_property_data_to_lisp(d, data);
}

// (x-store-cutbuffer-internal CUTBUFFER STRING)
// Put STRING into CUTBUFFER and return it.
// CUTBUFFER is one of the symbols `CUT_BUFFER0' to `CUT_BUFFER7'.
static Lisp_Object x_store_cutbuffer_internal(Lisp_Object cutbuffer, Lisp_Object string)
{
    const device* d = resolve_x_device(nil);
    Display* display = x_display(d);
    Atom atom = cut_buffer_argument(d, cutbuffer);
    check_string(string);
    x_ensure_cut_buffers(display);
    x_property_data data = x_lisp_to_property_data(d, string);
    size_t piece = x_transfer_size(display);
    for (size_t first = 0; first < data.items.size(); first += piece)
        x_write_property(display, RootWindow(display, 0), atom,
                         first == 0 ? PropModeReplace : PropModeAppend, data, first,
                         std::min(first + piece, data.items.size()));
    return string;
}

// (x-rotate-cutbuffers-internal N)
// Move the text of every cut buffer N places further, and return N.
static Lisp_Object x_rotate_cutbuffers_internal(Lisp_Object n)
{
    Display* display = x_display(resolve_x_device(nil));
    check_integer(n);
    if (unbox_int(n) == 0)
        return n;
    x_ensure_cut_buffers(display);
    Atom atoms[std::size(cut_buffer_atoms)];
    std::copy(std::begin(cut_buffer_atoms), std::end(cut_buffer_atoms), atoms);
    XRotateWindowProperties(display, RootWindow(display, 0), atoms, int(std::size(atoms)),
                            unbox_int(n) % int(std::size(atoms)));
    return n;
}

// ---- Motif's clipboard

// Another program may have locked the clipboard and then crashed. So give up after 0.2 seconds.
template <class Function> static bool succeeds_soon(Function attempt)
{
    for (int i = 0; i < 20; ++i) {
        if (attempt() == ClipboardSuccess)
            return true;
        usleep(10'000);
    }
    return false;
}

void x_motif_clipboard_copy(const device* d, Window window, Lisp_Object text, Time time)
{
    Display* display = x_display(d);
    std::string string = text_in_latin_1({as_string(text).data, size_t(as_string(text).size)});
    long item = 0, data = 0;
    XmString label = XmStringCreateLtoR(const_cast<char*>("Clipboard"),
                                        const_cast<char*>(XmFONTLIST_DEFAULT_TAG));
    bool started = succeeds_soon([&] {
        return XmClipboardStartCopy(display, window, label, time, nullptr, nullptr, &item);
    });
    XmStringFree(label);
    if (started && succeeds_soon([&] {
            return XmClipboardCopy(display, window, item, const_cast<char*>("STRING"),
                                   string.data(), string.size(), 0, &data);
        }))
        succeeds_soon([&] { return XmClipboardEndCopy(display, window, item); });
}

constinit primitive x_cut_buffer_primitives[] = {
    {"x-get-cutbuffer-internal", x_get_cutbuffer_internal},
    {"x-store-cutbuffer-internal", x_store_cutbuffer_internal},
    {"x-rotate-cutbuffers-internal", x_rotate_cutbuffers_internal},
};

void define_x_cut_buffer_primitives()
{
    define_primitives(x_cut_buffer_primitives);
}
