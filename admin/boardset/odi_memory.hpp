// Sets up odimem, the module with the buffers that all ODI drivers share. The first three functions
// return 0 if nothing had to change, 1 after a change, -1 on failure.

#pragma once

// Makes odimem a static part of the kernel.
int EnsureODIMEMstatic();

// Removes odimem from the modules that the lsl module loads.
int EnsureLSLnodepend();

// Sets the number of buffers for the recorded boards and NEW_BOARDS more.
int DoODIMEMTune(int new_boards);

// Returns 64 buffers for each board, up to a limit that depends on the memory in bytes.
int odi_buffers(long long memory, int boards);
