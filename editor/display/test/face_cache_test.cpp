// The values of faces in a window, alone and merged.

#include "display/face.hpp"

#include "core/allocate.hpp"
#include "core/symbols.hpp"
#include "display/frame.hpp"
#include "display/glyph.hpp"
#include "test/lisp_world.hpp"
#include "text/extent_fragment.hpp"

struct face_caches : lisp_world {
    window* w = as<window>(selected_window(nil));
    extent_span_view* view = new_extent_fragment(w->shown_buffer, nil);

    face_caches() { reset_face_cache(w); }
    ~face_caches() override { free_extent_fragment(view); }

    static Lisp_Object face(const char* name) { return make_face(intern_zstring(name), nil, nil); }
    static Lisp_Object face_with(const char* name, face_property property, Lisp_Object value)
    {
        Lisp_Object made = face(name);
        add_spec_to_specifier(face_spec(made, property), value, nil, nil, nil);
        return made;
    }
    // FACES: the lowest priority first.
    int merged(std::initializer_list<Lisp_Object> faces)
    {
        view->faces.clear();
        for (Lisp_Object x : faces)
            view->faces.append({x, 0});
        return face_cache_index_for_extents(w, view);
    }
    const face_cache_element& element(int index) { return (*w->face_cache)[index]; }
};

TEST_F(face_caches, begin_with_the_default_and_the_modeline_face)
{
    EXPECT_EQ(w->face_cache->cur, 2);
    EXPECT_EQ(face_cache_index_for_face(w, default_face_object), default_face_index);
    EXPECT_EQ(face_cache_index_for_face(w, modeline_face_object), modeline_face_index);
    EXPECT_EQ(merged({}), default_face_index);
}

TEST_F(face_caches, faces_of_higher_priority_override_others)
{
    Lisp_Object low = face_with("low", face_property::underline, t);
    Lisp_Object high = face_with("high", face_property::underline, nil);
    add_spec_to_specifier(face_spec(low, face_property::dim), t, nil, nil, nil);
    int index = merged({low, high});
    EXPECT_EQ(element(index).attribute_bits, attribute_dim);
    EXPECT_EQ(element(merged({high, low})).attribute_bits, attribute_dim | attribute_underline);
    EXPECT_EQ(merged({low, high}), index);
    EXPECT_EQ(element(merged({list_of_two(high, low)})).attribute_bits, attribute_dim);
}

TEST_F(face_caches, merged_faces_are_cached)
{
    Lisp_Object faces[6];
    for (int i = 0; i < 6; ++i)
        faces[i] = face(("many" + std::to_string(i)).c_str());
    auto merge = [&](int last) {
        return merged({faces[0], faces[1], faces[2], faces[3], faces[4], faces[last]});
    };
    int index = merge(5);
    EXPECT_EQ(merge(5), index);
    EXPECT_NE(merge(0), index);
}

TEST_F(face_caches, only_changed_faces_are_looked_up_again)
{
    Lisp_Object changing = face("changing");
    int index = face_cache_index_for_face(w, changing);
    mark_face_cache_clean(w);
    mark_all_faces_unchanged();
    add_spec_to_specifier(face_spec(changing, face_property::reverse), t, nil, nil, nil);
    EXPECT_FALSE(element(face_cache_index_for_face(w, changing)).has(attribute_reverse));
    mark_face_cache_not_updated(w);
    EXPECT_EQ(face_cache_index_for_face(w, changing), index);
    EXPECT_TRUE(element(index).has(attribute_reverse));
    EXPECT_TRUE(element(index).changed);
    EXPECT_FALSE(element(default_face_index).changed);
}

TEST_F(face_caches, the_table_of_a_face_comes_before_that_of_the_window)
{
    Lisp_Object table = new_vector_filled(256, nil);
    Lisp_Object with_table = face_with("with-table", face_property::display_table, table);
    EXPECT_EQ(display_table_for_face(w, default_face_index), nil);
    int index = face_cache_index_for_face(w, with_table);
    EXPECT_EQ(as_vector(display_table_for_face(w, index)).size, 256);
}

TEST_F(face_caches, the_baseline_of_a_glyph_is_within_its_height)
{
    Lisp_Object glyph = make_glyph_internal(nil);
    EXPECT_EQ(glyph_baseline_instance(glyph, to_lisp(w)), nil);
    EXPECT_TRUE(glyph_contrib_p_instance(glyph, to_lisp(w)));
    for (auto [set, seen] : {std::pair{150, 100}, {-5, 0}, {30, 30}}) {
        add_spec_to_specifier(as<::glyph>(glyph)->baseline_specifier, box_int(set), nil, nil, nil);
        EXPECT_EQ(unbox_int(glyph_baseline_instance(glyph, to_lisp(w))), seen);
    }
}
