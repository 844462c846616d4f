// The start-up steps of display/.
#pragma once

void register_symbols_faces();
void register_symbols_font_lock();
void register_symbols_glyphs();
void register_symbols_gui();
void register_symbols_objects();
void register_symbols_scrollbar();
void register_symbols_specifier();
void register_symbols_toolbar();
void register_specifier_types_specifier();
void register_specifier_types_glyphs();
void register_specifier_types_objects();
void register_specifier_types_toolbar();
void register_structure_types_faces();
void register_image_formats_glyphs();
void register_variables_faces();
void register_variables_glyphs();
void register_variables_objects();
void register_variables_scrollbar();
void register_variables_toolbar();
void register_late_variables_glyphs();
void register_late_variables_scrollbar();
void register_late_variables_toolbar();
void late_setup_faces();
void late_setup_glyphs();
void late_setup_scrollbar();

void register_symbols_vertical_motion();
void register_symbols_frame();
void register_symbols_redisplay();
void register_symbols_window();
void register_variables_frame();
void register_variables_redisplay();
void register_variables_window();
void register_late_variables_redisplay();
void register_late_variables_window();
void late_setup_frame();
void startup_redisplay();

// Parts of these steps.
void choose_initial_window_system();
void define_frame_cycle_primitives();
void define_frame_property_primitives();
void define_frame_size_primitives();
void define_frame_title_variables();
void define_frame_visibility_primitives();
void define_redisplay_primitives();
void define_scrolling_primitives();
void define_scrolling_variables();
void define_window_configuration_lists();
void define_window_configuration_primitives();
void define_window_edge_primitives();
void define_window_size_primitives();
void define_window_tree_primitives();
void define_window_walk_primitives();
void define_window_walk_variables();
