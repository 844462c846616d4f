#include "byte_string.hpp"
#include "string_table.hpp"

#include <gtest/gtest.h>

#include <string>

TEST(hash, keys_survive_growth_and_deletion)
{
    hash_control table = hash_new();
    std::vector<std::string> keys;
    for (int i = 0; i < 3000; ++i)
        keys.push_back((i % 2 ? "\xe4" : "name") + std::to_string(i));
    for (std::string& key : keys)
        ASSERT_EQ(hash_insert(table, key.c_str(), &key), nullptr);
    EXPECT_EQ(table.hash_stat[table.slot_count], 8192u);
    for (size_t i = 0; i < keys.size(); i += 3)
        EXPECT_EQ(hash_delete(table, std::string(keys[i]).c_str()), &keys[i]);
    for (size_t i = 0; i < keys.size(); ++i)
        EXPECT_EQ(hash_find(table, std::string(keys[i]).c_str()), i % 3 ? &keys[i] : nullptr) << i;
}

TEST(hash, the_513th_key_is_the_last_without_growth)
{
    hash_control table = hash_new();
    std::vector<std::string> keys(514);
    for (size_t i = 0; i < keys.size(); ++i) {
        keys[i] = std::to_string(i);
        hash_insert(table, keys[i].c_str(), &keys[i]);
        EXPECT_EQ(table.hash_stat[table.slot_count], i < 513 ? 1024u : 2048u) << i;
    }
}

TEST(hash, deleted_keys_leave_room)
{
    hash_control table = hash_new();
    for (int i = 0; i < 5000; ++i) {
        std::string key = std::to_string(i);
        ASSERT_EQ(hash_insert(table, key.c_str(), &key), nullptr);
        ASSERT_EQ(hash_delete(table, key.c_str()), &key);
    }
    EXPECT_EQ(table.hash_stat[table.slot_count], 1024u);
    EXPECT_EQ(hash_find(table, "1"), nullptr);
}

TEST(hash, insert_fails_for_known_keys_but_jam_and_replace_change_them)
{
    hash_control table = hash_new();
    int a, b, c;
    EXPECT_EQ(hash_replace(table, "k", &a), nullptr);
    EXPECT_EQ(hash_find(table, "k"), nullptr);
    hash_insert(table, "k", &a);
    EXPECT_STREQ(hash_insert(table, "k", &b), "exists");
    EXPECT_EQ(hash_find(table, "k"), &a);
    EXPECT_EQ(hash_jam(table, "k", &b), nullptr);
    EXPECT_EQ(hash_replace(table, "k", &c), &b);
    EXPECT_EQ(hash_find(table, "k"), &c);
}

TEST(hash, statistics)
{
    hash_control table = hash_new();
    const char* keys[] = {"a", "b", "c", "d", "e", "f"};
    for (const char* key : keys)
        hash_insert(table, key, key);
    hash_find(table, "a");
    testing::internal::CaptureStdout();
    hash_print_statistics(stdout, "symbols", table);
    fflush(stdout);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "symbols hash statistics:\n\t6/1024 slots used (1%)\n"
              "\taccesses:             1r +      6w =       7\n"
              "\tcollisions:           0r +      0w =       0\n"
              "\tstring compares:      0r +      0w =       0\n");
}

TEST(sb, a_full_block_moves_up_and_is_reused)
{
    sb text;
    sb_add_string(text, "0123456789012345678901234567890");
    const char* first = text.ptr;
    EXPECT_EQ(text.pot, 5);
    sb_add_char(text, '1');
    EXPECT_EQ(text.pot, 6);
    EXPECT_EQ(text.text(), "01234567890123456789012345678901");
    sb next;
    EXPECT_EQ(next.ptr, first);
}

TEST(sb, terminators)
{
    sb text;
    sb_add_string(text, "ab");
    EXPECT_STREQ(sb_terminate(text), "ab");
    sb_terminate(text);
    EXPECT_EQ(text.len, 2);
    EXPECT_STREQ(sb_name(text), "ab");
    EXPECT_EQ(text.len, 3);
}

TEST(sb, skipping)
{
    sb text;
    sb_add_string(text, "  ,  x,");
    EXPECT_EQ(sb_skip_white(0, text), 2);
    EXPECT_EQ(sb_skip_comma(0, text), 5);
    EXPECT_EQ(sb_skip_comma(6, text), 7);
}
