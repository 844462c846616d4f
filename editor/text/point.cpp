// Point, the mark, the limits of the accessible region, and the characters next to a position.

#include "core/allocate.hpp"
#include "core/errors.hpp"
#include "lisp/calls.hpp"
#include "text/buffer.hpp"
#include "text/excursions.hpp"
#include "text/marker.hpp"
#include "text/positions.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"

#include <algorithm>

bool zquill_regions, zquill_region_active_p, zquill_region_stays, atomic_extent_goto_char_p;

static constinit struct {
    symbol_global zquill_update_region{"zquill-update-region"},
        zquill_deactivate_region{"zquill-deactivate-region"},
        zquill_region_buffer{"zquill-region-buffer"};
} symbols;

// ---- Point

// (point &optional BUFFER)
// Return the position of point in BUFFER.
static Lisp_Object point(Lisp_Object buffer)
{
    return box_int(buffer_from_arg(buffer, true)->point_char);
}

// (point-marker &optional DONT-COPY-P BUFFER)
// Return a new marker at point of BUFFER.
// If DONT-COPY-P is non-nil, return the marker that always stays at point.
static Lisp_Object point_marker(Lisp_Object dont_copy, Lisp_Object buffer)
{
    Lisp_Object marker = buffer_from_arg(buffer, true)->point_marker;
    return dont_copy != nil ? marker : copy_marker(marker, nil);
}

// (goto-char POSITION &optional BUFFER)
// Move point to POSITION, an integer or a marker.
// If POSITION is outside the accessible region, move point to the nearest limit of that region.
// Return POSITION.
Lisp_Object goto_char(Lisp_Object position, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    move_buffer_point(b, buffer_pos_from_arg(b, position, position_clamp));
    atomic_extent_goto_char_p = true;
    return position;
}

// ---- The region

static Lisp_Object region_end_position(Lisp_Object buffer, bool first)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    Lisp_Object mark = marker_position(b->mark);
    if (mark == nil)
        signal_error_formatted("There is no region now");
    int position = unbox_int(mark);
    return box_int(first ? std::min(position, b->point_char) : std::max(position, b->point_char));
}

// (region-beginning &optional BUFFER)
// Return the position of point or the mark, whichever is smaller.
static Lisp_Object region_beginning(Lisp_Object buffer)
{
    return region_end_position(buffer, true);
}

// (region-end &optional BUFFER)
// Return the position of point or the mark, whichever is larger.
static Lisp_Object region_end(Lisp_Object buffer)
{
    return region_end_position(buffer, false);
}

// (mark-marker &optional INACTIVE-P BUFFER)
// Return the marker that is the mark of BUFFER.
// If `zquill-regions' is non-nil and the region is not active, return nil
// unless INACTIVE-P is non-nil.
static Lisp_Object mark_marker(Lisp_Object inactive, Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return !zquill_regions || zquill_region_active_p || inactive != nil ? b->mark : nil;
}

void region_update_if_active()
{
    if (zquill_region_active_p)
        call_lisp_0(symbols.zquill_update_region);
}

void region_deactivate_if_active()
{
    if (zquill_region_active_p)
        call_lisp_0(symbols.zquill_deactivate_region);
}

Lisp_Object region_buffer_if_active()
{
    return zquill_region_active_p ? call_lisp_0(symbols.zquill_region_buffer) : nil;
}

// ---- Limits

// (buffer-size &optional BUFFER)
// Return the number of characters in BUFFER, whether accessible or not.
static Lisp_Object buffer_size(Lisp_Object buffer)
{
    return box_int(buffer_from_arg(buffer, true)->text->end_char - 1);
}

// (point-min &optional BUFFER)
// Return the first accessible position of BUFFER.
static Lisp_Object point_min(Lisp_Object buffer)
{
    return box_int(buffer_from_arg(buffer, true)->begv_char);
}

// (point-max &optional BUFFER)
// Return the last accessible position of BUFFER.
static Lisp_Object point_max(Lisp_Object buffer)
{
    return box_int(buffer_from_arg(buffer, true)->zv_char);
}

static Lisp_Object marker_at(const buffer* b, int position)
{
    return set_marker(make_marker(), box_int(position), to_lisp(b));
}

// (point-min-marker &optional BUFFER)
// Return a new marker at the first accessible position of BUFFER.
static Lisp_Object point_min_marker(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return marker_at(b, b->begv_char);
}

// (point-max-marker &optional BUFFER)
// Return a new marker at the last accessible position of BUFFER.
static Lisp_Object point_max_marker(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return marker_at(b, b->zv_char);
}

// ---- Characters at a position

static int byte_at(const buffer* b, int position)
{
    return b->begv_char <= position && position < b->zv_char ? text_byte(b, position) : -1;
}

static Lisp_Object boxed_byte(int byte, Lisp_Object without)
{
    return byte < 0 ? without : box_int(byte);
}

bool pos_at_line_start(const buffer* b, int position)
{
    return position <= b->begv_char || text_byte(b, position - 1) == '\n';
}

// (following-char &optional BUFFER)
// Return the character after point, or 0 at the end of the accessible region.
static Lisp_Object following_char(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return boxed_byte(byte_at(b, b->point_char), box_int(0));
}

// (preceding-char &optional BUFFER)
// Return the character before point, or 0 at the beginning of the accessible region.
static Lisp_Object preceding_char(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return boxed_byte(byte_at(b, b->point_char - 1), box_int(0));
}

// (bobp &optional BUFFER)
// Return t if point is at the beginning of the accessible region.
static Lisp_Object bobp(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return box_bool(b->point_char == b->begv_char);
}

// (eobp &optional BUFFER)
// Return t if point is at the end of the accessible region.
static Lisp_Object eobp(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return box_bool(b->point_char == b->zv_char);
}

// (bolp &optional BUFFER)
// Return t if point is at the beginning of a line or of the accessible region.
static Lisp_Object bolp(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return box_bool(pos_at_line_start(b, b->point_char));
}

// (eolp &optional BUFFER)
// Return t if point is at the end of a line or of the accessible region.
static Lisp_Object eolp(Lisp_Object buffer)
{
    const ::buffer* b = buffer_from_arg(buffer, true);
    return box_bool(b->point_char == b->zv_char || text_byte(b, b->point_char) == '\n');
}

static int position_or_point(buffer* b, Lisp_Object position)
{
    return position == nil ? b->point_char
                           : buffer_pos_from_arg(b, position, position_outside_is_minus_1);
}

// (char-after &optional POS BUFFER)
// Return the character at POS (default: point), or nil if there is none.
static Lisp_Object char_after(Lisp_Object position, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    return boxed_byte(byte_at(b, position_or_point(b, position)), nil);
}

// (char-before &optional POS BUFFER)
// Return the character before POS (default: point), or nil if there is none.
static Lisp_Object char_before(Lisp_Object position, Lisp_Object buffer)
{
    ::buffer* b = buffer_from_arg(buffer, true);
    return boxed_byte(byte_at(b, position_or_point(b, position) - 1), nil);
}

// ---- Start-up

constinit primitive point_primitives[] = {
    {"point", point, required(0)},
    {"point-marker", point_marker, required(0)},
    {"goto-char", goto_char, required(1), interactive("NGoto char: ")},
    {"region-beginning", region_beginning, required(0)},
    {"region-end", region_end, required(0)},
    {"mark-marker", mark_marker, required(0)},
    {"buffer-size", buffer_size, required(0)},
    {"point-min", point_min, required(0)},
    {"point-max", point_max, required(0)},
    {"point-min-marker", point_min_marker, required(0)},
    {"point-max-marker", point_max_marker, required(0)},
    {"following-char", following_char, required(0)},
    {"preceding-char", preceding_char, required(0)},
    {"bobp", bobp, required(0)},
    {"eobp", eobp, required(0)},
    {"bolp", bolp, required(0)},
    {"eolp", eolp, required(0)},
    {"char-after", char_after, required(0)},
    {"char-before", char_before, required(0)},
};

constinit forwarded_variable point_variables[] = {
    // *Non-nil means that the region is highlighted while it is active.
    // Commands on the region may then refuse to work on an inactive one.
    {"zquill-regions", zquill_regions},
    // Non-nil while the region is active.
    {"zquill-region-active-p", zquill_region_active_p},
    // Non-nil means that the running command leaves the region active.
    {"zquill-region-stays", zquill_region_stays},
    // Set to t whenever `goto-char' moves point.
    {"atomic-extent-goto-char-p", atomic_extent_goto_char_p},
};

void register_symbols_editing()
{
    define_symbol_globals(symbols);
    define_primitives(point_primitives);
    define_excursion_primitives();
    define_insertion_primitives();
    define_letter_primitives();
    define_region_change_primitives();
    define_text_comparison_primitives();
}

void register_variables_editing()
{
    zquill_regions = true;
    zquill_region_active_p = zquill_region_stays = atomic_extent_goto_char_p = false;
    define_forwarded_variables(point_variables);
    define_letter_variables();
}
