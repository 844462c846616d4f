// Image instances: images made for a device. An instantiator describes an image
// (image_formats.cpp). Each device caches its instances, and also caches failures.

#include "display/image.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/equality.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "display/color_font.hpp"
#include "display/face.hpp"
#include "display/frame.hpp"
#include "display/image_types.hpp"
#include "display/start_up_steps.hpp"
#include "lisp/printer.hpp"
#include "lisp/suspension.hpp"

#include <cstdio>
#include <cstring>

static constinit struct {
    symbol_global image_instance_p{"image-instance-p"}, color_instance_p{"color-instance-p"};
} symbols;

// ---- Types of images

static constinit struct {
    symbol_global nothing{"nothing"}, text{"text"}, mono_pixmap{"mono-pixmap"},
        color_pixmap{"color-pixmap"}, pointer{"pointer"}, subwindow{"subwindow"};
} type_symbols; // in the order of image_type
constexpr int image_type_count = sizeof type_symbols / sizeof(symbol_global);

static Lisp_Object image_type_symbol(int index)
{
    return (&type_symbols.nothing)[index];
}

Lisp_Object image_types_in_mask(int mask)
{
    Lisp_Object types = nil;
    for (int i = image_type_count - 1; i >= 0; --i)
        if (mask & 1 << i)
            types = cons(image_type_symbol(i), types);
    return types;
}

static int mask_of_type_symbol(Lisp_Object symbol)
{
    for (int i = 0; i < image_type_count; ++i)
        if (image_type_symbol(i) == symbol)
            return 1 << i;
    return 0;
}

static int image_type_mask(Lisp_Object symbol)
{
    check_symbol(symbol);
    int mask = mask_of_type_symbol(symbol);
    if (!mask)
        signal_error_with_object("Invalid image-instance type", symbol);
    return mask;
}

static int image_type_mask_from_list(Lisp_Object types)
{
    if (types == nil)
        return any_image_type;
    if (!is_cons(types))
        return image_type_mask(types);
    int mask = 0;
    Lisp_Object rest = types;
    for (int count = unbox_int(safe_length(types)); count > 0; --count, rest = cdr_of(rest))
        mask |= image_type_mask(car_of(rest));
    if (rest != nil)
        signal_error_with_object("Invalid list format", types);
    return mask;
}

// (valid-image-instance-type-p OBJECT)
// Return t if OBJECT is the name of an image type; `image-instance-type-list' lists them.
static Lisp_Object valid_image_instance_type_p(Lisp_Object object)
{
    return box_bool(mask_of_type_symbol(object));
}

// (image-instance-type-list)
// Return a list of the names of the image types.
static Lisp_Object image_instance_type_list()
{
    return image_types_in_mask(any_image_type);
}

// ---- The record type

static const console_type_ops& ops_of(const image_instance* i)
{
    return *as<device>(i->device)->ops;
}

static Lisp_Object mark_image(Lisp_Object x, mark_function mark)
{
    image_instance* i = as<image_instance>(x);
    mark(i->name);
    if (i->instance_type == image_type::text)
        mark(i->text.text_string);
    if (i->is_pixmap())
        for (Lisp_Object field :
             {i->pixmap.file_name, i->pixmap.mask_file_name, i->pixmap.hotspot_x,
              i->pixmap.hotspot_y, i->pixmap.foreground, i->pixmap.background})
            mark(field);
    if (auto mark_data = ops_of(i).image_mark_op)
        mark_data(i, mark);
    return i->device;
}

static void print_hotspot(Lisp_Object coordinate, Lisp_Object target)
{
    if (coordinate == nil)
        print_c_text("??", target);
    else
        print_object(coordinate, target, false);
}

static void print_pixmap(const image_instance* i, Lisp_Object target)
{
    const auto& p = i->pixmap;
    if (is_string(p.file_name)) {
        const char* name = as_string(p.file_name).data;
        const char* slash = std::strrchr(name, '/');
        print_object(string_from_zstring(slash ? slash + 1 : name), target, true);
    }
    char size[50];
    int length = std::snprintf(size, sizeof size, " %dx%d", p.width, p.height);
    if (p.depth > 1)
        std::snprintf(size + length, sizeof size - size_t(length), "x%d", p.depth);
    print_c_text(size, target);
    if (p.hotspot_x != nil || p.hotspot_y != nil) {
        print_c_text(" @", target);
        print_hotspot(p.hotspot_x, target);
        print_c_text(",", target);
        print_hotspot(p.hotspot_y, target);
    }
    if (p.foreground != nil || p.background != nil) {
        print_c_text(" (", target);
        if (p.foreground != nil)
            print_object(as<color_instance>(p.foreground)->instance_name, target, false);
        print_c_text("/", target);
        if (p.background != nil)
            print_object(as<color_instance>(p.background)->instance_name, target, false);
        print_c_text(")", target);
    }
}

static void print_image(Lisp_Object x, Lisp_Object target, bool escape)
{
    image_instance* i = as<image_instance>(x);
    refuse_to_print_readably("image-instance", i);
    print_c_text("#<image-instance (", target);
    print_object(image_type_symbol(int(i->instance_type) - 1), target, false);
    print_c_text(") ", target);
    if (i->name != nil) {
        print_object(i->name, target, true);
        print_c_text(" ", target);
    }
    print_c_text("on ", target);
    print_object(i->device, target, false);
    print_c_text(" ", target);
    if (i->instance_type == image_type::text)
        print_object(i->text.text_string, target, true);
    if (i->is_pixmap())
        print_pixmap(i, target);
    if (auto print_data = ops_of(i).image_print_op)
        print_data(i, target, escape);
    print_end_with_id(i, target);
}

static void finalize_image(void* record, bool for_disksave)
{
    image_instance* i = static_cast<image_instance*>(record);
    if (i->instance_type == image_type::nothing)
        return;
    if (for_disksave)
        refuse_dump_of_window_system_object(to_lisp(i));
    if (auto finalize = ops_of(i).image_finalize_op)
        finalize(i);
}

static bool pixmaps_equal(const image_instance* a, const image_instance* b, int depth)
{
    const auto &first = a->pixmap, &second = b->pixmap;
    return first.width == second.width && first.height == second.height &&
           first.depth == second.depth && first.hotspot_x == second.hotspot_x &&
           first.hotspot_y == second.hotspot_y &&
           equal_recursive(first.file_name, second.file_name, depth + 1) &&
           equal_recursive(first.mask_file_name, second.mask_file_name, depth + 1);
}

static bool images_equal(Lisp_Object a, Lisp_Object b, int depth)
{
    image_instance *first = as<image_instance>(a), *second = as<image_instance>(b);
    if (first->device != second->device || first->instance_type != second->instance_type ||
        !equal_recursive(first->name, second->name, depth + 1))
        return false;
    if (first->instance_type == image_type::text &&
        !equal_recursive(first->text.text_string, second->text.text_string, depth + 1))
        return false;
    if (first->is_pixmap() && !pixmaps_equal(first, second, depth))
        return false;
    auto equal_data = ops_of(first).image_equal_op;
    return !equal_data || equal_data(first, second, depth);
}

static uint32_t hash_image(Lisp_Object x, int depth)
{
    image_instance* i = as<image_instance>(x);
    uint32_t hash = i->device.word;
    auto add = [&hash](uint32_t part) { hash = hash * 65599 + part; };
    if (i->instance_type == image_type::text)
        add(hash_object_for_equal(i->text.text_string, depth + 1));
    if (i->is_pixmap()) {
        add(uint32_t(i->pixmap.width));
        add(uint32_t(i->pixmap.height));
        add(uint32_t(i->pixmap.depth));
        add(hash_object_for_equal(i->pixmap.file_name, depth + 1));
    }
    auto hash_data = ops_of(i).image_hash_op;
    add(hash_data ? hash_data(i, depth) : 0);
    return hash;
}

constinit record_type_pair image_instance::type{{.type_name = "image-instance",
                                                 .mark_method = mark_image,
                                                 .print_method = print_image,
                                                 .finalize_method = finalize_image,
                                                 .equal_method = images_equal,
                                                 .hash_method = hash_image,
                                                 .fixed_size = sizeof(image_instance)}};

static image_instance* image_argument(Lisp_Object x)
{
    if (!is<image_instance>(x))
        signal_wrong_type(symbols.image_instance_p, x);
    return as<image_instance>(x);
}

Lisp_Object new_image_instance(Lisp_Object device)
{
    image_instance* i = new_lcrecord_of<image_instance>();
    i->device = device;
    i->name = nil;
    i->instance_type = image_type::nothing;
    return to_lisp(i);
}

// ---- Making instances

static Lisp_Object instantiate(Lisp_Object device, Lisp_Object instantiator, Lisp_Object foreground,
                               Lisp_Object background, int mask)
{
    auto* format = lookup_image_format(as_vector(instantiator).contents[0], errb_mode::signal);
    if (!format->image_format_instantiate)
        signal_error_with_object("Don't know how to instantiate this image instantiator?",
                                 instantiator);
    Lisp_Object instance = new_image_instance(device);
    gc_protect guard(instance, instantiator);
    format->image_format_instantiate(instance, instantiator, foreground, background, mask);
    return instance;
}

// (make-image-instance DATA &optional DEVICE DEST-TYPES NO-ERROR)
// Return a new image made from DATA for DEVICE, by default the selected one.
// DATA is an instantiator: a vector [FORMAT :KEYWORD VALUE...], or a string that
// the conversion list of the console type converts to one. DEST-TYPES is an
// allowed type or a list of them; nil allows all. If the image cannot be made,
// signal an error. With NO-ERROR t, return nil instead; with any other non-nil
// value, also show a warning. Use a glyph to share an image between windows.
static Lisp_Object make_image_instance(Lisp_Object data, Lisp_Object device, Lisp_Object dest_types,
                                       Lisp_Object no_error)
{
    errb_mode errb = error_behavior_from_lisp(no_error);
    return call_suppressing_errors(nil, shared.image, errb, [&] {
        ::device* d = resolve_device_arg(device);
        if (is<image_instance>(data))
            signal_error_with_object("image instances not allowed here", data);
        validate_image_instantiator(data);
        int mask = image_type_mask_from_list(dest_types);
        Lisp_Object instantiator =
            canonicalize_image_instantiator(data, d->ops->console_type_symbol, mask);
        if (as_vector(instantiator).contents[0] == shared.inherit)
            signal_error_with_object("inheritance not allowed here", data);
        return instantiate(to_lisp(d), instantiator, nil, nil, mask);
    });
}

static Lisp_Object pointer_color(face_property property, Lisp_Object domain)
{
    Lisp_Object color =
        instantiate_specifier(face_spec(pointer_face_object, property), unbound_marker, domain,
                              errb_mode::quiet, true, false, 0);
    return color == unbound_marker ? nil : color;
}

// Return the hash table in which D caches images for MASK. The keys are instantiators, or if
// WITH_COLORS is true, lists (INSTANTIATOR FOREGROUND BACKGROUND).
static Lisp_Object instances_for_mask(device* d, int mask, bool with_colors)
{
    Lisp_Object key = box_int(mask);
    Lisp_Object instances = gethash(key, d->image_instance_cache, nil);
    if (instances == nil) {
        instances = with_colors ? new_hashtable(20, hash_weakness::key_car, hash_test::equal)
                                : new_hashtable(20, hash_weakness::key, hash_test::eq);
        puthash(key, instances, d->image_instance_cache);
    }
    return instances;
}

static Lisp_Object cached_image(device* d, Lisp_Object instantiator, int mask, Lisp_Object domain)
{
    bool is_pointer = mask & type_mask(image_type::pointer);
    Lisp_Object foreground = nil, background = nil, key = instantiator;
    gc_protect guard(foreground, background, key);
    if (is_pointer) {
        foreground = pointer_color(face_property::foreground, domain);
        background = pointer_color(face_property::background, domain);
        key = list_of_three(instantiator, foreground, background);
    }
    Lisp_Object instances = instances_for_mask(d, mask, is_pointer);
    gc_protect guard_instances(instances);
    Lisp_Object instance = gethash(key, instances, unbound_marker);
    if (instance == unbound_marker) {
        puthash(key, nil, instances); // nil remains if there is an error
        instance = instantiate(to_lisp(d), instantiator, foreground, background, mask);
        puthash(key, instance, instances);
    }
    if (instance == nil)
        signal_error_with_object("Can't instantiate image (probably cached)", instantiator);
    return instance;
}

Lisp_Object image_specifier_instantiate(Lisp_Object specifier, Lisp_Object, Lisp_Object domain,
                                        Lisp_Object instantiator, int depth)
{
    device* d = domain_device(domain);
    int mask = image_specifier_mask(specifier);
    if (is<image_instance>(instantiator)) {
        const image_instance* i = as<image_instance>(instantiator);
        if (i->device != to_lisp(d))
            signal_error_with_two_objects("Wrong device for image instance", instantiator,
                                          to_lisp(d));
        if (!(mask & type_mask(i->instance_type)))
            signal_error_with_object("Type of image instance not allowed here", instantiator);
        return instantiator;
    }
    if (as_vector(instantiator).contents[0] == shared.inherit) {
        Lisp_Object face = get_face(instantiator_keyword_value(instantiator, image_keywords.face));
        return instantiate_specifier(face_spec(face, face_property::background_pixmap),
                                     unbound_marker, domain, errb_mode::quiet, true, false, depth);
    }
    return cached_image(d, instantiator, mask, domain);
}

// ---- Properties of instances

// (image-instance-p OBJECT)
// Return t if OBJECT is an image instance.
static Lisp_Object image_instance_p(Lisp_Object object)
{
    return box_bool(is<image_instance>(object));
}

// (image-instance-type IMAGE-INSTANCE)
// Return the type of IMAGE-INSTANCE, a symbol.
static Lisp_Object image_instance_type(Lisp_Object x)
{
    return image_type_symbol(int(image_argument(x)->instance_type) - 1);
}

// (image-instance-name IMAGE-INSTANCE)
// Return the name of IMAGE-INSTANCE, or nil if it has none.
static Lisp_Object image_instance_name(Lisp_Object x)
{
    return image_argument(x)->name;
}

// (image-instance-string IMAGE-INSTANCE)
// Return the text of IMAGE-INSTANCE, or nil if it is not of type `text'.
static Lisp_Object image_instance_string(Lisp_Object x)
{
    const image_instance* i = image_argument(x);
    return i->instance_type == image_type::text ? i->text.text_string : nil;
}

template <Lisp_Object image_pixmap::* field> static Lisp_Object pixmap_field(Lisp_Object x)
{
    const image_instance* i = image_argument(x);
    return i->is_pixmap() ? i->pixmap.*field : nil;
}
template <int32_t image_pixmap::* field> static Lisp_Object pixmap_number(Lisp_Object x)
{
    const image_instance* i = image_argument(x);
    return i->is_pixmap() ? box_int(i->pixmap.*field) : nil;
}

// (colorize-image-instance IMAGE-INSTANCE FOREGROUND BACKGROUND)
// Return a copy of the bitmap IMAGE-INSTANCE in the colours FOREGROUND and BACKGROUND.
// An image that cannot be coloured is returned unchanged.
static Lisp_Object colorize_image_instance(Lisp_Object x, Lisp_Object foreground,
                                           Lisp_Object background)
{
    image_instance* i = image_argument(x);
    for (Lisp_Object color : {foreground, background})
        if (!is<color_instance>(color))
            signal_wrong_type(symbols.color_instance_p, color);
    auto colorize = ops_of(i).image_colorize_op;
    if (!colorize)
        return x;
    image_instance copied = *i;
    Lisp_Object copy = new_image_instance(i->device);
    static_cast<lcrecord_head&>(copied) = *as<image_instance>(copy);
    *as<image_instance>(copy) = copied;
    if (colorize(as<image_instance>(copy), foreground, background))
        return copy;
    // The copy shares X's device data. Clear its type, so that its finalizer does not free that data.
    as<image_instance>(copy)->instance_type = image_type::nothing;
    return x;
}

constinit primitive image_primitives[] = {
    {"valid-image-instance-type-p", valid_image_instance_type_p},
    {"image-instance-type-list", image_instance_type_list},
    {"make-image-instance", make_image_instance, required(1)},
    {"image-instance-p", image_instance_p},
    {"image-instance-type", image_instance_type},
    {"image-instance-name", image_instance_name},
    {"image-instance-string", image_instance_string},
    // (image-instance-file-name IMAGE-INSTANCE)
    // Return the name of the file that IMAGE-INSTANCE was read from, or nil.
    {"image-instance-file-name", pixmap_field<&image_pixmap::file_name>},
    // (image-instance-mask-file-name IMAGE-INSTANCE)
    // Return the name of the file that the mask of IMAGE-INSTANCE was read from, or nil.
    {"image-instance-mask-file-name", pixmap_field<&image_pixmap::mask_file_name>},
    // (image-instance-depth IMAGE-INSTANCE)
    // Return the number of bits in each pixel of IMAGE-INSTANCE, or nil if it has no pixels.
    {"image-instance-depth", pixmap_number<&image_pixmap::depth>},
    // (image-instance-height IMAGE-INSTANCE)
    // Return the height of IMAGE-INSTANCE in pixels, or nil if it has no pixels.
    {"image-instance-height", pixmap_number<&image_pixmap::height>},
    // (image-instance-width IMAGE-INSTANCE)
    // Return the width of IMAGE-INSTANCE in pixels, or nil if it has no pixels.
    {"image-instance-width", pixmap_number<&image_pixmap::width>},
    // (image-instance-hotspot-x IMAGE-INSTANCE)
    // Return the column of the hotspot, the pixel that IMAGE-INSTANCE points with, or nil.
    {"image-instance-hotspot-x", pixmap_field<&image_pixmap::hotspot_x>},
    // (image-instance-hotspot-y IMAGE-INSTANCE)
    // Return the row of the hotspot, the pixel that IMAGE-INSTANCE points with, or nil.
    {"image-instance-hotspot-y", pixmap_field<&image_pixmap::hotspot_y>},
    // (image-instance-foreground IMAGE-INSTANCE)
    // Return the foreground colour of IMAGE-INSTANCE, or nil.
    {"image-instance-foreground", pixmap_field<&image_pixmap::foreground>},
    // (image-instance-background IMAGE-INSTANCE)
    // Return the background colour of IMAGE-INSTANCE, or nil.
    {"image-instance-background", pixmap_field<&image_pixmap::background>},
    {"colorize-image-instance", colorize_image_instance},
};

void define_image_primitives()
{
    define_symbol_globals(symbols);
    define_symbol_globals(type_symbols);
    define_primitives(image_primitives);
}
