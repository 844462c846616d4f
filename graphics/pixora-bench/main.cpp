// pixora-bench draws a picture in random sizes, and prints how many it draws per second.

#include "pixora.hpp"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <standard_streams.hpp>

constexpr int window_side = 256;
constexpr int pictures_per_report = 128;
constexpr PixoraColor transparent = {255, 0, 255};

static Window OpenWindow(Display* display)
{
    int screen = DefaultScreen(display);
    unsigned long black = BlackPixel(display, screen);
    Window window = XCreateSimpleWindow(display, RootWindow(display, screen), 0, 0, window_side + 2,
                                        window_side + 2, 0, black, black);
    XMapWindow(display, window);
    XSync(display, False);
    return window;
}

static int random_side()
{
    return 200 + std::rand() % 80;
}

static void draw_once(PixoraData* data, PixoraImage* image, Window window)
{
    int height = random_side(), width = random_side();
    if (!PixoraRender(data, image, width, height))
        std::exit(1);
    // The window keeps its background pixmap after XFreePixmap.
    Pixmap pixmap = PixoraMoveImageToPixmap(data, image);
    XSetWindowBackgroundPixmap(data->display, window, pixmap);
    XClearWindow(data->display, window);
    XFreePixmap(data->display, pixmap);
}

int main(int argc, char** argv)
{
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // otherwise pipes would get the reports late
    occupy_closed_streams(); // otherwise the X connection could become standard output
    std::puts(".");
    Display* display = XOpenDisplay(nullptr);
    if (!display) {
        std::puts("Cannot open display");
        return 1;
    }
    Window window = OpenWindow(display);
    PixoraData* data = PixoraInit(display);
    std::puts("..");
    if (argc < 2) {
        std::fprintf(stderr, "usage: %s IMAGE\n", argv[0]);
        return 1;
    }
    PixoraImage* image = PixoraLoadImage(data, argv[1], &transparent);
    if (!image)
        return 1;
    std::puts("...");

    using clock = std::chrono::steady_clock;
    for (auto start = clock::now();; start = clock::now()) {
        for (int i = 0; i < pictures_per_report; ++i)
            draw_once(data, image, window);
        XSync(display, False);
        double seconds = std::chrono::duration<double>(clock::now() - start).count();
        std::printf("time: %3.5f sec\nfps:  %3.5f\n", seconds, pictures_per_report / seconds);
    }
}
