#include "canvas.hpp"

#include <cstdio>
#include <cstdlib>
#include <sys/ipc.h>
#include <sys/shm.h>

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
    // Removed at once, it lives only as long as somebody is attached to it, whatever happens to this
    // program. Linux lets the server attach all the same.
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

void shared_segment::lend_to(XImage* image)
{
    image->obdata = reinterpret_cast<char*>(&info);
    image->data = info.shmaddr;
}

// Gives the image a place in the shared memory, which is renewed when it is too small.
bool canvas::attach(PixoraData* data)
{
    const size_t size = size_t(image->bytes_per_line) * size_t(image->height);
    if (!data->segment || !data->segment->holds(size)) {
        data->segment.reset();
        data->segment = std::make_shared<shared_segment>(display, size);
    }
    data->segment->lend_to(image);
    return data->segment->holds(size);
}

canvas::canvas(PixoraData* data, int width, int height, int depth, bool use_shared_memory)
    : display(data->display)
{
    if (use_shared_memory) {
        image = XShmCreateImage(display, data->visual, unsigned(depth), ZPixmap, nullptr, nullptr,
                                unsigned(width), unsigned(height));
        shared = image && attach(data);
        if (shared)
            return;
        // A server elsewhere can't reach this memory: the connection will do.
        if (image) {
            image->data = nullptr;
            XDestroyImage(image);
        }
        data->shared_memory = false;
    }
    image = XCreateImage(display, data->visual, unsigned(depth), ZPixmap, 0, nullptr,
                         unsigned(width), unsigned(height), 32, 0);
    if (!image)
        return;
    image->data =
        static_cast<char*>(std::calloc(size_t(image->bytes_per_line), size_t(image->height)));
    if (!image->data) {
        XDestroyImage(image);
        image = nullptr;
    }
}

canvas::~canvas()
{
    if (!image)
        return;
    if (shared)
        image->data = nullptr;
    XDestroyImage(image);
}

void canvas::send(Drawable target)
{
    GC gc = XCreateGC(display, target, 0, nullptr);
    auto width = unsigned(image->width), height = unsigned(image->height);
    if (shared)
        XShmPutImage(display, target, gc, image, 0, 0, 0, 0, width, height, False);
    else
        XPutImage(display, target, gc, image, 0, 0, 0, 0, width, height);
    XFreeGC(display, gc);
    // The server answers in order, so the pixels have been read by then.
    if (shared)
        XSync(display, False);
}
