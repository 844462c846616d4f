// Fonts of X displays: their sizes, and the full names for patterns and short names.

#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "lisp/printer.hpp"

#include "x11/start_up_steps.hpp"
#include "x11/x_color.hpp"
#include "x11/x_device.hpp"
#include "x11/x_lost_display.hpp"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

static bool x_handle_non_fully_specified_fonts;

// ---- Properties of fonts

enum class value_type { name, number };
// The parts of a font's full name, in order.
constexpr struct {
    const char* name;
    Atom x_font_property_atoms::* atom;
    value_type type;
} full_name_parts[] = {
    {"FOUNDRY", &x_font_property_atoms::FOUNDRY, value_type::name},
    {"FAMILY_NAME", &x_font_property_atoms::FAMILY_NAME, value_type::name},
    {"WEIGHT_NAME", &x_font_property_atoms::WEIGHT_NAME, value_type::name},
    {"SLANT", &x_font_property_atoms::SLANT, value_type::name},
    {"SETWIDTH_NAME", &x_font_property_atoms::SETWIDTH_NAME, value_type::name},
    {"ADD_STYLE_NAME", &x_font_property_atoms::ADD_STYLE_NAME, value_type::name},
    {"PIXEL_SIZE", &x_font_property_atoms::PIXEL_SIZE, value_type::number},
    {"POINT_SIZE", &x_font_property_atoms::POINT_SIZE, value_type::number},
    {"RESOLUTION_X", &x_font_property_atoms::RESOLUTION_X, value_type::number},
    {"RESOLUTION_Y", &x_font_property_atoms::RESOLUTION_Y, value_type::number},
    {"SPACING", &x_font_property_atoms::SPACING, value_type::name},
    {"AVERAGE_WIDTH", &x_font_property_atoms::AVERAGE_WIDTH, value_type::number},
    {"CHARSET_REGISTRY", &x_font_property_atoms::CHARSET_REGISTRY, value_type::name},
    {"CHARSET_ENCODING", &x_font_property_atoms::CHARSET_ENCODING, value_type::name},
};

// Other font properties whose values are names.
constexpr const char* named_properties[] = {
    "FONT",      "CHARSET_COLLECTIONS", "FONTNAME_REGISTRY", "CLASSIFICATION",
    "COPYRIGHT", "DEVICE_FONT_NAME",    "FULL_NAME",         "MONOSPACED",
    "QUALITY",   "RELATIVE_SET",        "RELATIVE_WEIGHT",   "STYLE"};

constexpr const char* bold_weights[] = {"Bold", "bold", "DemiBold", "Demi", "Black"};
constexpr const char* slants[] = {"I", "i", "O", "o"};

void intern_xlfd_property_atoms(device* d)
{
    x_font_property_atoms& atoms = x_data(d)->font_property;
    std::vector<x_named_atom> table;
    for (const auto& part : full_name_parts)
        table.push_back({part.name, atoms.*part.atom});
    for (size_t i = 0; i < std::size(bold_weights); ++i)
        table.push_back({bold_weights[i], atoms.bold[i]});
    for (size_t i = 0; i < std::size(slants); ++i)
        table.push_back({slants[i], atoms.slanted[i]});
    x_intern_atoms(x_display(d), table);
}

static bool atom_name(Display* display, Atom atom, std::string* name)
{
    char* text = atom ? XGetAtomName(display, atom) : nullptr;
    if (!text)
        return false;
    *name = text;
    XFree(text);
    return true;
}

static bool is_named_property(const std::string& name)
{
    for (const auto& part : full_name_parts)
        if (name == part.name)
            return part.type == value_type::name;
    return std::find(std::begin(named_properties), std::end(named_properties), name) !=
           std::end(named_properties);
}

static Lisp_Object x_font_properties(font_instance* f)
{
    Display* display = x_display(as<device>(f->instance_device));
    const XFontStruct* font = x_data(f)->font;
    Lisp_Object properties = nil;
    for (int i = font->n_properties - 1; i >= 0; --i) {
        const XFontProp& property = font->properties[i];
        std::string name, text;
        bool has_name = atom_name(display, property.name, &name);
        Lisp_Object value = box_int(int64_t(property.card32));
        if (has_name && is_named_property(name))
            value = atom_name(display, property.card32, &text)
                        ? string_from_external_text(text.c_str())
                        : nil;
        properties = cons(cons(has_name ? intern_zstring(name.c_str()) : nil, value), properties);
    }
    return properties;
}

// ---- Full names

// Compose the name from the font's properties. The result is empty if one is missing or too large.
static std::string xlfd_name_from_font_properties(const device* d, const XFontStruct* font)
{
    std::string name;
    for (const auto& part : full_name_parts) {
        unsigned long value;
        if (!XGetFontProperty(const_cast<XFontStruct*>(font), x_data(d)->font_property.*part.atom,
                              &value))
            return "";
        std::string text;
        if (part.type == value_type::number) {
            if (value > 999)
                return "";
            text = std::to_string(value);
        } else if (!atom_name(x_display(d), value, &text)) {
            return "";
        }
        name += '-' + text;
    }
    return name;
}

static std::string font_property_name(const device* d, const XFontStruct* font)
{
    constexpr size_t shortest_full_name = 30;
    unsigned long value;
    std::string name;
    bool is_full = XGetFontProperty(const_cast<XFontStruct*>(font), XA_FONT, &value) &&
                   atom_name(x_display(d), value, &name) && name.starts_with('-') &&
                   name.size() >= shortest_full_name;
    return is_full ? name : "";
}

// Return the server's first font that matches PATTERN, or an empty string.
static std::string first_match(const device* d, const std::string& pattern)
{
    int count = 0;
    char** names = pattern.empty() ? nullptr : XListFonts(x_display(d), pattern.c_str(), 1, &count);
    std::string first = count > 0 ? names[0] : "";
    if (names)
        XFreeFontNames(names);
    return first;
}

static std::string compute_x_font_truename(const device* d, const char* requested,
                                           const XFontStruct* font)
{
    std::string stated = font_property_name(d, font);
    if (!first_match(d, stated).empty())
        return stated;
    std::string composed = xlfd_name_from_font_properties(d, font);
    if (!first_match(d, composed).empty())
        return composed;
    if (std::string match = first_match(d, requested); !match.empty())
        return match;
    return stated.empty() ? composed : stated;
}

static Lisp_Object x_font_truename(font_instance* f, errb_mode errb)
{
    Lisp_Object& known = x_data(f)->truename;
    if (known == nil) {
        std::string name = compute_x_font_truename(
            as<device>(f->instance_device), as_string(f->instance_name).data, x_data(f)->font);
        if (!name.empty())
            known = string_from_external_text(name.c_str());
    }
    if (known != nil)
        return known;
    signal_error_with_object_per_behavior("couldn't determine font truename", to_lisp(f),
                                          shared.font, errb);
    return f->instance_name;
}

static Lisp_Object x_font_list(Lisp_Object pattern, Lisp_Object device)
{
    constexpr int most_names = 5000;
    int count = 0;
    char** names =
        XListFonts(x_display(as<::device>(device)), as_string(pattern).data, most_names, &count);
    Lisp_Object result = nil;
    for (int i = count - 1; i >= 0; --i)
        result = cons(string_from_external_text(names[i]), result);
    if (names)
        XFreeFontNames(names);
    return result;
}

// ---- Measures

static XCharStruct own_measures(const XFontStruct* font, unsigned code)
{
    if (!font->per_char)
        return font->max_bounds;
    unsigned row = code / 256, column = code % 256;
    if (row < font->min_byte1 || row > font->max_byte1 || column < font->min_char_or_byte2 ||
        column > font->max_char_or_byte2)
        return {};
    unsigned columns = font->max_char_or_byte2 - font->min_char_or_byte2 + 1;
    return font->per_char[(row - font->min_byte1) * columns + column - font->min_char_or_byte2];
}

static int typical_width(const XFontStruct* font)
{
    for (unsigned code : {unsigned('n'), font->default_char})
        if (int width = own_measures(font, code).width)
            return width;
    return font->max_bounds.width;
}

static bool widths_differ(const XFontStruct* font)
{
    return font->min_bounds.width != font->max_bounds.width ||
           (x_handle_non_fully_specified_fonts && !font->all_chars_exist);
}

// Make room for all letters. In many fonts, accents on capitals are higher than the font's ascent.
static void measure_height(font_instance* f, const XFontStruct* font)
{
    int ascent = font->ascent, descent = font->descent;
    for (unsigned code = 0; code < 256; ++code) {
        XCharStruct letter = own_measures(font, code);
        ascent = std::max<int>(ascent, letter.ascent);
        descent = std::max<int>(descent, letter.descent);
    }
    f->ascent_px = uint16_t(ascent);
    f->descent_px = uint16_t(descent);
    f->height_px = uint16_t(ascent + descent);
}

// ---- Instances

static bool x_font_init(font_instance* f, Lisp_Object name, Lisp_Object device, errb_mode errb)
{
    Display* display = x_display(as<::device>(device));
    auto fail = [&](const char* message) {
        signal_error_with_object_per_behavior(message, name, shared.font, errb);
        return false;
    };
    XFontStruct* font = XLoadQueryFont(display, as_string(name).data);
    if (!font)
        return fail("couldn't load font");
    if (font->max_bounds.width == 0) {
        XFreeFont(display, font);
        return fail("X font is too small");
    }
    auto* data = static_cast<x_font_data*>(checked_malloc(sizeof(x_font_data)));
    *data = {nil, font};
    f->console_data = data;
    measure_height(f, font);
    f->width_px = uint16_t(typical_width(font));
    f->is_proportional = widths_differ(font);
    return true;
}

static void x_font_finalize(font_instance* f)
{
    if (!f->console_data)
        return;
    if (device* d = as<device>(f->instance_device); d->live())
        XFreeFont(x_display(d), x_data(f)->font);
    checked_free(f->console_data);
    f->console_data = nullptr;
}

static void x_font_mark(font_instance* f, mark_function mark)
{
    if (f->console_data)
        mark(x_data(f)->truename);
}

static void x_font_print(font_instance* f, Lisp_Object target, bool)
{
    char text[30];
    std::snprintf(text, sizeof text, " 0x%lx", x_data(f)->font->fid);
    print_c_text(text, target);
}

// ---- Start-up

void x_objects_set_methods()
{
    x_color_set_methods();
    console_type_ops& ops = x_console_ops;
    ops.font_init_op = unless_lost<x_font_init>;
    ops.font_mark_op = x_font_mark;
    ops.font_print_op = x_font_print;
    ops.font_finalize_op = even_if_lost<x_font_finalize>;
    ops.font_truename_op = unless_lost<x_font_truename>;
    ops.font_properties_op = unless_lost<x_font_properties>;
    ops.font_list_op = unless_lost<x_font_list>;
}

constinit forwarded_variable x_font_variables[] = {
    // Non-nil means treat a font that lacks some characters as proportional.
    {"x-handle-non-fully-specified-fonts", x_handle_non_fully_specified_fonts},
};

void register_variables_x_objects()
{
    x_handle_non_fully_specified_fonts = false;
    define_forwarded_variables(x_font_variables);
}
