// Draws text and the text cursor on X displays. Consecutive text in one face is drawn together.

#include "x11/x_output.hpp"

#include "core/start_up.hpp"
#include "core/variables.hpp"
#include "display/redisplay.hpp"
#include "lisp/printer.hpp"

#include "x11/x_gc_cache.hpp"
#include "x11/x_letters.hpp"

#include <algorithm>

// ---- Graphics contexts

static bool color_pixel(Lisp_Object color, unsigned long* pixel)
{
    if (is<color_instance>(color) && as<color_instance>(color)->console_data)
        *pixel = x_data(as<color_instance>(color))->color.pixel;
    else if (is_integer(color))
        *pixel = (unsigned long)unbox_int(color);
    else
        return false;
    return true;
}

unsigned long x_pixel_of_color(Lisp_Object color)
{
    unsigned long pixel = 0;
    color_pixel(color, &pixel);
    return pixel;
}

static XColor color_of(Lisp_Object color)
{
    if (is<color_instance>(color) && as<color_instance>(color)->console_data)
        return x_data(as<color_instance>(color))->color;
    XColor none{};
    none.pixel = x_pixel_of_color(color);
    return none;
}

const image_instance* x_background_pixmap(Lisp_Object instance)
{
    if (!is<image_instance>(instance))
        return nullptr;
    const image_instance* image = as<image_instance>(instance);
    return image->is_picture() && x_data(image) ? image : nullptr;
}

GC x_get_gc(const device* d, const x_gc_request& request)
{
    XGCValues values = blank_gc_values();
    values.clip_mask = None;
    values.clip_x_origin = values.clip_y_origin = 0;
    values.fill_style = FillSolid;
    unsigned long mask =
        GCFillStyle | GCGraphicsExposures | GCClipXOrigin | GCClipYOrigin | GCClipMask;
    if (request.font != nil) {
        values.font = x_data(as<font_instance>(request.font))->font->fid;
        mask |= GCFont;
    }
    if (color_pixel(request.foreground, &values.foreground)) {
        mask |= GCForeground;
    } else if (request.foreground != nil) {
        print_to_stderr("Help! x_get_gc got a bogus fg value! fg = ");
        debug_print_object(request.foreground);
    }
    if (color_pixel(request.background, &values.background))
        mask |= GCBackground;
    if (const image_instance* image = x_background_pixmap(request.background_pixmap)) {
        bool is_bitmap = image->pixmap.depth == 0;
        (is_bitmap ? values.stipple : values.tile) = x_data(image)->pixmap;
        values.fill_style = is_bitmap ? FillOpaqueStippled : FillTiled;
        mask |= is_bitmap ? GCStipple : GCTile;
    }
    return gc_cache_lookup(x_data(d)->gcs, values, mask);
}

// ---- The text cursor

static constinit struct {
    symbol_global bar_cursor{"bar-cursor"};
} symbols;

void define_x_output_symbols()
{
    define_symbol_globals(symbols);
}

x_cursor_look x_look_of_cursor(const window* w)
{
    Lisp_Object bar = symbol_value_seen_from_buffer(symbols.bar_cursor, w->shown_buffer);
    return {bar == nil ? 0
            : bar == t ? 1
                       : 2,
            device_of(frame_of(w))->focus_frame == w->owner_frame};
}

bool x_shows_text_cursor(window* w)
{
    return w->cached[window_value::text_cursor_visible_p] != nil;
}

// Return a copy, because looking up another face may move this one in the cache.
static face_cache_element cursor_face(window* w)
{
    return (*w->face_cache)[face_cache_index_for_face(w, text_cursor_face_object)];
}

void x_draw_text_cursor(window* w, int x, int y, int width, int height)
{
    x_cursor_look look = x_look_of_cursor(w);
    if (width <= 0 || height <= 0 || (look.bar > 0 && !look.focus))
        return;
    const frame* f = frame_of(w);
    GC gc = x_get_gc(device_of(f), {.foreground = cursor_face(w).background()});
    if (look.bar > 0)
        width = std::min(width, look.bar);
    if (look.focus)
        XFillRectangle(x_display(f), x_text_window(f), gc, x, y, unsigned(width), unsigned(height));
    else
        XDrawRectangle(x_display(f), x_text_window(f), gc, x, y, unsigned(width - 1),
                       unsigned(height - 1));
}

namespace {
struct line_painter {
    window* w;
    const screen_line& line;
    x_cursor_area cursor;
    int clip_start = 0;
    device* d = device_of(frame_of(w));
    Display* display = x_display(d);
    Window target = x_text_window(frame_of(w));
    int top = line.baseline_y - line.line_ascent;
    int bottom = line.baseline_y + line.line_descent - line.clipped_height;
    bool shows_cursor = x_shows_text_cursor(w);
    const screen_cell* under_cursor = cell_with_cursor(line);

    const face_cache_element& face(int index) const { return (*w->face_cache)[index]; }
    XRectangle area(int left, int right) const
    {
        return {short(left), short(top), (unsigned short)(right - left),
                (unsigned short)(bottom - top)};
    }

    void draw_string(const x_text& text, const face_cache_element& colors, int start, int end,
                     bool background) const;
    void draw_text(const x_text& text) const;
    void draw_blank(const screen_cell& cell) const;
    void draw_line_end(const screen_cell& cell) const;
    void draw_glyph(const screen_cell& cell) const;
};

// The rows of pixels that a cursor covers. A cursor that would reach below the line is moved up, and
// cut off if it is taller than the line.
struct cursor_band {
    int top, height;

    cursor_band(const line_painter& p, int ascent, int wanted)
        : top(p.line.baseline_y - ascent), height(wanted)
    {
        if (top + height > p.bottom) {
            top = std::max(p.top, p.bottom - height);
            height = p.bottom - top;
        }
    }
};

class scoped_clip {
    Display* display;
    GC gc;
    bool on;

public:
    scoped_clip(const line_painter& p, GC gc, bool on, int left, int right)
        : display(p.display), gc(gc), on(on)
    {
        if (!on)
            return;
        XRectangle area = p.area(left, right);
        XSetClipRectangles(display, gc, 0, 0, &area, 1, Unsorted);
    }
    ~scoped_clip()
    {
        if (on)
            XSetClipMask(display, gc, None);
    }
    scoped_clip(const scoped_clip&) = delete;
    scoped_clip& operator=(const scoped_clip&) = delete;
};
} // namespace

// ---- Runs of text

static const font_instance* font_of(const face_cache_element& face)
{
    bool usable = is<font_instance>(face.font_inst) && face.font_inst != null_font_instance &&
                  x_data(as<font_instance>(face.font_inst));
    return usable ? as<font_instance>(face.font_inst) : nullptr;
}

static void begin_string(x_string& string, const font_instance* font)
{
    string.begin(as<device>(font->instance_device), x_data(font)->font,
                 font->is_proportional ? 0 : font->width_px);
}

// Static, so that they keep their memory for the next text.
static constinit x_string drawn_string{}, measured_string{};

int x_measure_text(face_cache_element* face, const unsigned char* characters, int count)
{
    const font_instance* font = as<font_instance>(face->font_inst);
    if (!x_data(font)) // the display was lost before the font was loaded
        return count;
    auto* text = reinterpret_cast<const char*>(characters);
    if (count == 1)
        return font->is_proportional ? XTextWidth(x_data(font)->font, text, 1) : font->width_px;
    begin_string(measured_string, font);
    measured_string.add({text, size_t(count)});
    return measured_string.width();
}

x_string& x_string_in_face(const window* w, int face_index, std::string_view characters)
{
    if (const font_instance* font = font_of((*w->face_cache)[face_index])) {
        begin_string(drawn_string, font);
        drawn_string.add(characters);
    }
    return drawn_string;
}

static int font_number(const XFontStruct* font, Atom property, int otherwise)
{
    unsigned long value;
    return XGetFontProperty(const_cast<XFontStruct*>(font), property, &value) ? int(value)
                                                                              : otherwise;
}

// Underline text or strike it out, with a line whose top is at Y.
static void draw_rule(const line_painter& p, GC gc, int x, int width, int y, int thickness)
{
    thickness = std::min(thickness, p.bottom - y);
    if (thickness > 0)
        XFillRectangle(p.display, p.target, gc, x, y, unsigned(width), unsigned(thickness));
}

static void draw_attributes(const line_painter& p, const face_cache_element& face, GC gc, int x,
                            int width)
{
    const XFontStruct* font = x_data(as<font_instance>(face.font_inst))->font;
    int thickness = font_number(font, XA_UNDERLINE_THICKNESS, 1);
    if (face.has(attribute_underline)) {
        int position = font_number(font, XA_UNDERLINE_POSITION, 0);
        draw_rule(p, gc, x, width, p.line.baseline_y + position, thickness);
    }
    if (face.has(attribute_strikethru)) {
        int ascent = font_number(font, XA_STRIKEOUT_ASCENT, font->ascent);
        int descent = font_number(font, XA_STRIKEOUT_DESCENT, font->descent);
        int position = ascent - (ascent + descent) / 2 + 1;
        draw_rule(p, gc, x, width, p.line.baseline_y - position, thickness);
    }
}

// Draw the part of TEXT between the x coordinates START and END. The background is painted as high as the font.
void line_painter::draw_string(const x_text& text, const face_cache_element& colors, int start,
                               int end, bool background) const
{
    const face_cache_element& look = face(text.face_index);
    const font_instance* font = as<font_instance>(look.font_inst);
    int x = text.x - text.offset, width = text.string.width();
    if (background) {
        int from = std::max(start, x), to = std::min(end, x + width);
        auto paint = [&](int above, int below) {
            above = std::max(top, above);
            below = std::min(bottom, below);
            if (from < to && above < below)
                XFillRectangle(display, target, x_get_gc(d, {.foreground = colors.background()}),
                               from, above, unsigned(to - from), unsigned(below - above));
        };
        int above = line.baseline_y - font->ascent_px, below = line.baseline_y + font->descent_px;
        background = text.string.paints_background();
        if (background) { // draw() paints behind the text, so paint only above and below it
            paint(above, line.baseline_y - x_data(font)->font->ascent);
            paint(line.baseline_y + x_data(font)->font->descent, below);
        } else {
            paint(above, below);
        }
    }
    GC gc = x_get_gc(d, {look.font_inst, colors.foreground(), colors.background()});
    bool clipped = line.clipped_height > 0 || start > x || end < x + width;
    scoped_clip clip(*this, gc, clipped, start, end);
    text.string.draw(target, gc, color_of(colors.foreground()), x, line.baseline_y, background,
                     area(start, end));
    if (look.attribute_bits & (attribute_underline | attribute_strikethru))
        draw_attributes(*this, look, gc, x, width);
}

void line_painter::draw_text(const x_text& text) const
{
    int start = std::max(clip_start, text.x), end = text.x + text.width;
    face_cache_element look = face(text.face_index);
    const font_instance* font = font_of(look);
    if (start >= end || !font)
        return;

    // Whether the text covers the cursor, which must then be drawn again.
    bool crossed = shows_cursor && !text.under_cursor && cursor.width > 0 &&
                   start <= cursor.start && cursor.start < end;
    bool own = shows_cursor && text.under_cursor;
    x_cursor_look cursor_look{};
    face_cache_element cursor_colors{};
    if (crossed || own) {
        cursor_look = x_look_of_cursor(w);
        cursor_colors = cursor_face(w);
    }
    bool block = cursor_look.focus && cursor_look.bar == 0;

    bool on_picture = !(own && block) && x_background_pixmap(look.bg_pixmap_instance);
    if (on_picture) {
        x_fill_background(w, text.face_index, start, top, end - start, bottom - top);
    } else { // draw_string() paints the background directly behind the text; fill the rest
        int above = line.baseline_y - font->ascent_px, below = line.baseline_y + font->descent_px;
        int text_end = std::max(start, text.x - text.offset + text.string.width());
        if (above > top)
            x_fill_background(w, text.face_index, start, top, end - start,
                              std::min(above, bottom) - top);
        if (below < bottom)
            x_fill_background(w, text.face_index, start, below, end - start, bottom - below);
        if (text_end < end)
            x_fill_background(w, text.face_index, text_end, top, end - text_end, bottom - top);
    }

    draw_string(text, own && block ? cursor_colors : look, start, end, !on_picture);
    if (crossed && block)
        draw_string(text, cursor_colors, cursor.start, std::min(cursor.start + cursor.width, end),
                    true);
    if ((crossed || own) && !block) {
        int height = cursor.height > 0 ? cursor.height : font->height_px;
        cursor_band band(*this, font->ascent_px, height);
        x_draw_text_cursor(w, own ? text.x : cursor.start, band.top,
                           cursor.width > 0 ? cursor.width : text.width, band.height);
    }
}

void x_draw_text(window* w, const screen_line& line, const x_text& text,
                 const x_cursor_area& cursor)
{
    line_painter{w, line, cursor, text.clip_start}.draw_text(text);
}

// ---- Other runes

void line_painter::draw_blank(const screen_cell& cell) const
{
    int start = std::max<int>(cell.x_pixel, clip_start), end = cell.x_pixel + cell.pixel_width;
    if (start >= end)
        return;
    x_fill_background(w, cell.face_index, start, top, end - start, bottom - top);
    if (!shows_cursor || &cell != under_cursor)
        return;
    Lisp_Object font = face(cell.face_index).font_inst;
    if (!is<font_instance>(font) || font == null_font_instance)
        font = face(default_face_index).font_inst;
    const font_instance* f = as<font_instance>(font);
    cursor_band band(*this, f->ascent_px, f->height_px);
    // Anything drawn beyond the rune would stay on the screen after the cursor has moved.
    x_draw_text_cursor(w, cell.x_pixel, band.top, std::min<int>(f->width_px, cell.pixel_width),
                       band.height);
}

void line_painter::draw_line_end(const screen_cell& cell) const
{
    int start = std::max<int>(cell.x_pixel, clip_start), end = cell.x_pixel + cell.pixel_width;
    if (start >= end)
        return;
    int height = bottom - top;
    x_fill_background(w, cell.face_index, start, top, end - start, height);
    if (!shows_cursor || &cell != under_cursor)
        return;
    int ascent, full_height;
    default_face_metrics(to_lisp(w), &ascent, nullptr, &full_height, nullptr, nullptr);
    int cursor_height = std::min(full_height, height);
    int cursor_top = std::max(top, std::min(line.baseline_y - ascent, bottom - cursor_height));
    x_draw_text_cursor(w, cell.x_pixel, cursor_top,
                       std::min<int>(x_eol_cursor_pixels, cell.pixel_width), cursor_height);
}

void line_painter::draw_glyph(const screen_cell& cell) const
{
    Lisp_Object instance = glyph_instance_in_window(cell.glyph.glyph, to_lisp(w), true);
    if (!is<image_instance>(instance))
        return;
    const image_instance* image = as<image_instance>(instance);
    switch (image->instance_type) {
    case image_type::nothing:
    case image_type::subwindow:
        return;
    case image_type::text: {
        const lisp_string& string = as_string(image->text.text_string);
        return draw_text(
            {.string = x_string_in_face(w, cell.face_index, {string.data, size_t(string.size)}),
             .x = cell.x_pixel,
             .width = cell.pixel_width,
             .face_index = cell.face_index,
             .offset = cell.glyph.offset,
             .under_cursor = &cell == under_cursor});
    }
    case image_type::mono_pixmap:
    case image_type::color_pixmap:
        return x_draw_image_cell(w, line, image, cell, clip_start, cursor);
    case image_type::pointer:
        break;
    }
    lisp_assert(!"a pointer image cannot be drawn");
}

// ---- Blocks

namespace {
// Collects consecutive text in one face, and draws it together.
class text_run {
    const line_painter& painter;
    int x = 0, face_index = -1; // -1: the run is empty
    const font_instance* font = nullptr;

public:
    explicit text_run(const line_painter& painter) : painter(painter) {}

    void add(const screen_cell& cell)
    {
        if (cell.face_index != face_index) {
            draw();
            x = cell.x_pixel;
            face_index = cell.face_index;
            font = font_of(painter.face(face_index));
            if (font)
                begin_string(drawn_string, font);
        }
        if (!font)
            return;
        if (cell.kind == rune_kind::letter)
            drawn_string.add_letter(letter_text(cell), cell.pixel_width);
        else
            drawn_string.add_character(char(cell.character.code), cell.pixel_width);
    }
    void draw(bool under_cursor = false)
    {
        if (face_index >= 0 && font)
            painter.draw_text({.string = drawn_string,
                               .x = x,
                               .width = drawn_string.width(),
                               .face_index = face_index,
                               .under_cursor = under_cursor});
        face_index = -1;
    }
};
} // namespace

static bool bevel_is_due(window* w)
{
    const frame* f = frame_of(w);
    Lisp_Object thickness = w->cached[window_value::modeline_shadow_thickness];
    return (f->clear || w->flags.redraw || (*w->face_cache)[modeline_face_index].changed ||
            (f->changes & change_bits(change_kind::window_tree, change_kind::faces))) &&
           is_integer(thickness) && unbox_int(thickness) != 0;
}

void x_draw_display_block(window* w, screen_line* line, int block, int first, int end,
                          int start_pixel, int cursor_start, int cursor_width, int cursor_height)
{
    const Dynarr<screen_cell>& runes = *(*line->block_list)[block].runes;
    if (end < 0)
        end = runes.cur;
    if (first >= end)
        return;
    line_painter painter{w, *line, {cursor_start, cursor_width, cursor_height}, start_pixel};
    text_run run(painter);
    bool has_rule = false;
    for (int i = first; i < end; ++i) {
        const screen_cell& cell = runes[i];
        bool is_text = cell.kind == rune_kind::letter ||
                       (cell.kind == rune_kind::character && cell.character.code != '\n');
        if (is_text && &cell != painter.under_cursor) {
            run.add(cell);
            continue;
        }
        run.draw();
        switch (cell.kind) {
        case rune_kind::character:
        case rune_kind::letter:
            if (is_text) {
                run.add(cell);
                run.draw(true);
            } else {
                painter.draw_line_end(cell);
            }
            break;
        case rune_kind::blank:
            painter.draw_blank(cell);
            break;
        case rune_kind::horizontal_line:
            x_draw_line_cell(w, *line, cell);
            has_rule = true;
            break;
        case rune_kind::glyph:
            painter.draw_glyph(cell);
            break;
        }
    }
    run.draw();
    if (line->is_modeline && (has_rule || bevel_is_due(w)))
        x_draw_modeline_bevel(w, *line);
}
