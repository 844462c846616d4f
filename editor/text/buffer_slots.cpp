// The slots of a buffer: their behaviour as variables, and their defaults.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "core/property_lists.hpp"
#include "core/pure_space.hpp"
#include "core/services.hpp"
#include "core/symbols.hpp"
#include "core/variables.hpp"
#include "lisp/bindings.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/case_tables.hpp"
#include "text/columns.hpp"
#include "text/start_up_steps.hpp"
#include "text/syntax.hpp"

#include <iterator>

buffer* buffer_default_template;
buffer* buffer_slot_symbols;
slot_family buffer_slot_family;

static Lisp_Object change_major_mode_hook;

static constinit struct {
    symbol_global permanent_local{"permanent-local"},
        change_major_mode_hook{"change-major-mode-hook"}, fundamental_mode{"fundamental-mode"};
} symbols;

// ---- Modes

// With `follows_default', a buffer has the default value until the variable is set there, and again after a change of
// the major mode.
constexpr int follows_default = 1;
constexpr int own = 0;            // each buffer has its own value; changing the major mode keeps it
constexpr int of_major_mode = -1; // like `own', but changing the major mode resets the value
constexpr int internal = -2;      // not a variable, never reset
constexpr int by_function = -3;   // not a variable, reset by kill-all-local-variables

struct slot_mode {
    Lisp_Object buffer_slots::* slot;
    int mode;
};

constexpr slot_mode slot_modes[] = {
    {&buffer_slots::name, internal},
    {&buffer_slots::file_name, own},
    {&buffer_slots::directory, own},
    {&buffer_slots::backed_up, own},
    {&buffer_slots::saved_size, own},
    {&buffer_slots::auto_save_file_name, own},
    {&buffer_slots::read_only, own},
    {&buffer_slots::mark, internal},
    {&buffer_slots::local_variables, internal},
    {&buffer_slots::major_mode, of_major_mode},
    {&buffer_slots::mode_name, of_major_mode},
    {&buffer_slots::modeline_format, follows_default},
    {&buffer_slots::local_keymap, by_function},
    {&buffer_slots::abbrev_table, follows_default},
    {&buffer_slots::syntax_table, by_function},
    {&buffer_slots::case_fold_search, follows_default},
    {&buffer_slots::tab_width, follows_default},
    {&buffer_slots::fill_column, follows_default},
    {&buffer_slots::left_margin, follows_default},
    {&buffer_slots::auto_fill_function, follows_default},
    {&buffer_slots::file_type, follows_default},
    {&buffer_slots::case_down_table, by_function},
    {&buffer_slots::case_up_table, by_function},
    {&buffer_slots::case_canonical_table, by_function},
    {&buffer_slots::case_equivalence_table, by_function},
    {&buffer_slots::truncate_lines, follows_default},
    {&buffer_slots::ctl_arrow, follows_default},
    {&buffer_slots::selective_display, follows_default},
    {&buffer_slots::selective_display_ellipses, follows_default},
    {&buffer_slots::overwrite_mode, follows_default},
    {&buffer_slots::abbrev_mode, follows_default},
    {&buffer_slots::undo_list, own},
    {&buffer_slots::dedicated_frame, internal},
    {&buffer_slots::file_format, of_major_mode},
    {&buffer_slots::point_marker, internal},
    {&buffer_slots::point_before_scroll, of_major_mode},
    {&buffer_slots::file_truename, own},
    {&buffer_slots::invisibility_spec, of_major_mode},
    {&buffer_slots::generated_modeline_string, own},
    {&buffer_slots::modeline_extent_cache, internal},
};
static_assert(std::size(slot_modes) == buffer_slot_count);

constinit buffer buffer_local_slot_modes = [] {
    buffer modes{};
    int local_flag = 1;
    for (const slot_mode& row : slot_modes) {
        modes.*row.slot = box_int(row.mode == follows_default ? local_flag : row.mode);
        if (row.mode == follows_default)
            local_flag *= 2;
    }
    return modes;
}();

// ---- Variables

static void note_column_change(Lisp_Object symbol, Lisp_Object* value, Lisp_Object in, int flags)
{
    invalidate_column_cache();
    mark_clip_changed_everywhere(symbol, value, in, flags);
}

static constexpr auto in_buffer = value_kind::current_buffer;
static constexpr auto in_defaults = value_kind::default_buffer;
static constexpr buffer& slots = buffer_local_slot_modes;

constinit forwarded_variable buffer_slot_variables[] = {
    // The absolute name of the file that this buffer visits, or nil.
    {"buffer-file-name", in_buffer, &slots.file_name},
    // The directory for relative file names in this buffer.
    // It ends with a slash.
    {"default-directory", in_buffer, &slots.directory},
    // Non-nil if the visited file has already been backed up.
    {"buffer-backed-up", in_buffer, &slots.backed_up},
    // The length of the text when it was last read, saved or auto-saved.
    // -1 means that auto-saving was turned off, or that a lot of text was deleted. In
    // the second case, the next auto-save writes to another file.
    {"buffer-saved-size", in_buffer, &slots.saved_size},
    // The name of the file for auto-saving this buffer, or nil.
    {"buffer-auto-save-file-name", in_buffer, &slots.auto_save_file_name},
    // Non-nil means that the text of this buffer cannot be changed.
    {"buffer-read-only", in_buffer, &slots.read_only},
    // The function for this buffer's major mode.
    {"major-mode", in_buffer, &slots.major_mode},
    // The name of this buffer's major mode, for the modeline.
    {"mode-name", in_buffer, &slots.mode_name},
    // The format of the modeline.
    // A string is shown with its %-constructs replaced; a symbol is replaced by its
    // value. A list that begins with a string or a list shows all its elements.
    // Other lists have these forms:
    //  (SYMBOL THEN ELSE)  shows THEN if the value of SYMBOL is non-nil, else ELSE.
    //  (WIDTH . FORMAT)    shows FORMAT, and fills it with blanks up to WIDTH columns.
    //                      If WIDTH is negative, shows at most -WIDTH columns.
    //  (EXTENT . FORMAT)   shows FORMAT with the properties of EXTENT.
    {"modeline-format", in_buffer, &slots.modeline_format},
    // The abbrevs of this buffer's major mode, or nil.
    {"local-abbrev-table", in_buffer, &slots.abbrev_table},
    // *Non-nil means that searches ignore case.
    {"case-fold-search", in_buffer, &slots.case_fold_search},
    // *The distance between tab stops, in columns.
    {"tab-width", in_buffer, &slots.tab_width, note_column_change},
    // *The column at which filling breaks lines.
    {"fill-column", in_buffer, &slots.fill_column},
    // *The column at which filled lines start.
    {"left-margin", in_buffer, &slots.left_margin},
    // A function to call when a space or a newline is typed, or nil.
    {"auto-fill-function", in_buffer, &slots.auto_fill_function},
    // The type of the visited file: nil for text, t for binary data.
    {"buffer-file-type", in_buffer, &slots.file_type},
    // *Non-nil truncates long lines at the edge of the window instead of continuing them.
    {"truncate-lines", in_buffer, &slots.truncate_lines, mark_clip_changed_everywhere},
    // *Non-nil shows control characters as ^X, nil as backslash and octal digits.
    {"ctl-arrow", in_buffer, &slots.ctl_arrow, mark_clip_changed_everywhere},
    // *An integer N hides lines that are indented by N columns or more.
    // t hides the rest of each line after a carriage return.
    {"selective-display", in_buffer, &slots.selective_display, note_column_change},
    // *Non-nil shows an ellipsis where selective display hides text.
    {"selective-display-ellipses", in_buffer, &slots.selective_display_ellipses,
     mark_clip_changed_everywhere},
    // *Non-nil means that typed characters replace existing text.
    {"overwrite-mode", in_buffer, &slots.overwrite_mode},
    // *Non-nil means that abbrevs expand as they are typed.
    {"abbrev-mode", in_buffer, &slots.abbrev_mode},
    // The changes that can be undone in this buffer, newest first.
    // If the value is t, no changes are recorded. The entry nil separates the changes of
    // two commands. The other entries are:
    //  (START . END)       Text was inserted there.
    //  (TEXT . POSITION)   TEXT was deleted there. POSITION is negative if point was at
    //                      the end of TEXT.
    //  POSITION            Point was there.
    //  (t HIGH . LOW)      The buffer was unmodified. HIGH and LOW are the time of the
    //                      visited file.
    //  EXTENT              EXTENT was attached.
    //  (EXTENT START END)  EXTENT was detached from there.
    {"buffer-undo-list", in_buffer, &slots.undo_list},
    // The formats in which the visited file is saved.
    {"buffer-file-format", in_buffer, &slots.file_format},
    // Where point was before scrolling moved it, or nil. A click with Shift selects from there.
    // Each typed key and each change of the text sets this to nil.
    {"point-before-scroll", in_buffer, &slots.point_before_scroll},
    // The visited file's name without symbolic links, or nil.
    {"buffer-file-truename", in_buffer, &slots.file_truename},
    // Determines which `invisible' properties hide text; t means every non-nil value.
    // Otherwise it is a list of values. For an element (VALUE . t), an ellipsis
    // replaces the hidden text.
    {"buffer-invisibility-spec", in_buffer, &slots.invisibility_spec, mark_clip_changed_everywhere},
    // The text of the modeline when it was last displayed.
    {"generated-modeline-string", value_kind::const_current_buffer,
     &slots.generated_modeline_string},

    // The value of `modeline-format' for buffers without a value of their own.
    {"default-modeline-format", in_defaults, &slots.modeline_format},
    // *The value of `abbrev-mode' for buffers without a value of their own.
    {"default-abbrev-mode", in_defaults, &slots.abbrev_mode},
    // *The value of `ctl-arrow' for buffers without a value of their own.
    {"default-ctl-arrow", in_defaults, &slots.ctl_arrow, mark_clip_changed_everywhere},
    // *The value of `truncate-lines' for buffers without a value of their own.
    {"default-truncate-lines", in_defaults, &slots.truncate_lines, mark_clip_changed_everywhere},
    // *The value of `fill-column' for buffers without a value of their own.
    {"default-fill-column", in_defaults, &slots.fill_column},
    // *The value of `left-margin' for buffers without a value of their own.
    {"default-left-margin", in_defaults, &slots.left_margin},
    // *The value of `tab-width' for buffers without a value of their own.
    {"default-tab-width", in_defaults, &slots.tab_width, note_column_change},
    // *The value of `case-fold-search' for buffers without a value of their own.
    {"default-case-fold-search", in_defaults, &slots.case_fold_search},
    // The value of `buffer-file-type' for buffers without a value of their own.
    {"default-buffer-file-type", in_defaults, &slots.file_type},
    // *The major mode for new buffers; nil means the current buffer's major mode.
    {"default-major-mode", in_defaults, &slots.major_mode},
    // The abbrevs for buffers without a table of their own.
    {"fundamental-mode-abbrev-table", in_defaults, &slots.abbrev_table},
};

// ---- All slots of a buffer

static Lisp_Object* first_slot(buffer* b)
{
    return &static_cast<buffer_slots*>(b)->name;
}

struct slot_view {
    int mode;
    Lisp_Object symbol, &value, default_value;
};

template <class Function> static void for_each_slot(buffer* b, Function function)
{
    for (int i = 0; i < buffer_slot_count; ++i)
        function(slot_view{unbox_int(first_slot(&buffer_local_slot_modes)[i]),
                           first_slot(buffer_slot_symbols)[i], first_slot(b)[i],
                           first_slot(buffer_default_template)[i]});
}

void fill_buffer_slots(buffer* b, Lisp_Object value)
{
    char* fields = reinterpret_cast<char*>(b) + sizeof(lcrecord_head);
    std::memset(fields, 0, sizeof(buffer) - sizeof(lcrecord_head));
    std::fill_n(first_slot(b), buffer_slot_count, value);
}

void reset_buffer_local_slots(buffer* b, bool all)
{
    b->local_flags = 0;
    for_each_slot(b, [&](slot_view slot) {
        if (slot.mode != own && slot.mode != internal &&
            (all || get(slot.symbol, symbols.permanent_local, nil) == nil))
            slot.value = slot.default_value;
    });
}

// (kill-all-local-variables)
// Reset the current buffer's variables to their default values.
// Variables such as `buffer-file-name' keep their values. So do variables whose
// symbol has a non-nil `permanent-local' property. Every major mode calls this first.
static Lisp_Object kill_all_local_variables()
{
    buffer* b = current_buffer_record;
    // Opening any file runs this hook, and so does the minibuffer: an endless hook would lock users out.
    Lisp_Object hook = symbols.change_major_mode_hook;
    int depth = binding_depth();
    watch_for_endless_hook(hook);
    run_hook_dropping_mistakes(1, &hook, hook_mode::all, true);
    unwind_to_depth(depth);
    if (!b->live())
        return nil;
    make_buffer_current(b);
    reset_buffer_local_slots(b, false);
    invalidate_column_cache();
    kill_buffer_local_bindings(b);
    remove_buffer_specifications(to_lisp(b));
    mark_changed_everywhere(change_kind::clip);
    mark_changed_everywhere(change_kind::modeline);
    return nil;
}

// (buffer-local-variables &optional BUFFER)
// Return an alist of the variables that are local in BUFFER, with their values.
// For a variable that is void there, the element is its symbol.
static Lisp_Object buffer_local_variables(Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, false);
    Lisp_Object result = nil;
    for (Lisp_Object tail = b->local_variables; is_cons(tail); tail = cdr_of(tail)) {
        Lisp_Object symbol = car_of(car_of(tail));
        Lisp_Object value = symbol_value_seen_from_buffer(symbol, to_lisp(b));
        result = cons(value == unbound_marker ? symbol : cons(symbol, value), result);
    }
    for_each_slot(b, [&](slot_view slot) {
        if (slot.mode == own || slot.mode == of_major_mode ||
            (slot.mode > 0 && b->local_flags & slot.mode))
            result = cons(cons(slot.symbol, slot.value), result);
    });
    return result;
}

// ---- Start-up

// These roots protect buffer_default_template and buffer_slot_symbols from the collector.
static Lisp_Object default_template, slot_symbols;

static buffer* new_template(Lisp_Object* root)
{
    buffer* b = new_lcrecord_of<buffer>();
    fill_buffer_slots(b, nil);
    b->text = &b->own_text;
    *root = to_lisp(b);
    register_static_root(root);
    return b;
}

static void set_defaults(buffer& defaults)
{
    defaults.saved_size = box_int(0);
    defaults.major_mode = symbols.fundamental_mode;
    defaults.mode_name = purecopy(string_from_zstring("Fundamental"));
    defaults.modeline_format = purecopy(string_from_zstring("%-"));
    defaults.syntax_table = standard_syntax_table;
    defaults.case_fold_search = t;
    defaults.tab_width = box_int(8);
    defaults.fill_column = box_int(70);
    defaults.left_margin = box_int(0);
    defaults.case_down_table = standard_down_table;
    defaults.case_up_table = standard_up_table;
    defaults.case_canonical_table = standard_canonical_table;
    defaults.case_equivalence_table = standard_equivalence_table;
    defaults.ctl_arrow = t;
    defaults.selective_display_ellipses = t;
    defaults.invisibility_spec = t;
    defaults.autosave_failure_time = -1;
}

static void for_each_live_buffer(void (*function)(void* record, void* data), void* data)
{
    for (Lisp_Object tail = buffer_name_list; is_cons(tail); tail = cdr_of(tail))
        function(as<buffer>(cdr_of(car_of(tail))), data);
}

void define_buffer_slot_variables()
{
    buffer_default_template = new_template(&default_template);
    buffer_slot_symbols = new_template(&slot_symbols);
    set_defaults(*buffer_default_template);

    buffer* modes = &buffer_local_slot_modes;
    int flags_offset =
        int(reinterpret_cast<char*>(&modes->local_flags) - reinterpret_cast<char*>(modes));
    buffer_slot_family = {modes, buffer_default_template, flags_offset, for_each_live_buffer};

    define_forwarded_variables(buffer_slot_variables);
    for (const forwarded_variable& row : buffer_slot_variables)
        if (row.record.kind != in_defaults)
            buffer_slot_family.slot_in(buffer_slot_symbols, row.record.target) =
                intern_zstring(row.name);
    for_each_slot(buffer_slot_symbols, [](slot_view slot) {
        lisp_assert((slot.symbol == nil) == (slot.mode == internal || slot.mode == by_function));
    });
}

constinit primitive buffer_slot_primitives[] = {
    {"buffer-local-variables", buffer_local_variables, required(0)},
    {"kill-all-local-variables", kill_all_local_variables},
};

constinit forwarded_variable buffer_slot_hooks[] = {
    // Functions to call before the current buffer's local variables are reset for a new major mode.
    {"change-major-mode-hook", change_major_mode_hook},
};

void define_buffer_slot_primitives()
{
    define_symbol_globals(symbols);
    define_primitives(buffer_slot_primitives);
}

void define_buffer_slot_hooks()
{
    change_major_mode_hook = nil;
    define_forwarded_variables(buffer_slot_hooks);
}
