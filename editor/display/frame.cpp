// The frame record, and how frames are made, deleted and selected.

#include "display/frame.hpp"

#include "console/console.hpp"
#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/quit.hpp"
#include "core/shared_symbols.hpp"
#include "core/start_up.hpp"
#include "display/redisplay.hpp"
#include "display/scrollbar.hpp"
#include "display/start_up_steps.hpp"
#include "display/toolbar.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/printer.hpp"
#include "text/buffer.hpp"

#include <algorithm>
#include <cstring>

static Lisp_Object create_frame_hook, delete_frame_hook, select_frame_hook, deselect_frame_hook,
    mouse_enter_frame_hook, mouse_leave_frame_hook, map_frame_hook, unmap_frame_hook,
    allow_deletion_of_last_visible_frame, mouse_motion_handler, synchronize_minibuffers,
    default_frame_name, default_frame_plist;

static constinit struct {
    symbol_global framep{"framep"}, frame_live_p{"frame-live-p"}, visible{"visible"},
        nomini{"nomini"}, visible_iconic_nomini{"visible-iconic-nomini"}, minibuffer{"minibuffer"},
        frame_being_created{"frame-being-created"},
        make_initial_minibuffer_frame{"make-initial-minibuffer-frame"},
        create_frame_hook{"create-frame-hook"}, create_device_hook{"create-device-hook"},
        create_console_hook{"create-console-hook"}, delete_frame_hook{"delete-frame-hook"},
        delete_device_hook{"delete-device-hook"}, delete_console_hook{"delete-console-hook"};
} symbols;

// ---- The record type

template <class Function> static void for_each_field(frame* f, Function function)
{
    for (Lisp_Object* field :
         {&f->owner_device, &f->frame_name, &f->focus_target, &f->root_win, &f->selected_win,
          &f->minibuf_win, &f->last_nonmini_win, &f->prop_list, &f->buffer_order, &f->buffer_pred,
          &f->pointer_instance, &f->icon_instance, &f->menubar_state})
        function(*field);
    for (Lisp_Object& value : f->cached.values)
        function(value);
    for (Lisp_Object& state : f->toolbar_state)
        function(state);
}

static Lisp_Object mark_frame(Lisp_Object x, mark_function mark)
{
    frame* f = as<frame>(x);
    for_each_field(f, mark);
    if (f->live() && f->type_ops->frame_mark_op)
        f->type_ops->frame_mark_op(f, mark);
    return nil;
}

static void print_frame(Lisp_Object x, Lisp_Object target, bool)
{
    const frame* f = as<frame>(x);
    refuse_to_print_readably(std::string("frame ") +
                                 (is_string(f->frame_name) ? as_string(f->frame_name).data : "nil"),
                             f);
    print_c_text("#<", target);
    print_c_text(f->live() ? f->type_ops->console_type_name : "dead", target);
    print_c_text("-frame ", target);
    print_object(f->frame_name, target, true);
    print_end_with_id(f, target);
}

constinit record_type_pair frame::type{{.type_name = "frame",
                                        .mark_method = mark_frame,
                                        .print_method = print_frame,
                                        .fixed_size = sizeof(frame)}};

// ---- Arguments and the selected frame

bool is_frame(Lisp_Object x)
{
    return is<frame>(x);
}

bool display_object_is_dead(Lisp_Object x)
{
    return (is<frame>(x) && !as<frame>(x)->live()) || (is_window(x) && !as<window>(x)->live()) ||
           (is<device>(x) && !as<device>(x)->live()) || (is<console>(x) && !as<console>(x)->live());
}

static Lisp_Object selected_device()
{
    return is<console>(selected_console_value)
               ? as<console>(selected_console_value)->selected_device
               : nil;
}

Lisp_Object selected_frame()
{
    Lisp_Object device = selected_device();
    return device == nil ? nil : as<::device>(device)->selected_frame;
}

static frame* frame_or_error(Lisp_Object frame, Lisp_Object device)
{
    if (frame == nil)
        signal_error_with_object("No frames exist on device", device);
    return as<::frame>(frame);
}

frame* device_selected_frame_or_error(device* d)
{
    return frame_or_error(d->selected_frame, to_lisp(d));
}

frame* selected_frame_or_error()
{
    return frame_or_error(selected_frame(), selected_device());
}

static frame* frame_argument(Lisp_Object x)
{
    if (!is_frame(x))
        signal_wrong_type(symbols.framep, x);
    return as<frame>(x);
}

frame* resolve_frame_arg(Lisp_Object x)
{
    if (x == nil)
        return selected_frame_or_error();
    frame* f = frame_argument(x);
    if (!f->live())
        signal_wrong_type(symbols.frame_live_p, x);
    return f;
}

frame* resolve_frame_device_or_console_arg(Lisp_Object x)
{
    if (is<console>(x) && as<console>(x)->selected_device != nil)
        x = as<console>(x)->selected_device;
    return is<device>(x) ? device_selected_frame_or_error(as<device>(x)) : resolve_frame_arg(x);
}

static bool is_of_type(const frame* f, const symbol_global& type)
{
    return f->type_ops->console_type_symbol == type;
}
bool is_window_system_frame(const frame* f)
{
    return is_of_type(f, shared.x);
}
bool is_terminal_frame(const frame* f)
{
    return is_of_type(f, shared.tty);
}
bool is_stream_frame(const frame* f)
{
    return is_of_type(f, shared.stream);
}

Lisp_Object& frame_buffer_list(frame* f)
{
    return f->buffer_order;
}
Lisp_Object frame_buffer_predicate(frame* f)
{
    return f->buffer_pred;
}

void for_each_frame(void (*function)(frame* f, void* data), void* data)
{
    for_every_frame([=](frame* f) { function(f, data); });
}

Lisp_Object find_frame_if(bool (*predicate)(Lisp_Object frame, void* data), void* data)
{
    Lisp_Object found = nil;
    for_every_frame([&](frame* f) {
        if (found == nil && predicate(to_lisp(f), data))
            found = to_lisp(f);
    });
    return found;
}

Lisp_Object frame_first_leaf(frame* f)
{
    Lisp_Object window = f->root_win;
    while (!as<::window>(window)->is_leaf()) {
        const ::window* w = as<::window>(window);
        window = w->first_hchild != nil ? w->first_hchild : w->first_vchild;
    }
    return window;
}

void set_frame_selected_window_raw(frame* f, Lisp_Object window)
{
    lisp_assert(frame_of(as<::window>(window)) == f);
    f->selected_win = window;
    if (!as<::window>(window)->is_minibuffer() || f->minibuffer_only())
        f->last_nonmini_win = window;
}

void select_frame_record(Lisp_Object frame)
{
    if (frame == selected_frame())
        return;
    ::frame* f = as<::frame>(frame);
    set_device_selected_frame_raw(device_of(f), frame);
    set_selected_device_raw(f->owner_device);
}

bool frame_hosts_selected_minibuffer_p(frame* f)
{
    const frame* selected = device_selected_frame_or_error(device_of(f));
    return selected != f && !selected->has_minibuffer && selected->minibuf_win != nil &&
           frame_of(as<window>(selected->minibuf_win)) == f;
}

// ---- Making a frame

static frame* allocate_frame_record(device* d)
{
    frame* f = new_lcrecord_of<frame>();
    for_each_field(f, [](Lisp_Object& field) { field = nil; });
    Lisp_Object frame = to_lisp(f);
    gc_protect guard(frame);
    f->owner_device = to_lisp(d);
    f->type_ops = d->ops;
    f->buffer_order = copy_sequence(buffer_name_list);
    f->rows = f->cols = 10;

    Lisp_Object root = allocate_window_record();
    f->root_win = f->selected_win = f->last_nonmini_win = root;
    window* w = as<window>(root);
    w->owner_frame = frame;
    w->height_px = 9;
    w->width_px = 10;
    w->shown_buffer = t;
    Lisp_Object buffer = current_buffer();
    const lisp_string& name = as_string(as<::buffer>(buffer)->name);
    set_window_buffer(root, name.size > 0 && name.data[0] == ' ' ? other_buffer(buffer, nil, nil)
                                                                 : buffer);
    return f;
}

static Lisp_Object fresh_plist(Lisp_Object props)
{
    return is_cons(car(props)) ? destructive_alist_to_plist(copy_alist(props))
                               : copy_sequence(props);
}

static Lisp_Object all_frame_props(Lisp_Object props, const device* d)
{
    props = fresh_plist(props);
    if (d->ops->frame_plist_variable)
        props = nconc_two(props, fresh_plist(*d->ops->frame_plist_variable));
    return canonicalize_lax_plist(nconc_two(props, fresh_plist(default_frame_plist)), nil);
}

static Lisp_Object name_of_new_frame(Lisp_Object props)
{
    Lisp_Object name = plist_lookup(&props, shared.name, true, errb_mode::signal);
    if (name == unbound_marker)
        name = is_string(default_frame_name) ? default_frame_name : string_from_zstring("quill");
    check_string(name);
    // Frame names are also resource names, where a period separates the parts.
    if (std::memchr(as_string(name).data, '.', size_t(as_string(name).size)))
        signal_error_with_object(". not allowed in frame names", name);
    return name;
}

static void show_minibuffer(Lisp_Object window)
{
    as<::window>(window)->minibuffer_p = t;
    set_window_buffer(window, minibuffer_buffer);
}

void create_minibuffer_window(frame* f)
{
    Lisp_Object window = allocate_window_record();
    ::window* w = as<::window>(window);
    w->owner_frame = to_lisp(f);
    w->prev_sibling = f->root_win;
    as<::window>(f->root_win)->next_sibling = window;
    f->minibuf_win = window;
    f->has_minibuffer = true;
    w->shown_buffer = t;
    show_minibuffer(window);
}

static Lisp_Object default_minibuffer_window(const frame* f)
{
    console* c = console_of(f);
    if (!is_frame(c->default_minibuffer_frame) || !as<frame>(c->default_minibuffer_frame)->live())
        c->default_minibuffer_frame =
            call_lisp_1(symbols.make_initial_minibuffer_frame, f->owner_device);
    return resolve_frame_arg(c->default_minibuffer_frame)->minibuf_win;
}

static void setup_frame_minibuffer_window(frame* f, Lisp_Object window)
{
    if (window == nil)
        window = default_minibuffer_window(f);
    else if (console_of(frame_of(resolve_window_or_selected(window))) != console_of(f))
        signal_error_formatted("frame and minibuffer must be on the same console");
    set_frame_minibuffer_property(f, window);
    set_window_buffer(window, minibuffer_buffer);
}

static void setup_minibuffer(frame* f, Lisp_Object* props)
{
    Lisp_Object wanted = plist_lookup(props, symbols.minibuffer, true, errb_mode::signal);
    plist_remove(props, symbols.minibuffer, true, errb_mode::signal);
    if (wanted == unbound_marker || wanted == t) {
        create_minibuffer_window(f);
    } else if (wanted == shared.only) {
        f->has_minibuffer = f->unsplittable = true;
        f->minibuf_win = f->root_win;
        show_minibuffer(f->root_win);
    } else if (wanted == nil || wanted == shared.none || is_window(wanted)) {
        setup_frame_minibuffer_window(f, is_window(wanted) ? wanted : nil);
    } else {
        signal_error_with_object("Invalid value for `minibuffer'", wanted);
    }
}

static void setup_drawing(frame* f)
{
    init_frame_faces(f);
    setup_frame_scrollbar_state(f);
    setup_frame_toolbar_state(f);
    reset_face_cache(as<window>(f->selected_win));
    reset_glyph_cache(as<window>(f->selected_win));
    request_frame_size(f, f->rows, f->cols, false);
}

static void run_creation_hooks(const frame* f, bool first_on_device, bool first_on_console)
{
    Lisp_Object device = f->owner_device, console = as<::device>(device)->console;
    if (first_on_device) {
        if (first_on_console)
            run_hook_with_values(symbols.create_console_hook, console);
        run_hook_with_values(symbols.create_device_hook, device);
    }
    run_hook_with_values(symbols.create_frame_hook, to_lisp(f));
}

static Lisp_Object end_unfinished_frame(Lisp_Object frame);

// (make-frame &optional PROPS DEVICE)
// Make a frame on DEVICE, by default the selected device, and return it.
// PROPS is a property list or an alist; see `set-frame-properties'. For
// properties that are not in PROPS, `default-x-frame-plist' or
// `default-tty-frame-plist' applies first, then `default-frame-plist'.
Lisp_Object make_frame(Lisp_Object props, Lisp_Object device)
{
    int depth = binding_depth();
    ::device* d = resolve_device_arg(device);
    device = to_lisp(d);
    Lisp_Object name = nil, frame = nil;
    gc_protect guard(props, device, name, frame);
    props = all_frame_props(props, d);
    name = name_of_new_frame(props);

    ::frame* f = allocate_frame_record(d);
    frame = to_lisp(f);
    bind_dynamically(symbols.frame_being_created, name);
    f->frame_name = name;
    d->ops->frame_create_early_op(f, props);
    push_unwind_handler(end_unfinished_frame, frame);
    setup_minibuffer(f, &props);
    if (initialized) {
        if (f->minibuf_win != nil)
            reset_face_cache(as<window>(f->minibuf_win));
        reset_face_cache(as<window>(f->root_win));
    }
    d->frame_list = cons(frame, d->frame_list);
    clear_marked_everywhere();
    recompute_frame_specifier_caches(f);
    if (!is_stream_frame(f))
        setup_drawing(f);
    if (d->ops->frame_create_middle_op)
        d->ops->frame_create_middle_op(f, props);
    set_frame_properties(frame, props);
    if (d->ops->frame_create_late_op)
        d->ops->frame_create_late_op(f);
    f->created = true;

    if (d->selected_frame == nil)
        set_device_selected_frame_raw(d, frame);
    if (selected_console_value == nil ||
        as<console>(selected_console_value)->ops->console_type_symbol == shared.stream)
        select_console(d->console);
    bool first_on_device = cdr(d->frame_list) == nil;
    bool first_on_console = first_on_device && cdr(as<console>(d->console)->device_list) == nil;
    if (d->ops->frame_after_create_op)
        d->ops->frame_after_create_op(f, first_on_device, first_on_console);
    run_creation_hooks(f, first_on_device, first_on_console);
    return unwind_to_depth(depth, frame);
}

// ---- Deleting a frame

static void check_deletion_allowed(frame* f, bool force)
{
    Lisp_Object frame = to_lisp(f);
    if (!force && allow_deletion_of_last_visible_frame == nil && !other_visible_frame_p(f))
        signal_error_formatted("Attempt to delete the sole visible or iconified frame");
    for_every_frame([&](::frame* other) {
        if (other == f)
            return;
        if (f->has_minibuffer && other->minibuf_win != nil &&
            frame_of(as<window>(other->minibuf_win)) == f)
            signal_error_with_object("Attempt to delete a surrogate minibuffer frame", frame);
    });
    for_every_frame([&](::frame* other) {
        if (other != f && other->type_ops->frame_parent_op &&
            other->type_ops->frame_parent_op(other) == frame)
            signal_error_with_object("Attempt to delete a frame with live popups", frame);
    });
}

// Return false if a hook deleted the frame.
static bool run_deletion_hooks(const frame* f)
{
    Lisp_Object device = f->owner_device, console = as<::device>(device)->console;
    run_hook_with_values(symbols.delete_frame_hook, to_lisp(f));
    if (f->live() && cdr(as<::device>(device)->frame_list) == nil) {
        run_hook_with_values(symbols.delete_device_hook, device);
        if (f->live() && cdr(as<::console>(console)->device_list) == nil)
            run_hook_with_values(symbols.delete_console_hook, console);
    }
    return f->live();
}

static Lisp_Object frame_selected_after(frame* f)
{
    Lisp_Object frame = to_lisp(f);
    if (f->type_ops->frame_parent_op) {
        Lisp_Object parent = f->type_ops->frame_parent_op(f);
        if (is_frame(parent) && as<::frame>(parent)->live() && parent != frame)
            return parent;
    }
    for (Lisp_Object kind : {Lisp_Object(symbols.visible), t})
        for (Lisp_Object where : {f->owner_device, device_of(f)->console, t}) {
            Lisp_Object next = step_frame_cycle(frame, kind, where);
            if (next != nil && next != frame)
                return next;
        }
    return nil;
}

static void select_another_frame(frame* f)
{
    Lisp_Object frame = to_lisp(f), successor = frame_selected_after(f);
    device* d = device_of(f);
    if (successor != nil && selected_frame() == frame)
        select_window(resolve_frame_arg(successor)->selected_win);
    if (d->selected_frame != frame)
        return;
    if (successor == nil || as<::frame>(successor)->owner_device != f->owner_device)
        successor = step_frame_cycle(frame, t, f->owner_device);
    if (successor != nil && successor != frame)
        set_device_selected_frame_raw(d, successor);
    else
        d->selected_frame = nil;
}

template <class Function> static void for_every_frame_of_console(console* c, Function function)
{
    for (Lisp_Object d = c->device_list; is_cons(d); d = cdr_of(d))
        for (Lisp_Object f = as<device>(car_of(d))->frame_list; is_cons(f); f = cdr_of(f))
            function(as<frame>(car_of(f)));
}

static void replace_console_frames(console* c, Lisp_Object frame)
{
    if (c->last_nonminibuf_frame == frame) {
        c->last_nonminibuf_frame = nil;
        for_every_frame_of_console(c, [c](::frame* f) {
            if (c->last_nonminibuf_frame == nil && !f->minibuffer_only())
                c->last_nonminibuf_frame = to_lisp(f);
        });
    }
    if (c->default_minibuffer_frame == frame) {
        c->default_minibuffer_frame = nil;
        for_every_frame_of_console(c, [c](::frame* f) {
            Lisp_Object chosen = c->default_minibuffer_frame;
            if (f->has_minibuffer && (chosen == nil || !as<::frame>(chosen)->minibuffer_only()))
                c->default_minibuffer_frame = to_lisp(f);
        });
    }
}

static void free_window_system_parts(frame* f)
{
    if (f->type_ops->menubar_free_frame_op)
        f->type_ops->menubar_free_frame_op(f);
    release_frame_scrollbar_pools(f);
    release_frame_toolbar_state(f);
    if (f->type_ops->frame_destroy_op)
        f->type_ops->frame_destroy_op(f);
}

static void end_frame(frame* f)
{
    Lisp_Object frame = to_lisp(f);
    device* d = device_of(f);
    free_window_system_parts(f);
    mark_window_tree_deleted(as<window>(f->root_win));
    f->root_win = nil;
    d->frame_list = delq(frame, d->frame_list);
    clear_marked_everywhere();
    f->dead = true;
    f->visibility = 0;
    replace_console_frames(as<console>(d->console), frame);
    for_each_field(f, [](Lisp_Object& field) { field = nil; });
    f->type_ops = &dead_console_type;
}

// Delete a frame whose creation was interrupted by an error.
static Lisp_Object end_unfinished_frame(Lisp_Object frame)
{
    int depth = binding_depth();
    begin_no_quit_check();
    if (::frame* f = as<::frame>(frame); f->live() && !f->created)
        end_frame(f);
    return unwind_to_depth(depth);
}

void delete_frame_core(frame* f, bool force, bool from_device_deletion, bool from_io_error)
{
    if (!f->live())
        return;
    Lisp_Object frame = to_lisp(f);
    gc_protect guard(frame);
    device* d = device_of(f);
    if (!from_device_deletion &&
        step_frame_cycle(frame, symbols.nomini, f->owner_device) == frame) {
        remove_device(d, force, false, from_io_error);
        return;
    }
    check_deletion_allowed(f, force);
    if (!run_deletion_hooks(f))
        return;

    // Prevent quitting: a frame that is half deleted could be neither drawn nor deleted again.
    int depth = binding_depth();
    begin_no_quit_check();
    Lisp_Object minibuffer = f->has_minibuffer ? f->minibuf_win : nil;
    bool user_was_answering =
        !from_device_deletion && selected_window_or_nil() == active_minibuffer_window();
    for (Lisp_Object* focus : {&d->focus_frame, &d->focus_selected_frame, &d->focus_given_frame})
        if (*focus == frame)
            *focus = nil;
    if (d->selected_frame == frame)
        select_another_frame(f);
    end_frame(f);
    move_questions(minibuffer, selected_frame());
    if (user_was_answering && active_minibuffer_window() != nil)
        select_window(active_minibuffer_window());
    unwind_to_depth(depth);
}

// Without FORCE, refuse to delete the last frame of a device: its user would lose the editor without
// being asked about unsaved buffers.
void delete_frame_with_last_window(frame* f, bool force)
{
    Lisp_Object frame = to_lisp(f);
    if (!force && allow_deletion_of_last_visible_frame == nil &&
        step_frame_cycle(frame, symbols.nomini, f->owner_device) == frame)
        signal_error_formatted("Attempt to delete the sole visible or iconified frame");
    delete_frame_core(f, force, false, false);
}

// (delete-frame &optional FRAME FORCE)
// Delete FRAME, by default the selected one, and its device if that has no other frame.
// The last visible frame is deleted only when FORCE or
// `allow-deletion-of-last-visible-frame' is non-nil.
static Lisp_Object delete_frame(Lisp_Object frame, Lisp_Object force)
{
    delete_frame_core(frame == nil ? selected_frame_or_error() : frame_argument(frame),
                      force != nil, false, false);
    return nil;
}

// ---- Other primitives

// (framep OBJECT)
// Return t if OBJECT is a frame, even a deleted one.
static Lisp_Object framep(Lisp_Object x)
{
    return box_bool(is_frame(x));
}

// (frame-live-p OBJECT)
// Return t if OBJECT is a frame that has not been deleted.
static Lisp_Object frame_live_p(Lisp_Object x)
{
    return box_bool(is_frame(x) && as<frame>(x)->live());
}

// (select-frame FRAME)
// Select FRAME and its selected window.
// Return FRAME.
Lisp_Object select_frame(Lisp_Object frame)
{
    frame_argument(frame);
    select_window(resolve_frame_arg(frame)->selected_win);
    return frame;
}

// (selected-frame &optional DEVICE)
// Return the selected frame of DEVICE, or nil if no frame is selected.
// DEVICE is by default the selected device.
static Lisp_Object selected_frame_of_device(Lisp_Object device)
{
    return device == nil ? selected_frame() : resolve_device_arg(device)->selected_frame;
}

// (last-nonminibuf-frame &optional CONSOLE)
// Return the frame of CONSOLE that was selected last.
// Frames with only a minibuffer do not count. CONSOLE is by default the selected one.
static Lisp_Object last_nonminibuf_frame(Lisp_Object console)
{
    const ::console* c = resolve_console_arg(console);
    Lisp_Object frame = c->selected_device != nil ? as<device>(c->selected_device)->selected_frame
                                                  : selected_frame();
    return frame != nil && !as<::frame>(frame)->minibuffer_only() ? frame
                                                                  : c->last_nonminibuf_frame;
}

template <Lisp_Object frame::* field> static Lisp_Object frame_field(Lisp_Object frame)
{
    return resolve_frame_arg(frame)->*field;
}

Lisp_Object frame_selected_window(Lisp_Object frame)
{
    return resolve_frame_arg(frame)->selected_win;
}

// (set-frame-selected-window FRAME WINDOW)
// Make WINDOW the selected window of FRAME.
// Return WINDOW.
static Lisp_Object set_frame_selected_window(Lisp_Object frame, Lisp_Object window)
{
    ::frame* f = resolve_frame_arg(frame);
    ::window* w = resolve_window_or_selected(window);
    if (frame_of(w) != f)
        signal_error_formatted("In `set-frame-selected-window', WINDOW is not on FRAME");
    if (!w->is_leaf())
        signal_error_formatted("Trying to select non-leaf window");
    if (selected_frame() == to_lisp(f))
        return select_window(to_lisp(w));
    set_frame_selected_window_raw(f, to_lisp(w));
    return to_lisp(w);
}

// (frame-modified-tick &optional FRAME)
// Return a counter that increases with every change on FRAME, by default the selected one.
static Lisp_Object frame_modified_tick(Lisp_Object frame)
{
    return box_int(resolve_frame_arg(frame)->change_tick);
}

// ---- Start-up

constinit primitive frame_primitives[] = {
    {"make-frame", make_frame, required(0), interactive("")},
    {"framep", framep},
    {"frame-live-p", frame_live_p},
    {"select-frame", select_frame},
    {"selected-frame", selected_frame_of_device, required(0)},
    {"last-nonminibuf-frame", last_nonminibuf_frame, required(0)},
    // (frame-root-window &optional FRAME)
    // Return the window that fills FRAME, except for its minibuffer.
    // It may be divided into smaller windows.
    {"frame-root-window", frame_field<&frame::root_win>, required(0)},
    // (frame-selected-window &optional FRAME)
    // Return the selected window of FRAME.
    {"frame-selected-window", frame_selected_window, required(0)},
    {"set-frame-selected-window", set_frame_selected_window},
    // (frame-device &optional FRAME)
    // Return the device that FRAME is on.
    {"frame-device", frame_field<&frame::owner_device>, required(0)},
    {"delete-frame", delete_frame, required(0), interactive("")},
    // (frame-name &optional FRAME)
    // Return the name of FRAME.
    {"frame-name", frame_field<&frame::frame_name>, required(0)},
    {"frame-modified-tick", frame_modified_tick, required(0)},
};

constinit forwarded_variable frame_variables[] = {
    // Functions called with each new frame.
    {"create-frame-hook", create_frame_hook},
    // Functions called with each frame before it is deleted.
    {"delete-frame-hook", delete_frame_hook},
    // Normal hook run after a frame gets the keyboard focus.
    {"select-frame-hook", select_frame_hook},
    // Normal hook run after a frame loses the keyboard focus.
    {"deselect-frame-hook", deselect_frame_hook},
    // Functions called with the frame that the mouse has entered.
    {"mouse-enter-frame-hook", mouse_enter_frame_hook},
    // Functions called with the frame that the mouse has left.
    {"mouse-leave-frame-hook", mouse_leave_frame_hook},
    // Functions called with a frame that appears on the screen, or is covered or uncovered there.
    {"map-frame-hook", map_frame_hook},
    // Functions called with each frame that disappears from the screen.
    {"unmap-frame-hook", unmap_frame_hook},
    // *Non-nil allows deleting the last visible frame.
    {"allow-deletion-of-last-visible-frame", allow_deletion_of_last_visible_frame},
    // The function called for each motion of the mouse, or nil.
    // Its argument is the event.
    {"mouse-motion-handler", mouse_motion_handler},
    // Non-nil means that all minibuffer windows show the same text.
    {"synchronize-minibuffers", synchronize_minibuffers},
    // The name of new frames for which no name is given.
    {"default-frame-name", default_frame_name},
    // Property list for new frames; the arguments of `make-frame' override it.
    {"default-frame-plist", default_frame_plist},
};

void register_symbols_frame()
{
    define_symbol_globals(symbols);
    define_primitives(frame_primitives);
    define_frame_cycle_primitives();
    define_frame_size_primitives();
    define_frame_property_primitives();
    define_frame_visibility_primitives();
}

void register_variables_frame()
{
    for (forwarded_variable& row : frame_variables)
        *static_cast<Lisp_Object*>(row.record.target) = nil;
    default_frame_name = string_from_zstring("quill");
    define_forwarded_variables(frame_variables);
    define_frame_title_variables();
}
