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

// The segment lives only as long as somebody is attached to it, whatever happens to this program.
bool canvas::attach_segment()
{
    size_t size = size_t(image->bytes_per_line) * size_t(image->height);
    segment.shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (segment.shmid < 0)
        return false;
    void* address = shmat(segment.shmid, nullptr, 0);
    if (address == reinterpret_cast<void*>(-1)) {
        shmctl(segment.shmid, IPC_RMID, nullptr);
        return false;
    }
    segment.shmaddr = image->data = static_cast<char*>(address);
    segment.readOnly = False;
    XSync(display, False);
    server_refused = false;
    auto* handler = XSetErrorHandler(note_refusal);
    XShmAttach(display, &segment);
    XSync(display, False);
    XSetErrorHandler(handler);
    shmctl(segment.shmid, IPC_RMID, nullptr);
    attached = !server_refused;
    if (!attached)
        shmdt(segment.shmaddr);
    return attached;
}

canvas::canvas(PixoraData* data, int width, int height, int depth, bool shared)
    : display(data->display)
{
    if (shared) {
        image = XShmCreateImage(display, data->visual, unsigned(depth), ZPixmap, nullptr, &segment,
                                unsigned(width), unsigned(height));
        if (image && attach_segment())
            return;
        // A server elsewhere can't reach this memory: the connection will do.
        if (image) {
            image->data = nullptr;
            XDestroyImage(image);
        }
        data->shared_memory = false;
    }
    image = XCreateImage(display, data->visual, unsigned(depth), ZPixmap, 0, nullptr,
                         unsigned(width), unsigned(height), depth == 1 ? 8 : 32, 0);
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
    if (attached) {
        XShmDetach(display, &segment);
        image->data = nullptr;
        shmdt(segment.shmaddr);
    }
    XDestroyImage(image);
}

void canvas::send(Drawable target)
{
    GC gc = XCreateGC(display, target, 0, nullptr);
    auto width = unsigned(image->width), height = unsigned(image->height);
    if (attached)
        XShmPutImage(display, target, gc, image, 0, 0, 0, 0, width, height, False);
    else
        XPutImage(display, target, gc, image, 0, 0, 0, 0, width, height);
    XFreeGC(display, gc);
    // The server answers in order, so the pixels have been read by then.
    if (attached)
        XSync(display, False);
}
