#include "byte_string.hpp"

#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

struct le {
    le* next; // on the free list
    int size;
    char data[];
};

int string_count[sb_classes];
static le* free_list[sb_classes];

static le* allocate_block(int size_class)
{
    if (size_class >= sb_classes) {
        fputs("Internal error: string too long\n", stderr);
        abort();
    }
    le*& head = free_list[size_class];
    if (le* block = head) {
        head = block->next;
        return block;
    }
    le* block = static_cast<le*>(malloc(sizeof(le) + (size_t(1) << size_class)));
    if (!block)
        throw std::bad_alloc();
    block->size = 1 << size_class;
    ++string_count[size_class];
    return block;
}

static void free_block(le* block, int size_class)
{
    block->next = free_list[size_class];
    free_list[size_class] = block;
}

sb::sb()
{
    sb_new(*this);
}

sb::sb(sb&& other) noexcept
    : ptr(std::exchange(other.ptr, nullptr)), len(std::exchange(other.len, 0)), pot(other.pot),
      item(std::exchange(other.item, nullptr))
{
}

sb& sb::operator=(sb&& other) noexcept
{
    std::swap(ptr, other.ptr);
    std::swap(len, other.len);
    std::swap(pot, other.pot);
    std::swap(item, other.item);
    return *this;
}

sb::~sb()
{
    sb_kill(*this);
}

void sb_build(sb& string, int size_class)
{
    sb_kill(string);
    string.item = allocate_block(size_class);
    string.ptr = string.item->data;
    string.pot = size_class;
}

void sb_new(sb& string)
{
    sb_build(string, 5);
}

void sb_kill(sb& string)
{
    if (string.item)
        free_block(string.item, string.pot);
    string.item = nullptr;
    string.ptr = nullptr;
    string.len = 0;
}

void sb_reset(sb& string)
{
    string.len = 0;
}

// Makes room for COUNT more bytes and a terminator.
static void sb_check(sb& string, size_t count)
{
    size_t need = string.len + count;
    if (need < size_t(1) << string.pot)
        return;
    int size_class = string.pot + 1;
    while (need >= size_t(1) << size_class)
        ++size_class;
    le* larger = allocate_block(size_class);
    memcpy(larger->data, string.ptr, string.len);
    free_block(string.item, string.pot);
    string.item = larger;
    string.ptr = larger->data;
    string.pot = size_class;
}

void sb_add_char(sb& string, char c)
{
    sb_check(string, 1);
    string.ptr[string.len++] = c;
}

void sb_add_string(sb& string, const char* text)
{
    sb_add_buffer(string, text, strlen(text));
}

void sb_add_buffer(sb& string, const char* bytes, int count)
{
    sb_check(string, count);
    memcpy(string.ptr + string.len, bytes, count);
    string.len += count;
}

void sb_add_sb(sb& string, const sb& other)
{
    sb_add_buffer(string, other.ptr, other.len);
}

char* sb_terminate(sb& string)
{
    string.ptr[string.len] = 0;
    return string.ptr;
}

char* sb_name(sb& string)
{
    sb_add_char(string, 0);
    return string.ptr;
}

bool sb_print(FILE* stream, const sb& string)
{
    for (int i = 0; i < string.len; ++i)
        fprintf(stream, i ? ",%d" : "%d", static_cast<unsigned char>(string.ptr[i]));
    return string.len > 0;
}

void sb_print_at(FILE* stream, int index, const sb& string)
{
    if (index < string.len)
        fwrite(string.ptr + index, 1, string.len - index, stream);
}

int sb_skip_white(int index, const sb& string)
{
    while (index < string.len && (string.ptr[index] == ' ' || string.ptr[index] == '\t'))
        ++index;
    return index;
}

int sb_skip_comma(int index, const sb& string)
{
    index = sb_skip_white(index, string);
    if (index < string.len && string.ptr[index] == ',')
        ++index;
    return sb_skip_white(index, string);
}
