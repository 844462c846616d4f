// Writes the output file. The statements of the link (statements.hpp) become link orders, which
// bfd_final_link() carries out.
#pragma once

void tetherwrite();
