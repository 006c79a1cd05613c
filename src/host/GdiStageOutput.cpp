#include "host/GdiStageOutput.h"

#include "display/StageCaptureListener.h"
#include "host/GdiBitmapSurface.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "host/WinStageWindow.h"
#include "memory/CharString.h"
#include "player/DisplayContext.h"
#include "player/PlayerView.h"
#include "raster/SurfaceHooks.h"
#include "runtime/PlayerTrace.h"

#include <utility>

GdiStageOutput::GdiStageOutput(StageHost& host, WinStageWindow& window, int format)
    : StageOutput(&host.Player(), &host)
    , m_stageHost(host)
    , m_window(window)
    , m_format(format)
    , m_madeFullScreen(host.IsFullScreen())
{
}

GdiStageOutput::~GdiStageOutput()
{
    EndPicture();
    delete m_surface;
}

GdiStageOutput* GdiStageOutput::Create(StageHost& host, WinStageWindow& window, int width, int height, bool transparent)
{
    auto* output = new GdiStageOutput(host, window, transparent ? kSurfaceArgb32 : kSurfaceRgb32);
    output->m_surface = output->MakeSurface(width, height);
    if (output->m_surface)
        return output;
    delete output;
    return nullptr;
}

GdiBitmapSurface* GdiStageOutput::MakeSurface(int width, int height)
{
    constexpr uint32_t kFlags = GdiBitmapSurface::kStage | GdiBitmapSurface::kForGdi;
    auto* surface = new GdiBitmapSurface(GetPlayer(), GetHost(), width, height, m_format, kFlags);
    if (surface->MapPixels(true))
        return surface;
    delete surface;
    return nullptr;
}

BitmapSurface* GdiStageOutput::GetStageSurface()
{
    return m_surface;
}

// ---- Size

bool GdiStageOutput::IsNowFullScreen() const
{
    return !m_madeFullScreen && m_stageHost.IsFullScreen();
}

bool GdiStageOutput::NeedsResize(int viewWidth, int viewHeight, int targetWidth, int targetHeight)
{
    return IsNowFullScreen() || StageOutput::NeedsResize(viewWidth, viewHeight, targetWidth, targetHeight);
}

bool GdiStageOutput::Resize(int viewWidth, int viewHeight, int, int)
{
    if (IsNowFullScreen())
        return false;
    if (m_surface && m_surface->Resize(viewWidth, viewHeight, true))
        return true;
    delete std::exchange(m_surface, nullptr);
    m_surface = MakeSurface(viewWidth, viewHeight);
    return m_surface != nullptr;
}

// ---- Showing

bool GdiStageOutput::IsStretched() const
{
    return m_stageHost.IsFullScreen() && !GetPlayer()->wishes.fullScreenRect.IsEmpty();
}

void GdiStageOutput::PresentRect(int x, int y, int width, int height)
{
    if (IsStretched())
        return; // PresentFrame shows all of it
    if (!m_surface || !m_surface->Section()) {
        TraceAssert();
        return;
    }
    const HWND window = m_window.Handle();
    const HDC target = m_window.AcquireDC();
    const HDC source = CreateCompatibleDC(target);
    const IntRect shown = { x, x + width, y, y + height };
    auto* listener = GetPlayer()->stageCaptureListener;
    if (listener)
        listener->BeforePresent(*m_surface, shown, 1);
    const HGDIOBJ old = SelectObject(source, m_surface->Section());
    if (GetWindowLongPtrW(window, GWL_EXSTYLE) & WS_EX_LAYERED)
        UpdateLayered(window, source);
    else
        BitBlt(target, x, y, width, height, source, x, y, SRCCOPY);
    if (listener)
        listener->AfterPresent(*m_surface, shown, 1);
    SelectObject(source, old);
    DeleteDC(source);
    if (std::exchange(m_isInPicture, true))
        m_window.ReleaseDC();
}

// All that a frame changed appears at once.
void GdiStageOutput::EndPicture()
{
    if (std::exchange(m_isInPicture, false))
        m_window.ReleaseDC();
}

// A layered window takes its whole picture at once.
void GdiStageOutput::UpdateLayered(void* windowHandle, void* source)
{
    const HWND window = static_cast<HWND>(windowHandle);
    RECT bounds;
    if (IsIconic(window))
        return; // it would get the size of its icon
    if (!GetWindowRect(window, &bounds)) {
        TraceAssert();
        return;
    }
    const POINT position = { bounds.left, bounds.top };
    const SIZE size = { bounds.right - bounds.left, bounds.bottom - bounds.top };
    const POINT origin = { 0, 0 };
    const BLENDFUNCTION blend = { AC_SRC_OVER, 0, 255, AC_SRC_ALPHA };
    UpdateLayeredWindow(window, nullptr, &position, &size, static_cast<HDC>(source), &origin, 0, &blend, ULW_ALPHA);
}

static COLORREF ToColorRef(uint32_t rgb)
{
    return RGB(BYTE(rgb >> 16), BYTE(rgb >> 8), BYTE(rgb));
}

void GdiStageOutput::PresentFrame(bool)
{
    EndPicture();
    if (!IsStretched() || !m_surface || !m_surface->Section())
        return;
    IntRect source, destination, bars[2];
    const int barCount = ComputePresentRects(source, destination, bars);
    const HDC target = m_window.AcquireDC();
    const HDC picture = CreateCompatibleDC(target);
    const HGDIOBJ old = SelectObject(picture, m_surface->Section());
    const int mode = SetStretchBltMode(target, COLORONCOLOR);
    StretchBlt(target, destination.xmin, destination.ymin, destination.Width(), destination.Height(), picture,
        source.xmin, source.ymin, source.Width(), source.Height(), SRCCOPY);
    SetStretchBltMode(target, mode);
    SelectObject(picture, old);
    DeleteDC(picture);

    const HBRUSH brush = CreateSolidBrush(ToColorRef(m_stageHost.Display().backgroundColor));
    for (int i = 0; i < barCount; i++) {
        const RECT bar = { bars[i].xmin, bars[i].ymin, bars[i].xmax, bars[i].ymax };
        FillRect(target, &bar, brush);
    }
    DeleteObject(brush);
    m_window.ReleaseDC();
    if (auto* listener = GetPlayer()->stageCaptureListener)
        listener->AfterPresent(*m_surface, source, 1);
}

// ---- Others

BitmapSurface* GdiStageOutput::CreateSurface(int width, int height, int format, uint32_t flags)
{
    return m_window.CreateSurface(width, height, format, flags);
}

bool GdiStageOutput::GetRendererInfo(CharString& info)
{
    constexpr int kMaxName = 128;
    DISPLAY_DEVICEA device = {};
    device.cb = sizeof device;
    if (!EnumDisplayDevicesA(nullptr, 0, &device, 0))
        return false;
    CharString name;
    name.Assign(device.DeviceString, kMaxName);
    name.TrimRight();
    info.Format("GDI,%s,", name.Text());
    return true;
}
