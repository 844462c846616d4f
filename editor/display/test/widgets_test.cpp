// Scrollbars and toolbars, on a fake window system that records the scrollbars' values.

#include "core/allocate.hpp"
#include "core/lists.hpp"
#include "core/shared_symbols.hpp"
#include "core/symbols.hpp"
#include "display/change_flags.hpp"
#include "display/frame.hpp"
#include "display/scrollbar.hpp"
#include "display/toolbar.hpp"
#include "test/lisp_world.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"

static int scrollbars_made;
static bool dragging;
static wlib_scrollbar_values vertical, horizontal;

struct widgets : lisp_world {
    static inline console_type_ops ops;

    static void SetUpTestSuite()
    {
        lisp_world::SetUpTestSuite();
        frame* f = as<frame>(selected_frame());
        ops = *f->type_ops;
        ops.console_type_symbol = shared.x;
        ops.divider_width_op = ops.divider_height_op = [] { return 1; };
        ops.scrollbar_create_op = [](window*, bool is_vertical, window_scrollbar_record* s) {
            ++scrollbars_made;
            s->data = is_vertical ? &vertical : &horizontal;
        };
        ops.scrollbar_update_values_op = [](window*, window_scrollbar_record* s,
                                            const wlib_scrollbar_values& values) {
            *static_cast<wlib_scrollbar_values*>(s->data) = values;
        };
        ops.scrollbar_update_status_op = [](window*, bool, int, window_scrollbar_record*) {};
        ops.scrollbar_keep_thumb_op = [] { return dragging; };
        ops.toolbar_output_frame_op = [](frame*) {};
        f->type_ops = device_of(f)->ops = &ops;
        f->px_width = 800;
        f->px_height = 600;
    }

    frame* f = as<frame>(selected_frame());
    window* w = as<window>(f->selected_win);

    // Gives the window a text of 100 characters, of which it shows those from START up to END.
    void show(int start, int end)
    {
        buffer* b = as<buffer>(get_buffer_create(string_from_zstring("text")));
        erase_buffer(to_lisp(b));
        insert_cstring_at(b, 1, std::string(99, 'a').append("\n").c_str(), 0);
        set_window_buffer(to_lisp(w), to_lisp(b));
        set_window_start(to_lisp(w), box_int(start), nil);
        w->end_pos[CURRENT_LINES] = 101 - end;
        refresh_window_scrollbars(w, true);
    }

    void set_toolbar(std::initializer_list<Lisp_Object> descriptors)
    {
        Lisp_Object variable = symbol_value(intern_zstring("top-toolbar"));
        add_spec_to_specifier(
            variable, list(int(descriptors.size()), const_cast<Lisp_Object*>(descriptors.begin())),
            nil, nil, nil);
        add_spec_to_specifier(symbol_value(intern_zstring("top-toolbar-height")), box_int(40), nil,
                              nil, nil);
        refresh_frame_toolbars(f, false);
    }
    Lisp_Object first_button() { return as<toolbar_data>(f->toolbar_state[0])->buttons; }
};

static Lisp_Object button(Lisp_Object glyph, Lisp_Object enabled)
{
    Lisp_Object parts[] = {list_of_one(glyph), nil, enabled, nil};
    return vector(4, parts);
}
static Lisp_Object blank()
{
    Lisp_Object parts[] = {intern_zstring(":style"), intern_zstring("2D")};
    return vector(2, parts);
}

TEST_F(widgets, the_thumb_shows_which_part_of_the_text_is_in_the_window)
{
    show(1, 101);
    EXPECT_EQ(vertical.minimum, 1);
    EXPECT_EQ(vertical.maximum, 101);
    EXPECT_EQ(vertical.slider_size, 100);
    show(21, 51);
    EXPECT_EQ(vertical.slider_position, 21);
    EXPECT_EQ(vertical.slider_size, 30);
    show(21, 21);
    EXPECT_EQ(vertical.slider_size, 1);
    dragging = true;
    show(1, 101);
    dragging = false;
    EXPECT_EQ(vertical.slider_size, -1);
}

TEST_F(widgets, the_horizontal_scrollbar_covers_the_widest_line)
{
    show(1, 101);
    w->width_px = 800;
    w->hscroll_cols = 1; // so lines are truncated, and there is a horizontal scrollbar
    int columns = window_text_width(w, false) - 1;
    auto refresh_with_widest = [this](int characters) {
        w->max_line_chars = characters;
        refresh_window_scrollbars(w, true);
    };
    refresh_with_widest(columns - 1);
    EXPECT_EQ(horizontal.maximum, horizontal.slider_size);
    refresh_with_widest(columns + 20);
    EXPECT_EQ(horizontal.maximum, columns + 22);
    EXPECT_EQ(horizontal.slider_size, columns);
}

TEST_F(widgets, scrollbars_are_reused)
{
    show(1, 101);
    int made = scrollbars_made;
    refresh_window_scrollbars(w, false);
    EXPECT_EQ(w->vertical_scrollbar, nullptr);
    show(1, 101);
    EXPECT_EQ(scrollbars_made, made);
    EXPECT_TRUE(w->vertical_scrollbar->active);
}

TEST_F(widgets, buttons_keep_their_record_while_the_toolbar_changes)
{
    Lisp_Object glyph = make_glyph_internal(nil), other = make_glyph_internal(nil);
    set_toolbar({button(glyph, t), button(glyph, nil), button(glyph, t)});
    Lisp_Object first = first_button(), second = as<toolbar_button>(first)->next;
    as<toolbar_button>(first)->dirty = as<toolbar_button>(second)->dirty = false;
    set_toolbar({button(glyph, t), nil, button(other, nil)});
    EXPECT_EQ(first_button(), first);
    EXPECT_EQ(as<toolbar_button>(first)->next, second);
    EXPECT_EQ(as<toolbar_button>(second)->next, nil);
    EXPECT_FALSE(as<toolbar_button>(first)->dirty);
    EXPECT_TRUE(as<toolbar_button>(second)->dirty);
    EXPECT_TRUE(as<toolbar_button>(second)->pushright);
    EXPECT_FALSE(as<toolbar_button>(second)->enabled);
}

TEST_F(widgets, pixels_select_buttons_but_not_blanks)
{
    set_toolbar({button(make_glyph_internal(nil), t), blank()});
    toolbar_button* b = as<toolbar_button>(first_button());
    for (int x = 1; b;
         x += 30, b = is<toolbar_button>(b->next) ? as<toolbar_button>(b->next) : nullptr) {
        b->x = x;
        b->y = 0;
        b->width = b->height = 30;
    }
    EXPECT_EQ(toolbar_button_at_pixel(f, 30, 29), first_button());
    EXPECT_EQ(toolbar_button_at_pixel(f, 31, 29), nil);
    EXPECT_EQ(toolbar_button_at_pixel(f, 5, 40), nil);
}

TEST_F(widgets, toolbars_share_the_frame)
{
    set_toolbar({blank()});
    toolbar_rectangle top = frame_toolbar_rectangle(f, toolbar_position::top, true);
    EXPECT_EQ(top.width, 798);
    EXPECT_EQ(top.height, 39);
    toolbar_rectangle left = frame_toolbar_rectangle(f, toolbar_position::left, false);
    EXPECT_EQ(left.y, 40);
    EXPECT_EQ(left.height, 559);
    EXPECT_TRUE(left.vertical);
}
