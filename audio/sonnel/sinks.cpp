// Writes samples to standard output or to /dev/dsp. Machines without /dev/dsp use ALSA's default
// device.

#include "sinks.hpp"

#include "failure.hpp"

#include <alsa/asoundlib.h>
#include <cerrno>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/soundcard.h>
#include <unistd.h>

constexpr const char* device_is_busy = "Sorry, the audio device is busy!\n";

void StdoutPcmSink::flush_frame()
{
    const char* data = reinterpret_cast<const char*>(buffer);
    for (std::size_t left = frame_bytes(); left > 0;) {
        const ssize_t written = write(1, data, left);
        if (written < 0)
            fail_with_error("write");
        data += written;
        left -= written;
    }
    rewind();
}

class LinuxObuffer : public PcmSink {
public:
    // Opens the device, or returns -1 if there is none. Ends the program if it can't be used.
    static int class_suitable();

    LinuxObuffer(int device, int channels, int frequency);
    ~LinuxObuffer() override;
    void flush_frame() override;

private:
    int audio_fd;
};

int LinuxObuffer::class_suitable()
{
    // Without O_NONBLOCK this would wait for another program to close the device.
    const int device = open("/dev/dsp", O_WRONLY | O_NONBLOCK);
    if (device < 0) {
        if (errno == ENOENT)
            return -1;
        if (errno == EBUSY)
            fail(device_is_busy);
        fail_with_error("can't open /dev/dsp for writing");
    }
    const int flags = fcntl(device, F_GETFL);
    if (flags < 0)
        fail_with_error("fcntl F_GETFL on /dev/audio failed");
    if (fcntl(device, F_SETFL, flags & ~O_NONBLOCK) < 0)
        fail_with_error("fcntl F_SETFL on /dev/audio failed");
    return device;
}

LinuxObuffer::LinuxObuffer(int device, int channel_count, int frequency)
    : PcmSink(channel_count), audio_fd(device)
{
    int bits = 16;
    int stereo = channels - 1;
    if (ioctl(audio_fd, SNDCTL_DSP_SAMPLESIZE, &bits) < 0 ||
        ioctl(audio_fd, SNDCTL_DSP_STEREO, &stereo) < 0 ||
        ioctl(audio_fd, SNDCTL_DSP_SPEED, &frequency) < 0)
        fail_with_error("configuration of /dev/dsp failed");
}

LinuxObuffer::~LinuxObuffer()
{
    sleep(1); // closing the device drops samples that it has not played yet
    close(audio_fd);
}

void LinuxObuffer::flush_frame()
{
    const ssize_t bytes = frame_bytes();
    if (write(audio_fd, buffer, bytes) != bytes)
        fail_with_error("write to /dev/dsp failed");
    rewind();
}

class AlsaSink : public PcmSink {
public:
    // Returns null if there is no device, or none that plays this format.
    static std::unique_ptr<AlsaSink> open(int channels, int frequency);

    AlsaSink(snd_pcm_t* device, int channels) : PcmSink(channels), pcm(device) {}
    ~AlsaSink() override
    {
        snd_pcm_drain(pcm);
        snd_pcm_close(pcm);
    }
    void flush_frame() override;

private:
    snd_pcm_t* pcm;
};

static void say_nothing(const char*, int, const char*, int, const char*, ...) {}

std::unique_ptr<AlsaSink> AlsaSink::open(int channels, int frequency)
{
    constexpr unsigned latency = 500'000; // microseconds

    // Otherwise the library prints each failure to standard error.
    snd_lib_error_set_handler(say_nothing);
    snd_pcm_t* pcm;
    const int error = snd_pcm_open(&pcm, "default", SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
    if (error == -EBUSY)
        fail(device_is_busy);
    if (error < 0)
        return nullptr;
    snd_pcm_nonblock(pcm, 0);
    auto sink = std::make_unique<AlsaSink>(pcm, channels);
    if (snd_pcm_set_params(pcm, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED, channels,
                           frequency, 1, latency) < 0)
        return nullptr;
    return sink;
}

void AlsaSink::flush_frame()
{
    const std::int16_t* data = buffer;
    for (snd_pcm_sframes_t left = frame_bytes() / sizeof *buffer / channels; left > 0;) {
        snd_pcm_sframes_t written = snd_pcm_writei(pcm, data, left);
        if (written < 0) {
            // An underrun because of slow input is not an error.
            const int error = snd_pcm_recover(pcm, written, 1);
            if (error < 0)
                fail("write to the audio device failed: %s\n", snd_strerror(error));
            continue;
        }
        data += written * channels;
        left -= written;
    }
    rewind();
}

std::unique_ptr<PcmSink> open_audio_sink(int channels, int frequency)
{
    const int device = LinuxObuffer::class_suitable();
    if (device >= 0)
        return std::make_unique<LinuxObuffer>(device, channels, frequency);
    if (auto sink = AlsaSink::open(channels, frequency))
        return sink;
    errno = ENOENT;
    fail_with_error("can't open /dev/dsp for writing");
}
