#include "core/dynarr.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

TEST(dynarr, doubles_up_to_eight_elements_and_then_grows_by_half)
{
    Dynarr<int>* array = dynarr_create<int>();
    std::vector<int> capacities;
    for (int i = 0; i < 60; ++i) {
        array->append(i);
        if (capacities.empty() || capacities.back() != array->capacity)
            capacities.push_back(array->capacity);
    }
    EXPECT_EQ(capacities, (std::vector<int>{1, 2, 4, 8, 16, 24, 36, 54, 81}));
    for (int i = 0; i < 60; ++i)
        EXPECT_EQ((*array)[i], i);
    dynarr_destroy(array);
}

TEST(dynarr, inserts_at_the_nearest_place_and_remembers_its_largest_size)
{
    static constinit Dynarr<char> array;
    auto text = [] { return std::string(array.begin(), array.end()); };
    EXPECT_EQ(dynarr_insert_range(&array, "cd", 2, 99), 2);
    EXPECT_EQ(dynarr_insert_range(&array, "ab", 2, -5), 4);
    EXPECT_EQ(dynarr_insert_range(&array, "--", 2, 3), 6);
    EXPECT_EQ(text(), "abc--d");
    dynarr_delete_range(&array, 1, 4);
    dynarr_delete_range(&array, 2, 0);
    EXPECT_EQ(text(), "ad");
    EXPECT_EQ(array.high_water, 6);
    EXPECT_DEATH(dynarr_delete_range(&array, 2, 1),
                 "start >= 0 && len >= 0 && start \\+ len <= dy->cur");
}

TEST(block_pool, reuses_freed_blocks)
{
    static constinit block_pool pool = block_pool_new(2);
    void* first = block_pool_alloc(&pool);
    void* second = block_pool_alloc(&pool);
    block_pool_free(&pool, first);
    block_pool_free(&pool, second);
    EXPECT_EQ(block_pool_alloc(&pool), second);
    EXPECT_EQ(block_pool_alloc(&pool), first);
    EXPECT_NE(block_pool_alloc(&pool), first);
}
