// Set up the memory module that the ODI drivers share. Return 0 if nothing had to change, 1 if it
// was changed, -1 on failure.

#pragma once

int EnsureODIMEMstatic();
int EnsureLSLnodepend();

// Sets the module's number of buffers, which depends on the machine's memory and on the number of
// recorded and new boards.
int DoODIMEMTune(int new_boards);

// 64 buffers for each board, up to a limit that depends on the memory in bytes.
int odi_buffers(long long memory, int boards);
