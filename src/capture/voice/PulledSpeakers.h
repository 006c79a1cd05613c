#pragma once

#include "capture/sound/PlayerSounds.h"
#include "capture/voice/SpeakerProvider.h"
#include "capture/voice/Win32SpeakerManager.h"
#include "tools/testkit/TestPlayer.h"

// A player of incoming sound that nobody hears but the test, which pulls it.
struct PulledSpeakers {
    struct Manager : Win32SpeakerManager {
        using Win32SpeakerManager::Win32SpeakerManager;
        SpeakerProvider* CreateSpeakerProvider(SpeakerSource&) override { return nullptr; }
    };

    PulledSpeakers()
        : manager(player.globals)
    {
        player.globals.speakers = &manager;
        PlayerSounds::Attach(*player.player);
    }
    ~PulledSpeakers()
    {
        PlayerSounds::Detach(*player.player);
        player.globals.speakers = nullptr;
    }

    TestPlayer player;
    Manager manager;
};
