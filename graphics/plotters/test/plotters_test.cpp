// Colours, colour-map files, exponents, pixels and saved files, without a display.

#include <gtest/gtest.h> // before the macros of X

#include "colors.hpp"
#include "exponents.hpp"
#include "new_file.hpp"
#include "numbers.hpp"

#include <array>
#include <cstring>
#include <filesystem>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

using triple = std::array<int, 3>;

static triple rgb(const XColor& color)
{
    return {color.red, color.green, color.blue};
}

TEST(Colors, HuesBeginWithBlue)
{
    const struct {
        int hls[3];
        triple rgb;
    } cases[] = {
        {{0, 1000, 1000}, {65535, 65535, 65535}},
        {{0, 500, 1000}, {0, 0, 65535}},
        {{1200, 500, 1000}, {0, 65535, 0}},
        {{2400, 500, 1000}, {65535, 0, 0}},
        {{600, 250, 1000}, {0, 32767, 32767}},
        {{-1, 500, 0}, {32767, 32767, 32767}},
        {{0, 500, 0}, {0, 0, 0}},
    };
    for (const auto& [hls, expected] : cases) {
        triple result;
        hls2rgb(hls, result.data());
        EXPECT_EQ(result, expected) << hls[0] << ' ' << hls[1] << ' ' << hls[2];
    }
}

// Colours whose red is their number, to see which of them a wheel leaves unchanged.
static std::array<XColor, color_slots> numbered()
{
    std::array<XColor, color_slots> colors = {};
    for (int i = 0; i < color_slots; ++i)
        colors[size_t(i)].red = static_cast<unsigned short>(i);
    return colors;
}

TEST(Colors, Wheels)
{
    const color_bands bands = {17, 33, 256};
    const struct {
        int wheel, entry;
        triple rgb;
    } cases[] = {
        {-2, 135, {65535, 65535, 65535}},
        {-2, 136, {0, 0, 0}},
        {-1, 255, {65535, 65535, 65535}},
        {1, 17, {5535, 5535, 5535}},
        {1, 255, {65283, 65283, 65283}},
        {2, 143, {143 * 130000 / 256 - 65536, 0, 65000}}, // red wraps around
        {3, 88, {65000, 0, (144 - 88) * 1015}},
        {4, 128, {65000, 0, 0}},
        {6, 107, {0, 0, 65535}},
        {8, 33, {33, 0, 0}},
        {14, 17, {0, 0, 13107}},
        {16, 17, {0, 0, 65535}},
        {17, 200, {200, 0, 0}},
    };
    for (const auto& [wheel, entry, expected] : cases) {
        auto colors = numbered();
        fill_wheel(colors.data(), bands, wheel, 0);
        EXPECT_EQ(rgb(colors[size_t(entry)]), expected) << "wheel " << wheel << ", entry " << entry;
        EXPECT_EQ(rgb(colors[16]), (triple{16, 0, 0})) << "wheel " << wheel;
    }
}

TEST(Colors, FewColorsAreEnoughForEachWheel)
{
    for (int numcolors = 2; numcolors < 50; ++numcolors)
        for (int first = 0; first < numcolors; ++first)
            for (int wheel = first_wheel; wheel <= last_wheel; ++wheel) {
                auto colors = numbered();
                fill_wheel(colors.data(), {first, first + 1, numcolors}, wheel, 3);
                EXPECT_EQ(colors[size_t(numcolors)].red, numcolors) << "wheel " << wheel;
            }
}

TEST(Colors, FilesRepeatTheirColors)
{
    char text[] = "1 2 3\nno color\n4 5 6 and more\n";
    FILE* file = fmemopen(text, std::strlen(text), "r");
    auto colors = numbered();
    read_colors(file, colors.data(), {17, 33, 256});
    fclose(file);
    EXPECT_EQ(rgb(colors[17]), (triple{256, 512, 768}));
    EXPECT_EQ(rgb(colors[18]), (triple{1024, 1280, 1536}));
    EXPECT_EQ(rgb(colors[19]), (triple{0, 0, 0}));
    EXPECT_EQ(rgb(colors[19 + 17]), (triple{256, 512, 768}));
}

TEST(Numbers, EachPixelHasItsValue)
{
    for (int size = 1; size < 600; ++size)
        for (double min : {0.0, -2.0, 2.1})
            for (double range : {1.0, 0.7, 4.0, 1e-6})
                for (int i = 0; i < size; ++i)
                    ASSERT_EQ(pixel_at(min + i * (range / size), min, range, size), i)
                        << min << ' ' << range << ' ' << size;
    EXPECT_EQ(pixel_at(-0.1, 0, 1, 10), -1);
    EXPECT_EQ(pixel_at(1, 0, 1, 10), -1);
}

TEST(Exponents, AreMeanLogarithms)
{
    const struct {
        double factor, bits;
    } cases[] = {
        {2, 1}, {0.5, -1}, {1e300, std::log2(1e300)}, {1e-300, std::log2(1e-300)}, {0, -1074}};
    for (auto [factor, bits] : cases) {
        log_mean mean;
        for (int i = 0; i < 1000; ++i)
            mean.add(factor);
        EXPECT_NEAR(mean.in_bits(1000), bits, 1e-9) << factor;
    }
}

TEST(NewFile, FailsIfTheSystemRefusesToFollowALink)
{
    if (unshare(CLONE_NEWNS))
        GTEST_SKIP() << "only root can mount the folder";
    char folder[] = "/tmp/plottersXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const std::string own = std::string(folder) + "/own", shared = std::string(folder) + "/shared";
    std::filesystem::create_directory(shared);
    ASSERT_EQ(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    ASSERT_EQ(mount("none", shared.c_str(), "tmpfs", MS_NOSYMFOLLOW, nullptr), 0);
    std::filesystem::create_symlink(own, shared + "/picture");
    std::fclose(std::fopen(own.c_str(), "w"));
    new_file picture(shared + "/picture");
    EXPECT_EQ(picture.stream(), nullptr);
    umount(shared.c_str());
    std::filesystem::remove_all(folder);
}

TEST(NewFile, KeepsTheOwnerOfAFile)
{
    // In /tmp itself, the kernel may protect the files of others even from root.
    char folder[] = "/tmp/plottersXXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    const std::string name = std::string(folder) + "/picture";
    std::fclose(std::fopen(name.c_str(), "w"));
    constexpr uid_t somebody = 12345;
    const bool is_given = !chown(name.c_str(), somebody, gid_t(-1));
    struct stat status{};
    EXPECT_TRUE(new_file(name).finish() && !stat(name.c_str(), &status));
    std::filesystem::remove_all(folder);
    EXPECT_EQ(status.st_uid, is_given ? somebody : geteuid());
}
