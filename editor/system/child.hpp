// Starting other programs, and waiting for one.
#pragma once

#include "core/object.hpp"

#include <string>
#include <sys/types.h>
#include <vector>

enum class child_group { session, process_group }; // the child leads a new session or group

struct child_program {
    std::vector<std::string> arguments; // the first is the file to run
    std::string directory;
    int descriptors[3]; // the child's descriptors 0, 1 and 2; it gets no others
    child_group group;
};

// ARGUMENTS must be strings. The program will work in the current buffer's directory if that exists.
child_program prepare_child(Lisp_Object program, int count, const Lisp_Object* arguments);
pid_t start_child(const child_program& program); // signals a file error on failure

// Returns the strings of `process-environment'. If DIRECTORY is not empty, it replaces the value of PWD.
std::vector<std::string> child_environment(const std::string& directory);

// A child that a caller waits for. While this record exists, it receives the child's exit status, even if
// other code called waitpid.
struct awaited_child {
    pid_t pid;
    bool ended = false;
    int status = 0; // as returned by waitpid
    awaited_child* next;

    explicit awaited_child(pid_t pid);
    ~awaited_child();
    awaited_child(const awaited_child&) = delete;
    awaited_child& operator=(const awaited_child&) = delete;
};
void reap_children(); // stores the status of every child that has changed
void note_awaited_child_status(pid_t pid, int status); // PID may be any child
void wait_for_sync_child(awaited_child& child);        // the user can quit this
void hang_up_awaited_children();                       // when the editor ends
