// The live buffers: finding, creating, naming and ordering them, and the current buffer.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/hash_tables.hpp"
#include "core/lists.hpp"
#include "core/property_lists.hpp"
#include "core/services.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "lisp/format.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/columns.hpp"
#include "text/excursions.hpp"
#include "text/extent_changes.hpp"
#include "text/marker.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <charconv>
#include <string>
#include <string_view>
#include <vector>

buffer* current_buffer_record;
Lisp_Object buffer_name_list;

static bool compare_truenames, use_truenames;

static constinit struct {
    symbol_global buffer_live_p{"buffer-live-p"}, get_file_buffer{"get-file-buffer"},
        file_truename{"file-truename"}, framep{"framep"}, frame_live_p{"frame-live-p"},
        rename_auto_save_file{"rename-auto-save-file"}, major_mode{"major-mode"},
        mode_class{"mode-class"}, fundamental_mode{"fundamental-mode"},
        switch_to_buffer{"switch-to-buffer"};
} symbols;

// ---- BUFFER arguments

Lisp_Object lookup_buffer(Lisp_Object object, bool error)
{
    if (is<buffer>(object)) {
        if (as<buffer>(object)->live())
            return object;
        if (error)
            signal_error_with_object("Invalid buffer argument", object);
        return nil;
    }
    check_string(object);
    Lisp_Object found = assoc_quit_inhibited(object, buffer_name_list);
    if (found != nil)
        return cdr_of(found);
    if (error)
        signal_error_formatted("No buffer named %s", as_string(object).data);
    return nil;
}

buffer* buffer_from_arg(Lisp_Object object, bool accept_name)
{
    if (object == nil)
        return current_buffer_record;
    if (is_string(object) && accept_name)
        object = lookup_buffer(object, true);
    if (!is<buffer>(object))
        signal_wrong_type(predicates.bufferp, object);
    if (!as<buffer>(object)->live())
        signal_wrong_type(symbols.buffer_live_p, object);
    return as<buffer>(object);
}

// The buffer that an argument means, which may be a killed one.
static const buffer* any_buffer(Lisp_Object object)
{
    if (object == nil)
        return current_buffer_record;
    if (!is<buffer>(object))
        signal_wrong_type(predicates.bufferp, object);
    return as<buffer>(object);
}

// (bufferp OBJECT)
// Return t if OBJECT is a buffer, live or killed.
static Lisp_Object bufferp(Lisp_Object object)
{
    return box_bool(is<buffer>(object));
}

// (buffer-live-p OBJECT)
// Return t if OBJECT is a buffer that has not been killed.
static Lisp_Object buffer_live_p(Lisp_Object object)
{
    return box_bool(is<buffer>(object) && as<buffer>(object)->live());
}

// (decode-buffer BUFFER)
// Return the live buffer that BUFFER is or names; if it is nil, the current buffer.
static Lisp_Object decode_buffer(Lisp_Object buffer)
{
    return to_lisp(buffer_from_arg(buffer, true));
}

// (get-buffer NAME)
// Return the buffer named NAME, or nil if there is none.
// If NAME is a buffer, return it.
Lisp_Object get_buffer(Lisp_Object name)
{
    return is<buffer>(name) ? name : lookup_buffer(name, false);
}

// ---- The current buffer

// Loads the new buffer's values of all variables that are local in either buffer.
static void load_local_variables(const buffer* old, const buffer* b)
{
    auto is_buffer_local = [](Lisp_Object binding) {
        return is<symbol_value_buffer_local>(*value_cell_address(car_of(binding)));
    };
    for (Lisp_Object tail = b->local_variables; is_cons(tail); tail = cdr_of(tail))
        if (is_buffer_local(car_of(tail)))
            symbol_current_value_via_binding(car_of(tail), true);
    if (!old)
        return;
    for (Lisp_Object tail = old->local_variables; is_cons(tail); tail = cdr_of(tail))
        if (is_buffer_local(car_of(tail)))
            symbol_current_value_via_binding(car_of(car_of(tail)), false);
}

void make_buffer_current(buffer* b)
{
    if (b == current_buffer_record)
        return;
    buffer* old = current_buffer_record;
    current_buffer_record = b;
    invalidate_column_cache();
    load_local_variables(old, b);
}

// (current-buffer)
// Return the current buffer.
Lisp_Object current_buffer()
{
    return buffer_to_lisp(current_buffer_record);
}

// (set-buffer BUFFER)
// Make BUFFER, a buffer or its name, the current buffer for the following code.
// Return the buffer. This does not display it.
Lisp_Object set_buffer(Lisp_Object object)
{
    Lisp_Object found = lookup_buffer(object, false);
    if (found == nil)
        signal_error_formatted("Selecting deleted or non-existent buffer");
    make_buffer_current(as<buffer>(found));
    return found;
}

// ---- Creating buffers

// Has no quit check: C-g would leave a buffer that is only in some of the lists, and has no markers.
static void append_to_list(Lisp_Object* list, Lisp_Object entry)
{
    while (is_cons(*list))
        list = &cdr_of(*list);
    *list = list_of_one(entry);
}

static Lisp_Object install_new_buffer(buffer* b, Lisp_Object name)
{
    Lisp_Object object = to_lisp(b);
    gc_protect guard(object, name);
    name = copy_sequence(name);
    reset_buffer_local_slots(b, true);
    b->directory = current_buffer_record ? current_buffer_record->directory : nil;
    b->window_start_memo = 1;
    b->name = name;
    // Buffers whose names begin with a space are internal, and need no undo.
    b->undo_list = box_bool(as_string(name).data[0] == ' ');
    setup_buffer_extent_info(b);
    Lisp_Object entry = cons(name, object);
    append_to_list(&buffer_name_list, entry);
    for_each_frame(
        [](frame* f, void* data) {
            append_to_list(&frame_buffer_list(f), *static_cast<Lisp_Object*>(data));
        },
        &entry);
    setup_buffer_markers(b);
    std::string spaces(84, ' ');
    b->generated_modeline_string = string_from_bytes(spaces.data(), int(spaces.size()));
    b->modeline_extent_cache = new_hashtable(20, hash_weakness::key, hash_test::eq);
    return object;
}

// (get-buffer-create NAME)
// Return the buffer named NAME, creating it if necessary.
// If NAME is a buffer, return it. A buffer whose name begins with a space
// records no undo information.
Lisp_Object get_buffer_create(Lisp_Object name)
{
    Lisp_Object found = get_buffer(name);
    if (found != nil)
        return found;
    if (as_string(name).size == 0)
        signal_error_formatted("Empty string for buffer name is not allowed");
    buffer* b = new_lcrecord_of<buffer>();
    constexpr size_t header = sizeof(lcrecord_head);
    std::memcpy(reinterpret_cast<char*>(b) + header,
                reinterpret_cast<char*>(buffer_default_template) + header, sizeof(buffer) - header);
    b->base_buffer = nullptr;
    b->indirect_children = nil;
    set_up_buffer_text(b);
    return install_new_buffer(b, name);
}

// (make-indirect-buffer BASE-BUFFER NAME)
// Signal an error: indirect buffers are not implemented.
static Lisp_Object make_indirect_buffer(Lisp_Object, Lisp_Object)
{
    signal_error_formatted("make-indirect-buffer not yet implemented, oops");
}

// N if NAME is BASE followed by <N> and N is at least 2, else 0.
static int suffix_number(const lisp_string& base, const lisp_string& name)
{
    if (name.size <= base.size || std::memcmp(name.data, base.data, size_t(base.size)) != 0)
        return 0;
    std::string_view rest(name.data + base.size, size_t(name.size - base.size));
    int number = 0;
    std::from_chars(rest.data() + 1, rest.data() + rest.size(), number);
    return number >= 2 && rest == '<' + std::to_string(number) + '>' ? number : 0;
}

// (generate-new-buffer-name NAME &optional IGNORE)
// Return a name that no buffer has: NAME, or NAME followed by <2>, <3> and so on.
// The name IGNORE counts as free, unless it is NAME itself.
static Lisp_Object generate_new_buffer_name(Lisp_Object name, Lisp_Object ignore)
{
    check_string(name);
    if (lookup_buffer(name, false) == nil)
        return name;
    // taken[N], for N from 2, says whether NAME<N> is taken. There are more numbers than buffers, so one is free.
    std::vector<bool> taken(size_t(unbox_int(length(buffer_name_list))) + 3);
    auto note = [&](const lisp_string& other, bool is_taken) {
        if (size_t number = size_t(suffix_number(as_string(name), other)); number < taken.size())
            taken[number] = is_taken;
    };
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail))
        note(as_string(car_of(car_of(tail))), true);
    if (is_string(ignore))
        note(as_string(ignore), false);
    int number = 2;
    while (taken[size_t(number)])
        ++number;
    return concat_two_strings(name, format_to_lisp_string("<%d>", number));
}

// ---- Information about buffers

// (buffer-name &optional BUFFER)
// Return the name of BUFFER, or nil if it has been killed.
static Lisp_Object buffer_name(Lisp_Object buffer)
{
    return any_buffer(buffer)->name;
}

// (buffer-file-name &optional BUFFER)
// Return the name of the file that BUFFER visits, or nil.
static Lisp_Object buffer_file_name(Lisp_Object buffer)
{
    return any_buffer(buffer)->file_name;
}

// (buffer-base-buffer &optional BUFFER)
// Return the buffer whose text BUFFER shares, or nil if there is none.
static Lisp_Object buffer_base_buffer(Lisp_Object buffer)
{
    return buffer_to_lisp(buffer_from_arg(buffer, false)->base_buffer);
}

// (buffer-indirect-children &optional BUFFER)
// Return a list of the buffers that share the text of BUFFER.
static Lisp_Object buffer_indirect_children(Lisp_Object buffer)
{
    return copy_sequence(buffer_from_arg(buffer, false)->indirect_children);
}

// (buffer-dedicated-frame &optional BUFFER)
// Return the frame that is reserved for showing BUFFER, or nil.
static Lisp_Object buffer_dedicated_frame(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    if (b->dedicated_frame != nil && display_object_is_dead(b->dedicated_frame))
        b->dedicated_frame = nil;
    return b->dedicated_frame;
}

// (set-buffer-dedicated-frame BUFFER FRAME)
// Record that FRAME is reserved for showing BUFFER; nil means that no frame is.
// The editor itself ignores this. Return FRAME.
static Lisp_Object set_buffer_dedicated_frame(Lisp_Object buffer, Lisp_Object frame)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    if (frame != nil && !is_frame(frame))
        signal_wrong_type(symbols.framep, frame);
    if (frame != nil && display_object_is_dead(frame))
        signal_wrong_type(symbols.frame_live_p, frame);
    return b->dedicated_frame = frame;
}

// (buffer-modified-p &optional BUFFER)
// Return t if BUFFER has changed since its file was last read or saved.
static Lisp_Object buffer_modified_p(Lisp_Object buffer)
{
    return box_bool(is_modified(buffer_from_arg(buffer, false)));
}

static void change_file_lock(buffer* b, bool take)
{
    int depth = binding_depth();
    push_unwind_handler(set_buffer_if_live, current_buffer());
    make_buffer_current(b);
    (take ? take_file_lock : release_file_lock)(b->file_truename);
    unwind_to_depth(depth);
}

// (set-buffer-modified-p FLAG &optional BUFFER)
// Mark BUFFER as modified, or as unmodified if FLAG is nil.
// Return FLAG.
Lisp_Object set_buffer_modified_p(Lisp_Object flag, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    if (b->file_truename != nil && (flag != nil) != is_modified(b))
        change_file_lock(b, flag != nil);
    if (!b->live())
        return flag;
    int count = ++b->text->modify_count;
    b->text->save_count = flag == nil ? count : 0;
    mark_changed_everywhere(change_kind::modeline);
    return flag;
}

// (buffer-modified-tick &optional BUFFER)
// Return a number that increases with each change of BUFFER.
static Lisp_Object buffer_modified_tick(Lisp_Object buffer)
{
    return box_int(buffer_from_arg(buffer, false)->text->modify_count);
}

// (buffer-disable-undo &optional BUFFER)
// Stop recording undo information in BUFFER, and forget what was recorded.
static Lisp_Object buffer_disable_undo(Lisp_Object buffer)
{
    buffer_from_arg(buffer, true)->undo_list = t;
    return nil;
}

// (buffer-enable-undo &optional BUFFER)
// Start recording undo information in BUFFER.
static Lisp_Object buffer_enable_undo(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    if (b->undo_list == t)
        b->undo_list = nil;
    return nil;
}

// ---- Files

static Lisp_Object truename_of(Lisp_Object name)
{
    Lisp_Object truename = call_lisp_1(symbols.file_truename, name);
    if (truename != nil)
        return truename;
    // The file may not exist yet.
    Lisp_Object directory = file_name_directory(name);
    gc_protect guard(name, directory);
    truename = call_lisp_1(symbols.file_truename, directory);
    return expand_file_name(file_name_nondirectory(name), truename == nil ? directory : truename);
}

// (get-file-buffer FILENAME)
// Return the buffer that visits the file FILENAME, or nil.
// See `find-file-compare-truenames' for files with several names.
static Lisp_Object get_file_buffer(Lisp_Object name)
{
    check_string(name);
    name = expand_file_name(name);
    gc_protect guard(name);
    Lisp_Object handler = find_file_name_handler(name, symbols.get_file_buffer);
    if (handler != nil)
        return call_lisp_2(handler, symbols.get_file_buffer, name);
    if (compare_truenames || use_truenames)
        name = truename_of(name);
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object object = cdr_of(car_of(tail));
        const buffer* b = as<buffer>(object);
        Lisp_Object visited = compare_truenames ? b->file_truename : b->file_name;
        if (is_string(b->file_name) && is_string(visited) && string_equal(visited, name) != nil)
            return object;
    }
    return nil;
}

// (rename-buffer NEWNAME &optional UNIQUE)
// Change the name of the current buffer to NEWNAME.
// If another buffer has that name, signal an error, or if UNIQUE is non-nil,
// use a similar name. Return the new name.
static Lisp_Object rename_buffer(Lisp_Object name, Lisp_Object unique)
{
    buffer* b = current_buffer_record;
    check_string(name);
    if (as_string(name).size == 0)
        signal_error_formatted("Empty string is invalid as a buffer name");
    Lisp_Object taken = lookup_buffer(name, false);
    if (taken != nil && unique == nil) {
        if (taken == to_lisp(b))
            return b->name;
        signal_error_formatted("Buffer name \"%s\" is in use", as_string(name).data);
    }
    if (taken != nil)
        name = generate_new_buffer_name(name, b->name);
    b->name = name;
    mark_changed_everywhere(change_kind::modeline);
    // Change the element itself, because the buffer lists of frames contain it too.
    car_of(rassq_unchecked(to_lisp(b), buffer_name_list)) = name;
    if (b->file_name == nil && b->auto_save_file_name != nil)
        call_lisp_0(symbols.rename_auto_save_file);
    return b->name;
}

// ---- The order of buffers

static Lisp_Object buffers_of_frame(Lisp_Object frame)
{
    if (frame == t || (frame == nil && selected_frame() == nil))
        return buffer_name_list;
    return frame_buffer_list(resolve_frame_arg(frame));
}

// (buffer-list &optional FRAME)
// Return a list of all live buffers, the most recently used in FRAME first.
// If FRAME is t, order them by their last use in any frame.
static Lisp_Object buffer_list(Lisp_Object frame)
{
    Lisp_Object result = nil;
    for (Lisp_Object tail = buffers_of_frame(frame); is_cons(tail); tail = cdr_of(tail))
        result = cons(cdr_of(car_of(tail)), result);
    return nreverse(result);
}

// (other-buffer &optional BUFFER FRAME VISIBLE-OK)
// Return the most recently used buffer in FRAME, except BUFFER.
// Ignore buffers whose names begin with a space, and those that FRAME's
// `buffer-predicate' rejects. Unless VISIBLE-OK is non-nil, prefer buffers that
// no window in FRAME shows. If there is no other buffer, return the buffer
// *scratch*.
Lisp_Object other_buffer(Lisp_Object buffer, Lisp_Object frame, Lisp_Object visible_ok)
{
    Lisp_Object predicate =
        is_frame(frame) ? frame_buffer_predicate(resolve_frame_arg(frame)) : nil;
    // Use a copy, since the predicate may change the list of buffers.
    Lisp_Object candidates = buffer_list(frame), shown = nil;
    gc_protect guard(candidates, shown);
    for (; candidates != nil; candidates = cdr_of(candidates)) {
        Lisp_Object candidate = car_of(candidates);
        auto usable = [&] {
            Lisp_Object name = as<::buffer>(candidate)->name;
            return name != nil && as_string(name).data[0] != ' ';
        };
        if (candidate == buffer || !usable())
            continue;
        if (predicate != nil && (call_lisp_1(predicate, candidate) == nil || !usable()))
            continue;
        if (visible_ok != nil || get_buffer_window(candidate, frame, nil) == nil)
            return candidate;
        if (shown == nil)
            shown = candidate;
    }
    return shown != nil ? shown : get_buffer_create(string_from_zstring("*scratch*"));
}

// Moves the element for BUFFER in front of the element for BEFORE, or to the end of LIST if BEFORE is nil.
static void move_before(Lisp_Object* list, Lisp_Object buffer, Lisp_Object before)
{
    Lisp_Object entry = rassq_unchecked(buffer, *list);
    if (entry == nil)
        return;
    *list = delq_unchecked(entry, *list);
    Lisp_Object* place = list;
    while (*place != nil && cdr_of(car_of(*place)) != before)
        place = &cdr_of(*place);
    *place = cons(entry, *place);
}

static void move_to_front(Lisp_Object* list, Lisp_Object buffer)
{
    Lisp_Object entry = rassq_unchecked(buffer, *list);
    if (entry != nil)
        *list = cons(entry, delq_unchecked(entry, *list));
}

// (record-buffer BUFFER)
// Make BUFFER the most recently used one in the selected frame.
Lisp_Object record_buffer(Lisp_Object buffer)
{
    frame* selected = selected_frame_or_error();
    move_to_front(&buffer_name_list, buffer);
    move_to_front(&frame_buffer_list(selected), buffer);
    return nil;
}

// (bury-buffer &optional BUFFER BEFORE)
// Move BUFFER to the end of the list of buffers, so that it is suggested last.
// If BEFORE is non-nil, move BUFFER before that buffer. If BUFFER is nil, bury
// the current buffer and show another one in its window.
static Lisp_Object bury_buffer(Lisp_Object buffer, Lisp_Object before)
{
    Lisp_Object buried = to_lisp(buffer_from_arg(buffer, true));
    gc_protect guard(buried);
    if (buffer == nil)
        call_lisp_2(symbols.switch_to_buffer, other_buffer(buried, nil, nil), nil);
    if (before != nil)
        before = lookup_buffer(before, true);
    if (before == buried)
        signal_error_formatted("Cannot place a buffer before itself");
    move_before(&buffer_name_list, buried, before);
    if (selected_frame() != nil)
        move_before(&frame_buffer_list(selected_frame_or_error()), buried, before);
    return nil;
}

// (set-buffer-major-mode BUFFER)
// Switch BUFFER to the major mode for new buffers, `default-major-mode'.
static Lisp_Object set_buffer_major_mode(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    Lisp_Object mode = default_value(symbols.major_mode),
                current = current_buffer_record->major_mode;
    if (mode == nil && get(current, symbols.mode_class, nil) == nil)
        mode = current;
    if (mode != nil && mode != symbols.fundamental_mode)
        call_lisp_in_buffer(b, 1, &mode);
    return nil;
}

// (erase-buffer &optional BUFFER)
// Delete the whole text of BUFFER, and cancel any narrowing.
Lisp_Object erase_buffer(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    widen_buffer(b, to_lisp(b) == echo_area_buffer);
    delete_text_range(b, 1, b->text->end_char, 0);
    if (!b->live())
        return nil;
    b->window_start_memo = 1;
    // Auto-saving should not warn that an erased buffer has shrunk.
    b->saved_size = box_int(0);
    zquill_region_stays = false;
    return nil;
}

constinit primitive buffer_list_primitives[] = {
    {"bufferp", bufferp},
    {"buffer-live-p", buffer_live_p},
    {"buffer-list", buffer_list, required(0)},
    {"decode-buffer", decode_buffer},
    {"get-buffer", get_buffer},
    {"get-file-buffer", get_file_buffer},
    {"get-buffer-create", get_buffer_create},
    {"make-indirect-buffer", make_indirect_buffer,
     interactive("bMake indirect buffer (to buffer): \nBName of indirect buffer")},
    {"generate-new-buffer-name", generate_new_buffer_name, required(1)},
    {"buffer-name", buffer_name, required(0)},
    {"buffer-file-name", buffer_file_name, required(0)},
    {"buffer-base-buffer", buffer_base_buffer, required(0)},
    {"buffer-indirect-children", buffer_indirect_children, required(0)},
    {"buffer-dedicated-frame", buffer_dedicated_frame, required(0)},
    {"set-buffer-dedicated-frame", set_buffer_dedicated_frame},
    {"buffer-modified-p", buffer_modified_p, required(0)},
    {"set-buffer-modified-p", set_buffer_modified_p, required(1)},
    {"buffer-modified-tick", buffer_modified_tick, required(0)},
    {"rename-buffer", rename_buffer, required(1), interactive("sRename buffer (to new name): \nP")},
    {"other-buffer", other_buffer, required(0)},
    {"buffer-disable-undo", buffer_disable_undo, required(0), interactive("")},
    {"buffer-enable-undo", buffer_enable_undo, required(0), interactive("")},
    {"record-buffer", record_buffer},
    {"set-buffer-major-mode", set_buffer_major_mode},
    {"current-buffer", current_buffer},
    {"set-buffer", set_buffer},
    {"bury-buffer", bury_buffer, required(0), interactive("")},
    {"erase-buffer", erase_buffer, required(0), interactive("*")},
};

constinit forwarded_variable buffer_list_variables[] = {
    // *Non-nil means that `get-file-buffer' follows symbolic links in all names it compares.
    {"find-file-compare-truenames", compare_truenames},
    // *Non-nil means that `get-file-buffer' follows symbolic links in its argument.
    {"find-file-use-truenames", use_truenames},
};

void define_buffer_list_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(buffer_list_primitives);
}

void define_buffer_list_variables()
{
    compare_truenames = use_truenames = false;
    define_forwarded_variables(buffer_list_variables);
}
