// The tests of the first machine, which belong to this program, too: here each of their movies is a guest, in the
// Loader of a newer movie.

#include "scriptapi/AttachedServices.h"
#include "scriptapi/MoviePlayer.h"
#include "slvm1/ScriptedPlayer.h"

namespace {

constexpr char kHost[] = R"(
    package {
        import zyrel.display.*;
        public class Host extends Sprite {
            public function Host() {
                const loader:Loader = new Loader();
                addChild(loader);
                loader.loadBytes(new Guest());
            }
        }
    }
)";
constexpr char kGuest[] = R"(
    package {
        import zyrel.utils.ByteArray;
        public class Guest extends ByteArray { }
    }
)";

class NewerMovie final : public ScriptedPlayer::Surroundings {
public:
    explicit NewerMovie(TestPlayer& player)
        : m_player(player)
        , m_services(player)
    {
        player.services.vmHost = ScriptVmHost::Make(*player.player);
    }
    ~NewerMovie() override { delete m_player.services.vmHost; }

    ScriptPlayer* Load(const Bytes& movie) override
    {
        static const ScriptFile s_files[] = { { "Guest", kGuest }, { "Host", kHost } };
        static const Bytes s_code = MoviePlayer::Compile(s_files);
        MovieMaker host(15);
        host.Attributes(8);
        const int guest = host.BinaryData(movie);
        host.Abc(s_code).SymbolClass({ { guest, "Guest" }, { 0, "Host" } }).ShowFrame();
        m_player.Load(host.Finish());
        for (int i = 0; i < 10; i++) {
            m_player.RunFrames(1);
            if (ScriptPlayer* const loaded = FindGuest())
                return loaded;
        }
        ADD_FAILURE() << "the guest doesn't come";
        return nullptr;
    }

private:
    // Whose first frame is there and has yet to run.
    ScriptPlayer* FindGuest() const
    {
        for (int i = m_player->clipCount; i-- > 0;) {
            ScriptPlayer* const movie = m_player->clips[i] ? m_player->clips[i]->AsMovie() : nullptr;
            if (movie && !movie->IsSl3() && movie->FramesLoaded() > 0)
                return movie;
        }
        return nullptr;
    }

    TestPlayer& m_player;
    AttachedServices m_services;
};

[[maybe_unused]] const bool s_isSet = [] {
    ScriptedPlayer::surround = [](TestPlayer& player) -> std::unique_ptr<ScriptedPlayer::Surroundings> {
        return std::make_unique<NewerMovie>(player);
    };
    return true;
}();

} // namespace
