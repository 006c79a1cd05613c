// A microphone that another program has for itself as long as the file exists that TAKEN names.
#define _GNU_SOURCE
#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <unistd.h>
int snd_pcm_open(snd_pcm_t** device, const char* name, snd_pcm_stream_t stream, int mode)
{
    if (stream == SND_PCM_STREAM_CAPTURE && !access(getenv("TAKEN"), F_OK))
        return -EBUSY;
    return ((int (*)(snd_pcm_t**, const char*, snd_pcm_stream_t, int))dlsym(RTLD_NEXT, "snd_pcm_open"))(device, name, stream, mode);
}
