// Extents in blocks (extent_order.hpp). A block may be empty only if it is the only one.

#include "text/extent_order.hpp"

#include "core/allocate.hpp"

#include <algorithm>
#include <cstring>

static low_ptr<extent>* resized(low_ptr<extent>* extents, int capacity)
{
    return static_cast<low_ptr<extent>*>(
        checked_realloc(extents, size_t(capacity) * sizeof(low_ptr<extent>)));
}

template <class T> static void move(T* to, const T* from, int count)
{
    std::memmove(static_cast<void*>(to), from, size_t(count) * sizeof(T));
}

// ---- Finding

const extent_order::block& extent_order::block_of(int i) const
{
    // Usually it is the block used last, or the next one.
    for (int b = recent; b < block_count && b < recent + 2; ++b)
        if (blocks[b].first <= i && i < blocks[b].first + blocks[b].count) {
            recent = b;
            return blocks[b];
        }
    const block* found = std::upper_bound(blocks, blocks + block_count, i,
                                          [](int i, const block& b) { return i < b.first; });
    recent = int(found - blocks) - 1;
    return blocks[recent];
}

int extent_order::index_from(int i, const extent* e) const
{
    while (i < size()) {
        const block& b = block_of(i);
        for (int k = i - b.first; k < b.count; ++k)
            if (b.extents[k] == e)
                return b.first + k;
        i = b.first + b.count;
    }
    return size();
}

int extent_order::index_before(int i, const extent* e) const
{
    while (i > 0) {
        const block& b = block_of(i - 1);
        for (int k = i - b.first - 1; k >= 0; --k)
            if (b.extents[k] == e)
                return b.first + k;
        i = b.first;
    }
    return -1;
}

int extent_order::end_of_block(int i) const
{
    const block& b = block_of(i);
    return b.first + b.count;
}

int extent_order::last_end_in_block(int i) const
{
    block& b = const_cast<block&>(block_of(i));
    if (!b.last_ending)
        b.last_ending =
            *std::max_element(b.extents, b.extents + b.count,
                              [](const extent* x, const extent* y) { return x->end < y->end; });
    return b.last_ending->end;
}

// ---- Blocks

void extent_order::renumber(int from)
{
    for (int b = from; b < block_count; ++b)
        blocks[b].first = b == 0 ? 0 : blocks[b - 1].first + blocks[b - 1].count;
}

void extent_order::add_block(int place, low_ptr<extent>* extents, int capacity)
{
    move(blocks + place + 1, blocks + place, block_count - place);
    ++block_count;
    blocks[place] = {extents, 0, 0, capacity, nullptr};
}

void extent_order::remove_block(int place)
{
    checked_free(blocks[place].extents);
    --block_count;
    move(blocks + place, blocks + place + 1, block_count - place);
}

void extent_order::split(int place, int kept)
{
    add_block(place + 1, spare, full_capacity);
    spare = nullptr;
    block &lower = blocks[place], &upper = blocks[place + 1];
    upper.count = lower.count - kept;
    lower.count = kept;
    move(upper.extents, lower.extents + kept, upper.count);
    lower.last_ending = nullptr;
    renumber(place + 1);
}

void extent_order::join_with_next(int place)
{
    block &lower = blocks[place], &upper = blocks[place + 1];
    move(lower.extents + lower.count, upper.extents, upper.count);
    lower.count += upper.count;
    lower.last_ending = nullptr;
    remove_block(place + 1);
}

// ---- Changes

void extent_order::make_room()
{
    if (block_count == block_capacity) {
        int capacity = 2 * block_capacity + 1;
        blocks = static_cast<block*>(checked_realloc(blocks, size_t(capacity) * sizeof(block)));
        block_capacity = capacity;
    }
    if (block_count == 0)
        add_block(0, resized(nullptr, first_capacity), first_capacity);
    block& only = blocks[0];
    if (block_count == 1 && only.count == only.capacity && only.capacity < full_capacity) {
        only.extents = resized(only.extents, 2 * only.capacity);
        only.capacity *= 2;
    }
    if (size() >= full_capacity && !spare)
        spare = resized(nullptr, full_capacity);
}
void extent_order::insert(int i, extent* e)
{
    make_room();
    block_of(std::max(i - 1, 0));
    int place = recent;
    if (blocks[place].count == full_capacity) {
        // Most extents are added at the end. Then E begins a new block, and no other extent moves.
        split(place, i == size() ? full_capacity : full_capacity / 2);
        place += i >= blocks[place + 1].first;
    }
    block& b = blocks[place];
    int index = i - b.first;
    move(b.extents + index + 1, b.extents + index, b.count - index);
    b.extents[index] = e;
    if (++b.count == 1 || (b.last_ending && e->end > b.last_ending->end))
        b.last_ending = e;
    renumber(place + 1);
}

void extent_order::erase(int i)
{
    block_of(i);
    const int place = recent;
    block& b = blocks[place];
    int index = i - b.first;
    if (b.extents[index] == b.last_ending)
        b.last_ending = nullptr;
    --b.count;
    move(b.extents + index, b.extents + index + 1, b.count - index);
    auto has_little = [&](int lower) {
        return 0 <= lower && lower + 1 < block_count &&
               blocks[lower].count + blocks[lower + 1].count <= full_capacity / 2;
    };
    if (b.count == 0 && block_count > 1)
        remove_block(place);
    else if (has_little(place))
        join_with_next(place);
    else if (has_little(place - 1))
        join_with_next(place - 1);
    renumber(place);
}

void extent_order::clear()
{
    while (block_count > 1)
        remove_block(block_count - 1);
    if (block_count == 1)
        blocks[0].count = 0;
}

void extent_order::release()
{
    clear();
    if (block_count == 1)
        remove_block(0);
    checked_free(blocks);
    checked_free(spare);
    *this = {};
}
