// Subprocesses and network connections.
//
// The event source watches their output (watch_process_output) and calls process_read_output when there is some.
// notify_process_status_changes reports changes of their status to Lisp.
#pragma once

#include "core/define.hpp"

#include <string>

struct process : lcrecord_head {
    Lisp_Object name, command;
    Lisp_Object filter;   // t: the process's output is not read
    Lisp_Object sentinel; // called when its status changes
    Lisp_Object buffer, mark;
    Lisp_Object pid;     // nil until there is a child; (SERVICE . HOST) for a connection
    Lisp_Object status;  // `run', `stop', `exit' or `signal'
    int32_t code;        // the exit status, or the signal that stopped or killed it
    int32_t infd, outfd; // its output is read from infd, its input written to outfd; -1: closed
    int32_t tick, update_tick; // changes of its status, and how many of them were reported
    uint32_t pieces_read;      // how often output was read
    bool core_dumped, kill_without_query;
    bool from_descriptors; // neither a child nor a connection; does not end when its output ends
    bool output_watched;   // maintained by the event source
    bool input_ends;       // close its input when UNSENT is written
    std::string* unsent;   // the text that is being written, or null; filters may add to it
    static record_type_pair type;
};

constexpr int MAXDESC = 150; // only lower descriptors can be watched

extern Lisp_Object process_list; // newest first
extern uint32_t pieces_read;     // how often output of any process was read
extern constinit struct process_symbols {
    symbol_global processp{"processp"}, run{"run"}, stop{"stop"}, exit{"exit"}, signal{"signal"},
        open{"open"}, closed{"closed"};
} process_symbols;

// ---- The records (process.cpp)

Lisp_Object get_process(Lisp_Object name);
Lisp_Object get_buffer_process(Lisp_Object buffer_or_name);
process* resolve_process_arg(Lisp_Object process_or_name); // nil: the current buffer's
Lisp_Object descriptor_process(int infd);                  // returns nil if there is none
inline bool network_process_p(const process* p)
{
    return is_cons(p->pid);
}
void drop_process(process* p);
process* make_process_from_descriptors(Lisp_Object name, Lisp_Object buffer, int infd, int outfd);
void close_process_channels(process* p);
Lisp_Object set_process_filter(Lisp_Object process,
                               Lisp_Object filter); // FILTER t: the output is not read

// ---- Output and input (process_io.cpp)

int process_read_output(process* p); // bytes read; 0: the end; -1: see errno
// Inserts TEXT into the process's live buffer. False: that failed, and a warning gives the reason.
bool insert_at_process_mark(process* p, const char* text, int size);
// Calls a filter or sentinel. Returns false if it ran for a second or more, and the user ended it with C-g.
bool call_process_function(const char* warning_text, Lisp_Object function, process* p,
                           Lisp_Object text);

// ---- Status (process_status.cpp)

extern bool delete_exited_processes; // when their end is reported
void set_process_status(process* p, Lisp_Object status, int code, bool core_dumped);
void note_process_change();
bool notify_process_status_changes(); // reaps children first; false: nothing has changed
const char* signal_name_text(int signal_number);

// ---- Network connections (network.cpp)

Lisp_Object host_address_string(Lisp_Object host); // such as "192.0.2.1"; HOST if the lookup fails
