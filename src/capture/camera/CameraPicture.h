#pragma once

#include "display/VideoHooks.h"
#include "memory/FixedSizeHeap.h"

#include <memory>

class AVDecoderAdapter;
class CameraInstance;
class CorePlayer;
class StreamPicture;
class TCMessage;

// The newest frame of a camera, for the nodes that show it. While the user doesn't allow the camera to its
// scripts there is none, though others may use the device. Counted; main thread.
class CameraPicture final : public VideoHooks, public FixedObject {
public:
    CameraPicture(CorePlayer& player, const CameraInstance* camera);

    void ForgetCamera() { m_camera = nullptr; } // the last frame stays, in the image where it was drawn
    bool HasCamera() const { return m_camera != nullptr; }
    bool IsAllowed() const;

    // With loopback one sees what an encoder made of it; the first message is a key frame.
    void ShowEncoded(const TCMessage& message);
    void ShowFrames(); // as the camera gives them
    bool IsEncoded() const { return m_encoded != nullptr; }

    void AddRef() override { m_references++; }
    void Release() override;
    bool UpdateBitmap(BitmapImage* image) override;

private:
    ~CameraPicture() override;

    CorePlayer& m_player;
    const CameraInstance* m_camera;
    int m_references = 1;
    std::unique_ptr<AVDecoderAdapter> m_decoder;
    StreamPicture* m_encoded = nullptr;
};
