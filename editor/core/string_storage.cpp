// Each string has a header of fixed size. Short texts are packed into shared blocks, long ones have
// their own heap blocks. Before each text is the address of its header, so that the collector can
// find the header when it compacts the shared blocks.

#include "core/string_storage.hpp"

#include "core/errors.hpp"
#include "core/typed_blocks.hpp"
#include "text/string_extents.hpp"

#include <algorithm>
#include <cstdlib>

constexpr int text_block_bytes = 8180;
constexpr uint32_t free_entry = 0xffffffff;

// The address of a string's header, then its text. In a free entry, `string' is free_entry, and
// the entry's full size follows.
struct string_text_entry {
    uint32_t string;
    char text[];

    lisp_string* owner() const { return reinterpret_cast<lisp_string*>(uintptr_t(string)); }
    int& free_size() { return *reinterpret_cast<int*>(text); }
};

struct string_text_block {
    int32_t used;
    low_ptr<string_text_block> next, previous;
    char bytes[text_block_bytes];

    string_text_entry* at(int offset)
    {
        return reinterpret_cast<string_text_entry*>(bytes + offset);
    }
};

static_assert(sizeof(string_text_block) == 8192);

static string_text_block* first_block;
static string_text_block* current_block;
static int text_block_count;

// The size of an entry: the header's address, the text and its NUL, rounded up to whole words.
static int full_size(int size)
{
    return (size & ~3) + 8;
}
static bool is_long(int full)
{
    return full >= text_block_bytes;
}

static string_text_entry* entry_of(lisp_string& string)
{
    return reinterpret_cast<string_text_entry*>(string.data - sizeof(string_text_entry));
}

static string_text_block* new_text_block()
{
    auto* block = static_cast<string_text_block*>(alloc_lisp_memory(sizeof(string_text_block)));
    block->used = 0;
    block->next = nullptr;
    block->previous = current_block;
    ++text_block_count;
    return block;
}

void early_setup_string_storage()
{
    current_block = nullptr;
    first_block = current_block = new_text_block();
}

static string_text_entry* carve_string_text(lisp_string& header, int full)
{
    string_text_entry* entry;
    if (is_long(full)) {
        entry = static_cast<string_text_entry*>(checked_malloc(size_t(full)));
    } else {
        if (text_block_bytes - current_block->used < full) {
            string_text_block* block = new_text_block();
            current_block->next = block;
            current_block = block;
        }
        entry = current_block->at(current_block->used);
        current_block->used += full;
    }
    entry->string = uint32_t(reinterpret_cast<uintptr_t>(&header));
    bytes_consed_since_gc += full;
    return entry;
}

Lisp_Object new_string_uninitialized(int length)
{
    lisp_assert(length >= 0);
    lisp_string* header = string_blocks.take();
    // Keep the header on the free list while the text is allocated, because that may end with an error.
    string_blocks.put_on_free_list(header);
    string_text_entry* entry = carve_string_text(*header, full_size(length));
    string_blocks.free_list = reinterpret_cast<lisp_string*>(uintptr_t(header->plist.word));
    *header = {length, nil, entry->text};
    header->data[length] = 0;
    return make_pointer(header, lisp_tag::string);
}

Lisp_Object string_from_bytes(const char* bytes, int length)
{
    Lisp_Object result = new_string_uninitialized(length);
    if (length > 0)
        std::memcpy(as_string(result).data, bytes, size_t(length));
    return result;
}

Lisp_Object string_from_zstring(const char* text)
{
    return string_from_bytes(text, int(std::strlen(text)));
}

static void release_text(string_text_entry* entry, int full)
{
    if (is_long(full)) {
        checked_free(entry);
    } else {
        entry->string = free_entry;
        entry->free_size() = full;
    }
}

void resize_string_data(lisp_string& string, int position, int delta)
{
    if (delta == 0)
        return;
    if (position >= 0 && delta < 0)
        position -= delta; // the end of the removed part
    int old_full = full_size(string.size), new_full = full_size(string.size + delta);
    size_t tail = size_t(string.size - std::max(position, 0)) + 1;

    if (old_full == new_full) {
        if (position >= 0)
            std::memmove(string.data + position + delta, string.data + position, tail);
    } else {
        string_text_entry* entry = carve_string_text(string, new_full);
        if (position >= 0) {
            std::memcpy(entry->text, string.data, size_t(position + std::min(delta, 0)));
            std::memcpy(entry->text + position + delta, string.data + position, tail);
        }
        string_text_entry* old = entry_of(string);
        lisp_assert(old->owner() == &string);
        string.data = entry->text;
        release_text(old, old_full);
    }
    string.size += delta;
    string.data[string.size] = 0;
    if (position >= 0)
        adjust_string_extents(make_pointer(&string, lisp_tag::string), position - 1, string.size,
                              delta);
}

// ---- The collector's steps

static bool is_marked(const lisp_string* string)
{
    return string->plist.word & mark_bit;
}

void compact_string_text()
{
    string_text_block* to_block = first_block;
    int to = 0;
    for (string_text_block* from_block = first_block; from_block; from_block = from_block->next) {
        int end = from_block->used;
        for (int from = 0; from < end;) {
            string_text_entry* entry = from_block->at(from);
            if (entry->string == free_entry) {
                from += entry->free_size();
                continue;
            }
            lisp_string* owner = entry->owner();
            lisp_assert(!string_blocks.is_free(owner));
            int full = full_size(owner->size);
            lisp_assert(!is_long(full));
            from += full;
            if (!is_marked(owner))
                continue;
            if (to + full > text_block_bytes) {
                to_block->used = to;
                to_block = to_block->next;
                to = 0;
            }
            string_text_entry* target = to_block->at(to);
            if (target != entry) {
                std::memmove(target, entry, size_t(full));
                owner->data = target->text;
            }
            to += full;
        }
    }
    to_block->used = to;
    for (string_text_block* b = to_block->next; b;) {
        string_text_block* next = b->next;
        checked_free(b);
        --text_block_count;
        b = next;
    }
    to_block->next = nullptr;
    current_block = to_block;
}

string_statistics sweep_string_headers()
{
    string_statistics found{};
    string_blocks.sweep(
        [&](lisp_string* string) {
            if (!is_marked(string))
                return false;
            string->plist.word &= ~mark_bit;
            ++found.live;
            found.bytes += string->size;
            if (!is_long(full_size(string->size))) {
                ++found.short_count;
                found.short_bytes += string->size;
            }
            return true;
        },
        [](lisp_string* string) {
            if (is_long(full_size(string->size)))
                checked_free(entry_of(*string));
        });
    found.free = string_blocks.free_count;
    found.text_blocks = text_block_count;
    return found;
}

void clear_free_string_text()
{
    for (string_text_block* b = first_block; b; b = b->next)
        std::memset(b->bytes + b->used, 0, size_t(text_block_bytes - b->used));
}

// ---- Primitive

// (make-string LENGTH INIT)
// Return a new string of LENGTH characters, each INIT.
static Lisp_Object make_string(Lisp_Object length, Lisp_Object init)
{
    check_natnum(length);
    while (!is_integer(init))
        init = signal_wrong_type_continuable(predicates.characterp, init);
    Lisp_Object result = new_string_uninitialized(unbox_int(length));
    std::memset(as_string(result).data, unbox_int(init), size_t(unbox_int(length)));
    return result;
}

constinit primitive string_storage_primitives[] = {{"make-string", make_string}};

void define_string_storage_primitives()
{
    define_primitives(string_storage_primitives);
}
