// Devices of the console type `x': opening and closing displays, errors of the server, grabs, and
// queries about the server.

#include "x11/x_device.hpp"

#include "console/device_modes.hpp"
#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/features.hpp"
#include "core/pure_space.hpp"
#include "core/start_up.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "display/glyph.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"

#include "x11/letter_fonts.hpp"
#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_events.hpp"
#include "x11/x_frame.hpp"
#include "x11/x_gc_cache.hpp"
#include "x11/x_lost_display.hpp"
#include "x11/x_menu.hpp"
#include "x11/x_resources.hpp"
#include "x11/x_selection.hpp"

#include <csignal>
#include <string>
#include <vector>

Lisp_Object default_x_device, x_initial_argv_list, x_quill_application_class;
int frame_resource_setting_depth, frame_specifier_change_depth;

static constinit struct {
    symbol_global x_error{"x-error"}, init_pre_x_win{"init-pre-x-win"},
        init_post_x_win{"init-post-x-win"}, grayscale{"grayscale"}, mono{"mono"}, glyphp{"glyphp"},
        pointer_glyph_p{"pointer-glyph-p"}, invocation_name{"invocation-name"},
        suppress_early{"suppress-early-error-handler-backtrace"},
        connection_lost{"x-connection-lost"};
} symbols;

// ---- Finding devices

device* find_x_device(const Display* display)
{
    device* found = nullptr;
    for_each_x_device([&](device* d) {
        if (x_data(d) && x_display(d) == display)
            found = d;
    });
    return found;
}

device* x_device_from_display(Display* display)
{
    device* found = find_x_device(display);
    if (!found) {
        const char* name = DisplayString(display);
        print_to_stderr("\n%s: Fatal X Condition.  Asked about display we don't own: \"%s\"\n",
                        program_name(), name ? name : "???");
        assertion_failure("device-x", __LINE__, "abort()");
    }
    return found;
}

device* resolve_x_device(Lisp_Object device)
{
    ::device* d = resolve_device_arg(device);
    if (!is_x_device(d))
        signal_wrong_type(x_console_ops.console_type_predicate, to_lisp(d));
    if (x_data(d)->lost)
        signal_error_with_object("The connection to the display is lost", to_lisp(d));
    return d;
}

Display* resolve_x_display(Lisp_Object device)
{
    return x_display(resolve_x_device(device));
}

Lisp_Object x_attempt_tag()
{
    return symbols.connection_lost;
}

// ---- Errors of the server

static struct {
    Display* display; // the display whose errors are captured, or null
    unsigned long first_request;
    bool seen;
} capture;

const char* program_name()
{
    Lisp_Object name = symbol_value_or_nil(symbols.invocation_name);
    return is_string(name) ? as_string(name).data : "tessel";
}

x_error_capture::x_error_capture(Display* display) : display(display)
{
    lisp_assert(!capture.display);
    capture = {display, NextRequest(display), false};
}

x_error_capture::~x_error_capture()
{
    x_loss_scope scope(loss_mode::ignore);
    if (display)
        failed();
}

bool x_error_capture::failed()
{
    XSync(display, False);
    display = capture.display = nullptr;
    return capture.seen;
}

void x_error_capture::signal_failure(const char* message, Lisp_Object data)
{
    if (failed())
        signal_error_with_object(message, data);
}

int x_protocol_error_handler(Display* display, XErrorEvent* error)
{
    if (capture.display == display && error->serial >= capture.first_request) {
        capture.seen = true;
    } else {
        print_to_stderr("\n%s: ", program_name());
        XmuPrintDefaultErrorMessage(display, error, stderr);
    }
    return 0;
}

// ---- Opening

constexpr struct {
    const char *option, *resource;
    const char* value; // null: the next argument
} display_options[] = {
    {"-geometry", ".geometry", nullptr},
    {"-iconic", ".iconic", "yes"},
    {"-internal-border-width", "*QuillFrame.internalBorderWidth", nullptr},
    {"-ib", "*QuillFrame.internalBorderWidth", nullptr},
    {"-scrollbar-width", "*QuillFrame.scrollBarWidth", nullptr},
    {"-scrollbar-height", "*QuillFrame.scrollBarHeight", nullptr},
    {"-T", "*TopLevelQuillShell.title", nullptr},
    {"-wn", "*TopLevelQuillShell.title", nullptr},
    {"-title", "*TopLevelQuillShell.title", nullptr},
    {"-iconname", "*TopLevelQuillShell.iconName", nullptr},
    {"-in", "*TopLevelQuillShell.iconName", nullptr},
    {"-mc", "*pointerColor", nullptr},
    {"-cr", "*cursorColor", nullptr},
    {"-fontset", "*FontSet", nullptr},
};

static std::vector<XrmOptionDescRec> toolkit_options()
{
    std::vector<XrmOptionDescRec> table;
    for (const auto& row : display_options)
        table.push_back({const_cast<char*>(row.option), const_cast<char*>(row.resource),
                         row.value ? XrmoptionNoArg : XrmoptionSepArg,
                         const_cast<char*>(row.value)});
    return table;
}

void suppress_early_error_backtrace()
{
    set(symbols.suppress_early, t);
}

const char* x_application_class()
{
    Lisp_Object name = x_quill_application_class;
    return is_string(name) && as_string(name).size > 0 ? as_string(name).data : "Quill";
}

// The toolkit removes its own options from x-initial-argv-list.
static Display* open_display(const device* d)
{
    std::vector<std::string> words;
    for (Lisp_Object rest = x_initial_argv_list; is_cons(rest); rest = cdr_of(rest)) {
        check_string(car_of(rest));
        words.emplace_back(as_string(car_of(rest)).data);
    }
    if (words.empty()) // the toolkit expects the program's name
        words.emplace_back(program_name());
    std::vector<char*> argv;
    for (std::string& word : words)
        argv.push_back(word.data());
    int argc = int(argv.size());
    argv.push_back(nullptr);

    std::vector<XrmOptionDescRec> options = toolkit_options();
    struct blocking_call {
        blocking_call() { begin_blocking_call(); }
        ~blocking_call() { end_blocking_call(); }
    };
    Display* display = [&] {
        blocking_call call; // ended even if the connection breaks
        return XtOpenDisplay(x_application_context, as_string(d->connection).data, nullptr,
                             x_application_class(), options.data(), Cardinal(options.size()), &argc,
                             argv.data());
    }();

    Lisp_Object left = nil;
    for (int i = argc - 1; i >= 0 && x_initial_argv_list != nil; --i)
        left = cons(string_from_external_text(argv[size_t(i)]), left);
    x_initial_argv_list = left;
    return display;
}

void x_intern_atoms(Display* display, std::span<const x_named_atom> table)
{
    std::vector<char*> names;
    for (const x_named_atom& row : table)
        names.push_back(const_cast<char*>(row.name));
    std::vector<Atom> atoms(names.size());
    XInternAtoms(display, names.data(), int(names.size()), False, atoms.data());
    auto next = atoms.begin();
    for (const x_named_atom& row : table)
        row.atom = *next++;
}

// The toolkit asks for these atoms one by one. To save time, fetch them together into Xlib's cache.
// Do not add "Pixel Sets": this would create the atom, and then Motif would wait for a selection.
static void fetch_atoms_of_toolkit(Display* display)
{
    const char* names[] = {"_MOTIF_DEFAULT_BINDINGS", "WM_CLIENT_LEADER", "WM_LOCALE_NAME",
                           "WM_PROTOCOLS"};
    Atom atoms[std::size(names)];
    XInternAtoms(display, const_cast<char**>(names), int(std::size(names)), False, atoms);
}

static void intern_window_manager_atoms(x_device_data* data)
{
    const x_named_atom table[] = {
        {"WM_PROTOCOLS", data->WM_PROTOCOLS},
        {"WM_DELETE_WINDOW", data->WM_DELETE_WINDOW},
        {"WM_SAVE_YOURSELF", data->WM_SAVE_YOURSELF},
        {"WM_TAKE_FOCUS", data->WM_TAKE_FOCUS},
        {"WM_STATE", data->WM_STATE},
        {"UTF8_STRING", data->UTF8_STRING},
        {"_NET_ACTIVE_WINDOW", data->NET_ACTIVE_WINDOW},
        {"_NET_CURRENT_DESKTOP", data->NET_CURRENT_DESKTOP},
        {"_NET_WM_DESKTOP", data->NET_WM_DESKTOP},
        {"_NET_WM_NAME", data->NET_WM_NAME},
        {"_NET_WM_ICON_NAME", data->NET_WM_ICON_NAME},
        {"_NET_FRAME_EXTENTS", data->NET_FRAME_EXTENTS},
    };
    x_intern_atoms(data->display, table);
}

static const Visual* root_visual(Display* display)
{
    return DefaultVisual(display, DefaultScreen(display));
}

static Lisp_Object class_of_display(Display* display)
{
    const Visual* visual = root_visual(display);
    if (visual->map_entries < 3)
        return symbols.mono;
    return visual->c_class == StaticGray || visual->c_class == GrayScale
               ? Lisp_Object(symbols.grayscale)
               : Lisp_Object(shared.color);
}

static void name_device(device* d)
{
    if (d->name == nil)
        d->name = d->connection;
    std::string name = sanitize_resource_name(as_string(d->name).data);
    d->name = string_from_bytes(name.data(), int(name.size()));
}

static void close_display(device* d)
{
    x_loss_scope scope(loss_mode::ignore);
    x_device_data* data = x_data(d);
    if (!data)
        return;
    if (data->display) {
        if (data->gcs)
            gc_cache_free(data->gcs);
        free_letter_fonts(data->letters);
        x_free_keyboard_mapping(d);
        x_close_input_method(d);
        x_end_connection(d);
    }
    checked_free(data);
    d->data = nullptr;
    if (default_x_device != to_lisp(d))
        return;
    default_x_device = nil;
    for_each_x_device([&](device* other) {
        if (other != d && default_x_device == nil)
            default_x_device = to_lisp(other);
    });
}

static Lisp_Object close_half_open_display(Lisp_Object x)
{
    device* d = as<device>(x);
    if (x_data(d) && !x_data(d)->opened)
        close_display(d);
    return nil;
}

static void x_device_open(device* d, Lisp_Object)
{
    int depth = binding_depth();
    push_unwind_handler(close_half_open_display, to_lisp(d));
    auto* data = static_cast<x_device_data*>(checked_malloc_zeroed(sizeof(x_device_data)));
    data->wm_command_frame = data->owned_selections = nil;
    d->data = data;

    install_signal_handler(SIGPIPE, SIG_IGN); // the X library detects broken connections
    data->display = open_display(d);
    if (!data->display) {
        suppress_early_error_backtrace();
        signal_error_with_object("X server not responding\n", d->connection);
    }
    // By default, the X library ends the program when a connection is lost.
    XSetIOErrorExitHandler(data->display, [](Display*, void*) {}, nullptr);
    if (default_x_device == nil)
        default_x_device = to_lisp(d);
    name_device(d);
    fetch_atoms_of_toolkit(data->display);
    data->application_shell = XtAppCreateShell(
        nullptr, x_application_class(), applicationShellWidgetClass, data->display, nullptr, 0);
    x_check_geometry_resource(data->display);
    x_load_keyboard_mapping(d);
    x_init_letters(d);
    x_let_keys_close_menus(data->display);

    d->input_descriptor = ConnectionNumber(data->display);
    device_init_baud_rate(d);
    device_enter_editor_modes(d);
    data->gcs = gc_cache_new(data->display, DefaultRootWindow(data->display));
    data->letters = new_letter_fonts(data->display);
    intern_window_manager_atoms(data);
    x_init_selections(d);
    x_guard_dispatching(data->display);
    intern_xlfd_property_atoms(d);
    d->device_class = class_of_display(data->display);
    call_lisp(symbols.init_pre_x_win);
    data->opened = true;
    unwind_to_depth(depth);
}

static void x_device_open_finish(device*, Lisp_Object)
{
    call_lisp(symbols.init_post_x_win);
}

static void x_device_mark(device* d, mark_function mark)
{
    if (!x_data(d))
        return;
    mark(x_data(d)->wm_command_frame);
    mark(x_data(d)->owned_selections);
}

// ---- Queries about the display

// (x-debug-mode ARG &optional DEVICE)
// If ARG is non-nil, wait for the server of DEVICE after each request.
// Errors are then reported where they occur. Return ARG.
static Lisp_Object x_debug_mode(Lisp_Object arg, Lisp_Object device)
{
    XSynchronize(resolve_x_display(device), arg != nil);
    echo_message("X connection is %s", arg != nil ? "synchronous" : "asynchronous");
    return arg;
}

// (default-x-device)
// Return the default X device, or nil.
static Lisp_Object default_x_device_of_editor()
{
    return default_x_device;
}

// (x-display-visual-class &optional DEVICE)
// Return the visual class of the screen of DEVICE.
// It is `static-gray', `gray-scale', `static-color', `pseudo-color',
// `true-color' or `direct-color'.
static Lisp_Object x_display_visual_class(Lisp_Object device)
{
    constexpr const char* names[] = {"static-gray",  "gray-scale", "static-color",
                                     "pseudo-color", "true-color", "direct-color"};
    int visual_class = root_visual(resolve_x_display(device))->c_class;
    if (visual_class < 0 || visual_class >= int(std::size(names)))
        signal_error_formatted("display has an unknown visual class");
    return intern_zstring(names[visual_class]);
}

// (x-server-vendor &optional DEVICE)
// Return the name of the vendor of the X server of DEVICE.
static Lisp_Object x_server_vendor(Lisp_Object device)
{
    const char* vendor = ServerVendor(resolve_x_display(device));
    return string_from_external_text(vendor ? vendor : "");
}

// (x-server-version &optional DEVICE)
// Return the version of the X server of DEVICE.
// This is a list of the two protocol numbers and the vendor's release number.
static Lisp_Object x_server_version(Lisp_Object device)
{
    Display* display = resolve_x_display(device);
    return list_of_three(box_int(ProtocolVersion(display)), box_int(ProtocolRevision(display)),
                         box_int(VendorRelease(display)));
}

// (x-valid-keysym-name-p KEYSYM)
// Return t if the string KEYSYM is the name of a keysym of the X library.
static Lisp_Object x_valid_keysym_name_p(Lisp_Object keysym)
{
    check_string(keysym);
    return box_bool(XStringToKeysym(as_string(keysym).data) != NoSymbol);
}

// (x-keysym-on-keyboard-p KEYSYM &optional DEVICE)
// Return t if a key of DEVICE, without modifiers, produces the keysym named by the string KEYSYM.
static Lisp_Object x_keysym_on_keyboard_p(Lisp_Object keysym, Lisp_Object device)
{
    const ::device* d = resolve_device_arg(device);
    if (!is_x_device(d))
        signal_error_with_object("Not an X device", to_lisp(d));
    check_string(keysym);
    KeySym wanted = XStringToKeysym(as_string(keysym).data);
    if (wanted == NoSymbol)
        return nil;
    const x_keyboard& keyboard = x_data(d)->keyboard;
    for (int key = 0; key < keyboard.keycode_count; ++key)
        if (x_keysym_of_key(d, KeyCode(keyboard.minimum_keycode + key), 0) == wanted)
            return t;
    return nil;
}

// ---- Grabs

static Window selected_text_window(device* d)
{
    return x_text_window(device_selected_frame_or_error(d));
}

static Cursor cursor_of_glyph(Lisp_Object glyph, device* d)
{
    if (glyph == nil)
        return None;
    if (!is_glyph(glyph))
        signal_wrong_type(symbols.glyphp, glyph);
    if (as<::glyph>(glyph)->glyph_type != glyph_kind::pointer)
        signal_wrong_type(symbols.pointer_glyph_p, glyph);
    Lisp_Object instance = glyph_instance_in_window(glyph, to_lisp(d), false, errb_mode::signal);
    bool has_cursor = is<image_instance>(instance) &&
                      as<image_instance>(instance)->instance_type == image_type::pointer;
    return has_cursor ? x_data(as<image_instance>(instance))->cursor : None;
}

// (x-grab-pointer &optional DEVICE CURSOR IGNORE-KEYBOARD)
// Send all pointer events to the selected frame of DEVICE, and confine the pointer to it.
// CURSOR is a pointer glyph to show during the grab. With IGNORE-KEYBOARD
// non-nil, keys wait until the grab ends. Return t if the grab succeeded.
static Lisp_Object x_grab_pointer(Lisp_Object device, Lisp_Object cursor,
                                  Lisp_Object ignore_keyboard)
{
    ::device* d = resolve_x_device(device);
    Cursor shape = cursor_of_glyph(cursor, d);
    Window window = selected_text_window(d);
    int result =
        XGrabPointer(x_display(d), window, False,
                     ButtonPressMask | ButtonReleaseMask | ButtonMotionMask | PointerMotionHintMask,
                     GrabModeAsync, ignore_keyboard == nil ? GrabModeAsync : GrabModeSync, window,
                     shape, CurrentTime);
    return box_bool(result == GrabSuccess);
}

// (x-ungrab-pointer &optional DEVICE)
// End the grab of the pointer on DEVICE, or on all X devices if DEVICE is t.
static Lisp_Object x_ungrab_pointer(Lisp_Object device)
{
    if (device == t)
        for_each_x_device([](::device* d) { XUngrabPointer(x_display(d), CurrentTime); });
    else
        XUngrabPointer(resolve_x_display(device), CurrentTime);
    return nil;
}

// (x-grab-keyboard &optional DEVICE)
// Send all keys typed on DEVICE to its selected frame.
// Return t if the grab succeeded.
static Lisp_Object x_grab_keyboard(Lisp_Object device)
{
    ::device* d = resolve_x_device(device);
    Display* display = x_display(d);
    Window window = selected_text_window(d);
    Time time = x_data(d)->mouse_timestamp;
    XSync(display, False);
    if (XGrabKeyboard(display, window, True, GrabModeAsync, GrabModeAsync, time) != GrabSuccess)
        return nil;
    XSetInputFocus(display, window, RevertToParent, time);
    return t;
}

// (x-ungrab-keyboard &optional DEVICE)
// End the grab of the keyboard of DEVICE.
static Lisp_Object x_ungrab_keyboard(Lisp_Object device)
{
    XUngrabKeyboard(resolve_x_display(device), CurrentTime);
    return nil;
}

// ---- Start-up

constinit primitive x_device_primitives[] = {
    {"x-debug-mode", x_debug_mode, required(1)},
    {"default-x-device", default_x_device_of_editor},
    {"x-display-visual-class", x_display_visual_class, required(0)},
    {"x-server-vendor", x_server_vendor, required(0)},
    {"x-server-version", x_server_version, required(0)},
    {"x-valid-keysym-name-p", x_valid_keysym_name_p},
    {"x-keysym-on-keyboard-p", x_keysym_on_keyboard_p, required(1)},
    {"x-grab-pointer", x_grab_pointer, required(0)},
    {"x-ungrab-pointer", x_ungrab_pointer, required(0)},
    {"x-grab-keyboard", x_grab_keyboard, required(0)},
    {"x-ungrab-keyboard", x_ungrab_keyboard, required(0)},
};

void register_symbols_x_device()
{
    define_symbol_globals(symbols);
    define_error_symbol(symbols.x_error, "X error", errors.error);
    define_primitives(x_device_primitives);
    define_x_resource_primitives();
}

void x_device_set_methods()
{
    console_type_ops& ops = x_console_ops;
    ops.device_open_op = error_if_lost<x_device_open>;
    ops.device_open_finish_op = x_device_open_finish;
    ops.device_close_op = even_if_lost<close_display>;
    ops.device_mark_op = x_device_mark;
    ops.device_pixel_width_op = [](device* d) {
        return DisplayWidth(x_display(d), DefaultScreen(x_display(d)));
    };
    ops.device_pixel_height_op = [](device* d) {
        return DisplayHeight(x_display(d), DefaultScreen(x_display(d)));
    };
    ops.device_mm_width_op = [](device* d) {
        return DisplayWidthMM(x_display(d), DefaultScreen(x_display(d)));
    };
    ops.device_mm_height_op = [](device* d) {
        return DisplayHeightMM(x_display(d), DefaultScreen(x_display(d)));
    };
    ops.device_bitplanes_op = [](device* d) {
        return DisplayPlanes(x_display(d), DefaultScreen(x_display(d)));
    };
    ops.device_color_cells_op = [](device* d) { return root_visual(x_display(d))->map_entries; };
}

constinit forwarded_variable x_device_variables[] = {
    // The class of this program in X resources.
    // It is used when a display is opened.
    {"x-quill-application-class", x_quill_application_class},
    // Command-line arguments for the X toolkit, starting with the program's name.
    // When a display is opened, the toolkit removes its own options.
    {"x-initial-argv-list", x_initial_argv_list},
};

void register_variables_x_device()
{
    x_quill_application_class = purecopy(string_from_zstring("Quill"));
    x_initial_argv_list = default_x_device = nil;
    define_forwarded_variables(x_device_variables);
    register_static_root(&default_x_device);
    provide(shared.x);
    capture = {};
    frame_resource_setting_depth = frame_specifier_change_depth = 0;
}
