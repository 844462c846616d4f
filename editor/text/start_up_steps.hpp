// The start-up steps of text/.
#pragma once

void register_symbols_abbrev();
void register_symbols_basic_commands();
void register_symbols_buffer();
void register_symbols_case_conversion();
void register_symbols_case_tables();
void register_symbols_editing();
void register_symbols_extents();
void register_symbols_indent();
void register_symbols_marker();
void register_symbols_search();
void register_symbols_syntax();
void register_symbols_undo();
void register_variables_abbrev();
void register_variables_basic_commands();
void register_variables_buffer();
void register_variables_editing();
void register_variables_extents();
void register_variables_indent();
void register_variables_insdel();
void register_variables_search();
void register_variables_syntax();
void register_variables_undo();
void late_setup_case_tables();
void late_setup_extents();
void late_setup_syntax();
void late_setup_buffer();
void startup_buffer();  // for every start
void startup_letters(); // for every start

// Called by these steps.
void define_buffer_list_primitives();
void define_buffer_list_variables();
void define_buffer_slot_primitives();
void define_buffer_slot_hooks();
void define_buffer_slot_variables();
void define_change_primitives();
void define_comment_primitives();
void define_excursion_primitives();
void define_extent_map_symbols();
void define_extent_property_primitives();
void define_extent_symbols();
void define_expression_primitives();
void define_expression_variables();
void define_insertion_primitives();
void define_region_change_primitives();
void define_letter_primitives();
void define_letter_variables();
void define_kill_buffer_primitives();
void define_kill_buffer_variables();
void define_parse_primitives();
void define_replace_match_primitives();
void define_self_insertion_primitives();
void define_self_insertion_variables();
void define_skip_primitives();
void define_string_extent_primitives();
void define_text_comparison_primitives();
void define_text_property_primitives();
void define_text_property_variables();
void set_up_default_extent_properties();
