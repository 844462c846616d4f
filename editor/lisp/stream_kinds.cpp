// The kinds of streams (streams.hpp): for stdio files, descriptors, strings, memory and buffers.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/dynarr.hpp"
#include "core/errors.hpp"
#include "core/services.hpp"
#include "lisp/streams.hpp"
#include "text/buffer.hpp"
#include "text/changes.hpp"
#include "text/marker.hpp"
#include "text/text.hpp"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

// ---- stdio

struct stdio_data {
    FILE* file;
    int flags;
};

static int is_regular(int descriptor)
{
    struct stat status;
    return fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
}

static constinit lstream_implementation stdio_kind{
    .name = "stdio",
    .size = sizeof(stdio_data),
    .reader =
        [](lstream* stream, unsigned char* bytes, int size) {
            FILE* file = stream->data<stdio_data>().file;
            size_t count = os_fread_all(bytes, 1, size_t(size), file);
            return count == 0 && std::ferror(file) ? -1 : int(count);
        },
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            FILE* file = stream->data<stdio_data>().file;
            size_t count = os_fwrite_all(bytes, 1, size_t(size), file);
            return count == 0 && std::ferror(file) ? -1 : int(count);
        },
    .rewinder =
        [](lstream* stream) {
            std::rewind(stream->data<stdio_data>().file);
            return 0;
        },
    .seekable_p =
        [](lstream* stream) { return is_regular(fileno(stream->data<stdio_data>().file)); },
    .flusher =
        [](lstream* stream) {
            return stream->status_flags & stream_writing
                       ? std::fflush(stream->data<stdio_data>().file)
                       : 0;
        },
    .closer =
        [](lstream* stream) {
            const stdio_data& data = stream->data<stdio_data>();
            if (data.flags & stdio_stream_close)
                return os_fclose(data.file);
            return stream->status_flags & stream_writing ? std::fflush(data.file) : 0;
        },
};

static Lisp_Object open_stdio(FILE* file, int flags, const char* mode)
{
    Lisp_Object result = lstream_create(stdio_kind, mode);
    as<lstream>(result)->data<stdio_data>() = {file, flags};
    return result;
}
Lisp_Object stdio_stream_open_input(FILE* file, int flags)
{
    return open_stdio(file, flags, "r");
}
Lisp_Object stdio_stream_open_output(FILE* file, int flags)
{
    return open_stdio(file, flags, "w");
}

// ---- Descriptors

struct fd_data {
    int descriptor;
    int flags;
    bool blocked;  // the last write stopped because it would block
    int pty_limit; // the terminal driver's longest line; pty_eof splits longer ones
    unsigned char pty_eof;
    int since_pty_flush;
    off_t start, current, end; // positions in the file; `end' is -1 if there is no limit
};

static int write_to_fd(fd_data& data, const unsigned char* bytes, int size)
{
    data.blocked = false;
    if (size == 0)
        return 0;
    ptrdiff_t count = data.flags & fd_stream_allow_quit
                          ? write_allowing_quit(data.descriptor, bytes, size_t(size))
                          : os_write_all(data.descriptor, bytes, size_t(size));
    if (count < 0 && errno == EAGAIN && data.flags & fd_stream_nonblocking) {
        data.blocked = true;
        return 0;
    }
    return int(count);
}

// Writes BYTE, which ends the terminal driver's current line. If this fails, sets RESULT for the caller to return.
static bool end_pty_line(fd_data& data, unsigned char byte, int taken, int* result)
{
    int written = write_to_fd(data, &byte, 1);
    if (written == 1) {
        data.since_pty_flush = 0;
        return true;
    }
    *result = taken != 0 ? taken : written;
    return false;
}

static int write_pty_chunk(fd_data& data, const unsigned char* bytes, int size)
{
    auto* newline = static_cast<const unsigned char*>(std::memchr(bytes, '\n', size_t(size)));
    int room = std::max(data.pty_limit - data.since_pty_flush, 0);
    int chunk = newline ? int(newline - bytes) : size;
    if (chunk > room) {
        chunk = room;
        newline = nullptr;
    }
    int taken = write_to_fd(data, bytes, chunk);
    if (taken < 0 || data.blocked)
        return taken;
    data.since_pty_flush += taken;
    int result;
    if (data.since_pty_flush >= data.pty_limit && !end_pty_line(data, data.pty_eof, taken, &result))
        return result;
    if (newline && taken == chunk) {
        if (!end_pty_line(data, '\n', taken, &result))
            return result;
        ++taken;
    }
    return taken;
}

static constinit lstream_implementation fd_kind{
    .name = "filedesc",
    .size = sizeof(fd_data),
    .reader =
        [](lstream* stream, unsigned char* bytes, int size) {
            fd_data& data = stream->data<fd_data>();
            if (data.end >= 0)
                size = int(std::clamp<off_t>(data.end - data.current, 0, size));
            ptrdiff_t count = data.flags & fd_stream_allow_quit
                                  ? read_allowing_quit(data.descriptor, bytes, size_t(size))
                                  : os_read(data.descriptor, bytes, size_t(size));
            if (count > 0)
                data.current += count;
            return int(count);
        },
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            fd_data& data = stream->data<fd_data>();
            return data.flags & fd_stream_pty_flushing ? write_pty_chunk(data, bytes, size)
                                                       : write_to_fd(data, bytes, size);
        },
    .rewinder =
        [](lstream* stream) {
            fd_data& data = stream->data<fd_data>();
            if (data.start < 0 || lseek(data.descriptor, data.start, SEEK_SET) < 0)
                return -1;
            data.current = data.start;
            return 0;
        },
    .seekable_p =
        [](lstream* stream) {
            const fd_data& data = stream->data<fd_data>();
            return int(data.start >= 0 && is_regular(data.descriptor));
        },
    .closer =
        [](lstream* stream) {
            const fd_data& data = stream->data<fd_data>();
            return data.flags & fd_stream_close ? os_close(data.descriptor) : 0;
        },
};

static Lisp_Object open_fd(int descriptor, int offset, int count, int flags, const char* mode)
{
    Lisp_Object result = lstream_create(fd_kind, mode);
    fd_data& data = as<lstream>(result)->data<fd_data>();
    data.descriptor = descriptor;
    data.flags = flags;
    data.start = lseek(descriptor, offset, SEEK_CUR);
    data.current = std::max<off_t>(data.start, 0);
    data.end = count < 0 ? -1 : data.current + count;
    return result;
}
Lisp_Object fd_stream_open_input(int descriptor, int offset, int count, int flags)
{
    return open_fd(descriptor, offset, count, flags, "r");
}
Lisp_Object fd_stream_open_output(int descriptor, int offset, int count, int flags)
{
    return open_fd(descriptor, offset, count, flags, "w");
}

void fd_stream_set_pty_flushing(lstream* stream, int line_limit, int eof_character)
{
    fd_data& data = stream->data<fd_data>();
    data.pty_limit = line_limit;
    data.pty_eof = (unsigned char)eof_character;
    data.since_pty_flush = 0;
    data.flags |= fd_stream_pty_flushing;
}

bool fd_stream_was_blocked(lstream* stream)
{
    return stream->data<fd_data>().blocked;
}

// ---- Lisp strings

struct string_data {
    Lisp_Object string;
    int start, current, end;
};

static constinit lstream_implementation string_kind{
    .name = "lisp-string",
    .size = sizeof(string_data),
    .reader =
        [](lstream* stream, unsigned char* bytes, int size) {
            string_data& data = stream->data<string_data>();
            const lisp_string& string = as_string(data.string); // it may have shrunk
            data.current = std::min(data.current, string.size);
            int count = std::clamp(std::min(data.end, string.size) - data.current, 0, size);
            std::memcpy(bytes, string.data + data.current, size_t(count));
            data.current += count;
            return count;
        },
    .rewinder =
        [](lstream* stream) {
            string_data& data = stream->data<string_data>();
            data.current = std::min({data.start, data.end, as_string(data.string).size});
            return 0;
        },
    .marker = [](Lisp_Object x,
                 mark_function) { return as<lstream>(x)->data<string_data>().string; },
};

Lisp_Object string_stream_open_input(Lisp_Object string, int offset, int length)
{
    check_string(string);
    int size = as_string(string).size;
    if (length < 0)
        length = size - offset;
    lisp_assert(offset >= 0 && length >= 0 && offset + length <= size);
    gc_protect guard(string);
    Lisp_Object result = lstream_create(string_kind, "r");
    as<lstream>(result)->data<string_data>() = {string, offset, offset, offset + length};
    return result;
}

// ---- Memory provided by the caller

struct memory_data {
    const unsigned char* input;
    unsigned char* output;
    int size, position;
};

static constinit lstream_implementation memory_kind{
    .name = "fixed-buffer",
    .size = sizeof(memory_data),
    .reader =
        [](lstream* stream, unsigned char* bytes, int size) {
            memory_data& data = stream->data<memory_data>();
            int count = std::min(size, data.size - data.position);
            std::memcpy(bytes, data.input + data.position, size_t(count));
            data.position += count;
            return count;
        },
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            memory_data& data = stream->data<memory_data>();
            if (data.position == data.size)
                return size; // discarded
            int count = std::min(size, data.size - data.position);
            std::memcpy(data.output + data.position, bytes, size_t(count));
            data.position += count;
            return count;
        },
    .rewinder =
        [](lstream* stream) {
            stream->data<memory_data>().position = 0;
            return 0;
        },
};

Lisp_Object byte_buffer_stream_open_input(const void* bytes, int size)
{
    Lisp_Object result = lstream_create(memory_kind, "r");
    as<lstream>(result)->data<memory_data>() = {static_cast<const unsigned char*>(bytes), nullptr,
                                                size, 0};
    return result;
}
Lisp_Object byte_buffer_stream_open_output(void* bytes, int size)
{
    Lisp_Object result = lstream_create(memory_kind, "w");
    as<lstream>(result)->data<memory_data>() = {nullptr, static_cast<unsigned char*>(bytes), size,
                                                0};
    return result;
}

// ---- Growing memory

struct growing_data {
    char* bytes;
    int capacity, stored, position;
};

static constinit lstream_implementation growing_kind{
    .name = "resizing-buffer",
    .size = sizeof(growing_data),
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            growing_data& data = stream->data<growing_data>();
            int64_t needed = int64_t(data.position) + size;
            if (needed > most_positive_integer)
                signal_memory_exhausted();
            if (needed > data.capacity) {
                int capacity = std::max(data.capacity, 32);
                while (capacity < needed)
                    capacity *= 2;
                data.bytes = static_cast<char*>(checked_realloc(data.bytes, size_t(capacity)));
                data.capacity = capacity;
            }
            std::memcpy(data.bytes + data.position, bytes, size_t(size));
            data.position += size;
            data.stored = std::max(data.stored, data.position);
            return size;
        },
    .rewinder =
        [](lstream* stream) {
            stream->data<growing_data>().position = 0;
            return 0;
        },
    .closer =
        [](lstream* stream) {
            checked_free(stream->data<growing_data>().bytes);
            stream->data<growing_data>() = {};
            return 0;
        },
};

Lisp_Object resizing_buffer_stream_open()
{
    return lstream_create(growing_kind, "w");
}
const char* resizing_buffer_stream_data(lstream* stream)
{
    return stream->data<growing_data>().bytes;
}

// ---- Dynarrs of bytes

static constinit lstream_implementation dynarr_kind{
    .name = "dynarr",
    .size = sizeof(Dynarr<unsigned char>*),
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            stream->data<Dynarr<unsigned char>*>()->append(bytes, size);
            return size;
        },
    .rewinder =
        [](lstream* stream) {
            stream->data<Dynarr<unsigned char>*>()->clear();
            return 0;
        },
    .closer = [](lstream*) { return 0; },
};

Lisp_Object dynarr_stream_open(Dynarr<unsigned char>* array)
{
    Lisp_Object result = lstream_create(dynarr_kind, "w");
    as<lstream>(result)->data<Dynarr<unsigned char>*>() = array;
    return result;
}

// ---- Buffers

struct buffer_data {
    Lisp_Object buffer, initial_start, start;
    Lisp_Object end; // nil for output
    int flags;
};

static int position_of(Lisp_Object m)
{
    return marker_char_pos(as<marker>(m));
}

static constinit lstream_implementation buffer_kind{
    .name = "lisp-buffer",
    .size = sizeof(buffer_data),
    .reader =
        [](lstream* stream, unsigned char* bytes, int size) {
            const buffer_data& data = stream->data<buffer_data>();
            buffer* b = as<buffer>(data.buffer);
            if (!b->live())
                return 0;
            int from = position_of(data.start), to = position_of(data.end);
            if (!(data.flags & buffer_stream_whole_text)) {
                from = std::max(from, b->begv_char);
                to = std::min(to, b->zv_char);
            }
            int count = std::clamp(to - from, 0, size);
            copy_text(b, from, from + count, bytes);
            if (data.flags & buffer_stream_selective && b->selective_display == t)
                std::replace(bytes, bytes + count, (unsigned char)'\r', (unsigned char)'\n');
            set_marker(data.start, box_int(from + count), data.buffer);
            return count;
        },
    .writer =
        [](lstream* stream, const unsigned char* bytes, int size) {
            const buffer_data& data = stream->data<buffer_data>();
            buffer* b = as<buffer>(data.buffer);
            if (!b->live())
                return 0;
            int at = position_of(data.start);
            insert_bytes_at(b, at, bytes, size, 0);
            set_marker(data.start, box_int(at + size), data.buffer);
            return size;
        },
    .rewinder =
        [](lstream* stream) {
            const buffer_data& data = stream->data<buffer_data>();
            if (!as<buffer>(data.buffer)->live())
                return -1;
            int start = position_of(data.initial_start);
            if (data.end != nil)
                start = std::min(start, position_of(data.end));
            set_marker(data.start, box_int(start), data.buffer);
            return 0;
        },
    .marker =
        [](Lisp_Object x, mark_function mark) {
            const buffer_data& data = as<lstream>(x)->data<buffer_data>();
            mark(data.initial_start);
            mark(data.start);
            mark(data.end);
            return data.buffer;
        },
};

static Lisp_Object marker_at(int position, buffer* b)
{
    return set_marker(make_marker(), box_int(position), buffer_to_lisp(b));
}

static Lisp_Object open_buffer(buffer* b, int start, int end, int flags, const char* mode)
{
    bool whole = flags & buffer_stream_whole_text, reading = mode[0] == 'r';
    int lowest = whole ? 1 : b->begv_char, highest = whole ? b->text->end_char : b->zv_char;
    start = start == -1 ? lowest : start;
    end = end == -1 ? highest : end;
    lisp_assert(lowest <= start && start <= highest);
    lisp_assert(!reading || (start <= end && end <= highest));
    Lisp_Object buffer = buffer_to_lisp(b), initial = marker_at(start, b),
                current = marker_at(start, b), last = reading ? marker_at(end, b) : nil;
    gc_protect guard(buffer, initial, current, last);
    Lisp_Object result = lstream_create(buffer_kind, mode);
    as<lstream>(result)->data<buffer_data>() = {buffer, initial, current, last, flags};
    return result;
}
Lisp_Object buffer_stream_open_input(buffer* b, int start, int end, int flags)
{
    return open_buffer(b, start, end, flags, "r");
}
Lisp_Object buffer_stream_open_output(buffer* b, int position, int flags)
{
    return open_buffer(b, position, -1, flags, "wc");
}
int buffer_stream_start_position(lstream* stream)
{
    return position_of(stream->data<buffer_data>().start);
}
