// lstream: the editor's buffered byte stream, and its kinds.
//
// The generic part manages the buffers, the buffering policy and the position. A kind
// (lstream_implementation) reads and writes the bytes. Streams are Lisp records, so that Lisp data can
// contain them, but there are no primitives for them.
#pragma once

#include "core/object.hpp"

#include <cstddef>
#include <cstdio>

struct lstream;
struct buffer;

struct lstream_implementation {
    const char* name;
    int size; // of the kind's own data, at the end of each stream
    int (*reader)(lstream*, unsigned char* bytes, int size) = nullptr; // 0 at the end, < 0: error
    int (*writer)(lstream*, const unsigned char* bytes, int size) = nullptr; // 0: would block
    int (*rewinder)(lstream*) = nullptr;
    int (*seekable_p)(lstream*) = nullptr;
    int (*flusher)(lstream*) = nullptr;
    int (*closer)(lstream*) = nullptr;
    Lisp_Object (*marker)(Lisp_Object stream, mark_function mark) = nullptr;
};

enum class stream_buffering { none, line, standard, block, full };

struct lstream {
    lcrecord_head header;
    const lstream_implementation* imp;
    stream_buffering buffer_mode;
    int block_size;
    unsigned char* input_bytes;
    int input_capacity, input_filled, input_index;
    int output_capacity, output_pending;
    unsigned char* output_bytes;
    unsigned char* pushback_bytes; // a stack; the top is the last byte
    int pushback_capacity, pushback_count;
    int position;
    int status_flags;
    // The run of the editor that opened the stream. A dumped editor contains streams of an earlier run, and must not
    // close their files.
    int run;
    static record_type_pair type;

    template <class Kind> Kind& data() { return *reinterpret_cast<Kind*>(this + 1); }
};

enum stream_flag {
    stream_open = 1,
    stream_reading = 2,
    stream_writing = 4,
    stream_c_mode = 8,
    stream_failed = 16
};

Lisp_Object lstream_create(lstream_implementation& kind, const char* mode);
void lstream_release(Lisp_Object stream);
void lstream_set_buffering(lstream* stream, stream_buffering mode, int size = 0);
lstream* lstream_set_c_mode(lstream* stream);
lstream* lstream_reopen(lstream* stream);

int lstream_write_bytes(lstream* stream, const void* data, int size);
int lstream_put_byte(lstream* stream, int byte);
int lstream_flush_pending_output(lstream* stream);
int lstream_do_flush(lstream* stream);

int lstream_read_bytes(lstream* stream, void* data, int size);
int lstream_get_byte(lstream* stream); // -1 at the end or on an error
void lstream_unget_byte(lstream* stream, int byte);
void lstream_unread_bytes(lstream* stream, const void* data, int size);

// Distinguishes an error from the end of the input, since lstream_get_byte returns -1 for both.
inline bool stream_input_failed(const lstream* stream)
{
    return stream->status_flags & stream_failed;
}

int lstream_rewind(lstream* stream);
int lstream_seekable_p(lstream* stream);
int lstream_do_close(lstream* stream);

// Returns the next byte like lstream_get_byte, but faster if it is in the buffer.
inline int stream_get(lstream* stream)
{
    if (stream->pushback_count == 0 && stream->input_index < stream->input_filled) {
        ++stream->position;
        return stream->input_bytes[stream->input_index++];
    }
    return lstream_get_byte(stream);
}
inline int stream_put(lstream* stream, int byte)
{
    if (stream->output_pending < stream->output_capacity &&
        stream->output_pending < stream->block_size &&
        stream->buffer_mode != stream_buffering::line) {
        ++stream->position;
        stream->output_bytes[stream->output_pending++] = (unsigned char)byte;
        return 0;
    }
    return lstream_put_byte(stream, byte);
}

// ---- The kinds (stream_kinds.cpp)

enum stdio_stream_flag { stdio_stream_close = 1 };
Lisp_Object stdio_stream_open_input(FILE* file, int flags);
Lisp_Object stdio_stream_open_output(FILE* file, int flags);

enum fd_stream_flag {
    fd_stream_close = 1,
    fd_stream_allow_quit = 2,
    fd_stream_pty_flushing = 4,
    fd_stream_nonblocking = 8
};
Lisp_Object fd_stream_open_input(int descriptor, int offset, int count, int flags);
Lisp_Object fd_stream_open_output(int descriptor, int offset, int count, int flags);
void fd_stream_set_pty_flushing(lstream* stream, int line_limit, int eof_character);
bool fd_stream_was_blocked(lstream* stream);

Lisp_Object string_stream_open_input(Lisp_Object string, int offset, int length);

Lisp_Object byte_buffer_stream_open_input(const void* bytes, int size);
Lisp_Object byte_buffer_stream_open_output(void* bytes, int size);

// A stream that keeps what is written to it; lstream::position is the length.
Lisp_Object resizing_buffer_stream_open();
const char* resizing_buffer_stream_data(lstream* stream);

enum buffer_stream_flag { buffer_stream_selective = 1, buffer_stream_whole_text = 2 };
Lisp_Object buffer_stream_open_input(buffer* b, int start, int end, int flags);
Lisp_Object buffer_stream_open_output(buffer* b, int position, int flags);
int buffer_stream_start_position(lstream* stream);
