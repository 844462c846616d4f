#pragma once

// After this call, control characters are printed as ^X on terminals, because names of files and
// symbols can contain commands for a terminal. Also calls occupy_closed_streams().
void protect_standard_streams();

// If a standard stream is closed, a file that is opened later could take its place and get the
// program's messages. This call prevents that.
void occupy_closed_streams();
