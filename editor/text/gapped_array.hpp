// An array with a gap in it: a row of insertions and deletions at one place moves few elements. A
// plain struct, valid when all its bytes are zero, that nothing constructs or destroys.
#pragma once

#include "core/allocate.hpp"

#include <cstring>

template <class T> class gapped_array {
    T* slots = nullptr;
    int gap = 0, gap_size = 0, count = 0;

    void move_slots(int to, int from, int number)
    {
        std::memmove(static_cast<void*>(slots + to), slots + from, size_t(number) * sizeof(T));
    }

    void move_gap(int position)
    {
        if (position < gap)
            move_slots(position + gap_size, position, gap - position);
        else
            move_slots(gap, gap + gap_size, position - gap);
        gap = position;
    }

public:
    int size() const { return count; }
    T operator[](int i) const { return slots[i < gap ? i : i + gap_size]; }

    // The next insertion needs no memory.
    void make_room()
    {
        if (gap_size > 0)
            return;
        int growth = 100 + count / 8;
        slots = static_cast<T*>(checked_realloc(slots, size_t(count + growth) * sizeof(T)));
        gap = count;
        gap_size = growth;
    }

    void insert(int position, T element)
    {
        make_room();
        if (position != gap)
            move_gap(position);
        slots[gap++] = element;
        --gap_size;
        ++count;
    }

    void erase(int position)
    {
        if (position + 1 < gap)
            move_gap(position + 1);
        else if (position > gap)
            move_gap(position);
        if (position < gap)
            --gap;
        ++gap_size;
        --count;
    }

    void clear()
    {
        gap_size += count;
        gap = count = 0;
    }

    void release()
    {
        checked_free(slots);
        *this = {};
    }
};
