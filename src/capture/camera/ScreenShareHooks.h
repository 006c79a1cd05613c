#pragma once

class CameraDevice;
class CameraManager;
class CorePlayer;
class VideoEncoder;

// What cameras need of screen sharing; rirur/ implements it. In the base nobody shares, and
// "Screen" and "Stage" are no cameras.
class ScreenShareHooks {
public:
    virtual ~ScreenShareHooks() = default;

    // The source behind "Screen" and "Stage"; it owns the device. Null: none.
    virtual CameraManager* CreateScreenSource(CameraDevice* device) { return nullptr; }
    // For codec 4. Null: there is none, and another codec is used.
    virtual VideoEncoder* CreateVp6Encoder(CorePlayer* player, CameraDevice* device) { return nullptr; }
    // The screen source is to show the player's own window.
    virtual void SelectPlayerWindow() { }
};
