#pragma once

#include "Builtin/Ids.h"
#include "Player/Ids.h"
#include "capture/camera/CameraRegistry.h"
#include "capture/camera/PlatformCameraManager.h"
#include "capture/voice/MicrophoneRegistry.h"
#include "capture/voice/VoiceDevices.h"
#include "media/PlayerMedia.h"
#include "media/stream/NetStreams.h"
#include "rtmp/NetConnections.h"
#include "rtmp/external/ExternalCalls.h"
#include "rtmp/files/FileReferenceService.h"
#include "rtmp/local/LocalConnectionManager.h"
#include "rtmp/shared/SharedObjects.h"
#include "slvm1/SlvmOne.h"
#include "text/TextServices.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/scriptc/Compiler.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"
#include "vmglue/ScriptVmHost.h"
#include "vmlib/NativeBinding.h"

#include <gtest/gtest.h>

// An unseen player for SL3 movies, and what they trace. A program runs when its movie
// starts; with a class name that class is the movie's own.
//
//   MoviePlayer player;
//   EXPECT_EQ(player.Run("trace(1 + 1);"), "2\n");
class MoviePlayer : public TestPlayer {
public:
    explicit MoviePlayer(Make make = MakePlayer<CorePlayer>)
        : TestPlayer(nullptr, nullptr, make)
        , m_surfaces(player)
        , m_voices(globals)
    {
        SlvmOne::Attach(*player);
        PlayerSounds::Attach(new PlayerMedia(*player));
        globals.cameras = &m_cameras;
        CameraRegistry::Attach(*player);
        MicrophoneRegistry::Attach(*player);
        player->text = &s_text;
        NetConnections::Attach(*player);
        NetStreams::Attach(*player);
        FileReferenceService::Attach(*player);
        SharedObjects::Attach(*player);
        LocalConnectionManager::Attach(*player);
        ExternalCalls::Attach(*player);
        services.vmHost = ScriptVmHost::Make(*player);
        s_output.clear();
        SetTraceSink([](const char* line) {
            constexpr std::string_view kTrace = "TRACE: ";
            if (std::string_view(line).starts_with(kTrace))
                s_output += line + kTrace.size();
            return true;
        });
    }
    ~MoviePlayer()
    {
        delete services.vmHost;
        ExternalCalls::Detach(*player);
        LocalConnectionManager::Detach(*player);
        SharedObjects::Detach(*player);
        FileReferenceService::Detach(*player);
        NetStreams::Detach(*player);
        NetConnections::Detach(*player);
        MicrophoneRegistry::Detach(*player);
        CameraRegistry::Detach(*player);
        globals.cameras = nullptr;
        PlayerSounds::Detach(*player);
        SlvmOne::Detach(*player);
        SetTraceSink(nullptr);
    }

    static Bytes Compile(std::span<const ScriptFile> files)
    {
        CompileOptions options;
        for (const EmbeddedAbc* const block : { &kBuiltinAbc, &kPlayerAbc })
            options.imports.emplace_back(block->bytes, block->bytes + block->length);
        const CompileResult result = CompileSL3(files, options);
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
    TestSurfaces m_surfaces;
    PlatformCameraManager m_cameras;
    VoiceDevices m_voices;
    static inline TextServices s_text;
    static inline std::string s_output;
};
