#pragma once

#include "scriptapi/CompiledScripts.h"
#include "scriptapi/EquippedPlayer.h"
#include "tools/moviemaker/MovieMaker.h"

#include <gtest/gtest.h>

// An unseen player for SL3 movies, and what they trace. A program runs when its movie
// starts; with a class name that class is the movie's own.
//
//   MoviePlayer player;
//   EXPECT_EQ(player.Run("trace(1 + 1);"), "2\n");
class MoviePlayer : public EquippedPlayer {
public:
    explicit MoviePlayer(Make make = MakePlayer<CorePlayer>)
        : EquippedPlayer(make)
    {
        s_output.clear();
        SetTraceSink([](const char* line) {
            constexpr std::string_view kTrace = "TRACE: ";
            if (std::string_view(line).starts_with(kTrace))
                s_output += line + kTrace.size();
            return true;
        });
    }

    static Bytes Compile(std::span<const ScriptFile> files)
    {
        const CompileResult result = CompileForPlayer(files);
        EXPECT_TRUE(result.ok) << result.messages;
        return result.code;
    }
    static Bytes Compile(const char* text)
    {
        const ScriptFile files[] = { { "test", text } };
        return Compile(files);
    }

    // Plays a movie of one frame with this code, for so many frames of time.
    std::string Run(const Bytes& code, const char* className = nullptr, int frames = 3, int swfVersion = 15)
    {
        MovieMaker movie(swfVersion);
        movie.Attributes(8).Abc(code);
        if (className)
            movie.SymbolClass({ { 0, className } });
        movie.ShowFrame();
        return Play(movie, frames);
    }
    std::string Run(const char* text, const char* className = nullptr, int frames = 3)
    {
        return Run(Compile(text), className, frames);
    }
    std::string Play(MovieMaker& movie, int frames = 3)
    {
        Load(movie.Finish());
        RunFrames(frames);
        return TakeOutput();
    }
    static std::string TakeOutput() { return std::exchange(s_output, std::string()); }

private:
    static inline std::string s_output;
};
