// An ordered list of extents, stored in blocks: an insertion or a removal moves no more extents than fit into one
// block, and a search can skip most blocks.
//
// The class has no constructor and no destructor: an object whose bytes are all 0 is an empty list.
#pragma once

#include "core/object.hpp"

class extent_order {
    struct block {
        low_ptr<extent>* extents;
        int first, count, capacity;
        extent* last_ending; // the one with the largest end; null: to be computed
    };
    static constexpr int first_capacity = 16, full_capacity = 512;

    block* blocks;
    int block_count, block_capacity;
    low_ptr<extent>* spare; // for the next block
    mutable int recent;     // the block used last

    const block& block_of(int i) const;
    void renumber(int from);
    void add_block(int place, low_ptr<extent>* extents, int capacity);
    void remove_block(int place);
    void split(int place, int kept); // moves all but the first KEPT extents into a new block
    void join_with_next(int place);

public:
    int size() const
    {
        return block_count == 0 ? 0 : blocks[block_count - 1].first + blocks[block_count - 1].count;
    }
    extent* operator[](int i) const
    {
        const block& b = block_of(i);
        return b.extents[i - b.first];
    }

    // Visits the extents from index I on, while VISIT returns true.
    template <class Visit> void visit_from(int i, Visit visit) const
    {
        while (i < size()) {
            const block& b = block_of(i);
            for (int k = i - b.first; k < b.count; ++k)
                if (!visit(*b.extents[k]))
                    return;
            i = b.first + b.count;
        }
    }

    // The index of the first extent for which TEST is true. TEST must be true for all later ones too.
    template <class Predicate> int first_where(Predicate test) const
    {
        if (size() == 0)
            return 0;
        int low = 0, high = block_count;
        while (low < high) {
            int middle = (low + high) / 2;
            const block& b = blocks[middle];
            if (test(static_cast<const extent&>(*b.extents[b.count - 1])))
                high = middle;
            else
                low = middle + 1;
        }
        if (low == block_count)
            return size();
        const block& b = blocks[low];
        for (low = 0, high = b.count - 1; low < high;) {
            int middle = (low + high) / 2;
            if (test(static_cast<const extent&>(*b.extents[middle])))
                high = middle;
            else
                low = middle + 1;
        }
        return b.first + low;
    }

    int index_from(int i, const extent* e) const;   // finds E from index I on; size(): not found
    int index_before(int i, const extent* e) const; // finds E before index I; -1: not found

    int end_of_block(int i) const;      // the index after the block that contains I
    int last_end_in_block(int i) const; // the largest end of an extent in that block

    void make_room(); // so that the next insertion needs no memory
    void insert(int i, extent* e);
    void erase(int i);
    void clear();
    void release();
};
