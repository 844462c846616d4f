// The heap consists of 4096-byte blocks. Large requests get whole blocks; for small ones, blocks are
// split into fragments of equal size, a power of two.
//
// All state is plain constant-initialised data: the dynamic linker allocates before any constructor
// runs, and a dumped program continues with the heap in its data.
//
// The program has one thread, but libraries of the window system may start others. As soon as the C
// library reports more than one, every change of the heap holds `heap_mutex'.

#include "core/heap.hpp"

#include <sys/mman.h>
#include <sys/single_threaded.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <pthread.h>

// A common symbol is placed after all other data, so a dump can end with the used part of the arena.
// Lisp data must lie in the first 256 MB of the address space. The arena leaves 48 MB of them for the program.
asm(".comm lisp_arena, 0x0d000000, 4096");
constexpr size_t arena_size = 0x0d000000;
extern "C" char lisp_arena[arena_size];
extern "C" char __data_start[];

constexpr size_t block_size = 4096;
constexpr int arena_blocks = arena_size / block_size;
constexpr size_t largest_fragment = block_size / 2;
constexpr size_t large_size = 1 << 20;
constexpr uintptr_t end_of_lisp_addresses = 1 << 28;

void* (*malloc_hook)(size_t);
void* (*realloc_hook)(void*, size_t);
void (*free_hook)(void*);
void (*after_more_core_hook)();
bool large_blocks_outside;

// ---- One thread at a time

// Recursive, because the handler of a fatal signal saves the user's text even if the signal interrupted an
// allocation.
static constinit pthread_mutex_t heap_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

class heap_lock {
    bool taken = !__libc_single_threaded;

public:
    heap_lock()
    {
        if (taken)
            pthread_mutex_lock(&heap_mutex);
    }
    ~heap_lock()
    {
        if (taken)
            pthread_mutex_unlock(&heap_mutex);
    }
    heap_lock(const heap_lock&) = delete;
};

void startup_heap()
{
    malloc_hook = nullptr;
    realloc_hook = nullptr;
    free_hook = nullptr;
    // A child process must not inherit a heap that another thread was changing.
    pthread_atfork([] { pthread_mutex_lock(&heap_mutex); },
                   [] { pthread_mutex_unlock(&heap_mutex); },
                   [] { heap_mutex = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP; });
}

// ---- The break

static constinit char* arena_break = lisp_arena;
static constinit char* touched_end = lisp_arena; // pages after it use no memory

char* current_break()
{
    return arena_break;
}

static char* arena_end()
{
    return reinterpret_cast<char*>(
        std::min(reinterpret_cast<uintptr_t>(lisp_arena) + arena_size, end_of_lisp_addresses));
}

static void* move_break(ptrdiff_t increment)
{
    if (increment > arena_end() - arena_break)
        return nullptr;
    char* previous = arena_break;
    arena_break += increment;
    touched_end = std::max(touched_end, arena_break);
    // Give back pages only when there are many, because the end of the heap moves often.
    if (touched_end - arena_break >= 4 << 20) {
        int error = errno;
        madvise(arena_break, size_t(touched_end - arena_break), MADV_DONTNEED);
        errno = error;
        touched_end = arena_break;
    }
    return previous;
}

void* (*more_core)(ptrdiff_t) = move_break;

// ---- Free blocks: one bit each. The lowest range that fits is used.

static int heap_limit;                              // the number of blocks below the break
static int free_count;                              // the number of free blocks below the break
static int lowest_free;                             // no block below this one is free
static uint64_t free_blocks[arena_blocks / 64 + 1]; // all 0 from heap_limit on

// For each word of free_blocks, an upper bound for the length of the free runs that start in it. A
// search skips words whose bound is less than it needs. If it finds no room in a word, it sets the
// bound to the length of the longest run there.
static uint16_t longest_run[arena_blocks / 64 + 1];

static int next_free(int from)
{
    int word = from / 64;
    uint64_t bits = free_blocks[word] >> from % 64 << from % 64;
    while (bits == 0) {
        if (++word * 64 >= heap_limit)
            return heap_limit;
        bits = free_blocks[word];
    }
    return word * 64 + std::countr_zero(bits);
}

// Returns the first busy block from FROM on. If there is none below ENOUGH, returns ENOUGH or more.
static int next_busy(int from, int enough = arena_blocks)
{
    int word = from / 64;
    uint64_t bits = ~free_blocks[word] >> from % 64 << from % 64;
    while (bits == 0) {
        if (++word * 64 >= enough)
            return word * 64;
        bits = ~free_blocks[word];
    }
    return word * 64 + std::countr_zero(bits);
}

// Returns the first block of the free run that ends just before BLOCK, or BLOCK if there is none.
static int start_of_free_run(int block)
{
    while (block > 0) {
        int bit = (block - 1) % 64;
        int free = std::countl_one(free_blocks[(block - 1) / 64] << (63 - bit));
        block -= free;
        if (free <= bit)
            break;
    }
    return block;
}

static void mark_blocks(int first, int end, bool free)
{
    while (first < end) {
        int count = std::min(end - first, 64 - first % 64);
        uint64_t mask = ~uint64_t(0) >> (64 - count) << first % 64;
        uint64_t& word = free_blocks[first / 64];
        free_count -= std::popcount(word);
        word = free ? word | mask : word & ~mask;
        free_count += std::popcount(word);
        first += count;
    }
}

static void raise_longest_run(int start, int length)
{
    uint16_t& longest = longest_run[start / 64];
    longest = std::max(longest, uint16_t(length));
}

// Takes the blocks from FIRST to END out of the free run that starts at RUN.
static void take_from_run(int run, int first, int end)
{
    mark_blocks(first, end, false);
    raise_longest_run(end, longest_run[run / 64]);
}

static void release_blocks(int first, int end)
{
    mark_blocks(first, end, true);
    lowest_free = std::min(lowest_free, first);
    int run = start_of_free_run(first);
    int run_end = next_busy(end);
    // A short free run at the end of the heap is kept, since it is usually needed again soon.
    if (run_end == heap_limit && run_end - run > 7) {
        mark_blocks(run, run_end, false);
        more_core(-ptrdiff_t(run_end - run) * block_size);
        heap_limit = run;
        lowest_free = std::min(lowest_free, heap_limit);
    } else {
        raise_longest_run(run, run_end - run);
    }
}

static char* address_of(int block)
{
    return lisp_arena + size_t(block) * block_size;
}

static int aligned_block(int block, size_t alignment)
{
    return block + int((-uintptr_t(address_of(block)) & (alignment - 1)) / block_size);
}

// Takes COUNT free blocks and returns the first, or -1.
static int take_free_blocks(int count, size_t alignment)
{
    for (int word = lowest_free / 64; word * 64 < heap_limit; ++word) {
        if (longest_run[word] < count)
            continue;
        int longest = 0;
        for (int run = next_free(word * 64); run < std::min(word * 64 + 64, heap_limit);) {
            int first = aligned_block(run, alignment);
            int run_end = next_busy(run, first + count);
            if (run_end >= first + count) {
                take_from_run(run, first, first + count);
                return first;
            }
            longest = std::max(longest, run_end - run);
            run = next_free(run_end);
        }
        longest_run[word] = uint16_t(longest);
    }
    return -1;
}

static bool grow_heap(int new_limit)
{
    if (new_limit > arena_blocks || !more_core(ptrdiff_t(new_limit - heap_limit) * block_size))
        return false;
    heap_limit = new_limit;
    return true;
}

// Grows the heap until COUNT blocks are free at its end. Takes them and returns the first, or -1.
static int take_new_blocks(int count, size_t alignment)
{
    int old_limit = heap_limit;
    int run = start_of_free_run(old_limit);
    int first = aligned_block(run, alignment);
    if (!grow_heap(first + count))
        return -1;
    if (first < old_limit)
        take_from_run(run, first, old_limit);
    else if (first > old_limit)
        release_blocks(old_limit, first);
    return first;
}

// ---- Allocations in the arena

constexpr uint16_t none = 0xffff;
static_assert(arena_blocks < none);

struct heap_entry {
    uint16_t type;  // 0: the first block of an allocation; k: fragments of 2^k bytes
    uint16_t count; // type 0: blocks; type k: free fragments
    // The other fields are for type k only.
    uint16_t next, previous; // in the list of blocks that have free fragments of this size
    uint16_t released;       // head of a list; each released fragment holds the next one's number
    uint16_t untouched;      // no fragment from here on was ever in use
};

static heap_entry heap_info[arena_blocks];

// For each k, the first block with free fragments of 2^k bytes.
static constinit uint16_t fragment_heads[12] = {none, none, none, none, none, none,
                                                none, none, none, none, none, none};

static int block_of(const void* address)
{
    return int((static_cast<const char*>(address) - lisp_arena) / block_size);
}

static bool in_arena(const void* address)
{
    return uintptr_t(address) - uintptr_t(lisp_arena) < arena_size;
}

static int blocks_for(size_t size)
{
    return int((size + block_size - 1) / block_size);
}

static void* allocate_blocks(int count, size_t alignment = block_size)
{
    int first = take_free_blocks(count, alignment);
    bool growing = first < 0;
    if (growing && (first = take_new_blocks(count, alignment)) < 0)
        return nullptr;
    if (count == 1 && alignment == block_size)
        lowest_free = first + 1;
    heap_info[first] = {0, uint16_t(count), none, none, none, 0};
    if (growing && after_more_core_hook)
        after_more_core_hook();
    return address_of(first);
}

static void link_fragment_block(int block)
{
    heap_entry& entry = heap_info[block];
    uint16_t& head = fragment_heads[entry.type];
    entry.previous = none;
    entry.next = head;
    if (head != none)
        heap_info[head].previous = uint16_t(block);
    head = uint16_t(block);
}

static void unlink_fragment_block(int block)
{
    heap_entry& entry = heap_info[block];
    (entry.previous != none ? heap_info[entry.previous].next : fragment_heads[entry.type]) =
        entry.next;
    if (entry.next != none)
        heap_info[entry.next].previous = entry.previous;
}

// The smallest k with 2^k >= SIZE, at least 3.
static int power_for(size_t size)
{
    return std::bit_width((size - 1) | 7);
}

static void* allocate_fragment(int power)
{
    if (fragment_heads[power] == none) {
        void* fresh = allocate_blocks(1);
        if (!fresh)
            return nullptr;
        int block = block_of(fresh);
        heap_info[block] = {uint16_t(power), uint16_t(block_size >> power), none, none, none, 0};
        link_fragment_block(block);
    }
    int block = fragment_heads[power];
    heap_entry& entry = heap_info[block];
    char* fragment;
    if (entry.released != none) {
        fragment = address_of(block) + (size_t(entry.released) << power);
        std::memcpy(&entry.released, fragment, sizeof entry.released);
    } else {
        fragment = address_of(block) + (size_t(entry.untouched++) << power);
    }
    if (--entry.count == 0)
        unlink_fragment_block(block);
    return fragment;
}

static void release(void* address)
{
    int block = block_of(address);
    heap_entry& entry = heap_info[block];
    if (entry.type == 0) {
        release_blocks(block, block + entry.count);
        return;
    }
    std::memcpy(address, &entry.released, sizeof entry.released);
    entry.released = uint16_t((uintptr_t(address) % block_size) >> entry.type);
    if (++entry.count == 1) {
        link_fragment_block(block);
    } else if (entry.count == block_size >> entry.type) {
        unlink_fragment_block(block);
        release_blocks(block, block + 1);
    }
}

static void* out_of_memory()
{
    errno = ENOMEM;
    return nullptr;
}

size_t arena_use()
{
    return size_t(heap_limit - free_count) * block_size;
}

size_t arena_room()
{
    return size_t(arena_end() - lisp_arena) - arena_use();
}

void give_back_free_memory()
{
    heap_lock lock;
    int error = errno;
    for (int run = next_free(0), end; run < heap_limit; run = next_free(end)) {
        end = next_busy(run);
        size_t size = size_t(end - run) * block_size;
        if (size >= large_size)
            madvise(address_of(run), size, MADV_DONTNEED);
    }
    errno = error;
}

void* arena_malloc(size_t size)
{
    if (size > arena_size)
        return out_of_memory();
    heap_lock lock;
    void* result = size > largest_fragment ? allocate_blocks(blocks_for(size))
                                           : allocate_fragment(power_for(size + (size == 0)));
    return result ? result : out_of_memory();
}

void heap_free(void* block)
{
    if (in_arena(block)) {
        heap_lock lock;
        release(block);
    } else {
        std::free(block);
    }
}

// ---- Warnings about the memory limit

static const char* data_space_start;
static void (*memory_warning_function)(const char* text);
static int warning_level;

static void check_memory_limit()
{
    constexpr struct {
        size_t twentieths;
        const char* text;
    } warnings[] = {
        {15, "Warning: past 75% of memory limit"},
        {17, "Warning: past 85% of memory limit"},
        {19, "Warning: past 95% of memory limit"},
        {0, "Warning: past acceptable memory limits"},
    };
    size_t five_percent = size_t(arena_end() - data_space_start) / 20;
    size_t used = size_t(arena_break - data_space_start);

    // If the heap has shrunk, lower the level, so that the user is warned again when it grows.
    while (warning_level > 0 && used < (warnings[warning_level - 1].twentieths - 1) * five_percent)
        --warning_level;

    const auto& next = warnings[warning_level];
    if (used > next.twentieths * five_percent) {
        warning_level = std::min(warning_level + 1, 3);
        memory_warning_function(next.text);
    }

    if (uintptr_t(arena_break) >= end_of_lisp_addresses)
        memory_warning_function("Warning: memory in use exceeds lisp pointer size");
}

void set_memory_limit_warning(const char* data_start, void (*warn)(const char*))
{
    data_space_start = data_start ? data_start : __data_start;
    memory_warning_function = warn;
    after_more_core_hook = warn ? check_memory_limit : nullptr;
}

#ifndef __SANITIZE_ADDRESS__

// ---- Large blocks of a dumped program: one mapping each

// Lies immediately before each mapped block.
struct mapping_head {
    char* start;
    size_t length;
};

static mapping_head& mapping_of(void* block)
{
    return static_cast<mapping_head*>(block)[-1];
}

static size_t whole_pages(size_t size)
{
    return (size + block_size - 1) & -block_size;
}

static void* map_block(size_t size, size_t alignment = alignof(max_align_t))
{
    size_t length = whole_pages(size + alignment);
    void* start = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED)
        return out_of_memory();
    void* block = reinterpret_cast<void*>((uintptr_t(start) + alignment) & -alignment);
    mapping_of(block) = {static_cast<char*>(start), length};
    return block;
}

static void unmap_block(void* block)
{
    int error = errno;
    mapping_head head = mapping_of(block);
    munmap(head.start, head.length);
    errno = error;
}

static void* remap_block(void* block, size_t size)
{
    mapping_head head = mapping_of(block);
    size_t offset = size_t(static_cast<char*>(block) - head.start);
    size_t length = whole_pages(size + offset);
    void* start = mremap(head.start, head.length, length, MREMAP_MAYMOVE);
    if (start == MAP_FAILED)
        return out_of_memory();
    block = static_cast<char*>(start) + offset;
    mapping_of(block) = {static_cast<char*>(start), length};
    return block;
}

static bool belongs_outside(size_t size)
{
    return large_blocks_outside && size >= large_size;
}

// ---- `malloc' and related functions

// The limit for requests, so that sizes can be rounded up without overflow.
constexpr size_t largest_request = PTRDIFF_MAX / 2;

static void* allocate(size_t size)
{
    if (malloc_hook) [[unlikely]]
        return malloc_hook(size);
    if (size > largest_request)
        return out_of_memory();
    return belongs_outside(size) ? map_block(size) : arena_malloc(size);
}

static void* malloc_aligned(size_t alignment, size_t size)
{
    if (!std::has_single_bit(alignment)) {
        errno = EINVAL;
        return nullptr;
    }
    if (size > largest_request || alignment > largest_request)
        return out_of_memory();
    // A fragment is aligned to its size, so take one that is at least as large as ALIGNMENT.
    if (std::max(alignment, size) <= largest_fragment)
        return arena_malloc(std::max(alignment, size));
    if (belongs_outside(size))
        return map_block(size, std::max(alignment, alignof(max_align_t)));
    if (size > arena_size || alignment > arena_size)
        return out_of_memory();
    heap_lock lock;
    void* result = allocate_blocks(std::max(blocks_for(size), 1), std::max(alignment, block_size));
    return result ? result : out_of_memory();
}

static size_t usable_size(void* block)
{
    if (!in_arena(block)) {
        const mapping_head& head = mapping_of(block);
        return size_t(head.start + head.length - static_cast<char*>(block));
    }
    const heap_entry& entry = heap_info[block_of(block)];
    return entry.type == 0 ? entry.count * block_size : size_t(1) << entry.type;
}

static bool resize_in_place(void* address, size_t size)
{
    int first = block_of(address);
    heap_entry& entry = heap_info[first];
    if (entry.type != 0)
        return size <= largest_fragment && power_for(size) == entry.type;
    if (size <= largest_fragment || size > arena_size)
        return false;

    int old_end = first + entry.count, new_end = first + blocks_for(size);
    bool growing = false;
    if (new_end < old_end) {
        release_blocks(new_end, old_end);
    } else if (new_end > old_end) {
        int room = next_busy(old_end);
        growing = room < new_end;
        if (growing && (room != heap_limit || !grow_heap(new_end)))
            return false;
        take_from_run(old_end, old_end, new_end);
    }
    entry.count = uint16_t(new_end - first);
    if (growing && after_more_core_hook)
        after_more_core_hook();
    return true;
}

static void* resize(void* block, size_t size)
{
    if (size > largest_request)
        return out_of_memory();
    if (!in_arena(block)) {
        if (belongs_outside(size))
            return remap_block(block, size);
    } else if (!belongs_outside(size)) {
        heap_lock lock;
        if (resize_in_place(block, size))
            return block;
    }
    size_t old_size = usable_size(block);
    void* moved = allocate(size);
    if (!moved)
        return size <= old_size ? block : nullptr;
    std::memcpy(moved, block, std::min(size, old_size));
    std::free(block);
    return moved;
}

extern "C" {

void* malloc(size_t size) noexcept
{
    return allocate(size);
}

void* _malloc(size_t size) noexcept
{
    return allocate(size);
}

void free(void* block) noexcept
{
    if (!block)
        return;
    if (free_hook) [[unlikely]] {
        free_hook(block);
    } else if (in_arena(block)) {
        heap_lock lock;
        release(block);
    } else {
        unmap_block(block);
    }
}

void* realloc(void* block, size_t size) noexcept
{
    if (size == 0) {
        free(block);
        return allocate(0);
    }
    if (!block)
        return allocate(size);
    if (realloc_hook) [[unlikely]]
        return realloc_hook(block, size);
    return resize(block, size);
}

void* calloc(size_t count, size_t size) noexcept
{
    size_t total;
    if (__builtin_mul_overflow(count, size, &total))
        return out_of_memory();
    void* block = allocate(total);
    // Memory outside the arena was just mapped, so it is zero already.
    if (block && (in_arena(block) || malloc_hook))
        std::memset(block, 0, total);
    return block;
}

void* aligned_alloc(size_t alignment, size_t size) noexcept
{
    return malloc_aligned(alignment, size);
}

void* memalign(size_t alignment, size_t size) noexcept
{
    return malloc_aligned(alignment, size);
}

int posix_memalign(void** result, size_t alignment, size_t size) noexcept
{
    if (alignment % sizeof(void*) != 0 || !std::has_single_bit(alignment))
        return EINVAL;
    int error = errno;
    void* block = malloc_aligned(alignment, size);
    errno = error;
    if (!block)
        return ENOMEM;
    *result = block;
    return 0;
}

void* valloc(size_t size) noexcept
{
    return malloc_aligned(block_size, size);
}

void* pvalloc(size_t size) noexcept
{
    return size > largest_request ? out_of_memory() : malloc_aligned(block_size, whole_pages(size));
}

size_t malloc_usable_size(void* block) noexcept
{
    return block ? usable_size(block) : 0;
}
}

#endif
