// Communication with the window manager: the names and protocols of frames, the focus, the stacking
// order, desktops and icons.

#include "x11/x_window_manager.hpp"

#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "text/letters.hpp"

#include "widgets/widget_library.hpp"
#include "x11/x_device.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_selection_data.hpp"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

static constinit struct {
    symbol_global command_line_args{"command-line-args"};
} symbols;

void define_window_manager_symbols()
{
    define_symbol_globals(symbols);
}

static Window shell_window(const frame* f)
{
    return XtWindow(x_data(f)->shell);
}

// ---- Properties

static std::vector<uint32_t> words_of_property(const device* d, Window window, Atom property)
{
    x_property_data data;
    if (!x_read_property(x_display(d), window, property, false, &data) || data.format != 32)
        return {};
    std::vector<uint32_t> words(data.items.size() / sizeof(uint32_t));
    std::memcpy(words.data(), data.items.data(), data.items.size());
    return words;
}

static void set_wm_command(const frame* f)
{
    std::vector<char*> words;
    for (Lisp_Object rest = symbol_value(symbols.command_line_args); is_cons(rest);
         rest = cdr_of(rest))
        if (is_string(car_of(rest)))
            words.push_back(as_string(car_of(rest)).data);
    XSetCommand(x_display(f), XtWindow(x_data(f)->shell), words.data(), int(words.size()));
    x_data(device_of(f))->wm_command_frame = to_lisp(f);
}

// As long as there are frames, one of them must have the property WM_COMMAND.
void x_move_wm_command(const frame* f)
{
    x_device_data* device = x_data(device_of(f));
    if (device->wm_command_frame != to_lisp(f))
        return;
    device->wm_command_frame = nil;
    if (const frame* other = find_x_frame(device_of(f), [=](const frame* other) {
            return other != f && x_data(other)->owns_shell && XtIsRealized(x_data(other)->shell);
        }))
        set_wm_command(other);
}

static void x_set_wm_protocols(const frame* f)
{
    const device* d = device_of(f);
    const x_device_data* device = x_data(d);
    Window window = XtWindow(x_data(f)->shell);
    auto listed = words_of_property(d, window, device->WM_PROTOCOLS);
    for (Atom protocol : {device->WM_DELETE_WINDOW, device->WM_TAKE_FOCUS})
        if (std::find(listed.begin(), listed.end(), protocol) == listed.end())
            XChangeProperty(device->display, window, device->WM_PROTOCOLS, XA_ATOM, 32,
                            PropModeAppend, reinterpret_cast<unsigned char*>(&protocol), 1);
}

struct shell_text {
    const char *resource, *encoding;
    Atom latin_1_property; // for old window managers
    Atom x_device_data::* utf_8_property;
};
constexpr shell_text title_text{"title", "titleEncoding", XA_WM_NAME, &x_device_data::NET_WM_NAME};
constexpr shell_text icon_name_text{"iconName", "iconNameEncoding", XA_WM_ICON_NAME,
                                    &x_device_data::NET_WM_ICON_NAME};

static void set_text_property(const frame* f, Atom name, Atom type, const std::string& text)
{
    XChangeProperty(x_display(f), shell_window(f), name, type, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(text.data()), int(text.size()));
}

static void publish_shell_text(const frame* f, const shell_text& which)
{
    const x_device_data* device = x_data(device_of(f));
    String text = nullptr;
    XtVaGetValues(x_data(f)->shell, which.resource, &text, nullptr);
    if (text && device->types_utf_8) {
        // The shell widget has already set the Latin-1 property, but to the text in UTF-8.
        set_text_property(f, which.latin_1_property, XA_STRING, text_in_latin_1(text));
        set_text_property(f, device->*which.utf_8_property, device->UTF8_STRING,
                          text_in_utf_8(text));
    } else {
        XDeleteProperty(device->display, shell_window(f), device->*which.utf_8_property);
    }
}

void x_introduce_to_window_manager(const frame* f)
{
    publish_shell_text(f, title_text);
    publish_shell_text(f, icon_name_text);
    const x_frame_data* data = x_data(f);
    XClassHint hint{XtName(data->frame_widget), const_cast<char*>(x_application_class())};
    XSetClassHint(x_display(f), XtWindow(data->shell), &hint);
    if (x_data(device_of(f))->wm_command_frame == nil)
        set_wm_command(f);
    x_set_wm_protocols(f);
}

// Return the sizes of the border around F. They are 0 until the window manager has set them, and
// some window managers never do.
x_borders x_borders_around(const frame* f)
{
    if (!XtIsRealized(x_data(f)->shell))
        return {};
    const device* d = device_of(f);
    auto sides = words_of_property(d, shell_window(f), x_data(d)->NET_FRAME_EXTENTS);
    if (sides.size() != 4) // left, right, top, bottom
        return {};
    return {Dimension(sides[0] + sides[1]), Dimension(sides[2] + sides[3])};
}

static void set_shell_text(const frame* f, const shell_text& which, const char* text)
{
    Widget shell = x_data(f)->shell;
    String old = nullptr;
    XtVaGetValues(shell, which.resource, &old, nullptr);
    if (old && std::strcmp(old, text) == 0)
        return;
    XtVaSetValues(shell, which.resource, text, which.encoding, XA_STRING, nullptr);
    if (XtIsRealized(shell))
        publish_shell_text(f, which);
}

// ---- Stacking

[[noreturn]] static void signal_window_manager_failure()
{
    signal_error_formatted("Can't notify window manager of iconification.");
}

static void send_to_window_manager(const device* d, Window window, Atom message, long first)
{
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window;
    event.xclient.message_type = message;
    event.xclient.format = 32;
    event.xclient.data.l[0] = first;
    event.xclient.data.l[1] = long(x_data(d)->mouse_timestamp);
    XSendEvent(x_display(d), DefaultRootWindow(x_display(d)), False,
               SubstructureNotifyMask | SubstructureRedirectMask, &event);
    XFlush(x_display(d));
}

// Show a frame that is an icon or on another desktop.
static void activate_frame(const frame* f)
{
    constexpr uint32_t on_all_desktops = 0xffffffff;
    constexpr long asked_by_user = 2;
    const device* d = device_of(f);
    const x_device_data* device = x_data(d);
    Window root = DefaultRootWindow(device->display);
    auto desktop = words_of_property(d, shell_window(f), device->NET_WM_DESKTOP);
    if (!desktop.empty() && desktop[0] != on_all_desktops &&
        desktop != words_of_property(d, root, device->NET_CURRENT_DESKTOP))
        send_to_window_manager(d, root, device->NET_CURRENT_DESKTOP, long(desktop[0]));
    send_to_window_manager(d, shell_window(f), device->NET_ACTIVE_WINDOW, asked_by_user);
}

static bool x_frame_iconified_p(frame* f)
{
    auto state = words_of_property(device_of(f), shell_window(f), x_data(device_of(f))->WM_STATE);
    return !state.empty() && state.size() <= 2 && state[0] == IconicState;
}

static void restack(const frame* f, int mode, Window sibling = None)
{
    Display* display = x_display(f);
    XWindowChanges changes{};
    changes.sibling = sibling;
    changes.stack_mode = mode;
    unsigned mask = sibling ? CWSibling | CWStackMode : CWStackMode;
    if (!XReconfigureWMWindow(display, shell_window(f), DefaultScreen(display), mask, &changes))
        signal_window_manager_failure();
}

static void x_frame_raise(frame* f)
{
    Widget popup = wlib_raise_popups(x_display(f)); // menus and dialogs stay in front
    if (popup && XtIsRealized(popup))
        restack(f, Below, XtWindow(popup));
    else
        restack(f, Above);
}

static void x_frame_lower(frame* f)
{
    if (f->visibility != 0)
        restack(f, Below);
}

// ---- Visibility

static void x_frame_show(frame* f)
{
    if (f->visibility != 0)
        return x_frame_raise(f);
    auto state = words_of_property(device_of(f), shell_window(f), x_data(device_of(f))->WM_STATE);
    if (!state.empty() && state[0] != WithdrawnState)
        activate_frame(f);
    XMapRaised(x_display(f), shell_window(f));
}

static void x_frame_hide(frame* f)
{
    Display* display = x_display(f);
    if (f->visibility != 0 && !XWithdrawWindow(display, shell_window(f), DefaultScreen(display)))
        signal_window_manager_failure();
}

static void x_frame_iconify(frame* f)
{
    Display* display = x_display(f);
    if (!XIconifyWindow(display, shell_window(f), DefaultScreen(display)))
        signal_window_manager_failure();
    f->iconified = true;
}

// ---- Focus

static void x_frame_focus(frame* f)
{
    if (!XtIsRealized(x_data(f)->shell))
        return;
    Display* display = x_display(f);
    XGrabServer(display); // keeps other programs from unmapping the frame before it gets the focus
    XWindowAttributes attributes;
    Window focus;
    int revert_to;
    bool viewable = XGetWindowAttributes(display, shell_window(f), &attributes) &&
                    attributes.map_state == IsViewable;
    if (viewable) {
        XGetInputFocus(display, &focus, &revert_to);
        if (focus != PointerRoot)
            XSetInputFocus(display, shell_window(f), RevertToParent,
                           x_data(device_of(f))->mouse_timestamp);
    }
    XUngrabServer(display);
    XFlush(display);
    if (!viewable && x_frame_iconified_p(f))
        x_frame_show(f);
}

// ---- Start-up

void x_window_manager_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.frame_focus_op = unless_lost<x_frame_focus>;
    ops.frame_raise_op = unless_lost<x_frame_raise>;
    ops.frame_lower_op = unless_lost<x_frame_lower>;
    ops.frame_show_op = unless_lost<x_frame_show>;
    ops.frame_hide_op = unless_lost<x_frame_hide>;
    ops.frame_iconify_op = unless_lost<x_frame_iconify>;
    ops.frame_iconified_p_op = unless_lost<x_frame_iconified_p>;
    ops.frame_set_title_op =
        unless_lost<[](frame* f, const char* title) { set_shell_text(f, title_text, title); }>;
    ops.frame_set_icon_name_op =
        unless_lost<[](frame* f, const char* name) { set_shell_text(f, icon_name_text, name); }>;
}
