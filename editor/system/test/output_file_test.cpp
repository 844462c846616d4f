// Replacing files. The functions below are called instead of the C library's; some record the calls.

#include "system/output_file.hpp"

#include <gtest/gtest.h>

#include <cstdarg>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sys/syscall.h>
#include <unistd.h>

static std::string steps;
static bool names_are_kept; // renaming to an existing name fails
static bool modes_are_kept; // changing permissions fails
static bool disk_fails;     // syncing fails
static std::function<void()> on_removal;

// Refuses O_CREAT for existing files, as the kernel does for other users' files in /tmp.
int open(const char* path, int flags, ...)
{
    va_list rest;
    va_start(rest, flags);
    int mode = flags & O_CREAT ? va_arg(rest, int) : 0;
    va_end(rest);
    if (flags & O_CREAT && !(flags & O_EXCL) && access(path, F_OK) == 0) {
        errno = EACCES;
        return -1;
    }
    return int(syscall(SYS_openat, AT_FDCWD, path, flags, mode));
}

int fsync(int file)
{
    struct stat status;
    if (fstat(file, &status) == 0)
        steps += S_ISDIR(status.st_mode) ? " folder" : " text";
    if (disk_fails) {
        errno = EIO;
        return -1;
    }
    return int(syscall(SYS_fsync, file));
}

int sync_file_range(int, off_t, off_t, unsigned) noexcept
{
    steps += " begun";
    return 0;
}

int renameat(int old_folder, const char* old_name, int new_folder, const char* new_name) noexcept
{
    steps += " name";
    if (names_are_kept && faccessat(new_folder, new_name, F_OK, 0) == 0) {
        errno = EPERM;
        return -1;
    }
    return int(syscall(SYS_renameat2, old_folder, old_name, new_folder, new_name, 0));
}

int fchmod(int file, mode_t mode) noexcept
{
    if (modes_are_kept) {
        errno = EPERM;
        return -1;
    }
    return int(syscall(SYS_fchmod, file, mode));
}

int unlinkat(int folder, const char* name, int flags) noexcept
{
    if (on_removal)
        on_removal();
    return int(syscall(SYS_unlinkat, folder, name, flags));
}

struct output_file_test : testing::Test {
    char folder[20] = "/tmp/output-XXXXXX";
    std::string path;

    void SetUp() override
    {
        ASSERT_TRUE(mkdtemp(folder));
        path = std::string(folder) + "/text";
        std::ofstream(path) << "old";
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
};

TEST_F(output_file_test, a_file_is_replaced_even_if_renaming_cannot_replace_files)
{
    names_are_kept = true;
    output_file file;
    EXPECT_TRUE(file.create(path.c_str(), 0666) && file.write("new", 3) && file.finish());
    names_are_kept = false;
    std::string text;
    std::ifstream(path) >> text;
    EXPECT_EQ(text, "new");
    auto files = std::filesystem::directory_iterator(folder);
    EXPECT_EQ(std::distance(begin(files), end(files)), 1);
}

TEST_F(output_file_test, existing_files_are_opened_without_o_creat)
{
    for (std::string name : {path, std::string(folder) + "/new"}) {
        for (bool append : {true, false}) {
            output_file file;
            EXPECT_TRUE(append ? file.append_to(name.c_str()) : file.create(name.c_str(), 0666));
        }
    }
}

TEST_F(output_file_test, the_new_text_is_synced_before_it_replaces_the_old_one)
{
    struct {
        bool anew, forced;
        const char* steps;
    } cases[] = {{false, true, " text name folder"}, {true, false, " begun name"}};
    for (auto [anew, forced, expected] : cases) {
        steps.clear();
        output_file file;
        EXPECT_TRUE(anew ? file.create_anew(path.c_str(), -1) : file.create(path.c_str(), 0666));
        EXPECT_TRUE(file.write("new", 3) && file.finish(forced));
        EXPECT_EQ(steps, expected);
    }
}

TEST_F(output_file_test, a_text_that_cannot_be_synced_replaces_nothing)
{
    disk_fails = true;
    {
        output_file file;
        EXPECT_TRUE(file.create(path.c_str(), 0666) && file.write("new", 3));
        EXPECT_FALSE(file.finish());
        EXPECT_EQ(errno, EIO);
    }
    disk_fails = false;
    std::string text;
    std::ifstream(path) >> text;
    EXPECT_EQ(text, "old");
}

TEST_F(output_file_test, a_file_that_changes_while_it_is_opened_is_not_overwritten)
{
    on_removal = [this] { std::ofstream(path) << "theirs"; };
    chmod(path.c_str(), 0644);
    modes_are_kept = true;
    output_file file;
    EXPECT_FALSE(file.create(path.c_str(), 0666));
    EXPECT_EQ(errno, ESTALE);
    file.give_up();
    modes_are_kept = false;
    on_removal = nullptr;
    std::string text;
    std::ifstream(path) >> text;
    EXPECT_EQ(text, "theirs");
}

TEST_F(output_file_test, a_file_that_changes_while_it_is_written_is_not_replaced)
{
    output_file file;
    EXPECT_TRUE(file.create(path.c_str(), 0666) && file.write("new", 3));
    std::ofstream(path) << "theirs";
    EXPECT_FALSE(file.finish());
    EXPECT_EQ(errno, ESTALE);
    std::string text;
    std::ifstream(path) >> text;
    EXPECT_EQ(text, "theirs");
}
