#include "player/ContentRules.h"
#include "player/MediaHooks.h"
#include "player/MovieLevels.h"
#include "player/VmHostHooks.h"
#include "player/script/ToyInterpreter.h"
#include "runtime/PlayerTrace.h"
#include "tools/moviemaker/TagWriter.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/TestPlayer.h"

#include <random>

static void KeepQuiet()
{
    SetTraceSink([](const char*) { return true; });
}

// Plays everything, and hears nothing.
struct SilentMixer : MediaHooks, SoundChannelHooks {
    SoundChannelHooks* StartSound(const SoundStart&) override { return this; }
};

// The first byte says how the movie comes: 0 whole, else in pieces of up to so many
// bytes. With a second byte of 0 the rest is a whole file; otherwise it is the SWF
// version, and the rest an unpacked movie behind its first 8 bytes, which are made to
// fit.
FUZZ_TARGET(Movie)
{
    KeepQuiet();
    if (size < 3)
        return;
    Bytes movie;
    if (data[1])
        movie = TagWriter().Data({ 'F', 'W', 'S', data[1] }).U32(uint32_t(size) + 6).bytes;
    movie.insert(movie.end(), data + 2, data + size);

    ToyInterpreter scripts;
    scripts.actionsLeft = 5000;
    VmHostHooks secondMachine;
    SilentMixer mixer;
    TestPlayer player(&scripts, &secondMachine);
    player->media = &mixer;
    scripts.player = player.player;
    player->rules.networking = ContentRules::Networking::none; // nothing is fetched
    ScriptPlayer* root = player->movies.OpenLayer(0);
    root->url = "http://test/movie";
    root->OnOpen();
    root->SetTotalLength(int64_t(movie.size()));
    std::minstd_rand random(data[0]);
    for (size_t done = 0; done < movie.size();) {
        const size_t piece = data[0] ? 1 + random() % data[0] : movie.size();
        const size_t length = std::min(piece, movie.size() - done);
        root->PushData(movie.data() + done, int(length));
        done += length;
        if (data[0] && random() % 4 == 0)
            player.RunFrames(1);
    }
    root->SetDataComplete(true, 0);
    player.RunFrames(4);
    root->GotoFrame(int(random() % 8));
    root->GotoFrame(0);
    player.RunFrames(2);
}

// The first byte says how the sound comes: bit 0 as a stream, the rest in pieces of so
// many bytes.
FUZZ_TARGET(SoundFile)
{
    KeepQuiet();
    if (size < 1)
        return;
    SilentMixer mixer;
    TestPlayer player;
    player->media = &mixer;
    ScriptPlayer* movie = ScriptPlayer::Create(player.player);
    movie->url = "http://test/sound";
    movie->loadKind = kLoadSound | (data[0] & 1 ? int(kLoadStreaming) : 0);
    player->movies.sounds.Add(player.collector, movie);
    TestPlayer::Push(movie, Bytes(data + 1, data + size), data[0] >> 1);
    movie->SetDataComplete(true, 0);
    SoundBlock block;
    while (movie->NextSoundBlock(block)) { }
    player.RunFrames(2);
}
