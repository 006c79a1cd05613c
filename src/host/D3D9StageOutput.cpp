#include "host/D3D9StageOutput.h"

#include "display/StageCaptureListener.h"
#include "host/GdiBitmapSurface.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "host/WinStageWindow.h"
#include "memory/CharString.h"
#include "raster/BitmapImage.h"
#include "raster/SurfaceHooks.h"

#include "d3d9.h"

#include <cmath>
#include <cstring>
#include <utility>

// The pixels of a texture, or of the back buffer.
class D3D9StageSurface final : public BitmapSurface {
public:
    D3D9StageSurface(D3D9StageOutput& output, int width, int height, int format)
        : BitmapSurface(output.GetPlayer(), output.GetHost(), width, height, format, GdiBitmapSurface::kStage)
    {
    }

    bool MakeTexture(IDirect3DDevice9& device)
    {
        const D3DFORMAT format = GetFormat() == kSurfaceArgb32 ? D3DFMT_A8R8G8B8 : D3DFMT_X8R8G8B8;
        return device.CreateTexture(
                   UINT(GetWidth()), UINT(GetHeight()), 1, 0, format, D3DPOOL_MANAGED, m_texture.Receive(), nullptr)
            == D3D_OK
            && m_texture->GetSurfaceLevel(0, m_pixels.Receive()) == D3D_OK;
    }
    void Use(IDirect3DSurface9* backBuffer) { m_pixels.Share(backBuffer); }

    IDirect3DTexture9* Texture() const { return m_texture.Get(); } // null: the back buffer's
    IDirect3DSurface9* Pixels() const { return m_pixels.Get(); }
    bool IsValid() const override { return bool(m_pixels); }

protected:
    bool MapBits() override
    {
        D3DLOCKED_RECT locked;
        if (m_pixels->LockRect(&locked, nullptr, 0) != D3D_OK)
            return false;
        m_bits = static_cast<uint8_t*>(locked.pBits);
        m_rowBytes = locked.Pitch;
        return true;
    }
    void FlushBits(int) override { m_pixels->UnlockRect(); }

private:
    ComRef<IDirect3DTexture9> m_texture;
    ComRef<IDirect3DSurface9> m_pixels;
};

// ---- Life

D3D9StageOutput::D3D9StageOutput(StageHost& host, WinStageWindow& window)
    : StageOutput(&host.Player(), &host)
    , m_stageHost(host)
    , m_window(window)
    , m_madeFullScreen(host.IsFullScreen())
{
}

D3D9StageOutput::~D3D9StageOutput()
{
    delete m_surface;
}

D3D9StageOutput* D3D9StageOutput::Create(StageHost& host, WinStageWindow& window, int width, int height)
{
    auto* const output = new D3D9StageOutput(host, window);
    int targetWidth = width, targetHeight = height;
    if (host.IsFullScreen())
        host.GetStageScreenSize(targetWidth, targetHeight);
    if (output->InitDevice() && output->Resize(width, height, targetWidth, targetHeight))
        return output;
    delete output;
    return nullptr;
}

static IDirect3D9* CreateDirect3D9()
{
    const HMODULE library = LoadLibraryW(u"d3d9.dll");
    const auto create
        = library ? reinterpret_cast<Direct3DCreate9Call>(GetProcAddress(library, "Direct3DCreate9")) : nullptr;
    return create ? create(D3D_SDK_VERSION) : nullptr;
}

bool D3D9StageOutput::InitDevice()
{
    constexpr DWORD kFlags = D3DCREATE_HARDWARE_VERTEXPROCESSING | D3DCREATE_MULTITHREADED | D3DCREATE_FPU_PRESERVE;
    constexpr UINT kSmallest = 16; // the window has a swap chain of its own
    ComRef<IDirect3D9> direct3D;
    direct3D.Reset(CreateDirect3D9());
    D3DPRESENT_PARAMETERS parameters
        = { kSmallest, kSmallest, D3DFMT_X8R8G8B8, 1, D3DSWAPEFFECT_COPY, m_window.Handle(), TRUE, 0 };
    return direct3D
        && direct3D->CreateDevice(
               D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, m_window.Handle(), kFlags, &parameters, m_device.Receive())
        == D3D_OK;
}

// ---- Size

bool D3D9StageOutput::HasPictures() const
{
    StagePicture pictures[StagePlaneHooks::kMaxPictures];
    return ListStagePictures(m_stageHost.Display(), pictures) > 0;
}

bool D3D9StageOutput::NeedsResize(int viewWidth, int viewHeight, int targetWidth, int targetHeight)
{
    return m_size != IntPoint { targetWidth, targetHeight } || (!m_hasHoles && HasPictures())
        || StageOutput::NeedsResize(viewWidth, viewHeight, targetWidth, targetHeight);
}

bool D3D9StageOutput::MakeBackBuffer(int width, int height)
{
    D3DPRESENT_PARAMETERS parameters = { UINT(width), UINT(height), D3DFMT_X8R8G8B8, 1, D3DSWAPEFFECT_COPY,
        m_window.Handle(), TRUE, D3DPRESENTFLAG_LOCKABLE_BACKBUFFER };
    m_size = {};
    if (m_device->CreateAdditionalSwapChain(&parameters, m_swapChain.Receive()) != D3D_OK
        || m_swapChain->GetBackBuffer(0, D3DBACKBUFFER_TYPE_MONO, m_backBuffer.Receive()) != D3D_OK)
        return false;
    m_size = { width, height };
    return true;
}

bool D3D9StageOutput::Resize(int viewWidth, int viewHeight, int targetWidth, int targetHeight)
{
    if (m_madeFullScreen && !m_stageHost.IsFullScreen())
        return false;
    delete std::exchange(m_surface, nullptr);
    m_hasHoles = m_hasHoles || HasPictures();
    const IntPoint target = { targetWidth, targetHeight };
    if (m_size != target && !MakeBackBuffer(targetWidth, targetHeight))
        return false;
    m_surface = new D3D9StageSurface(*this, viewWidth, viewHeight, m_hasHoles ? kSurfaceArgb32 : kSurfaceRgb32);
    if (!m_hasHoles && target == IntPoint { viewWidth, viewHeight })
        m_surface->Use(m_backBuffer.Get());
    else if (!m_surface->MakeTexture(*m_device.Get()))
        delete std::exchange(m_surface, nullptr);
    return m_surface != nullptr;
}

void D3D9StageOutput::GetBackBufferSize(int& width, int& height)
{
    width = m_size.x;
    height = m_size.y;
}

BitmapSurface* D3D9StageOutput::GetStageSurface()
{
    return m_surface;
}

// ---- A frame

void D3D9StageOutput::PresentRect(int x, int y, int width, int height)
{
    m_changes.Add({ x, x + width, y, y + height });
}

void D3D9StageOutput::PictureChanged(const IntRect& place)
{
    IntRect visible = place;
    visible.IntersectWith({ 0, m_surface->GetWidth(), 0, m_surface->GetHeight() });
    if (visible.Width() > 0 && visible.Height() > 0)
        m_changes.Add(visible);
    m_hasNewPictures = true;
}

IntRect D3D9StageOutput::Layout::OnScreen(const IntRect& rect) const
{
    if (!IsMoved())
        return rect;
    const float scaleX = float(destination.Width()) / float(source.Width());
    const float scaleY = float(destination.Height()) / float(source.Height());
    const auto x = [&](int place) { return destination.xmin + int(std::lround(float(place - source.xmin) * scaleX)); };
    const auto y = [&](int place) { return destination.ymin + int(std::lround(float(place - source.ymin) * scaleY)); };
    return { x(rect.xmin), x(rect.xmax), y(rect.ymin), y(rect.ymax) };
}

static RECT ToRECT(const IntRect& rect)
{
    return { rect.xmin, rect.ymin, rect.xmax, rect.ymax };
}

void D3D9StageOutput::PresentFrame(bool)
{
    const DirtyRectList changes = std::exchange(m_changes, {});
    m_hasNewPictures = false;
    if (!m_surface || changes.Count() == 0)
        return;
    Layout layout;
    layout.barCount = ComputePresentRects(layout.source, layout.destination, layout.bars);
    m_device->BeginScene();
    m_device->SetRenderTarget(0, m_backBuffer.Get());
    for (int i = 0; i < layout.barCount; i++) {
        const RECT bar = ToRECT(layout.bars[i]);
        m_device->ColorFill(m_backBuffer.Get(), &bar, 0xff000000 | m_stageHost.Display().backgroundColor);
    }
    // What is stretched smoothly also changes the pixels around it.
    const bool isWhole = layout.IsMoved();
    const int count = isWhole ? 1 : changes.Count();
    for (int i = 0; i < count; i++)
        Compose(layout, isWhole ? layout.source : changes.Get(i));
    m_device->EndScene();

    // In one piece: else people see the changes one after the other.
    IntRect shown = isWhole ? IntRect { 0, m_size.x, 0, m_size.y } : changes.Get(0);
    for (int i = 1; i < count; i++)
        shown.UnionWith(changes.Get(i));
    const RECT area = ToRECT(shown);
    auto* const listener = GetPlayer()->stageCaptureListener;
    if (listener)
        listener->BeforePresent(*m_surface, shown, 1);
    m_swapChain->Present(&area, &area, nullptr, nullptr, 0);
    if (listener)
        listener->AfterPresent(*m_surface, shown, 1);
}

// Makes a part of the window anew: the stage, and what lies below it.
void D3D9StageOutput::Compose(const Layout& layout, const IntRect& area)
{
    if (!m_surface->Texture())
        return;
    const RECT from = ToRECT(area), to = ToRECT(layout.OnScreen(area));
    if (!m_hasHoles) {
        m_device->StretchRect(m_surface->Pixels(), &from, m_backBuffer.Get(), &to, D3DTEXF_LINEAR);
        return;
    }
    m_device->SetScissorRect(&to);
    m_device->SetRenderState(D3DRS_SCISSORTESTENABLE, TRUE);
    m_device->SetRenderState(D3DRS_ALPHABLENDENABLE, FALSE);
    m_device->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    m_device->SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1);
    m_device->ColorFill(m_backBuffer.Get(), &to, 0xff000000);
    StagePicture pictures[StagePlaneHooks::kMaxPictures];
    const int count = ListStagePictures(m_stageHost.Display(), pictures);
    for (int i = 0; i < count; i++) {
        const IntPoint size = { pictures[i].image->width, pictures[i].image->height };
        if (Upload(m_textures[i], pictures[i]))
            DrawTexture(
                m_textures[i].texture.Get(), layout.OnScreen(pictures[i].place), { 0, size.x, 0, size.y }, size);
    }
    m_device->SetRenderState(D3DRS_SRCBLEND, D3DBLEND_ONE);
    m_device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_INVSRCALPHA);
    m_device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    DrawTexture(
        m_surface->Texture(), layout.destination, layout.source, { m_surface->GetWidth(), m_surface->GetHeight() });
    m_device->SetTexture(0, nullptr);
}

// Only what the device doesn't have yet.
bool D3D9StageOutput::Upload(PictureTexture& slot, const StagePicture& picture)
{
    BitmapImage& image = *picture.image;
    if (slot.texture && slot.image == &image && slot.version == picture.version)
        return true;
    slot.image = nullptr;
    if (!slot.texture || slot.width != image.width || slot.height != image.height) {
        if (m_device->CreateTexture(UINT(image.width), UINT(image.height), 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_MANAGED,
                slot.texture.Receive(), nullptr)
            != D3D_OK)
            return false;
        slot.width = image.width;
        slot.height = image.height;
    }
    ComRef<IDirect3DSurface9> level;
    D3DLOCKED_RECT locked;
    if (slot.texture->GetSurfaceLevel(0, level.Receive()) != D3D_OK || level->LockRect(&locked, nullptr, 0) != D3D_OK)
        return false;
    const uint8_t* const pixels = image.AcquireBits();
    for (int y = 0; pixels && y < image.height; y++)
        memcpy(static_cast<uint8_t*>(locked.pBits) + ptrdiff_t(y) * locked.Pitch,
            pixels + ptrdiff_t(y) * image.rowBytes, size_t(image.width) * 4);
    image.ReleaseBits();
    level->UnlockRect();
    slot.image = &image;
    slot.version = picture.version;
    return pixels;
}

// The part counts pixels of the texture.
void D3D9StageOutput::DrawTexture(
    IDirect3DTexture9* texture, const IntRect& place, const IntRect& part, const IntPoint& size)
{
    struct Vertex {
        float x, y, z, w, u, v;
    };
    // The centres of pixels lie at whole numbers.
    const auto left = float(place.xmin) - 0.5f, right = float(place.xmax) - 0.5f;
    const auto top = float(place.ymin) - 0.5f, bottom = float(place.ymax) - 0.5f;
    const float u0 = float(part.xmin) / float(size.x), u1 = float(part.xmax) / float(size.x);
    const float v0 = float(part.ymin) / float(size.y), v1 = float(part.ymax) / float(size.y);
    const Vertex corners[] = { { left, top, 0, 1, u0, v0 }, { right, top, 0, 1, u1, v0 },
        { left, bottom, 0, 1, u0, v1 }, { right, bottom, 0, 1, u1, v1 } };
    m_device->SetTexture(0, texture);
    m_device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof corners[0]);
}

// ---- Others

BitmapSurface* D3D9StageOutput::CreateSurface(int width, int height, int format, uint32_t flags)
{
    return m_window.CreateSurface(width, height, format, flags);
}

BitmapSurface* D3D9StageOutput::CaptureBackBuffer(const IntRect& rect, bool)
{
    const IntRect area = rect.IsEmpty() ? IntRect { 0, m_size.x, 0, m_size.y } : rect;
    BitmapSurface* const copy
        = m_window.CreateSurface(area.Width(), area.Height(), kSurfaceRgb32, GdiBitmapSurface::kForGdi);
    D3DLOCKED_RECT locked;
    if (!copy || !m_backBuffer || m_backBuffer->LockRect(&locked, nullptr, 0) != D3D_OK) {
        delete copy;
        return nullptr;
    }
    if (copy->Lock()) {
        for (int y = 0; y < area.Height(); y++)
            memcpy(copy->GetLockedBits() + ptrdiff_t(y) * copy->GetRowBytes(),
                static_cast<const uint8_t*>(locked.pBits) + ptrdiff_t(area.ymin + y) * locked.Pitch
                    + ptrdiff_t(area.xmin) * 4,
                size_t(area.Width()) * 4);
        copy->Unlock();
    }
    m_backBuffer->UnlockRect();
    return copy;
}

bool D3D9StageOutput::GetRendererInfo(CharString& info)
{
    ComRef<IDirect3D9> direct3D;
    direct3D.Reset(CreateDirect3D9());
    D3DADAPTER_IDENTIFIER9 adapter = {};
    if (!direct3D || direct3D->GetAdapterIdentifier(D3DADAPTER_DEFAULT, 0, &adapter) != D3D_OK)
        return false;
    CharString name;
    name.Assign(adapter.Description, sizeof adapter.Description);
    name.TrimRight();
    info.Format("Direct3D9,%s,%x:%x", name.Text(), adapter.DriverVersionHighPart, adapter.DriverVersionLowPart);
    return true;
}
