// Storage for small objects of one type: blocks of elements, which are used in order, and a list of
// released elements.
//
// The first word of a free element is -1, which no live object has; the second word links to the next
// free element. All state is plain data, so a dumped program continues with it.
#pragma once

#include "core/allocate.hpp"
#include "core/collector.hpp"

constexpr uint32_t free_element = 0xffffffff;

template <class T, int per_block> struct typed_blocks {
    static_assert(sizeof(T) >= 8 && sizeof(T) % 4 == 0);

    struct block {
        block* next; // the one allocated before this
        alignas(8) char elements[per_block * sizeof(T)];
        T* at(int i) { return reinterpret_cast<T*>(elements + i * sizeof(T)); }
    };

    low_ptr<block> newest;
    int used = per_block; // of the newest block
    low_ptr<T> free_list;
    int live_count = 0, free_count = 0, block_count = 0; // statistics, exact after a collection

    static uint32_t* words(T* element) { return reinterpret_cast<uint32_t*>(element); }
    static bool is_free(T* element) { return words(element)[0] == free_element; }

    T* take()
    {
        bytes_consed_since_gc += int(sizeof(T));
        T* element = free_list;
        if (element) {
            free_list = reinterpret_cast<T*>(uintptr_t(words(element)[1]));
        } else {
            if (used == per_block) {
                block* fresh = static_cast<block*>(alloc_lisp_memory(sizeof(block)));
                fresh->next = newest;
                newest = fresh;
                used = 0;
                ++block_count;
            }
            element = newest->at(used++);
        }
        return element;
    }

    void put_on_free_list(T* element)
    {
        words(element)[0] = free_element;
        words(element)[1] = free_list.raw();
        free_list = element;
    }

    // Releases an element at once, without a collection.
    void release(T* element)
    {
        put_on_free_list(element);
        bytes_consed_since_gc -= int(sizeof(T));
        if (bytes_consed_since_gc < 0)
            bytes_consed_since_gc = 0;
        ++free_count;
    }

    // UNMARK removes the mark and returns whether there was one. FINALIZE is called for each dead element.
    // A block without live elements is freed, unless it is the only block.
    template <class Unmark, class Finalize> void sweep(Unmark unmark, Finalize finalize)
    {
        free_list = nullptr;
        live_count = free_count = 0;
        block* previous = nullptr;
        int filled = used;
        for (block* b = newest; b;) {
            low_ptr<T> free_before = free_list;
            int live_here = 0;
            for (int i = 0; i < filled; ++i) {
                T* element = b->at(i);
                if (is_free(element)) {
                    put_on_free_list(element);
                } else if (unmark(element)) {
                    ++live_here;
                } else {
                    finalize(element);
                    put_on_free_list(element);
                }
            }
            block* older = b->next;
            if (live_here == 0 && (previous || older)) {
                free_list = free_before;
                if (previous) {
                    previous->next = older;
                } else {
                    newest = older;
                    used = per_block;
                }
                checked_free(b);
                --block_count;
            } else {
                live_count += live_here;
                free_count += filled - live_here;
                previous = b;
            }
            filled = per_block;
            b = older;
        }
    }
};

extern constinit typed_blocks<lisp_cons, 255> cons_blocks;
extern constinit typed_blocks<lisp_float, 170> float_blocks;
extern constinit typed_blocks<lisp_string, 127> string_blocks;
extern constinit typed_blocks<lisp_symbol, 85> symbol_blocks;
extern constinit typed_blocks<marker, 85> marker_blocks;
extern constinit typed_blocks<extent, 72> extent_blocks;
extern constinit typed_blocks<compiled_function, 63> compiled_function_blocks;

extern constinit low_ptr<lcrecord_head> lcrecord_chain;      // all records with such a header
extern constinit Lisp_Object vector_chain, bit_vector_chain; // each ends with the integer 0
