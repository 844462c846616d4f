// Texts: information, help, the title page and the list of maps.
#pragma once

void Show_Info(); // when its window is up
void print_help();
int help_height();

// Shows the built-in scenes, of which the first one is set up, until the user goes on. Then the
// saved settings hold again.
void Title_Page();

// Lets the user choose a map. Its list fills the orbit window.
void select_from_list(int highlighted);
