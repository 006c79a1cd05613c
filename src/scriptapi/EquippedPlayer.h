#pragma once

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
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"
#include "vmglue/ScriptVmHost.h"

// An unseen player with both script machines and all that their natives reach: sounds, devices, connections, files.
class EquippedPlayer : public TestPlayer {
public:
    explicit EquippedPlayer(Make make = MakePlayer<CorePlayer>)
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
    }
    ~EquippedPlayer()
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
        SetTraceSink(nullptr); // whoever has one needs it up to here
    }

private:
    TestSurfaces m_surfaces;
    PlatformCameraManager m_cameras;
    VoiceDevices m_voices;
    static inline TextServices s_text;
};
