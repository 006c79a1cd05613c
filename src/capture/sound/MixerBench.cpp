#include "capture/sound/MixerFixture.h"
#include "capture/sound/SoundResampler.h"
#include "player/MediaActivity.h"
#include "player/MediaHooks.h"
#include "player/MovieWishes.h"

#include <AL/alc.h>
#include <AL/alext.h>
#include <benchmark/benchmark.h>
#include <speex/speex_resampler.h>

static constexpr int kSounds = 32;
static constexpr int kFrames = 2048;

static void MixWithVolume(benchmark::State& state)
{
    TestPlayer player;
    TestMixer mixer(player.globals);
    player.services.mixer = &mixer;
    PlayerSounds::Attach(*player.player);
    player->wishes.globalTransform.volume = 60;
    StereoSound sound(Noise(2 * 44100, 1));
    SoundStart start;
    start.sound = &sound.record;
    start.loops = 0x7fffffff;
    start.priority = 8;
    for (int i = 0; i < kSounds; i++)
        player->media->ReleaseSound(player->media->StartSound(start));
    for (auto _ : state)
        benchmark::DoNotOptimize(mixer.Mix(1));
    state.SetItemsProcessed(state.iterations() * kFrames);
    state.counters["goal"] = 2.5;
    player->media->StopPlayer();
    PlayerSounds::Detach(*player.player);
}
BENCHMARK(MixWithVolume);

static void MixWithVolumeReference(benchmark::State& state)
{
    const auto open
        = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
    const auto render = reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
    ALCdevice* device = open(nullptr);
    const ALCint attributes[]
        = { ALC_FORMAT_CHANNELS_SOFT, ALC_STEREO_SOFT, ALC_FORMAT_TYPE_SOFT, ALC_SHORT_SOFT, ALC_FREQUENCY, 44100, 0 };
    ALCcontext* context = alcCreateContext(device, attributes);
    alcMakeContextCurrent(context);
    const std::vector<int16_t> noise = Noise(2 * 44100, 1);
    ALuint buffer;
    alGenBuffers(1, &buffer);
    alBufferData(buffer, AL_FORMAT_STEREO16, noise.data(), ALsizei(noise.size() * 2), 44100);
    ALuint sources[kSounds];
    alGenSources(kSounds, sources);
    for (const ALuint source : sources) {
        alSourcei(source, AL_BUFFER, ALint(buffer));
        alSourcei(source, AL_LOOPING, AL_TRUE);
        alSourcef(source, AL_GAIN, 0.6f);
        alSourcePlay(source);
    }
    std::vector<int16_t> out(2 * kFrames);
    for (auto _ : state) {
        render(device, out.data(), kFrames);
        benchmark::DoNotOptimize(out.data());
    }
    state.SetItemsProcessed(state.iterations() * kFrames);
    alcMakeContextCurrent(nullptr);
    alcDestroyContext(context);
    alcCloseDevice(device);
}
BENCHMARK(MixWithVolumeReference)->Name("MixWithVolume/reference");

static void Resample48000(benchmark::State& state)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    const std::vector<int16_t> noise = Noise(2 * 48000, 1);
    std::vector<int16_t> out(2 * 44200);
    SoundResampler resampler;
    resampler.Select(44100, 48000, SoundResampler::PhaseCount(48000));
    for (auto _ : state) {
        resampler.Run(noise.data(), 48000, 2, out.data(), 44200, 2);
        benchmark::DoNotOptimize(out.data());
    }
    state.SetItemsProcessed(state.iterations() * 48000);
    state.counters["goal"] = 4;
}
BENCHMARK(Resample48000);

static void Resample48000Reference(benchmark::State& state)
{
    const std::vector<int16_t> noise = Noise(2 * 48000, 1);
    std::vector<int16_t> out(2 * 44200);
    constexpr int kQuality = 4;
    SpeexResamplerState* resampler = speex_resampler_init(2, 48000, 44100, kQuality, nullptr);
    for (auto _ : state) {
        spx_uint32_t taken = 48000;
        spx_uint32_t made = 44200;
        speex_resampler_process_interleaved_int(resampler, noise.data(), &taken, out.data(), &made);
        benchmark::DoNotOptimize(out.data());
    }
    state.SetItemsProcessed(state.iterations() * 48000);
    speex_resampler_destroy(resampler);
}
BENCHMARK(Resample48000Reference)->Name("Resample48000/reference");
