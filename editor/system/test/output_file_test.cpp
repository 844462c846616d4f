// What reaches the disk when, as these stand in for the functions of the system.

#include "system/output_file.hpp"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/syscall.h>
#include <unistd.h>

static std::string steps;

int fsync(int file)
{
    struct stat status;
    if (fstat(file, &status) == 0)
        steps += S_ISDIR(status.st_mode) ? " folder" : " text";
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
    return int(syscall(SYS_renameat2, old_folder, old_name, new_folder, new_name, 0));
}

TEST(output_file, a_text_goes_to_the_disk_before_it_replaces_another)
{
    char folder[] = "/tmp/output-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    std::string path = std::string(folder) + "/text";
    std::ofstream(path) << "old";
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
    std::filesystem::remove_all(folder);
}
