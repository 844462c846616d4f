// Each configured board's parameters are also recorded at a second key of the resource manager, its
// backup key, so that a board that moves to another slot is found again.

#pragma once

int active_backup_key(); // -1 if there is none

// Returns the new key, or -1.
int CreateNewBackupKey(int realkey);

// Until EndBackupKey(), put_value() also writes every value at this key.
void StartBackupKey(int key);
void EndBackupKey();

// Copies the parameters at a backup key, except those of the old slot, to the board's new key, and
// links both keys.
int CopyAllParams(int newkey, int backupkey);

// Links a board's key and its backup key. The database must be open for writing.
int link_keys(int key, int backupkey);
