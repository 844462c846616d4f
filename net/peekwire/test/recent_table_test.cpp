#include "recent_table.hpp"

#include <gtest/gtest.h>

TEST(RecentTable, KeepsOnlyRecentlyUsedKeys)
{
    recent_table<int, int> table(2);
    int& first = table.find(-1).first;
    first = 7;
    table.find(-2);
    for (int key = 0; key < 100; key += 2) {
        EXPECT_TRUE(table.find(key).second);
        EXPECT_TRUE(table.find(key + 1).second);
        EXPECT_EQ(&table.find(-1).first, &first);
    }
    EXPECT_EQ(first, 7);
    EXPECT_TRUE(table.find(-2).second);
}
