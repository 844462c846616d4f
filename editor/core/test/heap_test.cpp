#include "core/heap.hpp"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <malloc.h>
#include <random>
#include <thread>
#include <vector>

extern "C" char lisp_arena[];
constexpr size_t MB = 1 << 20;

// Called through volatile pointers, because the compiler removes direct calls that have no effect.
static void* (*volatile allocate)(size_t) = malloc;
static void* (*volatile allocate_cleared)(size_t, size_t) = calloc;
static void* (*volatile resize)(void*, size_t) = realloc;

static bool is_inside(void* block)
{
    return block >= lisp_arena && static_cast<char*>(block) < current_break();
}

TEST(heap, rounds_small_requests_to_powers_of_two_and_others_to_blocks)
{
    constexpr size_t cases[][2] = {{0, 8},     {1, 8},       {8, 8},       {9, 16},
                                   {100, 128}, {2048, 2048}, {2049, 4096}, {4097, 8192}};
    for (auto [size, room] : cases) {
        void* block = allocate(size);
        EXPECT_TRUE(is_inside(block)) << size;
        EXPECT_EQ(malloc_usable_size(block), room) << size;
        EXPECT_EQ(uintptr_t(block) % std::min(room, size_t(4096)), 0U) << size;
        free(block);
    }
}

TEST(heap, resizing_keeps_the_address_if_the_block_is_large_enough)
{
    char* block = static_cast<char*>(allocate(100));
    strcpy(block, "kept");
    uintptr_t place = uintptr_t(block);
    block = static_cast<char*>(resize(block, 120));
    EXPECT_EQ(uintptr_t(block), place);
    block = static_cast<char*>(resize(block, 60));
    EXPECT_NE(uintptr_t(block), place);
    EXPECT_STREQ(block, "kept");

    block = static_cast<char*>(resize(block, 100000));
    place = uintptr_t(block);
    block = static_cast<char*>(resize(block, 5000));
    EXPECT_EQ(uintptr_t(block), place);
    block = static_cast<char*>(resize(block, 20000));
    EXPECT_EQ(uintptr_t(block), place);
    EXPECT_STREQ(block, "kept");
    free(block);
}

TEST(heap, aligned_blocks_do_not_overlap)
{
    std::vector<std::pair<unsigned char*, size_t>> blocks;
    for (size_t alignment = 8; alignment <= MB; alignment *= 2)
        for (size_t size : {size_t(1), size_t(3000), size_t(20000)}) {
            auto* block = static_cast<unsigned char*>(memalign(alignment, size));
            EXPECT_EQ(uintptr_t(block) % alignment, 0U) << alignment;
            memset(block, int(blocks.size()), size);
            blocks.emplace_back(block, size);
        }
    for (size_t i = 0; i < blocks.size(); ++i) {
        auto [block, size] = blocks[i];
        EXPECT_EQ(size_t(std::count(block, block + size, i)), size);
        free(block);
    }
    void* block = nullptr;
    EXPECT_EQ(posix_memalign(&block, 24, 100), EINVAL);
}

// Makes random requests, and checks that each block keeps the byte it was filled with.
static bool churn(unsigned seed, int steps)
{
    struct block {
        unsigned char* address;
        size_t size;
        unsigned char mark;
    };
    std::minstd_rand random(seed);
    std::vector<block> blocks(300);
    bool intact = true;
    auto check = [&](const block& b, size_t size) {
        for (size_t i = 0; i < size; ++i)
            intact &= b.address[i] == b.mark;
    };
    for (int i = 0; i < steps; ++i) {
        block& b = blocks[random() % blocks.size()];
        size_t size = random() % (size_t(1) << random() % 17) + 1;
        if (b.address && random() % 2) {
            b.address = static_cast<unsigned char*>(resize(b.address, size));
            check(b, std::min(size, b.size));
        } else {
            check(b, b.size);
            free(b.address);
            b.address = static_cast<unsigned char*>(allocate(size));
        }
        b.size = size;
        b.mark = static_cast<unsigned char>(random());
        memset(b.address, b.mark, size);
    }
    for (block& b : blocks) {
        check(b, b.size);
        free(b.address);
    }
    return intact;
}

TEST(heap, random_requests_keep_their_bytes_and_release_all_memory)
{
    char* before = current_break();
    EXPECT_TRUE(churn(1, 200000));
    EXPECT_LE(current_break(), before + 16 * 4096);
}

TEST(heap, calloc_clears_reused_memory_and_refuses_products_that_overflow)
{
    for (size_t size : {size_t(48), size_t(300000)}) {
        void* used = allocate(size);
        memset(used, 0xff, size);
        free(used);
        auto* block = static_cast<unsigned char*>(allocate_cleared(size / 4, 4));
        EXPECT_EQ(size_t(std::count(block, block + size, 0)), size);
        free(block);
    }
    errno = 0;
    EXPECT_EQ(allocate_cleared(SIZE_MAX / 8 + 2, 8), nullptr);
    EXPECT_EQ(errno, ENOMEM);
}

TEST(heap, a_failed_request_keeps_the_old_block)
{
    char* block = static_cast<char*>(allocate(MB));
    strcpy(block, "kept");
    for (size_t size : {size_t(250) * MB, SIZE_MAX, SIZE_MAX - 4095, size_t(PTRDIFF_MAX)}) {
        errno = 0;
        EXPECT_EQ(allocate(size), nullptr);
        EXPECT_EQ(errno, ENOMEM);
        EXPECT_EQ(resize(block, size), nullptr);
        EXPECT_EQ(memalign(MB, size), nullptr);
    }
    EXPECT_STREQ(block, "kept");
    free(block);
}

static std::vector<std::string>* warnings;

TEST(heap, warns_once_at_each_limit_and_again_after_shrinking)
{
    std::vector<std::string> seen;
    seen.reserve(10);
    warnings = &seen;
    set_memory_limit_warning(lisp_arena, [](const char* text) { warnings->push_back(text); });
    // Allocates a block that ends after PERCENT of the arena's 208 MB.
    auto fill_to = [](size_t percent) {
        size_t target = percent * 208 * MB / 100;
        return arena_malloc(target - size_t(current_break() - lisp_arena));
    };
    const char* first = "Warning: past 75% of memory limit";
    std::vector<void*> blocks{fill_to(74), fill_to(76), fill_to(80),
                              fill_to(86), fill_to(96), fill_to(97)};
    EXPECT_EQ(seen, (std::vector<std::string>{first, "Warning: past 85% of memory limit",
                                              "Warning: past 95% of memory limit",
                                              "Warning: past acceptable memory limits"}));
    for (void* block : blocks)
        heap_free(block);
    seen.clear();
    blocks = {fill_to(50), fill_to(76)};
    EXPECT_EQ(seen, std::vector<std::string>{first});
    for (void* block : blocks)
        heap_free(block);
    set_memory_limit_warning(nullptr, nullptr);
}

TEST(heap, large_blocks_of_a_dumped_program_lie_outside)
{
    char* old = static_cast<char*>(allocate(3 * MB));
    strcpy(old, "kept");
    large_blocks_outside = true;
    old = static_cast<char*>(resize(old, 4 * MB));
    EXPECT_FALSE(is_inside(old));
    old = static_cast<char*>(resize(old, 300 * MB));
    EXPECT_GE(malloc_usable_size(old), 300 * MB);
    old[300 * MB - 1] = 'x';
    EXPECT_STREQ(old, "kept");
    old = static_cast<char*>(resize(old, 1000));
    EXPECT_TRUE(is_inside(old));
    EXPECT_STREQ(old, "kept");
    free(old);

    void* aligned = memalign(65536, 2 * MB);
    EXPECT_FALSE(is_inside(aligned));
    EXPECT_EQ(uintptr_t(aligned) % 65536, 0U);
    free(aligned);
    void* lisp = arena_malloc(2 * MB);
    EXPECT_TRUE(is_inside(lisp));
    heap_free(lisp);
    large_blocks_outside = false;
}

TEST(heap, is_safe_with_other_threads_and_forks)
{
    startup_heap();
    startup_heap(); // as when the editor restarts in the same process
    std::atomic<int> intact = 0;
    std::vector<std::thread> threads;
    for (unsigned i = 1; i <= 4; ++i)
        threads.emplace_back([&intact, i] { intact += churn(i, 20000); });
    for (int i = 0; i < 30; ++i) {
        pid_t child = fork();
        if (child == 0) {
            alarm(20);
            _exit(churn(100, 500) ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(intact, 4);
}
