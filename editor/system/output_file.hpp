// A file that gets a new text, and keeps its old one until the new one is complete.
#pragma once

#include "system/files.hpp"

#include <string>

// Such a file cannot be replaced, only written to.
bool is_mount_point(const char* path);

// The new text is written beside the file and then takes its place, with the same owner,
// permissions and attributes. Where a new file cannot stand for the old one (it has other names
// too, belongs to somebody else, is no regular file, or another program goes on writing there), the
// text goes where it is.
class output_file {
    owned_descriptor directory{-1}, descriptor{-1};
    std::string name;    // in the directory, or the whole path
    std::string beside;  // in the directory; empty: the text goes where it is to stay
    std::string waiting; // text that is not written yet
    struct stat old = {}, state = {};
    bool in_place = false; // the old text is written over
    output_file* outer;    // the one that was begun before it, and that ends after it

public:
    output_file();
    ~output_file();
    output_file(const output_file&) = delete;
    output_file& operator=(const output_file&) = delete;

    // These are false on a failure; errno tells why.

    // The file that PATH leads to, or a new one with MODE. A true name leads over no links: whoever
    // put one there since wants the text to go astray. ESTALE: others have changed the file at this moment.
    bool create(const char* path, int mode, bool is_true_name = false);
    // A new file in place of whatever is called PATH, for those who may read the file that the
    // descriptor LIKE (-1: none) has open.
    bool create_anew(const char* path, int like);
    bool append_to(const char* path);
    // Before SIZE bytes are written: where that many do not fit, the old text stays.
    bool make_room(int64_t size);
    bool write(const void* bytes, size_t size); // ends early when the user quits
    // Nothing follows. Dates and permissions that are set before may be lost.
    bool end_text();
    // FORCED to the disk, so that the text outlives a power failure. ESTALE: others have changed the file since
    // it was opened, and theirs stays.
    bool finish(bool forced = true);
    // Leaves the file as it is to stay after a failure.
    void give_up();

    text_digest* digest = nullptr; // gets what is written, if somebody wants to know

    int to() const { return descriptor; }
    bool old_text_stands() const { return !beside.empty(); } // the new one is not complete
    const struct stat& written() const { return state; }     // what finish left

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
