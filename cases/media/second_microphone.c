// A sound card with a microphone, beside the machine's usual one.
#define _GNU_SOURCE
#include <alsa/asoundlib.h>
#include <dlfcn.h>
int snd_card_next(int* card) { return *card = *card < 0 ? 0 : -1, 0; }
int snd_ctl_open(snd_ctl_t** control, const char* name, int mode) { return 0; }
int snd_ctl_close(snd_ctl_t* control) { return 0; }
int snd_ctl_pcm_next_device(snd_ctl_t* control, int* device) { return snd_card_next(device); }
int snd_ctl_pcm_info(snd_ctl_t* control, snd_pcm_info_t* info) { return 0; }
int snd_card_get_name(int card, char** name) { return *name = strdup("Headset"), 0; }
int snd_pcm_open(snd_pcm_t** device, const char* name, snd_pcm_stream_t stream, int mode)
{
    return ((int (*)(snd_pcm_t**, const char*, snd_pcm_stream_t, int))dlsym(RTLD_NEXT, "snd_pcm_open"))(device, "default", stream, mode);
}
