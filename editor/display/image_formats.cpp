// Image formats. An instantiator is a vector [FORMAT :KEYWORD VALUE...], or a string that the
// console type converts to one. The formats defined here need no window system.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/dynarr.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/image_types.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/format.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/search.hpp"
#include "text/text.hpp"

constinit struct image_keywords image_keywords;

static constinit Dynarr<image_instantiator_format_methods*> formats;

static constinit struct {
    symbol_global inhibit_quit{"inhibit-quit"},
        insert_file_contents_internal{"insert-file-contents-internal"};
} symbols;

// ---- Formats

void register_image_instantiator_format(image_instantiator_format_methods* format)
{
    define_symbol_global(&format->image_format_symbol.symbol, format->image_format_symbol.name);
    for (int i = 0; i < format->keyword_count; ++i) {
        symbol_global& keyword = format->image_format_keywords[i].keyword;
        define_keyword_global(&keyword.symbol, keyword.name);
    }
    formats.append(format);
}

image_instantiator_format_methods* lookup_image_format(Lisp_Object symbol, errb_mode errb)
{
    check_symbol(symbol);
    for (image_instantiator_format_methods* format : formats)
        if (symbol == format->image_format_symbol)
            return format;
    signal_error_with_object_per_behavior("Invalid image-instantiator format", symbol, shared.image,
                                          errb);
    return nullptr;
}

// (valid-image-instantiator-format-p OBJECT)
// Return t if OBJECT is the name of an image format.
static Lisp_Object valid_image_instantiator_format_p(Lisp_Object object)
{
    return box_bool(is_symbol(object) && lookup_image_format(object, errb_mode::quiet));
}

// (image-instantiator-format-list)
// Return a list of the names of the image formats.
static Lisp_Object image_instantiator_format_list()
{
    Lisp_Object names = nil;
    for (const image_instantiator_format_methods* format : formats)
        names = cons(format->image_format_symbol, names);
    return names;
}

// ---- Instantiators

Lisp_Object instantiator_keyword_value_or(Lisp_Object instantiator, Lisp_Object keyword,
                                          Lisp_Object default_value)
{
    const lisp_vector& parts = as_vector(instantiator);
    for (int i = 1; i + 1 < parts.size; i += 2)
        if (parts.contents[i] == keyword)
            return parts.contents[i + 1];
    return default_value;
}

Lisp_Object instantiator_to_alist(Lisp_Object instantiator)
{
    const lisp_vector& parts = as_vector(instantiator);
    lisp_assert(parts.size % 2 == 1);
    Lisp_Object alist = nil;
    for (int i = parts.size - 2; i > 0; i -= 2)
        alist = cons(cons(parts.contents[i], parts.contents[i + 1]), alist);
    return alist;
}

Lisp_Object alist_to_instantiator(Lisp_Object format, Lisp_Object alist)
{
    Lisp_Object instantiator = new_vector_filled(1 + 2 * unbox_int(length(alist)), format);
    Lisp_Object* next = as_vector(instantiator).contents + 1;
    for (; is_cons(alist); alist = cdr_of(alist)) {
        *next++ = car_of(car_of(alist));
        *next++ = cdr_of(car_of(alist));
    }
    return instantiator;
}

void check_string_value(Lisp_Object value)
{
    check_string(value);
}

void check_integer_value(Lisp_Object value)
{
    check_integer(value);
}

void instantiator_file_or_data(Lisp_Object instantiator)
{
    if (instantiator_keyword_value(instantiator, image_keywords.file) == nil &&
        instantiator_keyword_value(instantiator, image_keywords.data) == nil)
        signal_error_with_object("Must supply either :file or :data", instantiator);
}

void instantiator_data(Lisp_Object instantiator)
{
    if (instantiator_keyword_value(instantiator, image_keywords.data) == nil)
        signal_error_with_object("Must supply :data", instantiator);
}

static const image_format_keyword& find_keyword(const image_instantiator_format_methods* format,
                                                Lisp_Object symbol)
{
    check_symbol(symbol);
    if (as_symbol(symbol).name->data[0] != ':')
        signal_error_with_object("Symbol must begin with a colon", symbol);
    for (int i = 0; i < format->keyword_count; ++i)
        if (symbol == format->image_format_keywords[i].keyword)
            return format->image_format_keywords[i];
    signal_error_with_object("Unrecognized keyword", symbol);
}

void validate_image_instantiator(Lisp_Object instantiator)
{
    if (is<image_instance>(instantiator) || is_string(instantiator))
        return;
    if (!is_vector(instantiator))
        signal_error_with_object("Must be string or vector", instantiator);
    const lisp_vector& parts = as_vector(instantiator);
    if (parts.size == 0)
        signal_error_with_object("Vector length must be at least 1", instantiator);
    const auto* format = lookup_image_format(parts.contents[0], errb_mode::signal);
    if (parts.size % 2 == 0)
        signal_error_with_object("Must have alternating keyword/value pairs", instantiator);
    for (int i = 1; i < parts.size; i += 2) {
        const image_format_keyword& keyword = find_keyword(format, parts.contents[i]);
        for (int earlier = 1; earlier < i; earlier += 2)
            if (parts.contents[earlier] == parts.contents[i])
                signal_error_with_object("Keyword may not appear more than once",
                                         parts.contents[i]);
        keyword.validator(parts.contents[i + 1]);
    }
    if (format->image_format_validate)
        format->image_format_validate(instantiator);
}

void signal_incompatible_image_types(Lisp_Object instantiator, int given_mask, int wanted_mask)
{
    Lisp_Object message = format_to_lisp_string_lisp_values(
        "No compatible image-instance types given: wanted one of %s, got %s",
        image_types_in_mask(wanted_mask), image_types_in_mask(given_mask));
    signal_condition_noreturn(errors.error, list_of_two(message, instantiator));
}

// ---- Conversion of strings to instantiators

// ELEMENT is (REGEXP TEMPLATE) or (REGEXP TEMPLATE INDEX).
static Lisp_Object filled_template(Lisp_Object element, Lisp_Object string)
{
    Lisp_Object instantiator = car_of(cdr_of(element)), index = cdr_of(cdr_of(element));
    if (index == nil)
        return instantiator;
    instantiator = copy_sequence(instantiator);
    as_vector(instantiator).contents[unbox_int(car_of(index))] = string;
    return instantiator;
}

static bool conversion_applies(Lisp_Object element, Lisp_Object string, int mask)
{
    Lisp_Object format = as_vector(car_of(cdr_of(element))).contents[0];
    auto possible =
        lookup_image_format(format, errb_mode::signal)->image_format_possible_dest_types;
    return (possible() & mask) && regexp_match_lisp_string(car_of(element), string) >= 0;
}

static Lisp_Object convert_string(Lisp_Object string, Lisp_Object console_type, int mask)
{
    Lisp_Object rest = lookup_console_type(console_type, errb_mode::signal)->image_conversion_list;
    gc_protect guard(rest);
    for (; is_cons(rest); rest = cdr_of(rest))
        if (conversion_applies(car_of(rest), string, mask))
            return filled_template(car_of(rest), string);
    signal_error_with_object("Unable to interpret glyph instantiator", string);
}

Lisp_Object canonicalize_image_instantiator(Lisp_Object instantiator, Lisp_Object console_type,
                                            int mask)
{
    if (is<image_instance>(instantiator))
        return instantiator;
    if (is_string(instantiator))
        instantiator = convert_string(instantiator, console_type, mask);
    gc_protect guard(instantiator);
    auto normalize = lookup_image_format(as_vector(instantiator).contents[0], errb_mode::signal)
                         ->image_format_normalize;
    return normalize ? normalize(instantiator, console_type) : instantiator;
}

static void check_conversion(Lisp_Object element)
{
    int length = is_cons(element) ? unbox_int(safe_length(element)) : 0;
    if ((length != 2 && length != 3) || nthcdr(box_int(length), element) != nil)
        signal_error_with_object("Invalid mapping form", element);
    Lisp_Object regexp = car_of(element), instantiator = car_of(cdr_of(element));
    check_string(regexp);
    check_vector(instantiator);
    if (length == 3) {
        Lisp_Object index = car_of(cdr_of(cdr_of(element)));
        check_integer(index);
        check_int_in_range(unbox_int(index), 0, as_vector(instantiator).size - 1);
    }
    validate_image_instantiator(filled_template(element, regexp));
}

// (set-console-type-image-conversion-list CONSOLE-TYPE LIST)
// Set how strings are converted to images on consoles of type CONSOLE-TYPE.
// LIST has elements (REGEXP INSTANTIATOR) or (REGEXP INSTANTIATOR INDEX), where
// INSTANTIATOR is a vector. A string is converted by the first element whose
// REGEXP matches it and whose INSTANTIATOR can produce a wanted type of image.
// If there is an INDEX, the string replaces the item at that index of INSTANTIATOR.
// Return LIST.
static Lisp_Object set_console_type_image_conversion_list(Lisp_Object console_type,
                                                          Lisp_Object list)
{
    console_type_ops* type = lookup_console_type(console_type, errb_mode::signal);
    Lisp_Object rest = list;
    for (int count = is_list(list) ? unbox_int(safe_length(list)) : 0; count > 0;
         --count, rest = cdr_of(rest))
        check_conversion(car_of(rest));
    if (rest != nil)
        signal_error_with_object("Invalid list format", list);
    type->image_conversion_list = copy_tree(list, t);
    return list;
}

// (console-type-image-conversion-list CONSOLE-TYPE)
// Return how strings are converted to images on consoles of type CONSOLE-TYPE.
// See `set-console-type-image-conversion-list'.
static Lisp_Object console_type_image_conversion_list(Lisp_Object console_type)
{
    return copy_tree(lookup_console_type(console_type, errb_mode::signal)->image_conversion_list,
                     t);
}

// ---- Reading files

Lisp_Object read_image_file_contents(Lisp_Object file_name)
{
    int depth = binding_depth();
    bind_dynamically(symbols.inhibit_quit, t);
    push_unwind_handler(set_buffer_if_live, current_buffer());
    Lisp_Object work = get_buffer_create(string_from_zstring(" *pixmap conversion*"));
    set_buffer(work);
    erase_buffer(nil);
    call_lisp(symbols.insert_file_contents_internal, file_name);
    buffer* b = as<buffer>(work);
    return unwind_to_depth(depth, text_to_string(b, b->begv_char, b->zv_char - b->begv_char));
}

// ---- `nothing'

static int gives_nothing()
{
    return type_mask(image_type::nothing);
}

static void instantiate_nothing(Lisp_Object instance, Lisp_Object instantiator, Lisp_Object,
                                Lisp_Object, int mask)
{
    if (!(mask & gives_nothing()))
        signal_incompatible_image_types(instantiator, mask, gives_nothing());
    as<image_instance>(instance)->instance_type = image_type::nothing;
}

static constinit image_instantiator_format_methods nothing_format{
    .image_format_symbol = "nothing",
    .image_format_keywords = nullptr,
    .keyword_count = 0,
    .image_format_possible_dest_types = gives_nothing,
    .image_format_instantiate = instantiate_nothing};

// ---- `inherit': the background pixmap of a face

static void check_face_value(Lisp_Object value)
{
    get_face(value);
}

static void validate_inherit(Lisp_Object instantiator)
{
    if (instantiator_keyword_value(instantiator, image_keywords.face) == nil)
        signal_error_with_object("Must supply :face", instantiator);
}

static Lisp_Object normalize_inherit(Lisp_Object instantiator, Lisp_Object)
{
    Lisp_Object face = instantiator_keyword_value(instantiator, image_keywords.face);
    return is<::face>(face) ? instantiator
                            : vector_of_three(shared.inherit, image_keywords.face, get_face(face));
}

static int gives_bitmap()
{
    return type_mask(image_type::mono_pixmap);
}

static constinit image_format_keyword inherit_keywords[] = {{":face", check_face_value}};
static constinit image_instantiator_format_methods inherit_format{
    .image_format_symbol = "inherit",
    .image_format_keywords = inherit_keywords,
    .keyword_count = 1,
    .image_format_validate = validate_inherit,
    .image_format_normalize = normalize_inherit,
    .image_format_possible_dest_types = gives_bitmap};

// ---- `string' and `formatted-string'

static int gives_text()
{
    return type_mask(image_type::text);
}

void instantiate_string_image(Lisp_Object instance, Lisp_Object instantiator, Lisp_Object,
                              Lisp_Object, int mask)
{
    if (!(mask & gives_text()))
        signal_incompatible_image_types(instantiator, mask, gives_text());
    image_instance* i = as<image_instance>(instance);
    i->text.text_string = instantiator_keyword_value(instantiator, image_keywords.data);
    i->instance_type = image_type::text;
}

static void instantiate_formatted_string(Lisp_Object instance, Lisp_Object instantiator,
                                         Lisp_Object foreground, Lisp_Object background, int mask)
{
    queue_warning_formatted(shared.unimplemented, shared.notice,
                            "`formatted-string' not yet implemented; assuming `string'");
    instantiate_string_image(instance, instantiator, foreground, background, mask);
}

static constinit image_format_keyword string_keywords[] = {{":data", check_string_value}};
static constinit image_format_keyword formatted_string_keywords[] = {{":data", check_string_value}};

static constinit image_instantiator_format_methods string_format{
    .image_format_symbol = "string",
    .image_format_keywords = string_keywords,
    .keyword_count = 1,
    .image_format_validate = instantiator_data,
    .image_format_possible_dest_types = gives_text,
    .image_format_instantiate = instantiate_string_image},
    formatted_string_format{.image_format_symbol = "formatted-string",
                            .image_format_keywords = formatted_string_keywords,
                            .keyword_count = 1,
                            .image_format_validate = instantiator_data,
                            .image_format_possible_dest_types = gives_text,
                            .image_format_instantiate = instantiate_formatted_string};

// ---- Start-up

constinit primitive image_format_primitives[] = {
    {"valid-image-instantiator-format-p", valid_image_instantiator_format_p},
    {"image-instantiator-format-list", image_instantiator_format_list},
    {"set-console-type-image-conversion-list", set_console_type_image_conversion_list},
    {"console-type-image-conversion-list", console_type_image_conversion_list},
};

void define_image_format_primitives()
{
    define_symbol_globals(symbols);
    define_symbol_globals(image_keywords);
    define_primitives(image_format_primitives);
}

void register_image_formats_glyphs()
{
    for (image_instantiator_format_methods* format :
         {&nothing_format, &inherit_format, &string_format, &formatted_string_format})
        register_image_instantiator_format(format);
}
