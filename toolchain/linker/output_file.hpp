// Writing the output: the plan becomes the library's link orders, which its final link carries out.
#pragma once

void tetherwrite();
