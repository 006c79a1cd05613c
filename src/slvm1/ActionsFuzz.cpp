#include "player/ContentRules.h"
#include "player/script/ScriptMachine.h"
#include "slvm1/Amf0Serializer.h"
#include "slvm1/NativePrograms.h"
#include "slvm1/SlvmOne.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/TestPlayer.h"

namespace {

// Slow scripts are aborted, and time passes whenever the clock is read.
struct ImpatientPlayer : CorePlayer {
    using CorePlayer::CorePlayer;
    bool AskAbortSlowScript() override { return true; }
};

} // namespace

// The first byte is the SWF version, the rest the code of a movie's first frame, which also
// holds a clip and a text of its own.
FUZZ_TARGET(Actions)
{
    SetTraceSink([](const char*) { return true; });
    if (size < 2)
        return;
    const int version = 4 + data[0] % 12;
    ActionMaker code;
    code.bytes.assign(data + 1, data + size);
    MovieMaker movie(version);
    TimelineMaker frames(version);
    frames.Actions(ActionMaker().Trace("clip")).ShowFrame().ShowFrame();
    const int clip = movie.Sprite(frames);
    movie.Export(clip, "clip");
    movie.Place(clip, 1, 100, 100, "inner").Actions(code).ShowFrame().Label("end").ShowFrame();

    TestPlayer player(nullptr, nullptr, TestPlayer::MakePlayer<ImpatientPlayer>);
    SetMemoryHooks({ memoryHooks.trace, [] { return uint64_t(TestPlayer::clockMs += 40); } });
    SlvmOne::Attach(*player.player);
    player->rules.networking = ContentRules::Networking::none; // nothing is fetched
    player->machine.SetScriptStuckTimeout(1000);
    player.Load(movie.Finish());
    player.RunFrames(3);
    player.collector->CollectNow();
    player.RunFrames(1);
    SlvmOne::Detach(*player.player);
}

FUZZ_TARGET(Natives)
{
    RunNatives<UsedPlayer>(data, size);
}

// Values from servers and shared objects.
FUZZ_TARGET(Amf0)
{
    SetTraceSink([](const char*) { return true; });
    MovieMaker movie(8);
    movie.ShowFrame();
    TestPlayer player;
    SlvmOne::Attach(*player.player);
    player.Load(movie.Finish());
    player.RunFrames(1);
    {
        Amf0Serializer reader(player.player, data, size);
        ScriptValue value;
        while (!reader.stream.Failed() && reader.stream.Remaining() > 0) {
            reader.ReadValue(value, false);
            Amf0Serializer writer(player.player);
            writer.WriteValue(value, true);
        }
    }
    SlvmOne::Detach(*player.player);
}
