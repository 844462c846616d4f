// The console type `x': its operations, and the names of displays and screens.
//
// A display is HOST:N, and one of its screens HOST:N.S. An X console is a display, and its devices
// are the screens.

#include "core/allocate.hpp"
#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "system/process.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_lost_display.hpp"

#include <cstring>
#include <string>
#include <string_view>

console_type_ops x_console_ops;

// ---- Names of displays

static char* display_of_command_line; // a copy, because the toolkit removes the option

static const char* display_option_value()
{
    for (Lisp_Object rest = x_initial_argv_list; is_cons(rest); rest = cdr_of(rest)) {
        if (!is_string(car_of(rest)))
            continue;
        const char* word = as_string(car_of(rest)).data;
        if (std::strcmp(word, "-d") != 0 && std::strcmp(word, "-display") != 0)
            continue;
        if (!is_cons(cdr_of(rest))) {
            suppress_early_error_backtrace();
            signal_error_formatted("-display specified with no arg");
        }
        check_string(car_of(cdr_of(rest)));
        return as_string(car_of(cdr_of(rest))).data;
    }
    return nullptr;
}

static Lisp_Object x_default_display_name()
{
    if (!display_arg_given)
        return string_from_external_text(XDisplayName(nullptr));
    if (const char* value = display_option_value()) {
        checked_free(display_of_command_line);
        display_of_command_line = checked_strdup(value);
    }
    lisp_assert(display_of_command_line);
    return string_from_external_text(display_of_command_line);
}

// Return the index of the screen number (".0" in ":1.0"), or the end of NAME if it has none.
static size_t screen_suffix(std::string_view name)
{
    size_t colon = name.rfind(':');
    return colon == name.npos ? name.size() : std::min(name.find('.', colon), name.size());
}

// Store CONNECTION in NAME; nil means the default display. Return false if CONNECTION is no string.
static bool connection_name(Lisp_Object connection, errb_mode errb, std::string* name)
{
    if (connection == nil)
        connection = x_default_display_name();
    if (!is_string(connection)) {
        if (errb == errb_mode::signal)
            check_string(connection);
        return false;
    }
    *name = std::string(as_string(connection).data, size_t(as_string(connection).size));
    return true;
}

static Lisp_Object to_string(const std::string& text)
{
    return string_from_bytes(text.data(), int(text.size()));
}

static std::string semicanonical_console(std::string name)
{
    name.resize(screen_suffix(name));
    if (name.starts_with(':'))
        return "localhost" + name;
    if (name.starts_with("unix:"))
        return "localhost" + name.substr(4);
    return name;
}

static std::string canonical_console(const std::string& name)
{
    std::string semicanonical = semicanonical_console(name);
    size_t colon = std::min(semicanonical.rfind(':'), semicanonical.size());
    std::string host = semicanonical.substr(0, colon);
    // Don't look up "localhost": on systems that do not define it, this takes seconds.
    host = host == "localhost" ? "127.0.0.1" : as_string(host_address_string(to_string(host))).data;
    return host + semicanonical.substr(colon);
}

static std::string semicanonical_device(const std::string& name)
{
    return screen_suffix(name) == name.size() ? name + ".0" : name;
}

static std::string canonical_device(const std::string& name)
{
    std::string semicanonical = semicanonical_device(name);
    size_t colon = semicanonical.rfind(':');
    // If NAME has no colon, semicanonical_device has added ".0" to it.
    size_t screen =
        colon == semicanonical.npos ? semicanonical.rfind('.') : screen_suffix(semicanonical);
    return canonical_console(semicanonical.substr(0, screen)) + semicanonical.substr(screen);
}

static Lisp_Object x_device_conn_to_console_conn(Lisp_Object connection, errb_mode errb)
{
    std::string name;
    if (connection == nil)
        return nil;
    if (!connection_name(connection, errb, &name))
        return unbound_marker;
    return to_string(name.substr(0, screen_suffix(name)));
}

template <auto Form> static Lisp_Object converted_connection(Lisp_Object connection, errb_mode errb)
{
    std::string name;
    return connection_name(connection, errb, &name) ? to_string(Form(name)) : unbound_marker;
}

// ---- Images

static void x_finalize_image_instance(image_instance* i)
{
    x_image_data* data = x_data(i);
    if (!data)
        return;
    const device* d = is<device>(i->device) ? as<device>(i->device) : nullptr;
    if (d && d->live()) {
        Display* display = x_display(d);
        if (data->pixmap)
            XFreePixmap(display, data->pixmap);
        if (data->mask && data->mask != data->pixmap)
            XFreePixmap(display, data->mask);
        if (data->cursor)
            XFreeCursor(display, data->cursor);
        x_free_colors(display, DefaultColormap(display, DefaultScreen(display)), data->pixels,
                      data->pixel_count);
    }
    checked_free(data->pixels);
    checked_free(data);
    i->device_data = nullptr;
}

// ---- Start-up

void x_console_type_create()
{
    x_console_ops = {};
    x_console_ops.console_type_name = "x";
    x_console_ops.image_conversion_list = nil;
    x_console_ops.console_wants_input_op = [](console*) { return true; };
    x_console_ops.console_conn_semicanon_op = converted_connection<semicanonical_console>;
    x_console_ops.device_conn_semicanon_op = converted_connection<semicanonical_device>;
    x_console_ops.console_conn_canon_op = converted_connection<canonical_console>;
    x_console_ops.device_conn_canon_op = converted_connection<canonical_device>;
    x_console_ops.device_conn_to_console_conn_op = x_device_conn_to_console_conn;
    x_console_ops.image_finalize_op = even_if_lost<x_finalize_image_instance>;
    register_console_type(&x_console_ops);
}
