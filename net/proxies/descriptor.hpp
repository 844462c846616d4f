// Owns descriptors, and closes inherited ones.

#pragma once

#include <fcntl.h>
#include <unistd.h>
#include <utility>

// Owns one descriptor, or none (-1).
class Descriptor {
public:
    explicit Descriptor(int descriptor = -1) : fd(descriptor) {}
    Descriptor(Descriptor&& other) noexcept : fd(std::exchange(other.fd, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        reset(std::exchange(other.fd, -1));
        return *this;
    }
    ~Descriptor() { reset(); }

    explicit operator bool() const { return fd >= 0; }
    int get() const { return fd; }
    void reset(int next = -1)
    {
        if (fd >= 0)
            ::close(fd);
        fd = next;
    }

private:
    int fd;
};

// Closes all descriptors from 3 on. Opens /dev/null for each missing one from 0 to 2, so that no
// socket or pipe is mistaken for a standard stream.
inline void cleanupFileDescriptors()
{
    close_range(3, ~0U, 0);
    int filler = open("/dev/null", O_RDWR);
    while (filler >= 0 && filler <= 2)
        filler = open("/dev/null", O_RDWR);
    Descriptor surplus(filler);
}

// Connects standard input and output to /dev/null. Otherwise a process that reads our output from a
// pipe would wait until this process ends.
inline void releaseStandardStreams()
{
    Descriptor null(open("/dev/null", O_RDWR));
    for (int fd : {0, 1})
        if (dup2(null.get(), fd) < 0)
            ::close(fd);
}
