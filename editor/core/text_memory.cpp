// Keeps buffer text in memory mappings. A circular list contains all mappings; a small hash table of addresses finds
// most of them without a search.

#include "core/text_memory.hpp"

#include "core/errors.hpp"
#include "core/heap.hpp"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

struct mapped_block {
    size_t size;      // requested
    size_t space_for; // mapped
    unsigned char* address;
    mapped_block *next, *previous;
};

struct address_slot {
    int count;           // live mappings whose addresses have this hash
    mapped_block* block; // a mapping with this hash, or null
};

// Before the dump, text is on the heap, because a dump does not include mappings.
enum { not_initialized, heap_only, mappings };
static int ralloc_state = not_initialized;

static size_t page_size;
static mapped_block* handle_ring;
static address_slot address_table[89];

int mmap_hysteresis;
mapping_counters text_mapping_counters;
static constinit mapping_counters& counters = text_mapping_counters;

void startup_relocating_allocator()
{
    if (ralloc_state == mappings || ++ralloc_state != mappings)
        return;
    page_size = size_t(sysconf(_SC_PAGESIZE));
    counters = {};
    large_blocks_outside = true;
}

static address_slot& slot_of(const unsigned char* address)
{
    return address_table[uintptr_t(address) / 4096 % std::size(address_table)];
}

static void enter_address(mapped_block* block)
{
    address_slot& slot = slot_of(block->address);
    if (slot.count++ == 0)
        slot.block = block;
}

static void remove_address(mapped_block* block)
{
    address_slot& slot = slot_of(block->address);
    --slot.count;
    if (slot.block == block)
        slot.block = nullptr;
}

// Null for a block on the heap.
static mapped_block* find_mapped_block(const unsigned char* address)
{
    ++counters.had_to_look_up_address;
    const address_slot& slot = slot_of(address);
    bool answered =
        slot.count == 0 || (slot.count == 1 && slot.block && slot.block->address == address);
    if (answered) {
        ++counters.hash_table_worked;
        return slot.count == 0 ? nullptr : slot.block;
    }
    mapped_block* block = handle_ring;
    do {
        if (block->address == address)
            return block;
        block = block->next;
    } while (block != handle_ring);
    return nullptr;
}

static size_t space_for(size_t size)
{
    size += size_t(std::max(mmap_hysteresis, 0));
    return (size + page_size - 1) / page_size * page_size;
}

static void count_live(const mapped_block& block, int sign)
{
    counters.live_pages += sign * long(block.space_for / page_size);
    counters.wastage += sign * long(block.space_for - block.size);
}

static unsigned char* map_text(size_t size)
{
    auto* block = static_cast<mapped_block*>(std::malloc(sizeof(mapped_block)));
    if (!block)
        return nullptr;
    size_t space = space_for(size);
    void* address =
        mmap(nullptr, space, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (address == MAP_FAILED) {
        std::free(block);
        return nullptr;
    }
    *block = {size, space, static_cast<unsigned char*>(address), block, block};
    if (handle_ring) {
        block->next = handle_ring->next;
        block->previous = handle_ring;
        block->next->previous = handle_ring->next = block;
    } else {
        handle_ring = block;
    }
    enter_address(block);
    ++counters.times_mapped;
    counters.pages_mapped += long(space / page_size);
    count_live(*block, 1);
    return block->address;
}

static void unmap_text(mapped_block* block)
{
    count_live(*block, -1);
    ++counters.times_unmapped;
    remove_address(block);
    munmap(block->address, block->space_for);
    block->next->previous = block->previous;
    block->previous->next = block->next;
    if (handle_ring == block)
        handle_ring = block->next == block ? nullptr : block->next;
    std::free(block);
}

static unsigned char* resize_text(mapped_block* block, size_t size)
{
    long change = long(size) - long(block->size);
    counters.average_bumpval = (counters.average_bumpval * counters.times_remapped + change) /
                               (counters.times_remapped + 1);
    ++counters.times_remapped;

    if (block->space_for > size) {
        ++counters.didnt_copy;
        counters.wastage -= change;
        block->size = size;
        return block->address;
    }
    size_t space = space_for(size);
    void* address = mremap(block->address, block->space_for, space, MREMAP_MAYMOVE);
    if (address == MAP_FAILED)
        return nullptr;
    counters.pages_copied += long(block->space_for / page_size);
    count_live(*block, -1);
    remove_address(block);
    block->size = size;
    block->space_for = space;
    block->address = static_cast<unsigned char*>(address);
    enter_address(block);
    count_live(*block, 1);
    return block->address;
}

unsigned char* relocatable_alloc(unsigned char** anchor, size_t size)
{
    lisp_assert(ralloc_state != not_initialized);
    return *anchor = ralloc_state == mappings ? map_text(size)
                                              : static_cast<unsigned char*>(std::malloc(size));
}

void relocatable_free(unsigned char** anchor)
{
    lisp_assert(ralloc_state != not_initialized);
    if (mapped_block* block = find_mapped_block(*anchor))
        unmap_text(block);
    else
        std::free(*anchor);
    *anchor = nullptr;
}

unsigned char* relocatable_resize(unsigned char** anchor, size_t size)
{
    lisp_assert(ralloc_state != not_initialized);
    mapped_block* block = find_mapped_block(*anchor);
    unsigned char* address =
        block ? resize_text(block, size) : static_cast<unsigned char*>(std::realloc(*anchor, size));
    if (address)
        *anchor = address;
    return address;
}
