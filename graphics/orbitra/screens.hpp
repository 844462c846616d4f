// Texts: information, help, the title page and the list of maps.
#pragma once

void Show_Info(); // does nothing while its window is hidden
void print_help();
int help_height();

// Shows the built-in scenes until the user continues, then the list of maps. The orbit window gets
// the size of the screen, and its upper left corner moves to (corner, corner).
void Title_Page(int corner);

// Lets the user choose from the list of maps, which fills the orbit window.
void select_from_list(int highlighted);
