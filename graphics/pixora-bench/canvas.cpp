#include "canvas.hpp"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <utility>

static size_t size_of(const XImage* image)
{
    return size_t(image->bytes_per_line) * size_t(image->height);
}

static bool server_refused;

static int note_refusal(Display*, XErrorEvent*)
{
    server_refused = true;
    return 0;
}

shared_segment::shared_segment(Display* server, size_t wanted) : display(server)
{
    info.shmid = shmget(IPC_PRIVATE, wanted, IPC_CREAT | 0600);
    if (info.shmid < 0)
        return;
    void* address = shmat(info.shmid, nullptr, 0);
    // This lets Linux free the memory as soon as no process uses it, even if this program is
    // killed. Until then, the server can still attach to it.
    shmctl(info.shmid, IPC_RMID, nullptr);
    if (address == reinterpret_cast<void*>(-1))
        return;
    info.shmaddr = static_cast<char*>(address);
    info.readOnly = False;
    XSync(display, False);
    server_refused = false;
    auto* handler = XSetErrorHandler(note_refusal);
    XShmAttach(display, &info);
    XSync(display, False);
    XSetErrorHandler(handler);
    if (server_refused)
        shmdt(info.shmaddr);
    else
        size = wanted;
}

shared_segment::~shared_segment()
{
    if (!size)
        return;
    XShmDetach(display, &info);
    shmdt(info.shmaddr);
}

void shared_segment::send(XImage* image, Drawable target, GC gc)
{
    const size_t wanted = size_of(image);
    if (used + wanted > size) {
        XSync(display, False); // waits until the server has read all pictures
        used = 0;
    }
    char* drawn = std::exchange(image->data, info.shmaddr + used);
    std::memcpy(image->data, drawn, wanted);
    used += wanted;
    image->obdata = reinterpret_cast<char*>(&info);
    XShmPutImage(display, target, gc, image, 0, 0, 0, 0, unsigned(image->width),
                 unsigned(image->height), False);
    XFlush(display);
    image->data = drawn;
    image->obdata = nullptr; // otherwise XDestroyImage would free `info`
}

// Reuses the shared memory of the last picture, or creates new memory if that is too small.
void canvas::attach(PixoraData* data)
{
    // send() waits for the server whenever the memory is full. The minimum of 16 MiB makes this
    // rare for small pictures.
    constexpr size_t pictures = 8, least = 16 << 20;
    if (!data->segment || !data->segment->holds(size_of(image))) {
        data->segment.reset();
        data->segment =
            std::make_shared<shared_segment>(display, std::max(pictures * size_of(image), least));
    }
    // A remote server can't use the shared memory. Pictures are then sent through the connection.
    data->shared_memory = data->segment->holds(size_of(image));
    if (data->shared_memory)
        segment = data->segment;
}

canvas::canvas(PixoraData* data, int width, int height, int depth, bool use_shared_memory)
    : display(data->display)
{
    image = XCreateImage(display, data->visual, unsigned(depth), ZPixmap, 0, nullptr,
                         unsigned(width), unsigned(height), 32, 0);
    if (!image)
        return;
    image->data = static_cast<char*>(std::calloc(size_of(image), 1));
    if (!image->data) {
        XDestroyImage(image);
        image = nullptr;
    } else if (use_shared_memory) {
        attach(data);
    }
}

canvas::~canvas()
{
    if (image)
        XDestroyImage(image);
}

void canvas::send(Drawable target)
{
    GC gc = XCreateGC(display, target, 0, nullptr);
    if (segment)
        segment->send(image, target, gc);
    else
        XPutImage(display, target, gc, image, 0, 0, 0, 0, unsigned(image->width),
                  unsigned(image->height));
    XFreeGC(display, gc);
}
