// The generic part of streams (streams.hpp): buffers, buffering modes, pushed-back bytes, opening and
// closing.

#include "lisp/streams.hpp"

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/errors.hpp"
#include "lisp/printer.hpp"
#include "lisp/start_up_steps.hpp"

#include <algorithm>
#include <climits>
#include <cstring>

constexpr int most_kinds = 32;
static const lstream_implementation* lstream_types[most_kinds];
static Lisp_Object free_streams[most_kinds]; // an lcrecord-list for each kind
static int lstream_type_count;

// ---- The record type

static Lisp_Object stream_mark(Lisp_Object x, mark_function mark)
{
    const lstream* stream = as<lstream>(x);
    return stream->imp->marker ? stream->imp->marker(x, mark) : nil;
}

static void stream_print(Lisp_Object x, Lisp_Object target, bool)
{
    char text[100];
    int length = std::snprintf(text, sizeof text, "#<INTERNAL QUILL BUG (%s lstream) 0x%x>",
                               as<lstream>(x)->imp->name, x.word & value_mask);
    print_bytes(text, length, target);
}

// The number of this run. Each stream records the run that created it. A dumped program contains the streams that were
// open when it was written. It must not close them, since their descriptor numbers may refer to other files now.
static int this_run;

void begin_stream_run()
{
    ++this_run;
}

static void stream_finalize(void* record, bool for_disksave)
{
    lstream* stream = static_cast<lstream*>(record);
    if (for_disksave || !(stream->status_flags & stream_open) || stream->run != this_run)
        return;
    // An error has left this stream open. Only files still need what is pending: writing to anything else may need
    // memory, and the collector cannot handle "Memory exhausted".
    if (gc_in_progress && !stream->imp->seekable_p)
        stream->output_pending = 0;
    lstream_do_close(stream);
}

static int stream_size(const void* record)
{
    return int(sizeof(lstream)) + static_cast<const lstream*>(record)->imp->size;
}

constinit record_type_pair lstream::type{{.type_name = "stream",
                                          .mark_method = stream_mark,
                                          .print_method = stream_print,
                                          .finalize_method = stream_finalize,
                                          .size_method = stream_size}};

// ---- Creating

static int index_of_kind(const lstream_implementation& kind)
{
    int index = 0;
    while (index < lstream_type_count && lstream_types[index] != &kind)
        ++index;
    return index;
}

static Lisp_Object take_record(const lstream_implementation& kind)
{
    int index = index_of_kind(kind);
    if (index == lstream_type_count) {
        lisp_assert(lstream_type_count < most_kinds);
        free_streams[index] = new_lcrecord_list(sizeof(lstream) + size_t(kind.size), lstream::type);
        lstream_types[lstream_type_count++] = &kind;
    }
    return alloc_from_lcrecord_list(free_streams[index]);
}

Lisp_Object lstream_create(lstream_implementation& kind, const char* mode)
{
    lisp_assert(mode[0] == 'r' || mode[0] == 'w');
    lisp_assert(mode[1] == 0 || mode[1] == 'c');
    Lisp_Object result = take_record(kind);
    lstream* stream = as<lstream>(result);
    std::memset(reinterpret_cast<char*>(stream) + sizeof(lcrecord_head), 0,
                sizeof(lstream) + size_t(kind.size) - sizeof(lcrecord_head));
    stream->imp = &kind;
    lstream_set_buffering(stream, stream_buffering::standard);
    stream->run = this_run;
    stream->status_flags = stream_open | (mode[0] == 'r' ? stream_reading : stream_writing) |
                           (mode[1] == 'c' ? stream_c_mode : 0);
    return result;
}

void lstream_release(Lisp_Object stream)
{
    int index = index_of_kind(*as<lstream>(stream)->imp);
    lisp_assert(index < lstream_type_count);
    free_to_lcrecord_list(free_streams[index], stream);
}

void lstream_set_buffering(lstream* stream, stream_buffering mode, int size)
{
    stream->buffer_mode = mode;
    switch (mode) {
    case stream_buffering::none:
        stream->block_size = 0;
        break;
    case stream_buffering::standard:
        stream->block_size = 512;
        break;
    case stream_buffering::block:
        stream->block_size = size;
        break;
    case stream_buffering::line:
    case stream_buffering::full:
        stream->block_size = INT_MAX;
        break;
    }
}

lstream* lstream_set_c_mode(lstream* stream)
{
    stream->status_flags |= stream_c_mode;
    return stream;
}

[[noreturn]] static void stream_error(const char* message, lstream* stream)
{
    signal_error_with_object(message, to_lisp(stream));
}

lstream* lstream_reopen(lstream* stream)
{
    if (stream->status_flags & stream_open)
        stream_error("Internal error: lstream already open", stream);
    stream->status_flags |= stream_open;
    return stream;
}

static void grow(unsigned char*& bytes, int& capacity, int needed)
{
    if (needed <= capacity)
        return;
    int64_t size = std::max(capacity, 32);
    while (size < needed)
        size *= 2;
    size = std::min<int64_t>(size, INT_MAX);
    bytes = static_cast<unsigned char*>(checked_realloc(bytes, size_t(size)));
    capacity = int(size);
}

// ---- Writing

static void check_writable(lstream* stream)
{
    if (!(stream->status_flags & stream_open))
        stream_error("Internal error: lstream not open", stream);
    if (!(stream->status_flags & stream_writing))
        stream_error("Internal error: lstream not open for writing", stream);
}

int lstream_flush_pending_output(lstream* stream)
{
    while (stream->output_pending > 0) {
        check_writable(stream);
        if (!stream->imp->writer)
            stream_error("Internal error: lstream has no writer", stream);
        int taken = stream->imp->writer(stream, stream->output_bytes, stream->output_pending);
        if (taken == 0)
            return 0; // it would block; the bytes stay in the buffer
        if (taken < 0)
            return -1;
        taken = std::min(taken, stream->output_pending);
        std::memmove(stream->output_bytes, stream->output_bytes + taken,
                     size_t(stream->output_pending - taken));
        stream->output_pending -= taken;
    }
    return stream->imp->flusher ? stream->imp->flusher(stream) : 0;
}

// Accepts all data unless writing fails. If flushing makes no room, the buffer grows beyond its block size.
static int write_block(lstream* stream, const unsigned char* data, int size)
{
    check_writable(stream);
    int written = 0;
    while (written < size) {
        if (stream->output_pending >= stream->block_size &&
            lstream_flush_pending_output(stream) < 0)
            return written ? written : -1;
        int room = stream->block_size - stream->output_pending, chunk = size - written;
        if (room > 0)
            chunk = std::min(chunk, room);
        grow(stream->output_bytes, stream->output_capacity, stream->output_pending + chunk);
        std::memcpy(stream->output_bytes + stream->output_pending, data + written, size_t(chunk));
        stream->output_pending += chunk;
        stream->position += chunk;
        written += chunk;
    }
    return written;
}

int lstream_put_byte(lstream* stream, int byte)
{
    unsigned char data = (unsigned char)byte;
    if (write_block(stream, &data, 1) < 0)
        return -1;
    if (stream->buffer_mode == stream_buffering::line && byte == '\n')
        return lstream_flush_pending_output(stream);
    return 0;
}

static int write_lines(lstream* stream, const unsigned char* data, int size)
{
    int taken = 0;
    while (taken < size) {
        auto* newline = static_cast<const unsigned char*>(
            std::memchr(data + taken, '\n', size_t(size - taken)));
        int chunk = newline ? int(newline + 1 - (data + taken)) : size - taken;
        int result = write_block(stream, data + taken, chunk);
        if (result < 0)
            break;
        taken += result;
        if (newline && lstream_flush_pending_output(stream) < 0)
            break;
    }
    return taken > 0 ? 0 : -1;
}

int lstream_write_bytes(lstream* stream, const void* data, int size)
{
    lisp_assert(size >= 0);
    if (size == 0)
        return 0;
    auto* bytes = static_cast<const unsigned char*>(data);
    return stream->buffer_mode == stream_buffering::line ? write_lines(stream, bytes, size)
                                                         : write_block(stream, bytes, size);
}

static void forget_input(lstream* stream)
{
    stream->input_filled = stream->input_index = stream->pushback_count = 0;
}

int lstream_do_flush(lstream* stream)
{
    int result = lstream_flush_pending_output(stream);
    if (result == 0)
        forget_input(stream);
    return result;
}

// ---- Reading

static int refill(lstream* stream)
{
    int request = std::max(stream->block_size, 1);
    grow(stream->input_bytes, stream->input_capacity, request);
    if (!(stream->status_flags & stream_open))
        stream_error("Internal error: lstream not open", stream);
    if (!(stream->status_flags & stream_reading))
        stream_error("Internal error: lstream not open for reading", stream);
    if (!stream->imp->reader)
        stream_error("Internal error: lstream has no reader", stream);
    int count = stream->imp->reader(stream, stream->input_bytes, request);
    stream->input_filled = std::max(count, 0);
    stream->input_index = 0;
    if (count >= 0)
        return count;
    stream->status_flags |= stream_failed;
    return -1;
}

int lstream_read_bytes(lstream* stream, void* buffer, int size)
{
    lisp_assert(size >= 0);
    auto* data = static_cast<unsigned char*>(buffer);
    int count = 0;
    while (count < size && stream->pushback_count > 0)
        data[count++] = stream->pushback_bytes[--stream->pushback_count];
    int last = 0;
    while (count < size) {
        if (stream->input_index == stream->input_filled && (last = refill(stream)) <= 0)
            break;
        int available = std::min(stream->input_filled - stream->input_index, size - count);
        memcpy(data + count, stream->input_bytes + stream->input_index, size_t(available));
        stream->input_index += available;
        count += available;
    }
    stream->position += count;
    return count == 0 && last < 0 ? -1 : count;
}

int lstream_get_byte(lstream* stream)
{
    unsigned char byte;
    return lstream_read_bytes(stream, &byte, 1) == 1 ? byte : -1;
}

void lstream_unget_byte(lstream* stream, int byte)
{
    unsigned char data = (unsigned char)byte;
    lstream_unread_bytes(stream, &data, 1);
}

void lstream_unread_bytes(lstream* stream, const void* data, int size)
{
    grow(stream->pushback_bytes, stream->pushback_capacity, stream->pushback_count + size);
    auto* bytes = static_cast<const unsigned char*>(data);
    for (int i = size - 1; i >= 0; --i)
        stream->pushback_bytes[stream->pushback_count++] = bytes[i];
    stream->position -= size;
}

// ---- Rewinding and closing

int lstream_rewind(lstream* stream)
{
    if (!stream->imp->rewinder)
        stream_error("Internal error: lstream has no rewinder", stream);
    if (lstream_flush_pending_output(stream) < 0)
        return -1;
    forget_input(stream);
    stream->position = 0;
    return stream->imp->rewinder(stream);
}

int lstream_seekable_p(lstream* stream)
{
    if (!stream->imp->rewinder)
        return 0;
    return stream->imp->seekable_p ? stream->imp->seekable_p(stream) : 1;
}

int lstream_do_close(lstream* stream)
{
    int result = 0;
    if (stream->status_flags & stream_open) {
        result = stream->output_pending > 0 ? lstream_flush_pending_output(stream) : 0;
        if (result == 0)
            forget_input(stream);
        if (stream->imp->closer && stream->imp->closer(stream) < 0)
            return -1;
    }
    stream->status_flags &= ~stream_open;
    for (unsigned char** bytes :
         {&stream->output_bytes, &stream->input_bytes, &stream->pushback_bytes}) {
        checked_free(*bytes);
        *bytes = nullptr;
    }
    stream->output_capacity = stream->output_pending = 0;
    stream->input_capacity = stream->input_filled = stream->input_index = 0;
    stream->pushback_capacity = stream->pushback_count = 0;
    stream->position = 0;
    return result;
}

void register_variables_lstream()
{
    lstream_type_count = 0;
    for (Lisp_Object& list : free_streams) {
        list = nil;
        register_static_root(&list);
    }
}
