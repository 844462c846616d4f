// Subprocesses and network connections.
#pragma once

#include "core/object.hpp"

struct process : lcrecord_head {
    Lisp_Object name, command;
    Lisp_Object filter;   // t: its output is not read
    Lisp_Object sentinel; // called when its status changes
    Lisp_Object buffer, mark;
    Lisp_Object
        pid; // (SERVICE . HOST) for a network connection, (DESCRIPTOR . NAME) for open descriptors
    Lisp_Object status; // `run', `stop', `exit' or `signal'
    Lisp_Object tty_name;
    Lisp_Object instream, outstream, outstream_base;
    int32_t code;        // of its exit, or the signal that stopped or killed it
    int32_t infd, outfd; // what its output is read from and its input written to; -1: closed
    int32_t subtty;
    int32_t tick, update_tick; // changes of its status, and how many of them were reported
    bool from_descriptors, core_dumped, pty_flag, filter_reads_itself, kill_without_query;
    bool output_watched; // by the event source
    static record_type_pair type;
};

constexpr int MAXDESC = 150; // descriptors of processes are below it

Lisp_Object descriptor_process(int infd); // nil: none

int process_read_output(process* p); // bytes read; 0: the end; -1: see errno
void set_process_status(process* p, Lisp_Object status, int code, bool core_dumped);
void note_process_change();
void close_process_channels(process* p);
void notify_process_status_changes();
