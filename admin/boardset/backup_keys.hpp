// The resource manager stores a board's parameters at a key. We keep a copy at a second one, the
// backup key, to find the parameters again if the board moves to another slot.

#pragma once

int active_backup_key(); // -1 if there is none

// Returns the new key, or -1.
int CreateNewBackupKey(int realkey);

// Until EndBackupKey(), put_value() also writes every value at this key.
void StartBackupKey(int key);
void EndBackupKey();

// Copies a board's parameters from its backup key to its new key, and links both keys. Parameters
// that depend on the slot are not copied.
int CopyAllParams(int newkey, int backupkey);

// Links a board's key and its backup key. The database must be open for writing.
int link_keys(int key, int backupkey);
