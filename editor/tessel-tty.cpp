// tessel-tty: the editor for terminals. Its start-up steps are those in start_up_tables.hpp, except steps for
// features that need a window system.

#include "start_up_tables.hpp"

#include <algorithm>
#include <array>

constexpr start_up_step window_system_steps[] = {
    register_symbols_gui,
    register_symbols_scrollbar,
    register_symbols_toolbar,
    register_specifier_types_toolbar,
    register_variables_scrollbar,
    register_variables_toolbar,
    register_late_variables_scrollbar,
    register_late_variables_toolbar,
    late_setup_scrollbar,
};

constexpr auto undumped_on_terminals = [] {
    std::array<start_up_step, std::size(undumped_steps) - std::size(window_system_steps)> steps{};
    std::ranges::copy_if(undumped_steps, steps.begin(), [](start_up_step step) {
        return std::ranges::find(window_system_steps, step) == std::end(window_system_steps);
    });
    return steps;
}();

constexpr start_up_table terminal_table{first_steps, undumped_on_terminals, dumped_steps,
                                        last_steps};

int main(int argc, char** argv)
{
    run_editor(terminal_table, argc, argv);
}
