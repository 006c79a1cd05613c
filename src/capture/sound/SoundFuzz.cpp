#include "capture/sound/MixerFixture.h"
#include "player/MediaHooks.h"
#include "tools/testkit/Fuzz.h"

#include <cstring>

// Sound data of every format, started, looped and skipped in as any movie may ask for.
// Byte 0: format; 1: loops; 2 to 5: sample count; 6, 7: seek; 8, 9: in-point; 10: envelope
// points; then the sound.
FUZZ_TARGET(SoundData)
{
    constexpr size_t kHead = 11;
    if (size < kHead)
        return;
    TestPlayer player;
    TestMixer mixer(player.globals);
    player.services.mixer = &mixer;
    PlayerSounds::Attach(*player.player);

    SoundRecord sound;
    sound.format = data[0];
    memcpy(&sound.sampleCount, data + 2, 4);
    int16_t seek;
    memcpy(&seek, data + 6, 2);
    sound.seekSamples = seek;
    const std::vector<uint8_t> bytes(data + kHead, data + size); // so that reading behind it is seen
    sound.data = bytes.data();
    sound.dataLength = int(bytes.size());
    sound.complete = data[1] & 1;
    player->media->ClampSoundSampleCount(sound);

    SoundEnvelope envelope;
    envelope.count = std::min<int>(data[10] & 15, SoundEnvelope::kMaxPoints);
    memcpy(envelope.points, data, std::min(size, sizeof envelope.points));

    SoundStart start;
    start.sound = &sound;
    start.envelope = &envelope;
    start.loops = data[1];
    start.inPoint = data[8] | data[9] << 8;
    start.priority = 8;
    const auto quiet = [](const char*) { return true; };
    SetTraceSink(quiet);
    if (auto* channel = static_cast<MixerChannel*>(player->media->StartSound(start)))
        player->media->ReleaseSound(channel);
    mixer.Mix(6);
    player->media->StopChannelsOfSource(&sound);

    // As the packets of a stream, cut at a place that the data choose.
    SoundDecoderCache cache(player.player);
    if (SoundDecoder* decoder = cache.Get(SoundFormat(sound.format).key, true)) {
        const int cut = int(bytes.size() * data[9] / 256);
        int16_t out[2 * 3000];
        for (int i = 0; i < 4; i++) {
            sound.data = bytes.data() + (i % 2 ? cut : 0);
            sound.dataLength = i % 2 ? int(bytes.size()) - cut : cut;
            decoder->Start(&sound, i == 2 ? SoundFeed::fresh : SoundFeed::continued, data[1] & 2);
            if (data[1] & 4)
                decoder->Decode(nullptr, data[8] * 100);
            decoder->Decode(out, 3000);
            decoder->Conceal(out, 320);
        }
    }
    SetTraceSink(nullptr);
    PlayerSounds::Detach(*player.player);
}
