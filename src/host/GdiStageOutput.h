#pragma once

#include "player/StageOutput.h"

class GdiBitmapSurface;
class StageHost;
class WinStageWindow;

// Shows the stage without a graphics card: the rasteriser paints into a bitmap in memory,
// and changed rectangles are copied to the window.
//
// In full screen with a source rectangle the whole picture is stretched once a frame, with
// bars of the background's colour around it.
class GdiStageOutput : public StageOutput {
public:
    // Null when there is no memory for the picture.
    static GdiStageOutput* Create(StageHost& host, WinStageWindow& window, int width, int height, bool transparent);
    ~GdiStageOutput() override;

    BitmapSurface* GetStageSurface() override;
    bool NeedsResize(int viewWidth, int viewHeight, int targetWidth, int targetHeight) override;
    bool Resize(int viewWidth, int viewHeight, int targetWidth, int targetHeight) override;
    void PresentRect(int x, int y, int width, int height) override;
    void PresentFrame(bool flag) override;
    BitmapSurface* CreateSurface(int width, int height, int format, uint32_t flags) override;
    bool GetRendererInfo(CharString& info) override;

private:
    GdiStageOutput(StageHost& host, WinStageWindow& window, int format);

    GdiBitmapSurface* MakeSurface(int width, int height);
    bool IsNowFullScreen() const; // and was made for a window
    bool IsStretched() const;
    void UpdateLayered(void* window, void* source); // HWND, HDC
    void EndPicture();

    StageHost& m_stageHost;
    WinStageWindow& m_window;
    const int m_format;
    const bool m_madeFullScreen;
    GdiBitmapSurface* m_surface = nullptr;
    bool m_isInPicture = false; // holds the window's device context from its first rectangle on
};
