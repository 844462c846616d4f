// tessel: the editor for X displays and terminals.

#include "start_up_tables.hpp"
#include "x11/start_up_steps.hpp"

#include <vector>

// Steps for X displays, to be inserted after the step AFTER in start_up_tables.hpp.
struct inserted_steps {
    start_up_step after;
    std::span<const start_up_step> steps;
};

constexpr start_up_step x_symbols[] = {
    register_symbols_x_device,    register_symbols_x_dialog, register_symbols_x_event,
    register_symbols_x_frame,     register_symbols_x_glyphs, register_symbols_x_menubar,
    register_symbols_x_selection, register_symbols_x_gui,
};
constexpr start_up_step x_console_type[] = {
    x_console_type_create,   x_device_set_methods,    x_frame_set_methods,
    x_glyphs_set_methods,    x_menubar_set_methods,   x_objects_set_methods,
    x_redisplay_set_methods, x_scrollbar_set_methods, x_toolbar_set_methods,
};
constexpr start_up_step x_image_formats[] = {x_glyphs_create_image_formats};
constexpr start_up_step x_variables[] = {
    register_variables_x_device,  register_variables_x_dialog,    register_variables_x_event,
    register_variables_x_frame,   register_variables_x_glyphs,    register_variables_x_menubar,
    register_variables_x_objects, register_variables_x_selection, register_variables_x_scrollbar,
    register_variables_x_gui,
};
constexpr start_up_step x_late_variables[] = {register_late_variables_x_glyphs};
constexpr start_up_step menu_symbols[] = {register_symbols_menubar};
constexpr start_up_step menu_variables[] = {register_variables_menubar};
constexpr start_up_step menu_specifiers[] = {register_specifier_variables_menubar};
constexpr start_up_step menu_glyphs[] = {menubar_create_pointer_glyph};
constexpr start_up_step window_system_features[] = {register_variables_window_system,
                                                    register_variables_dialog};
constexpr start_up_step x_event_source[] = {x_event_init_toolkit};

constexpr inserted_steps x_steps[] = {
    {register_symbols_database, menu_symbols},
    {register_variables_device, window_system_features},
    {register_variables_database, menu_variables},
    {register_late_variables_glyphs, menu_specifiers},
    {late_setup_alloc, menu_glyphs},
    {register_symbols_tty_objects, x_symbols},
    {tty_console_type_create, x_console_type},
    {register_image_formats_glyphs, x_image_formats},
    {register_variables_tty_objects, x_variables},
    {late_setup_glyphs, x_late_variables},
    {tty_event_source_install, x_event_source},
};

static std::vector<start_up_step> with_x_steps(std::span<const start_up_step> steps)
{
    std::vector<start_up_step> result;
    for (start_up_step step : steps) {
        result.push_back(step);
        for (const inserted_steps& inserted : x_steps)
            if (inserted.after == step)
                result.insert(result.end(), inserted.steps.begin(), inserted.steps.end());
    }
    return result;
}

int main(int argc, char** argv)
{
    std::vector<start_up_step> undumped = with_x_steps(undumped_steps);
    std::vector<start_up_step> last = with_x_steps(last_steps);
    run_editor({first_steps, undumped, dumped_steps, last, true}, argc, argv);
}
