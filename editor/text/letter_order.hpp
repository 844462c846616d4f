// All letters that a text has and had, in one order: those that are gone keep their places.
#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

constexpr int none = -1;

// Letters next to each other that have come and gone together. Changes are known by their numbers.
struct stretch {
    int first; // the number of the first letter
    int size;
    int born;         // the change that brought them
    int block = none; // where they stand
    int rest = none;  // the stretch that was split off the end
    bool here = true;
    int look = none;     // the change that has replaced them in place, as by capitals
    int deletion = none; // the change that has taken them away, and where they are in its text
    int offset = 0;
};

// All letters in the order of the text. Blocks of them make places easy to find.
class letter_order {
    struct block {
        std::vector<int> stretches;
        int size = 0; // of those that are here
        int previous = none, next = none;
    };
    static constexpr size_t full = 256;
    std::vector<block> blocks{1};
    int current = 0, before_current = 0; // a block, and how many letters are here before it
    int letters = 0;

    void divide(int b)
    {
        int later = int(blocks.size());
        blocks.emplace_back();
        auto &from = blocks[b].stretches, &to = blocks[later].stretches;
        to.assign(from.begin() + full / 2, from.end());
        from.resize(full / 2);
        for (int s : to) {
            all[s].block = later;
            if (all[s].here)
                blocks[later].size += all[s].size;
        }
        blocks[b].size -= blocks[later].size;
        blocks[later].previous = b;
        blocks[later].next = blocks[b].next;
        if (blocks[b].next != none)
            blocks[blocks[b].next].previous = later;
        blocks[b].next = later;
    }

public:
    struct place {
        int block;
        size_t index;
    };
    std::vector<stretch> all;

    place place_of(int s) const
    {
        const auto& stretches = blocks[all[s].block].stretches;
        return {all[s].block,
                size_t(std::find(stretches.begin(), stretches.end(), s) - stretches.begin())};
    }

    void put(int s, place p)
    {
        auto& stretches = blocks[p.block].stretches;
        stretches.insert(stretches.begin() + std::ptrdiff_t(p.index), s);
        all[s].block = p.block;
        if (all[s].here)
            blocks[p.block].size += all[s].size;
    }

    void take_out(int s) // which is gone
    {
        place p = place_of(s);
        auto& stretches = blocks[p.block].stretches;
        stretches.erase(stretches.begin() + std::ptrdiff_t(p.index));
    }

    int add(int size, int change, place p)
    {
        int s = int(all.size());
        all.push_back({letters, size, change});
        letters += size;
        put(s, p);
        return s;
    }

    void split(int s, int size)
    {
        stretch rest = all[s];
        rest.first += size;
        rest.size -= size;
        rest.offset += size;
        place p = place_of(s);
        if (rest.here)
            blocks[p.block].size -= rest.size; // `put' counts them again
        all[s].size = size;
        all[s].rest = int(all.size());
        all.push_back(rest);
        put(all[s].rest, {p.block, p.index + 1});
    }

    // Right behind the first COUNT letters that are here; a stretch begins or ends there.
    place behind(int count)
    {
        while (count <= before_current && blocks[current].previous != none) {
            current = blocks[current].previous;
            before_current -= blocks[current].size;
        }
        for (;;) {
            if (blocks[current].stretches.size() >= full)
                divide(current);
            int end = before_current + blocks[current].size;
            if (count <= end || blocks[current].next == none)
                break;
            before_current = end;
            current = blocks[current].next;
        }
        place p{current, 0};
        for (int left = count - before_current;
             left > 0 && p.index < blocks[current].stretches.size(); ++p.index) {
            int s = blocks[current].stretches[p.index];
            if (!all[s].here)
                continue;
            if (left < all[s].size)
                split(s, left);
            left -= all[s].size;
        }
        return p;
    }

    // What stands at P and before it; `none' at the ends of the text.
    int at(place& p) const
    {
        while (p.index >= blocks[p.block].stretches.size()) {
            if (blocks[p.block].next == none)
                return none;
            p = {blocks[p.block].next, 0};
        }
        return blocks[p.block].stretches[p.index];
    }
    // The next letters that are here, from P on. Many may be gone in between.
    int here_at(place& p) const
    {
        for (int s; (s = at(p)) != none; ++p.index) {
            if (all[s].here)
                return s;
            if (blocks[p.block].size == 0)
                p.index = blocks[p.block].stretches.size() - 1;
        }
        return none;
    }
    int before(place p) const
    {
        while (p.index == 0) {
            if (blocks[p.block].previous == none)
                return none;
            p.block = blocks[p.block].previous;
            p.index = blocks[p.block].stretches.size();
        }
        return blocks[p.block].stretches[p.index - 1];
    }

    // Only for what is behind the last place that was looked for.
    void set_here(int s, bool here)
    {
        if (all[s].here != here)
            blocks[all[s].block].size += here ? all[s].size : -all[s].size;
        all[s].here = here;
    }

    int letters_before(int s) const
    {
        int count = 0;
        for (int b = 0; b != all[s].block; b = blocks[b].next)
            count += blocks[b].size;
        for (int other : blocks[all[s].block].stretches) {
            if (other == s)
                break;
            if (all[other].here)
                count += all[other].size;
        }
        return count;
    }

    std::vector<int> in_a_row() const
    {
        std::vector<int> row;
        row.reserve(all.size());
        for (int b = 0; b != none; b = blocks[b].next)
            row.insert(row.end(), blocks[b].stretches.begin(), blocks[b].stretches.end());
        return row;
    }
};
