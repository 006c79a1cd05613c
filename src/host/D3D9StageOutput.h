#pragma once

#include "memory/ComRef.h"
#include "player/DisplayContext.h"
#include "player/StageOutput.h"
#include "player/StagePlaneHooks.h"

class D3D9StageSurface;
class StageHost;
class WinStageWindow;
struct IDirect3DDevice9;
struct IDirect3DSurface9;
struct IDirect3DSwapChain9;
struct IDirect3DTexture9;

// Shows the stage through Direct3D, which lays it over the films and the 3D content below. These
// show new pictures without anything being painted again.
//
// Without such pictures the rasteriser paints straight into what the window shows. With the first
// one the stage gets a texture with alpha, and holes where the pictures are.
class D3D9StageOutput final : public StageOutput {
public:
    // Null without a device, or when that can't show a stage of this size.
    static D3D9StageOutput* Create(StageHost& host, WinStageWindow& window, int width, int height);
    ~D3D9StageOutput() override;

    BitmapSurface* GetStageSurface() override;
    int GetKind() const override { return 1; }
    bool NeedsResize(int viewWidth, int viewHeight, int targetWidth, int targetHeight) override;
    bool Resize(int viewWidth, int viewHeight, int targetWidth, int targetHeight) override;
    void PresentRect(int x, int y, int width, int height) override;
    void PresentFrame(bool flag) override;
    bool LaysPictures() const override { return m_hasHoles; }
    void PictureChanged(const IntRect& place) override;
    bool HasNewPictures() const override { return m_hasNewPictures; }
    BitmapSurface* CreateSurface(int width, int height, int format, uint32_t flags) override;
    BitmapSurface* CaptureBackBuffer(const IntRect& rect, bool lockable) override; // empty: all of it
    bool GetRendererInfo(CharString& info) override;

protected:
    void GetBackBufferSize(int& width, int& height) override;

private:
    // A picture as the device has it.
    struct PictureTexture {
        ComRef<IDirect3DTexture9> texture;
        const BitmapImage* image = nullptr;
        int version = 0;
        int width = 0;
        int height = 0;
    };
    // In full screen a part of the stage may fill the screen.
    struct Layout {
        IntRect source;
        IntRect destination;
        IntRect bars[2];
        int barCount;

        bool IsMoved() const { return !(source == destination); }
        IntRect OnScreen(const IntRect& rect) const; // of the stage
    };

    D3D9StageOutput(StageHost& host, WinStageWindow& window);

    bool InitDevice();
    bool MakeBackBuffer(int width, int height);
    bool HasPictures() const;
    bool Upload(PictureTexture& slot, const StagePicture& picture);
    void Compose(const Layout& layout, const IntRect& area);
    void DrawTexture(IDirect3DTexture9* texture, const IntRect& place, const IntRect& part, const IntPoint& size);

    StageHost& m_stageHost;
    WinStageWindow& m_window;
    const bool m_madeFullScreen;
    ComRef<IDirect3DDevice9> m_device;
    ComRef<IDirect3DSwapChain9> m_swapChain;
    ComRef<IDirect3DSurface9> m_backBuffer;
    IntPoint m_size; // of the back buffer
    D3D9StageSurface* m_surface = nullptr;
    bool m_hasHoles = false;
    bool m_hasNewPictures = false;
    PictureTexture m_textures[StagePlaneHooks::kMaxPictures];
    DirtyRectList m_changes; // of the stage, since the last frame
};
