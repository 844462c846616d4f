// Extents in one order, in blocks: an insertion or a removal moves no more than one block, and what
// each block knows about its extents lets a search pass most blocks by.
//
// A plain struct, valid when all its bytes are zero, that nothing constructs or destroys.
#pragma once

#include "core/object.hpp"

class extent_order {
    struct block {
        low_ptr<extent>* extents;
        int first, count, capacity;
        extent* last_ending; // one that ends last; null: to be found out
    };
    static constexpr int first_capacity = 16, full_capacity = 512;

    block* blocks;
    int block_count, block_capacity;
    low_ptr<extent>* spare; // for the next block
    mutable int recent;     // the block that was asked last

    const block& block_of(int i) const;
    void renumber(int from);
    void add_block(int place, low_ptr<extent>* extents, int capacity);
    void remove_block(int place);
    void split(int place);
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

    // The extents from I on, while VISIT returns true.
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

    // The index of the first extent that IS_BEHIND; so must be all that follow it.
    template <class Predicate> int first_where(Predicate is_behind) const
    {
        if (size() == 0)
            return 0;
        int low = 0, high = block_count;
        while (low < high) {
            int middle = (low + high) / 2;
            const block& b = blocks[middle];
            if (is_behind(static_cast<const extent&>(*b.extents[b.count - 1])))
                high = middle;
            else
                low = middle + 1;
        }
        if (low == block_count)
            return size();
        const block& b = blocks[low];
        for (low = 0, high = b.count - 1; low < high;) {
            int middle = (low + high) / 2;
            if (is_behind(static_cast<const extent&>(*b.extents[middle])))
                high = middle;
            else
                low = middle + 1;
        }
        return b.first + low;
    }

    // Of E, which must be there: at I or behind it, or before I.
    int index_from(int i, const extent* e) const;
    int index_before(int i, const extent* e) const;

    // Behind I and all extents that share its block; and where the one of them ends that ends last.
    int end_of_block(int i) const;
    int last_end_in_block(int i) const;

    void make_room(); // the next insertion needs no memory
    void insert(int i, extent* e);
    void erase(int i);
    void clear();
    void release();
};
