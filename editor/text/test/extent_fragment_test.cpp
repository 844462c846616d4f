// The information about extents for redisplay.

#include "text/extent_fragment.hpp"

#include "core/symbols.hpp"
#include "test/lisp_world.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/extent.hpp"

struct extent_fragments : lisp_world {
    buffer* b = as<buffer>(get_buffer_create(string_from_zstring(name())));
    extent_span_view* view = new_extent_fragment(to_lisp(b), nil);

    extent_fragments() { insert_cstring_at(b, 1, "abcdefghij", 0); }
    ~extent_fragments() override { free_extent_fragment(view); }

    static const char* name()
    {
        return testing::UnitTest::GetInstance()->current_test_info()->name();
    }

    extent* add(int start, int end)
    {
        extent* e = as<extent>(new_extent_record());
        place_extent(e, start, end, to_lisp(b));
        return e;
    }
    extent* add_face(int start, int end, const char* face, int priority)
    {
        extent* e = add(start, end);
        e->face = intern_zstring(face);
        extent_aux_force(e).priority = priority;
        return e;
    }

    std::string faces_at(int position)
    {
        update_extent_fragment(nullptr, view, position);
        std::string names;
        for (auto [face, priority] : view->faces)
            names += as_symbol(face).name->data;
        return names;
    }

    // `i': invisible, `.': with an ellipsis, `p': the previous position was invisible.
    std::string flags_from(int start, int end)
    {
        std::string text;
        for (int position = start; position <= end; ++position) {
            update_extent_fragment(nullptr, view, position);
            text += view->flags.previously_invisible ? "p" : "";
            text += view->flags.invisible ? "i" : "";
            text += view->flags.invisible_ellipses ? ". " : " ";
        }
        return text;
    }
};

TEST_F(extent_fragments, list_faces_by_priority_and_then_by_place)
{
    add_face(5, 6, "b", 0);
    extent* outer = add_face(3, 8, "a", 0);
    extent_aux_force(outer).mouse_face = intern_zstring("m");
    EXPECT_EQ(faces_at(5), "ab");
    EXPECT_EQ(view->end, 6);
    extent_aux_force(outer).priority = 1;
    EXPECT_EQ(faces_at(5), "ba");
    highlighted_extent_memo = to_lisp(outer);
    EXPECT_EQ(faces_at(5), "bam");
    highlighted_extent_memo = nil;
    EXPECT_EQ(faces_at(8), "");
    EXPECT_EQ(view->end, 11);
}

TEST_F(extent_fragments, list_the_glyphs_of_an_empty_extent_on_both_sides)
{
    extent* empty = add_face(5, 5, "a", 0);
    extent_aux_force(empty).begin_glyph = box_int(1);
    extent_aux_force(empty).end_glyph = box_int(2);
    EXPECT_EQ(faces_at(5), "");
    ASSERT_EQ(view->begin_glyphs.cur, 1);
    ASSERT_EQ(view->end_glyphs.cur, 1);
    EXPECT_EQ(view->begin_glyphs[0].glyph, box_int(1));
    EXPECT_EQ(view->end_glyphs[0].glyph, box_int(2));
    EXPECT_EQ(faces_at(6), "");
    EXPECT_EQ(view->begin_glyphs.cur + view->end_glyphs.cur, 0);
}

TEST_F(extent_fragments, hide_text_by_the_invisibility_spec_with_one_ellipsis_for_each_run)
{
    Lisp_Object foo = intern_zstring("foo"), bar = intern_zstring("bar");
    extent* hidden = add(3, 6);
    struct {
        Lisp_Object value, spec;
        const char* flags;
    } cases[] = {
        {foo, t, " i pi pi p "},
        {foo, list_of_one(foo), " i pi pi p "},
        {foo, list_of_one(bar), "     "},
        {foo, list_of_one(cons(foo, nil)), " i pi pi p "},
        {foo, list_of_one(cons(foo, t)), " i. pi pi p "},
        {list_of_two(bar, foo), list_of_one(cons(foo, t)), " i. pi pi p "},
    };
    for (auto [value, spec, flags] : cases) {
        extent_aux_force(hidden).invisible = value;
        b->invisibility_spec = spec;
        EXPECT_EQ(flags_from(2, 6), flags);
        flags_from(7, 7);
    }
}
