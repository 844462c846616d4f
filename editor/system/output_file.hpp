// A file that gets a new text, and if possible keeps its old one until the new one is complete.
#pragma once

#include "system/files.hpp"

#include <string>

// A mount point cannot be replaced, only written to.
bool is_mount_point(const char* path);

// The new text is written to a new file with the same owner and permissions, which then replaces the old one. If that
// is not possible, for example because the old file has hard links, the old file is written over.
class output_file {
    owned_descriptor directory{-1}, descriptor{-1};
    std::string name;    // the file's name in `directory', or its whole path
    std::string beside;  // the new file's name in the directory, or empty
    std::string waiting; // text that is not written yet
    struct stat old = {}, state = {};
    bool in_place = false; // the old text is written over
    output_file* outer;    // the next older output_file, or null; it must outlive this one

public:
    output_file();
    ~output_file();
    output_file(const output_file&) = delete;
    output_file& operator=(const output_file&) = delete;

    // These return false after a failure, and errno says why. ESTALE: others have changed the file meanwhile, and
    // their text stays.

    // Opens the file that PATH leads to, or a new one with MODE. IS_TRUE_NAME: fail if PATH contains a symbolic link
    // (except in /proc), since another user may have put it there.
    bool create(const char* path, int mode, bool is_true_name = false);
    // Opens a new file that replaces PATH, even if PATH is a link. ORIGINAL is the descriptor of another file: only
    // users who can read that file can read the new one. If ORIGINAL is -1, only the new file's owner can read it.
    bool create_anew(const char* path, int original);
    bool append_to(const char* path);
    // Reserves space for SIZE bytes before the old text is overwritten.
    bool make_room(int64_t size);
    bool write(const void* bytes, size_t size); // fails with EINTR when the user quits
    // Writes what is still waiting. Dates and permissions must be set after this.
    bool end_text();
    // Closes the file and gives it its name. FORCED: first waits until the text is on the disk, so that it survives a
    // power failure. This can take seconds.
    bool finish(bool forced = true);
    // Removes what was prepared, after a failure.
    void give_up();

    text_digest* digest = nullptr; // if set, all written text is added to it

    int to() const { return descriptor; }
    bool old_text_is_intact() const { return !beside.empty(); }
    const struct stat& written() const { return state; } // the state of the file after `finish'

    friend void give_up_output_files();

private:
    bool write_beside(const char* path, bool is_true_name);
    bool open_beside(const std::string& path, bool through_links);
    void give_up_beside();
    bool others_changed_old_text();
    bool take_name();
    bool write_waiting();
    bool write_at_once(const char* bytes, size_t size);
};
