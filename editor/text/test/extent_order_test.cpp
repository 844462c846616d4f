#include "text/extent_order.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

static extent records[6000]; // at the low addresses that `low_ptr' needs

static int last_end(const std::vector<extent*>& all, int from, int to)
{
    int result = 0;
    for (int i = from; i < to; ++i)
        result = std::max(result, int(all[size_t(i)]->end));
    return result;
}

// The first difference between ORDER and ALL, or nothing.
static std::string difference(const extent_order& order, const std::vector<extent*>& all)
{
    if (order.size() != int(all.size()))
        return "size";
    for (int i = 0, end; i < order.size(); i = end) {
        end = order.end_of_block(i);
        if (end <= i || end > order.size())
            return "end of the block of " + std::to_string(i);
        if (order.last_end_in_block(i) != last_end(all, i, end))
            return "last end in the block of " + std::to_string(i);
        for (int j = i; j < end; ++j)
            if (order[j] != all[size_t(j)])
                return "element " + std::to_string(j);
    }
    return "";
}

TEST(extent_order, has_the_same_order_as_a_plain_array)
{
    std::mt19937 random(1);
    auto pick = [&](size_t limit) { return size_t(random() % limit); };
    extent_order order{};
    std::vector<extent*> all, unused;
    for (extent& e : records)
        unused.push_back(&e);
    // Insert at the end and at random places, then remove from the front and at random places.
    for (int step = 0; step < 24000; ++step) {
        bool grows = step / 6000 % 2 == 0, at_random = step / 3000 % 2 == 0;
        if (grows == (pick(8) != 0) && !unused.empty()) {
            extent* e = unused.back();
            unused.pop_back();
            e->end = int32_t(pick(1000000));
            size_t place = at_random ? pick(all.size() + 1) : all.size();
            order.insert(int(place), e);
            all.insert(all.begin() + ptrdiff_t(place), e);
        } else if (!all.empty()) {
            size_t place = at_random ? pick(all.size()) : 0;
            size_t before = pick(place + 1), after = place + 1 + pick(all.size() - place);
            ASSERT_EQ(order.index_from(int(before), all[place]), int(place));
            ASSERT_EQ(order.index_before(int(after), all[place]), int(place));
            unused.push_back(all[place]);
            order.erase(int(place));
            all.erase(all.begin() + ptrdiff_t(place));
        }
        if (step % 100 == 0) {
            ASSERT_EQ(difference(order, all), "") << "after step " << step;
        }
    }
    order.clear();
    EXPECT_EQ(order.size(), 0);
    for (int i = 0; i < 3000; ++i) {
        records[i].start = i;
        order.insert(i, &records[i]);
    }
    for (int start : {-1, 0, 511, 512, 2999, 3000})
        EXPECT_EQ(order.first_where([=](const extent& e) { return e.start >= start; }),
                  std::max(start, 0));
    int next = 500;
    order.visit_from(next, [&](const extent& e) { return e.start == next && ++next < 2000; });
    EXPECT_EQ(next, 2000);
    order.release();
}
