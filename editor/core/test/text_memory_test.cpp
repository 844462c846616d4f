#include "core/text_memory.hpp"

#include <gtest/gtest.h>

#include <cstring>

// The first start of the allocator is the one before the dump, the second is the one in the dumped program.
TEST(text_memory, blocks_allocated_before_the_dump_stay_valid)
{
    const mapping_counters& count = text_mapping_counters;
    startup_relocating_allocator();
    unsigned char* old = nullptr;
    ASSERT_TRUE(relocatable_alloc(&old, 5000));
    memcpy(old, "old", 4);

    startup_relocating_allocator();
    unsigned char *text = nullptr, *other = nullptr;
    EXPECT_EQ(relocatable_alloc(&text, 5000), text);
    ASSERT_TRUE(relocatable_alloc(&other, 100));
    EXPECT_EQ(count.times_mapped, 2);
    EXPECT_EQ(count.live_pages, 3);
    EXPECT_EQ(count.wastage, 3 * 4096 - 5100);
    memcpy(text, "text", 5);

    unsigned char* place = text;
    EXPECT_EQ(relocatable_resize(&text, 8000), place);
    EXPECT_EQ(count.didnt_copy, 1);
    EXPECT_EQ(count.average_bumpval, 3000);
    ASSERT_TRUE(relocatable_resize(&text, 50 << 20));
    text[(50 << 20) - 1] = 1;
    EXPECT_STREQ(reinterpret_cast<char*>(text), "text");
    EXPECT_EQ(count.live_pages, (50 << 20) / 4096 + 1);

    place = text;
    EXPECT_EQ(relocatable_resize(&text, size_t(1) << 50), nullptr);
    EXPECT_EQ(text, place);
    EXPECT_STREQ(reinterpret_cast<char*>(text), "text");

    ASSERT_TRUE(relocatable_resize(&old, 9000));
    EXPECT_STREQ(reinterpret_cast<char*>(old), "old");
    for (unsigned char** anchor : {&old, &text, &other}) {
        relocatable_free(anchor);
        EXPECT_EQ(*anchor, nullptr);
    }
    EXPECT_EQ(count.times_unmapped, 2);
    EXPECT_EQ(count.live_pages, 0);
    EXPECT_EQ(count.wastage, 0);

    // More mappings than the address table has slots.
    unsigned char* many[300];
    for (unsigned char*& anchor : many)
        *relocatable_alloc(&anchor, 4096) = 1;
    for (unsigned char*& anchor : many)
        relocatable_free(&anchor);
    EXPECT_EQ(count.live_pages, 0);
}
