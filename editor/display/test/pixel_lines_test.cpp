// Lines in pixels: what is drawn on a window system, and what is under the mouse.

#include "core/allocate.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/color_font.hpp"
#include "display/redisplay.hpp"
#include "test/lisp_world.hpp"
#include "text/changes.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

// Characters are 7 pixels wide and 13 high. In the proportional font, an `i' is 3 pixels wide.
static bool proportional;
static std::string drawn; // each block in brackets, with _ before the character at the cursor

static void note_block(window*, screen_line* line, int block, int first, int end, int, int, int,
                       int)
{
    const Dynarr<screen_cell>& runes = *(*line->block_list)[block].runes;
    drawn += '[';
    for (int i = first; i < (end < 0 ? runes.cur : end); ++i) {
        if (&runes[i] == cell_with_cursor(*line))
            drawn += '_';
        if (runes[i].kind == rune_kind::character)
            drawn += runes[i].character.code == '\n' ? '/' : char(runes[i].character.code);
    }
    drawn += ']';
}

struct pixel_lines : lisp_world {
    static inline console_type_ops ops;

    static void SetUpTestSuite()
    {
        lisp_world::SetUpTestSuite();
        frame* f = as<frame>(selected_frame());
        ops = *f->type_ops;
        ops.console_type_symbol = shared.x;
        ops.color_init_op = [](color_instance*, Lisp_Object, Lisp_Object, errb_mode) {
            return true;
        };
        ops.font_init_op = [](font_instance* font, Lisp_Object, Lisp_Object, errb_mode) {
            font->width_px = 7;
            font->ascent_px = 10;
            font->descent_px = 3;
            font->height_px = 13;
            return true;
        };
        ops.text_width_op = [](face_cache_element*, const unsigned char* text, int count) {
            return 7 * count - 4 * int(std::count(text, text + count, 'i'));
        };
        ops.output_block_op = note_block;
        ops.divider_width_op = ops.divider_height_op = [] { return 1; };
        ops.eol_cursor_width_op = [] { return 5; };
        ops.output_vertical_divider_op = [](window*, bool) {};
        ops.clear_to_window_end_op = [](window*, int, int) {};
        ops.clear_region_op = [](Lisp_Object, int, int, int, int, int) {};
        ops.clear_frame_op = [](frame*) {};
        ops.output_begin_op = ops.output_end_op = [](device*) {};
        f->type_ops = device_of(f)->ops = &ops;
        f->px_width = 280;
        f->visibility = 1;
        initialized = 1;
        noninteractive = false;
        redisplay_no_preempt_depth = 1;
        add_spec_to_specifier(face_spec(default_face_object, face_property::font),
                              string_from_zstring("font"), nil, nil, nil);
        recompute_window_specifier_caches(as<window>(f->selected_win));
        add_spec_to_specifier(symbol_value(intern_zstring("scrollbar-width")), box_int(0), nil, nil,
                              nil);
        add_spec_to_specifier(symbol_value(intern_zstring("modeline-shadow-thickness")), box_int(0),
                              nil, nil, nil);
    }

    frame* f = as<frame>(selected_frame());
    window* w = as<window>(f->selected_win);
    buffer* b = as<buffer>(get_buffer_create(string_from_zstring("text")));

    pixel_lines()
    {
        proportional = false;
        set_window_buffer(to_lisp(w), to_lisp(b));
        erase_buffer(to_lisp(b));
    }

    // Show TEXT in a window that has HEIGHT pixels above its modeline.
    void show(const char* text, int height = 65)
    {
        insert_cstring_at(b, 1, text, 0);
        move_buffer_point(b, 1);
        f->px_height = w->height_px = height + 13;
        w->top_px = w->left_px = 0;
        w->width_px = 280;
        reset_face_cache(w);
        face_cache_font(w, default_face_index)->is_proportional = proportional;
        f->clear = true;
        refresh();
    }
    void refresh()
    {
        drawn.clear();
        mark_frame_changed(f, change_kind::buffers);
        run_redisplay();
    }
    int text_lines() { return window_lines_of_kind(w, CURRENT_LINES)->cur - 1; }
};

TEST_F(pixel_lines, the_last_line_is_shown_if_5_pixels_of_it_fit)
{
    const char* text = "1\n2\n3\n4\n5\n6\n7";
    for (auto [height, lines] : {std::pair{39, 3}, {43, 3}, {44, 4}, {52, 4}}) {
        show(text, height);
        EXPECT_EQ(text_lines(), lines) << height;
        erase_buffer(to_lisp(b));
    }
}

TEST_F(pixel_lines, only_what_differs_is_drawn)
{
    show("one\ntwo");
    move_buffer_point(b, 4);
    refresh();
    EXPECT_EQ(drawn.substr(0, 7), "[o][_/]");
    insert_cstring_at(b, -1, "s", 0);
    refresh();
    EXPECT_EQ(drawn.substr(0, 5), "[s_/]");
}

TEST_F(pixel_lines, what_is_under_the_mouse)
{
    proportional = true;
    show("iii\nabc\n\tx");
    struct {
        int x, y;
        location_code code;
        int position, column, row;
    } cases[] = {
        {0, 0, location_code::text, 1, 0, 0},      {4, 12, location_code::text, 2, 1, 0},
        {8, 0, location_code::text, 3, 2, 0},      {9, 0, location_code::nothing, 4, 3, 0},
        {7, 13, location_code::text, 6, 1, 1},     {200, 13, location_code::nothing, 8, 3, 1},
        {30, 26, location_code::text, 9, 0, 2},    {57, 30, location_code::text, 10, 1, 2},
        {0, 66, location_code::modeline, 0, 0, 5}, {-1, 0, location_code::outside, 1, 0, 0},
    };
    for (const auto& c : cases) {
        pixel_location found = locate_pixel_in_frame(f, c.x, c.y);
        EXPECT_EQ(found.code, c.code) << c.x << ',' << c.y;
        EXPECT_EQ(found.position, c.position) << c.x << ',' << c.y;
        EXPECT_EQ(found.column, c.column) << c.x << ',' << c.y;
        EXPECT_EQ(found.row, c.row) << c.x << ',' << c.y;
    }
    int x, y;
    window_cell_to_pixel(w, 1, 1, &x, &y);
    EXPECT_EQ(std::pair(x, y), std::pair(10, 19));
}

TEST_F(pixel_lines, the_mouse_finds_current_positions_before_changes_are_drawn)
{
    struct {
        int from, to; // the deleted text
        const char* inserted;
        int a, e, line_end; // expected positions
    } cases[] = {
        {1, 1, "xy\n", 8, 12, 14}, {7, 7, "xy", 5, 11, 13}, {8, 10, "", 5, 8, 9},
        {11, 11, "xy", 5, 9, 13},  {12, 12, "x", 5, 9, 11},
    };
    for (const auto& c : cases) {
        show("123\nabcdef\n");
        delete_text_range(b, c.from, c.to, 0);
        insert_cstring_at(b, c.from, c.inserted, 0);
        for (auto [x, position] : {std::pair{28, c.e}, {0, c.a}, {200, c.line_end}})
            EXPECT_EQ(locate_pixel_in_frame(f, x, 13).closest_position, position)
                << c.from << ' ' << x;
        erase_buffer(to_lisp(b));
    }
    show("123\nabcdef\n");
    set_window_buffer(to_lisp(w), get_buffer_create(string_from_zstring("other")));
    pixel_location found = locate_pixel_in_frame(f, 28, 13);
    EXPECT_EQ(found.over, w);
    EXPECT_EQ(found.closest_position, 0);
}
