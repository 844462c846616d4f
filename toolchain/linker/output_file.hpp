// Writes the output: turns the statements into link orders for the library's final link.
#pragma once

void tetherwrite();
