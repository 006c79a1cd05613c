#pragma once

#include "slvm1/SlvmOne.h"
#include "text/TextServices.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/scriptc/Compiler.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

#include <memory>
#include <string>

// A player without a window that runs SL1 and SL2 scripts and keeps what they trace.
class ScriptedPlayer : public TestPlayer {
public:
    // What lies around the movies, if they aren't the opened ones themselves. A test program that has one runs the
    // same tests there.
    class Surroundings {
    public:
        virtual ~Surroundings() = default;
        virtual ScriptPlayer* Load(const Bytes& movie) = 0;
    };
    using Surround = std::unique_ptr<Surroundings> (*)(TestPlayer& player);
    static inline Surround surround = nullptr;

    explicit ScriptedPlayer(Make make = MakePlayer<CorePlayer>)
        : TestPlayer(nullptr, nullptr, make)
        , m_surfaces(player)
    {
        SlvmOne::Attach(*player);
        static TextServices s_text;
        player->text = &s_text;
        if (surround)
            m_surroundings = surround(*this);
        s_traces.clear();
        SetTraceSink([](const char* line) {
            constexpr std::string_view kMark = "TRACE: ";
            const std::string_view text(line);
            if (text.starts_with(kMark))
                s_traces += text.substr(kMark.size());
            return true;
        });
    }
    ~ScriptedPlayer()
    {
        SetTraceSink(nullptr);
        m_surroundings = nullptr;
        SlvmOne::Detach(*player);
    }

    static ActionMaker Compile(const std::string& source, int swfVersion)
    {
        const ScriptFile file { "test.sl2", source };
        return Wrap(CompileActions({ &file, 1 }, swfVersion));
    }
    static ActionMaker Wrap(const CompileResult& result)
    {
        EXPECT_TRUE(result.ok) << result.messages;
        ActionMaker actions;
        actions.bytes.assign(result.code.begin(), result.code.end());
        return actions;
    }

    ScriptPlayer* Load(const Bytes& movie, int piece = 0, int level = 0)
    {
        return m_surroundings && level == 0 ? m_surroundings->Load(movie) : TestPlayer::Load(movie, piece, level);
    }

    // What a movie whose first frame has this code traces in so many frames, a line each.
    std::string Run(const ActionMaker& code, int swfVersion = 8, int frames = 1)
    {
        MovieMaker movie(swfVersion);
        movie.Actions(code).ShowFrame();
        Load(movie.Finish());
        RunFrames(frames);
        return TakeTraces();
    }
    std::string Run(const std::string& source, int swfVersion = 8, int frames = 1)
    {
        return Run(Compile(source, swfVersion), swfVersion, frames);
    }

    static std::string TakeTraces() { return std::exchange(s_traces, {}); }

private:
    TestSurfaces m_surfaces;
    std::unique_ptr<Surroundings> m_surroundings;
    static inline std::string s_traces;
};
