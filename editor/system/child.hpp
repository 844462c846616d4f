// Starting other programs, and waiting for one.
#pragma once

#include "core/object.hpp"

#include <string>
#include <sys/types.h>
#include <vector>

enum class child_group { session, process_group }; // of its own, either way

struct child_program {
    std::vector<std::string> arguments; // the first is the file to run
    std::string directory;
    int descriptors[3]; // its 0, 1 and 2; it gets no others
    child_group group;
};

// ARGUMENTS must be strings. The program will work in the current buffer's directory if that exists.
child_program prepare_child(Lisp_Object program, int count, const Lisp_Object* arguments);
pid_t start_child(const child_program& program); // or a file error

// In `process-environment' form, with PWD telling DIRECTORY (empty: without it).
std::vector<std::string> child_environment(const std::string& directory);

// A child that somebody waits for. While the record lives, the end of the child is noted in it,
// whoever hears of that first.
struct awaited_child {
    pid_t pid;
    bool ended = false;
    int status = 0; // as waitpid tells it
    awaited_child* next;

    explicit awaited_child(pid_t pid);
    ~awaited_child();
    awaited_child(const awaited_child&) = delete;
    awaited_child& operator=(const awaited_child&) = delete;
};
void reap_children();                                  // notes how those fare that have changed
void note_awaited_child_status(pid_t pid, int status); // of any child
void wait_for_sync_child(awaited_child& child);        // unless the user quits
void hang_up_awaited_children();                       // when the editor ends
