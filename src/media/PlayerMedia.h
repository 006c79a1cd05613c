#pragma once

#include "capture/sound/PlayerSounds.h"

// What a player's movies show and let hear.
class PlayerMedia : public PlayerSounds {
public:
    using PlayerSounds::PlayerSounds;

    VideoHooks* CreateVideoDisplay(SObject* node) override;
    void ResetVideoDecoders() override;
};
