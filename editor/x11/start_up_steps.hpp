#pragma once

void x_console_type_create();
void x_device_set_methods();
void x_frame_set_methods();
void x_glyphs_set_methods();
void x_menubar_set_methods();
void x_objects_set_methods();
void x_redisplay_set_methods();
void x_scrollbar_set_methods();
void x_toolbar_set_methods();
void x_glyphs_create_image_formats();

void register_symbols_x_device();
void register_symbols_x_dialog();
void register_symbols_x_event();
void register_symbols_x_frame();
void register_symbols_x_glyphs();
void register_symbols_x_gui();
void register_symbols_x_menubar();
void register_symbols_x_selection();

void register_variables_x_device();
void register_variables_x_dialog();
void register_variables_x_event();
void register_variables_x_frame();
void register_variables_x_glyphs();
void register_variables_x_gui();
void register_variables_x_menubar();
void register_variables_x_objects();
void register_variables_x_scrollbar();
void register_variables_x_selection();
void register_late_variables_x_glyphs();

void x_event_init_toolkit(); // at every start

// The steps above call these functions.
void define_x_event_variables();
void define_x_keyboard_variables();
void define_x_magic_event_symbols();
void define_x_frame_property_primitives();
void define_x_resource_primitives();
