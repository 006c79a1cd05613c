#include "host/runtime/PlayerTrace.h"
#include "player/ToyInterpreter.h"
#include "tools/moviemaker/TagWriter.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/TestPlayer.h"

#include <random>

// The first byte says how the movie comes: 0 whole, else in pieces of up to so many
// bytes. With a second byte of 0 the rest is a whole file; otherwise it is the SWF
// version, and the rest an unpacked movie behind its first 8 bytes, which are made to
// fit.
FUZZ_TARGET(Movie)
{
    static const bool quiet = [] {
        SetTraceSink([](const char*) { return true; });
        return true;
    }();
    if (!quiet || size < 3)
        return;
    Bytes movie;
    if (data[1])
        movie = TagWriter().Data({ 'F', 'W', 'S', data[1] }).U32(uint32_t(size) + 6).bytes;
    movie.insert(movie.end(), data + 2, data + size);

    ToyInterpreter scripts;
    scripts.actionsLeft = 5000;
    VmHostHooks secondMachine;
    TestPlayer player(&scripts, &secondMachine);
    scripts.player = player.player;
    ScriptPlayer* root = player->OpenLayer(0);
    root->url = "http://test/movie";
    root->OnOpen();
    root->SetTotalLength(int64_t(movie.size()));
    std::minstd_rand random(data[0]);
    for (size_t done = 0; done < movie.size();) {
        const size_t piece = data[0] ? 1 + random() % data[0] : movie.size();
        const size_t length = std::min(piece, movie.size() - done);
        root->PushData(movie.data() + done, int(length), done == 0);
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
