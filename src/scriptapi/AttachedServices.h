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
#include "tools/testkit/TestPlayer.h"

// What natives reach outside of the player: sounds, devices, connections, files. It goes before the player does.
class AttachedServices {
public:
    explicit AttachedServices(TestPlayer& player)
        : m_player(*player.player)
        , m_globals(player.globals)
        , m_voices(player.globals)
    {
        PlayerSounds::Attach(new PlayerMedia(m_player));
        m_globals.cameras = &m_cameras;
        CameraRegistry::Attach(m_player);
        MicrophoneRegistry::Attach(m_player);
        NetConnections::Attach(m_player);
        NetStreams::Attach(m_player);
        FileReferenceService::Attach(m_player);
        SharedObjects::Attach(m_player);
        LocalConnectionManager::Attach(m_player);
        ExternalCalls::Attach(m_player);
    }
    ~AttachedServices()
    {
        ExternalCalls::Detach(m_player);
        LocalConnectionManager::Detach(m_player);
        SharedObjects::Detach(m_player);
        FileReferenceService::Detach(m_player);
        NetStreams::Detach(m_player);
        NetConnections::Detach(m_player);
        MicrophoneRegistry::Detach(m_player);
        CameraRegistry::Detach(m_player);
        m_globals.cameras = nullptr;
        PlayerSounds::Detach(m_player);
    }
    AttachedServices(const AttachedServices&) = delete;
    AttachedServices& operator=(const AttachedServices&) = delete;

private:
    CorePlayer& m_player;
    CoreGlobals& m_globals;
    PlatformCameraManager m_cameras;
    VoiceDevices m_voices;
};
