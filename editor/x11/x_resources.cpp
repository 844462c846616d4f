// X resources: the editor's defaults, functions for Lisp, and the conversion of colour names to pixel values.

#include "x11/x_resources.hpp"

#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"

#include <cctype>
#include <cstring>
#include <strings.h>
#include <vector>

static constinit struct {
    symbol_global resource{"resource"}, natnum{"natnum"}, devicep{"devicep"},
        valid_specifier_locale_p{"valid-specifier-locale-p"};
} symbols;

// ---- Default resources

const char* const x_fallback_resources[] = {
    "Quill.modeline*attributeForeground:\tBlack",
    "Quill.modeline*attributeBackground:\tGray75",
    "Quill.text-cursor*attributeBackground:\tRed3",
    "*menubar*Foreground:\t\t\tGray30",
    "*menubar*Background:\t\t\tGray75",
    "*menubar*buttonForeground:\t\tBlue",
    "*XzwMenu*selectColor:\t\t\tForestGreen",
    "*XmToggleButton*selectColor:\t\tForestGreen",
    "*popup*Foreground:\t\t\tBlack",
    "*popup*Background:\t\t\tGray75",
    "*dialog*Foreground:\t\t\tBlack",
    "*dialog*Background:\t\t\t#A5C0C1",
    "*dialog*XmTextField*Background:\t\tWhiteSmoke",
    "*dialog*XmText*Background:\t\tWhiteSmoke",
    "*dialog*XmList*Background:\t\tWhiteSmoke",
    "*dialog*Command*Background:\t\tWhiteSmoke",
    "*XzwScrollBar*Foreground:\t\tGray30",
    "*XzwScrollBar*Background:\t\tGray75",
    "*XmScrollBar*Foreground:\t\tGray30",
    "*XmScrollBar*Background:\t\tGray75",
    "*backgroundToolBarColor:\t\tGray75",
    "*toolBarShadowThickness:\t\t2",
    "*menubar*Font: \t\t\t-*-helvetica-bold-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*popup*Font:\t\t\t-*-helvetica-bold-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*XmDialogShell*FontList:\t-*-helvetica-bold-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*XmTextField*FontList:\t\t-*-courier-medium-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*XmText*FontList:\t\t-*-courier-medium-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*XmList*FontList:\t\t-*-courier-medium-r-*-*-*-120-*-*-*-*-iso8859-*",
    "*Dialog*Font:\t\t\t-*-helvetica-bold-r-*-*-*-140-*-*-*-*-iso8859-*",
    // Only the keys that dialogs use: Motif's own table is longer, and each line costs a request to the X server.
    "*defaultVirtualBindings:"
    "osfActivate: <Key>KP_Enter\\n"
    "osfBackSpace: <Key>BackSpace\\n"
    "osfBeginLine: <Key>Home\\n"
    "osfCancel: <Key>Escape\\n"
    "osfCopy: Ctrl<Key>Insert\\n"
    "osfCut: Shift<Key>Delete\\n"
    "osfDelete: <Key>Delete\\n"
    "osfDown: <Key>Down\\n"
    "osfEndLine: <Key>End\\n"
    "osfLeft: <Key>Left\\n"
    "osfPaste: Shift<Key>Insert\\n"
    "osfRight: <Key>Right\\n"
    "osfUp: <Key>Up\\n",
    "*dialog*button1.accelerators:#override"
    "<KeyPress>Return: ArmAndActivate()\\n"
    "<KeyPress>KP_Enter: ArmAndActivate()\\n"
    "Ctrl<KeyPress>m: ArmAndActivate()\\n",
    "*XmTextField*translations: #override\\n"
    "\t!<Key>osfBackSpace:\tdelete-previous-character()\\n"
    "\t!<Key>osfDelete:\tdelete-previous-character()\\n"
    "\t!Ctrl<Key>h: \t\tdelete-previous-character()\\n"
    "\t!Ctrl<Key>d: \t\tdelete-next-character()\\n"
    "\t!Meta<Key>osfDelete:\tdelete-previous-word()\\n"
    "\t!Meta<Key>osfBackSpace:\tdelete-previous-word()\\n"
    "\t!Meta<Key>d:\t\tdelete-next-word()\\n"
    "\t!Ctrl<Key>k:\t\tdelete-to-end-of-line()\\n"
    "\t!Ctrl<Key>g:\t\tprocess-cancel()\\n"
    "\t!Ctrl<Key>b:\t\tbackward-character()\\n"
    "\t!<Key>osfLeft:\t\tbackward-character()\\n"
    "\t!Ctrl<Key>f:\t\tforward-character()\\n"
    "\t!<Key>osfRight:\t\tforward-character()\\n"
    "\t!Meta<Key>b:\t\tbackward-word()\\n"
    "\t!Meta<Key>osfLeft:\tbackward-word()\\n"
    "\t!Meta<Key>f:\t\tforward-word()\\n"
    "\t!Meta<Key>osfRight:\tforward-word()\\n"
    "\t!Ctrl<Key>e:\t\tend-of-line()\\n"
    "\t!Ctrl<Key>a:\t\tbeginning-of-line()\\n"
    "\t!Ctrl<Key>w:\t\tcut-clipboard()\\n"
    "\t!Meta<Key>w:\t\tcopy-clipboard()\\n"
    "\t<Btn2Up>:\t\tcopy-primary()\\n",
    "*dialog*XmPushButton*translations:#override\\n"
    "    <Btn1Down>:         Arm()\\n"
    "    <Btn1Down>,<Btn1Up>: Activate()\t\t\tDisarm()\\n"
    "    <Btn1Down>(2+):     MultiArm()\\n"
    "    <Btn1Up>(2+):       MultiActivate()\\n"
    "    <Btn1Up>:           Activate()\t\t        Disarm()\\n"
    "    <Key>osfSelect:  \tArmAndActivate()\\n"
    "    <Key>osfActivate:   ArmAndActivate()\\n"
    "    <Key>osfHelp:\tHelp()\\n"
    "    ~Shift ~Meta ~Alt <Key>Return:\tArmAndActivate()\\n"
    "    <EnterWindow>:      Enter()\\n"
    "    <LeaveWindow>:      Leave()\\n",
    nullptr,
};

// ---- Names

std::string sanitize_resource_name(const char* name)
{
    std::string result = name;
    for (char& c : result)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '-' && c != '_')
            c = '-';
    return result;
}

// Return the device whose resources apply to LOCALE, or null if there is none.
static const device* device_of_locale(Lisp_Object locale, Lisp_Object device)
{
    if (device != nil && !is<::device>(device))
        signal_wrong_type(symbols.devicep, device);
    auto is_open = [](Lisp_Object x) {
        return is<::device>(x) && is_x_device(as<::device>(x)) && x_data(as<::device>(x));
    };
    if (!is_open(device))
        device = is_frame(locale) ? as<frame>(locale)->owner_device : locale;
    if (!is_open(device))
        device = default_x_device;
    return is_open(device) ? as<::device>(device) : nullptr;
}

// NAME becomes one part of the path, so replace the characters that separate parts.
static void add_locale(x_resource_path* path, const char* kind, const char* locale_class,
                       Lisp_Object name)
{
    std::string part = is_string(name) && as_string(name).size > 0 ? as_string(name).data : "-";
    for (char& c : part)
        if (c == '.' || c == '*')
            c = '-';
    path->names += std::string(".") + kind + "." + part;
    path->classes += std::string(".QuillLocaleType.") + locale_class;
}

x_resource_path x_locale_resource_path(Lisp_Object locale, Lisp_Object device)
{
    if (locale == nil)
        locale = shared.global;
    if (call_lisp(symbols.valid_specifier_locale_p, locale) == nil)
        signal_error_with_object("Invalid locale", locale);
    if (is_window(locale))
        signal_error_with_object("Windows currently can't be resourced", locale);

    x_resource_path path{};
    const ::device* d = device_of_locale(locale, device);
    if (!d)
        return path;
    path.display = x_display(d);
    char *name, *name_class;
    XtGetApplicationNameAndClass(path.display, &name, &name_class);
    path.names = sanitize_resource_name(name);
    path.classes = sanitize_resource_name(name_class);
    if (is<buffer>(locale))
        add_locale(&path, "buffer", "QuillBuffer", as<buffer>(locale)->name);
    else if (is_frame(locale))
        add_locale(&path, "frame", "QuillFrame", as<frame>(locale)->frame_name);
    else if (is<::device>(locale))
        add_locale(&path, "device", "QuillDevice", as<::device>(locale)->name);
    return path;
}

// ---- Reading the database

static std::vector<XrmQuark> quarks_of(const std::string& name)
{
    // Enough room for any name. A null quark ends the list.
    std::vector<XrmQuark> quarks(name.size() + 2);
    XrmStringToQuarkList(name.c_str(), quarks.data());
    quarks.resize(size_t(std::find(quarks.begin(), quarks.end(), NULLQUARK) - quarks.begin()) + 1);
    return quarks;
}

static const char* database_value(Display* display, std::vector<XrmQuark> names,
                                  std::vector<XrmQuark> classes)
{
    XrmRepresentation type;
    XrmValue value;
    if (!XrmQGetResource(XtDatabase(display), names.data(), classes.data(), &type, &value) ||
        type != XrmPermStringToQuark("String"))
        return nullptr;
    return value.addr;
}

void x_check_geometry_resource(Display* display)
{
    char *name, *name_class;
    XtGetApplicationNameAndClass(display, &name, &name_class);
    std::string names = name;
    std::replace(names.begin(), names.end(), '.', '_');
    const char* value =
        database_value(display, quarks_of(names + "._no_._such_._resource_.geometry"),
                       quarks_of(std::string(name_class) + "._no_._such_._resource_.Geometry"));
    if (!value)
        return;
    queue_warning_formatted(
        shared.geometry, errors.error,
        "\nApparently \"%s*geometry: %s\" or \"%s*geometry: %s\" was\n"
        "specified in the resource database.  Specifying \"*geometry\" will make\n"
        "Tessel (and most other X programs) malfunction in obscure ways. (i.e.\n"
        "the Xt or Xm libraries will probably crash, which is a very bad thing.)\n"
        "You should always use \".geometry\" or \"*QuillFrame.geometry\" instead.\n",
        name, value, name_class, value);
    suppress_early_error_backtrace();
    signal_error_formatted("Invalid geometry resource");
}

// ---- Values for Lisp

static Lisp_Object boolean_value(const char* name, const char* value, errb_mode errb)
{
    for (const char* yes : {"on", "true", "yes"})
        if (strcasecmp(value, yes) == 0)
            return list_of_one(t);
    for (const char* no : {"off", "false", "no"})
        if (strcasecmp(value, no) == 0)
            return list_of_one(nil);
    signal_error_formatted_per_behavior(symbols.resource, errb, "can't convert %s: %s to a Boolean",
                                        name, value);
    return nil;
}

static Lisp_Object integer_value(const char* name, const char* value, bool natural, errb_mode errb)
{
    char* end;
    long number = std::strtol(value, &end, 10);
    if (end == value || *end || number < most_negative_integer || number > most_positive_integer) {
        signal_error_formatted_per_behavior(symbols.resource, errb,
                                            "can't convert %s: %s to an integer", name, value);
        return nil;
    }
    if (natural && number < 0) {
        signal_error_formatted_per_behavior(
            symbols.resource, errb, "invalid numerical value %d for resource %s", number, name);
        return nil;
    }
    return box_int(number);
}

static bool is_value_type(Lisp_Object type)
{
    return type == shared.string || type == shared.boolean || type == shared.integer ||
           type == symbols.natnum;
}

// (x-get-resource NAME CLASS TYPE &optional LOCALE DEVICE NOERROR)
// Return the X resource NAME of class CLASS, or nil if it is not set.
// TYPE is the type of the value: `string', `integer', `natnum', or `boolean',
// for which the result is the list (t) or (nil). LOCALE is `global', or a
// buffer, frame or device with resources of its own. If the value does not fit
// TYPE, signal an error. With NOERROR t, return nil instead; with any other
// non-nil value, also show a warning.
static Lisp_Object x_get_resource(Lisp_Object name, Lisp_Object name_class, Lisp_Object type,
                                  Lisp_Object locale, Lisp_Object device, Lisp_Object no_error)
{
    check_string(name);
    check_string(name_class);
    check_symbol(type);
    errb_mode errb = error_behavior_from_lisp(no_error);
    if (!is_value_type(type)) {
        signal_condition_per_behavior(
            errors.wrong_type_argument,
            list_of_two(string_from_message_text("should be string, integer, natnum or boolean"),
                        type),
            symbols.resource, errb);
        return nil;
    }
    x_resource_path path = x_locale_resource_path(locale, device);
    if (!path.display)
        return nil;
    std::string full_name = path.names + "." + as_string(name).data;
    std::vector<XrmQuark> names = quarks_of(full_name);
    std::vector<XrmQuark> classes = quarks_of(path.classes + "." + as_string(name_class).data);
    if (names.size() != classes.size())
        signal_error_with_two_objects("class list and name list must be the same length", name,
                                      name_class);
    const char* value = database_value(path.display, names, classes);
    if (!value)
        return nil;
    if (type == shared.string)
        return string_from_external_text(value);
    if (type == shared.boolean)
        return boolean_value(full_name.c_str(), value, errb);
    return integer_value(full_name.c_str(), value, type == symbols.natnum, errb);
}

// (x-get-resource-prefix LOCALE &optional DEVICE)
// Return the prefixes of the names and the classes of LOCALE's X resources.
// This is a pair of strings, (NAMES . CLASSES), or nil if there is no X device.
static Lisp_Object x_get_resource_prefix(Lisp_Object locale, Lisp_Object device)
{
    x_resource_path path = x_locale_resource_path(locale, device);
    if (!path.display)
        return nil;
    return cons(string_from_external_text(path.names.c_str()),
                string_from_external_text(path.classes.c_str()));
}

// (x-put-resource RESOURCE-LINE &optional DEVICE)
// Add RESOURCE-LINE, a string like "Quill*background: white", to the X resources of DEVICE.
static Lisp_Object x_put_resource(Lisp_Object line, Lisp_Object device)
{
    constexpr const char* name_characters = " \t.*?abcdefghijklmnopqrstuvwxyz"
                                            "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-";
    check_string(line);
    const char* text = as_string(line).data;
    if (text[std::strspn(text, name_characters)] != ':' || std::strchr(text, '\n'))
        signal_error_with_object("Invalid resource line", line);
    const ::device* d = resolve_device_arg(device);
    if (!is_x_device(d))
        return nil;
    XrmDatabase database = XtDatabase(x_display(d));
    XrmPutLineResource(&database, text);
    return nil;
}

// ---- Colours for the toolkit

static void warn_toolkit(Display* display, const char* name, const char* type, const char* text,
                         const char* parameter = nullptr)
{
    String parameters[] = {const_cast<String>(parameter)};
    Cardinal count = parameter ? 1 : 0;
    XtAppWarningMsg(XtDisplayToApplicationContext(display), name, type, "XtToolkitError", text,
                    parameters, &count);
}

static bool allocate_named_color(Display* display, Colormap colormap, const char* name,
                                 Pixel* pixel)
{
    XColor color, exact;
    if (x_parse_color(display, colormap, name, &color) &&
        x_alloc_closest_color(display, colormap, &color)) {
        *pixel = color.pixel;
        return true;
    }
    if (XLookupColor(display, colormap, name, &exact, &color))
        warn_toolkit(display, "noColormap", "cvtStringToPixel",
                     "Cannot allocate colormap entry for \"%s\"", name);
    else
        warn_toolkit(display, "badValue", "cvtStringToPixel", "Color name \"%s\" is not defined",
                     name);
    return false;
}

Boolean x_string_to_pixel_converter(Display* display, XrmValue* arguments, Cardinal* count,
                                    XrmValue* from, XrmValue* to, XtPointer* closure)
{
    if (*count != 2) {
        warn_toolkit(display, "wrongParameters", "cvtStringToPixel",
                     "String to pixel conversion needs screen and colormap arguments");
        return False;
    }
    Screen* screen = *reinterpret_cast<Screen**>(arguments[0].addr);
    Colormap colormap = *reinterpret_cast<Colormap*>(arguments[1].addr);
    const char* name = from->addr;
    static Pixel result; // used if the toolkit provides no place
    Pixel pixel;
    bool allocated = false;
    if (std::strcmp(name, XtDefaultBackground) == 0)
        pixel = WhitePixelOfScreen(screen);
    else if (std::strcmp(name, XtDefaultForeground) == 0)
        pixel = BlackPixelOfScreen(screen);
    else if (!(allocated = allocate_named_color(display, colormap, name, &pixel)))
        return False;

    bool fits = !to->addr || to->size >= sizeof(Pixel);
    to->size = sizeof(Pixel);
    if (!fits) {
        if (allocated)
            x_free_colors(display, colormap, &pixel, 1);
        return False;
    }
    if (!to->addr)
        to->addr = reinterpret_cast<XPointer>(&result);
    std::memcpy(to->addr, &pixel, sizeof pixel);
    *closure = reinterpret_cast<XtPointer>(uintptr_t(allocated));
    return True;
}

void x_free_pixel_destructor(XtAppContext application, XrmValue* to, XtPointer closure,
                             XrmValue* arguments, Cardinal* count)
{
    if (*count != 2) {
        Cardinal none = 0;
        XtAppWarningMsg(application, "wrongParameters", "freePixel", "XtToolkitError",
                        "Freeing a pixel requires screen and colormap arguments", nullptr, &none);
        return;
    }
    if (!closure)
        return;
    Screen* screen = *reinterpret_cast<Screen**>(arguments[0].addr);
    Colormap colormap = *reinterpret_cast<Colormap*>(arguments[1].addr);
    x_free_colors(DisplayOfScreen(screen), colormap, reinterpret_cast<Pixel*>(to->addr), 1);
}

// ---- Start-up

constinit primitive x_resource_primitives[] = {
    {"x-get-resource", x_get_resource, required(3)},
    {"x-get-resource-prefix", x_get_resource_prefix, required(1)},
    {"x-put-resource", x_put_resource, required(1)},
};

void define_x_resource_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(x_resource_primitives);
}
