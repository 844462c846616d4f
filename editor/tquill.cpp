// tquill: the editor without its Lisp library. It loads the library and writes itself out as tessel.

#include "console/phases.hpp"
#include "core/heap.hpp"
#include "core/start_up.hpp"
#include "core/text_memory.hpp"
#include "core/services.hpp"
#include "display/phases.hpp"
#include "lisp/bindings.hpp"
#include "lisp/phases.hpp"
#include "system/phases.hpp"
#include "text/phases.hpp"

constexpr start_up_step first_steps[] = {
    startup_heap,
    startup_relocating_allocator,
    startup_value_stack,
    startup_native_stack_limit,
    install_fatal_signal_handlers,
    process_times_init,
};

// The order matters: a module uses the symbols and tables of those before it.
constexpr start_up_step undumped_steps[] = {
    early_setup_alloc,
    early_setup_symbols,
    define_standard_errors,
    opaque_pointer_list_create,

    register_symbols_abbrev,
    register_symbols_alloc,
    register_symbols_batch_input,
    register_symbols_buffer,
    register_symbols_bytecode,
    register_symbols_call_process,
    register_symbols_case_conversion,
    register_symbols_case_tables,
    register_symbols_command_loop,
    register_symbols_basic_commands,
    register_symbols_data,
    register_symbols_directory,
    register_symbols_documentation,
    register_symbols_editing,
    register_symbols_elhash,
    register_symbols_quill,
    register_symbols_eval,
    register_symbols_event_stream,
    register_symbols_event,
    register_symbols_extents,
    register_symbols_faces,
    register_symbols_file_io,
    register_symbols_file_lock,
    register_symbols_floats,
    register_symbols_fns,
    register_symbols_font_lock,
    register_symbols_frame,
    register_symbols_general,
    register_symbols_glyphs,
    register_symbols_indent,
    register_symbols_interactive,
    register_symbols_message_catalog,
    register_symbols_keymap,
    register_symbols_lread,
    register_symbols_kbd_macro,
    register_symbols_marker,
    register_symbols_md5,
    register_symbols_database,
    register_symbols_minibuffer,
    register_symbols_objects,
    register_symbols_print,
    register_symbols_process,
    register_symbols_profiling,
    register_symbols_ralloc,
    register_symbols_rangetab,
    register_symbols_search,
    register_symbols_signal,
    register_symbols_sound,
    register_symbols_specifier,
    register_symbols_symbols,
    register_symbols_syntax,
    register_symbols_time,
    register_symbols_undo,
    register_symbols_window,
    register_symbols_users,
    register_symbols_vertical_motion,

    register_specifier_types_specifier,
    register_specifier_types_glyphs,
    register_specifier_types_objects,

    structure_type_registry_create,
    register_structure_types_faces,
    register_structure_types_rangetab,

    register_image_formats_glyphs,

    register_variables_fns,
    register_variables_abbrev,
    register_variables_alloc,
    register_variables_buffer,
    register_variables_call_process,
    register_variables_command_loop,
    register_variables_basic_commands,
    register_variables_data,
    register_variables_directory,
    register_variables_documentation,
    register_variables_editing,
    register_variables_elhash,
    register_variables_quill,
    register_variables_eval,
    register_variables_event_stream,
    register_variables_event,
    register_variables_extents,
    register_variables_faces,
    register_variables_file_io,
    register_variables_file_lock,
    register_variables_floats,
    register_variables_glyphs,
    register_variables_frame,
    register_variables_indent,
    register_variables_interactive,
    register_variables_insdel,
    register_variables_keymap,
    register_variables_lread,
    register_variables_lstream,
    register_variables_kbd_macro,
    register_variables_md5,
    register_variables_minibuffer,
    register_variables_database,
    register_variables_objects,
    register_variables_print,
    register_variables_process,
    register_variables_profiling,
    register_variables_ralloc,
    register_variables_search,
    register_variables_sound,
    register_variables_symbols,
    register_variables_syntax,
    register_variables_undo,
    register_variables_window,
    register_variables_users,

    register_late_variables_glyphs,
    register_late_variables_window,

    register_late_variables_event_stream,
    late_setup_extents,
    late_setup_faces,
    late_setup_glyphs,
    late_setup_frame,
    late_setup_case_tables,
    late_setup_syntax,
    late_setup_buffer,
    minibuffer_create_buffers,
    keymap_create_global_maps,
    late_setup_bytecode,
};

constexpr start_up_step dumped_steps[] = {
    reinit_after_dump_alloc,
    eval_reset_state,
};

constexpr start_up_step last_steps[] = {
    call_process_init_paths,
    lread_init_load_path,
    set_command_line_args,
    startup_buffer,
    signal_event_pipe_create,
    tty_event_source_install,
    kbd_macro_init,
    startup_editing,
    process_init,
    set_invocation_names,
};

constexpr start_up_table table{first_steps, undumped_steps, dumped_steps, last_steps};

int main(int argc, char** argv) { run_editor(table, argc, argv); }
