// Loading and drawing pictures, on X displays of several depths.

#include <gtest/gtest.h> // before the macros of X

#include "pixora.hpp"

#include <X11/Xutil.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// An X server for a test, with a home directory for the configuration.
struct virtual_display {
    pid_t server;
    Display* display = nullptr;
    std::string home = "/tmp/pixora-test-XXXXXX";

    explicit virtual_display(const char* screen, const std::string& configuration = "")
    {
        EXPECT_TRUE(mkdtemp(home.data()));
        setenv("HOME", home.c_str(), 1);
        std::ofstream(home + "/.pixorarc") << configuration << '\n';
        std::ofstream(home + "/palette") << "P3\n0x00 0x00 0x00\n0xff 0xff 0x1ff\n";
        int number[2];
        EXPECT_EQ(pipe(number), 0);
        server = fork();
        if (server == 0) {
            std::string descriptor = std::to_string(number[1]);
            (void)!freopen("/dev/null", "w", stderr);
            execlp("Xvfb", "Xvfb", "-displayfd", descriptor.c_str(), "-screen", "0", screen,
                   nullptr);
            _exit(127);
        }
        close(number[1]);
        FILE* answer = fdopen(number[0], "r");
        char text[16] = "";
        EXPECT_TRUE(std::fgets(text, sizeof text, answer));
        std::fclose(answer);
        display = XOpenDisplay((":" + std::to_string(std::atoi(text))).c_str());
        EXPECT_TRUE(display);
    }
    ~virtual_display()
    {
        if (display)
            XCloseDisplay(display);
        kill(server, SIGTERM);
        waitpid(server, nullptr, 0);
        for (const char* name : {"/.pixorarc", "/palette", ""})
            std::remove((home + name).c_str());
    }
};

using pixels = std::vector<unsigned long>;

pixels read_pixmap(Display* display, Pixmap pixmap, int width, int height)
{
    XImage* image =
        XGetImage(display, pixmap, 0, 0, unsigned(width), unsigned(height), ~0UL, ZPixmap);
    pixels result;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            result.push_back(XGetPixel(image, x, y) & 0x3fffffff);
    XDestroyImage(image);
    return result;
}

// The upper row is red and green, the lower one magenta and blue.
PixoraImage four_colors()
{
    PixoraImage image = {};
    image.rgb_width = image.rgb_height = 2;
    image.rgb = {255, 0, 0, 0, 255, 0, 255, 0, 255, 0, 0, 255};
    image.shape = {-1, -1, -1};
    return image;
}

bool load(const std::string& content, int* width, std::vector<uint8_t>* rgb)
{
    FILE* file = fmemopen(const_cast<char*>(content.data()), content.size(), "r");
    int height;
    bool loaded = _LoadPPM(file, width, &height, rgb);
    std::fclose(file);
    return loaded;
}

} // namespace

TEST(Loading, ReadsBinaryPictures)
{
    int width;
    std::vector<uint8_t> rgb;
    ASSERT_TRUE(load("P6\n# made by hand\n1 2\n255\nabcdef", &width, &rgb));
    EXPECT_EQ(rgb, (std::vector<uint8_t>{'a', 'b', 'c', 'd', 'e', 'f'}));
    ASSERT_TRUE(load("P6 1 2\n# 3 # 4\n# 5\n255\n\nbc#ef", &width, &rgb));
    EXPECT_EQ(rgb, (std::vector<uint8_t>{'\n', 'b', 'c', '#', 'e', 'f'}));
    ASSERT_TRUE(load("P5\n2 1\n255\nx", &width, &rgb));
    EXPECT_EQ(rgb, (std::vector<uint8_t>{'x', 'x', 'x', 0, 0, 0}));
    // Samples of two bytes, and samples from 0 to 15.
    ASSERT_TRUE(load("P6\n1 1\n65535\n\xff\xff\x80\x01\x01\x01", &width, &rgb));
    EXPECT_EQ(rgb, (std::vector<uint8_t>{255, 128, 1}));
    ASSERT_TRUE(load("P5\n1 1\n15\n\x0f", &width, &rgb));
    EXPECT_EQ(rgb, (std::vector<uint8_t>{255, 255, 255}));
    for (std::string bad : {"P3\n1 1\n255\n1 2 3", "P6\n40000 1\n255\nabc", "P6\n1 1\n255\n", "P6",
                            "\n", "P6\n-5 7\n255\nabc", "P6\n1 1 # cut", ""})
        EXPECT_FALSE(load(bad, &width, &rgb)) << bad;
    EXPECT_FALSE(load(std::string(3, '\0'), &width, &rgb));
}

TEST(Loading, TakesExtensionsFromNames)
{
    EXPECT_EQ(_PixoraGetExtension("a.b/photo.JPG"), "jpg");
    EXPECT_EQ(_PixoraGetExtension(".hidden"), "");
    EXPECT_EQ(_PixoraGetExtension("end."), "");
    EXPECT_EQ(_PixoraGetExtension("Plain"), "plain");
}

TEST(Rendering, ScalesInTrueColor)
{
    virtual_display x("64x64x24");
    PixoraData* data = PixoraInit(x.display);
    PixoraImage image = four_colors();
    EXPECT_FALSE(PixoraRender(data, &image, 0, 4));
    for (bool shared : {true, false}) {
        data->shared_memory &= shared;
        ASSERT_TRUE(PixoraRender(data, &image, 4, 3));
        EXPECT_EQ(read_pixmap(x.display, image.pixmap, 4, 3),
                  (pixels{0xff0000, 0xff0000, 0xff00, 0xff00, //
                          0xff0000, 0xff0000, 0xff00, 0xff00, //
                          0xff00ff, 0xff00ff, 0xff, 0xff}));
        EXPECT_EQ(image.mask, 0UL);
    }
    image.shape = {255, 0, 255};
    ASSERT_TRUE(PixoraRender(data, &image, 2, 2));
    EXPECT_EQ(read_pixmap(x.display, image.mask, 2, 2), (pixels{1, 1, 0, 1}));
    delete data;
}

TEST(Rendering, DrawsAtOtherDepths)
{
    const struct {
        const char* screen;
        pixels expected;
    } cases[] = {
        {"64x64x15", {0x7c00, 0x03e0, 0x7c1f, 0x001f}},
        {"64x64x16", {0xf800, 0x07e0, 0xf81f, 0x001f}},
        {"64x64x30", {0x3ff00000, 0x000ffc00, 0x3ff003ff, 0x000003ff}},
    };
    for (const auto& [screen, expected] : cases) {
        virtual_display x(screen);
        PixoraData* data = PixoraInit(x.display);
        PixoraImage image = four_colors();
        ASSERT_TRUE(PixoraRender(data, &image, 2, 2));
        EXPECT_EQ(read_pixmap(x.display, image.pixmap, 2, 2), expected) << screen;
        delete data;
    }
}

// The server may read a picture while the next ones are drawn.
TEST(Rendering, PicturesKeepTheirPixels)
{
    virtual_display x("64x64x24");
    PixoraData* data = PixoraInit(x.display);
    ASSERT_TRUE(data->shared_memory);
    PixoraImage image = {};
    image.rgb_width = image.rgb_height = 1;
    image.shape = {-1, -1, -1};
    constexpr unsigned side = 4000;
    Pixmap large = XCreatePixmap(x.display, DefaultRootWindow(x.display), side, side, 24);
    std::vector<Pixmap> drawn;
    for (uint8_t blue = 0; blue < 100; ++blue) { // more than fit into the shared memory
        image.rgb = {0, 0, blue};
        ASSERT_TRUE(PixoraRender(data, &image, 300, 200));
        drawn.push_back(PixoraMoveImageToPixmap(data, &image));
        // Keeps the server busy, so that it has not read the first picture when the second one is
        // drawn.
        for (int i = 0; blue == 0 && i < 50; ++i)
            XFillRectangle(x.display, large, DefaultGC(x.display, 0), 0, 0, side, side);
    }
    for (size_t blue = 0; blue < drawn.size(); ++blue)
        EXPECT_EQ(read_pixmap(x.display, drawn[blue], 300, 200), pixels(300 * 200, blue));
    delete data;
}

TEST(Rendering, DrawsWithAPalette)
{
    virtual_display x("64x64x24", "# settings\npaletteoverride YES\nDither yes\nMit-Shm off");
    PixoraData* data = PixoraInit(x.display);
    EXPECT_FALSE(data->shared_memory);
    EXPECT_EQ(PixoraGetRenderType(data), 3);
    ASSERT_TRUE(PixoraLoadColors(data, (x.home + "/palette").c_str()));
    match grey = PixoraBestColorMatch(data, 128, 128, 128);
    EXPECT_EQ(grey.pixel, 0xffffffUL);
    EXPECT_EQ(grey.r_error, -127);

    PixoraImage image = {};
    image.rgb_width = image.rgb_height = 1;
    image.rgb = {128, 128, 128};
    image.shape = {-1, -1, -1};
    for (int type : {2, 3}) {
        ASSERT_TRUE(PixoraSetRenderType(data, type));
        ASSERT_TRUE(PixoraRender(data, &image, 32, 32));
        pixels drawn = read_pixmap(x.display, image.pixmap, 32, 32);
        auto white = std::count(drawn.begin(), drawn.end(), 0xffffffUL);
        EXPECT_NEAR(double(white), 512, 64);
        EXPECT_EQ(white + std::count(drawn.begin(), drawn.end(), 0UL), 1024);
    }
    for (int type : {0, 1}) {
        PixoraSetRenderType(data, type);
        ASSERT_TRUE(PixoraRender(data, &image, 2, 1));
        EXPECT_EQ(read_pixmap(x.display, image.pixmap, 2, 1), (pixels{0xffffff, 0xffffff}));
    }
    delete data;
}
