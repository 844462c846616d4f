// Tests preload this library into sonnel. Opening /dev/dsp opens the file $DSP_FILE, or fails with
// the error number $DSP_ERROR. With $DSP_REQUESTS, requests to the device succeed, and are
// printed to standard error. With $ALSA_BUSY, ALSA's device is busy.

#include <alsa/asoundlib.h>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

extern "C" int open(const char* path, int flags, ...)
{
    va_list rest;
    va_start(rest, flags);
    const int mode = flags & O_CREAT ? va_arg(rest, int) : 0;
    va_end(rest);
    if (std::strcmp(path, "/dev/dsp") == 0) {
        if (const char* error = std::getenv("DSP_ERROR")) {
            errno = std::atoi(error);
            return -1;
        }
        path = std::getenv("DSP_FILE");
    }
    return syscall(SYS_openat, AT_FDCWD, path, flags, mode);
}

extern "C" int ioctl(int fd, unsigned long request, ...) noexcept
{
    va_list rest;
    va_start(rest, request);
    int* value = va_arg(rest, int*);
    va_end(rest);
    if (!std::getenv("DSP_REQUESTS"))
        return syscall(SYS_ioctl, fd, request, value);
    dprintf(2, "%#lx %d\n", request, *value);
    return 0;
}

extern "C" int snd_pcm_open(snd_pcm_t** pcm, const char* name, snd_pcm_stream_t stream, int mode)
{
    if (std::getenv("ALSA_BUSY")) {
        while (!(mode & SND_PCM_NONBLOCK))
            pause();
        return -EBUSY;
    }
    static const auto real =
        reinterpret_cast<decltype(&snd_pcm_open)>(dlsym(RTLD_NEXT, "snd_pcm_open"));
    return real(pcm, name, stream, mode);
}

// sonnel sleeps before it closes a device, so that all samples are played. Tests need not wait.
extern "C" unsigned sleep(unsigned)
{
    return 0;
}
