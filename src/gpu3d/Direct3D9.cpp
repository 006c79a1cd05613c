#include "gpu3d/Direct3D9.h"

#include "memory/ComRef.h"
#include "memory/FixedSizeHeap.h"
#include "platform/kernel/Resources.h"
#include "raster/pixels/ArgbSpans.h"

#include "ComObject.h"
#include "d3d9.h"
#include "winuser.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

constexpr int kLargestSide = 8192;

// Nobody asks these objects for other interfaces.
template <class Interface> class PictureObject : public FixedObject, public ComObject<Interface, IID_IUnknown> {
};

// ---- pictures

// Words of 32 bits, which GDI can draw from.
class Surface final : public PictureObject<IDirect3DSurface9> {
public:
    Surface(int newWidth, int newHeight, D3DFORMAT newFormat)
        : width(newWidth)
        , height(newHeight)
        , format(newFormat)
    {
        BITMAPINFO info = {};
        info.bmiHeader.biSize = sizeof info.bmiHeader;
        info.bmiHeader.biWidth = width;
        info.bmiHeader.biHeight = -height;
        info.bmiHeader.biPlanes = 1;
        info.bmiHeader.biBitCount = 32;
        void* bits = nullptr;
        section = CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &bits, nullptr, 0);
        m_pixels = static_cast<uint32_t*>(bits);
    }
    HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD) override
    {
        *locked = { width * 4, rect ? Row(rect->top) + rect->left : m_pixels };
        return D3D_OK;
    }
    HRESULT UnlockRect() override { return D3D_OK; }

    uint32_t* Row(int y) const { return m_pixels + ptrdiff_t(y) * width; }
    RECT Whole() const { return { 0, 0, width, height }; }

    const int width;
    const int height;
    const D3DFORMAT format;
    HBITMAP section; // null: there was no memory

private:
    ~Surface() override
    {
        if (section)
            DeleteObject(section);
    }

    uint32_t* m_pixels;
};

HRESULT MakeSurface(UINT width, UINT height, D3DFORMAT format, ComRef<Surface>& out)
{
    if (width - 1 >= UINT(kLargestSide) || height - 1 >= UINT(kLargestSide)
        || (format != D3DFMT_A8R8G8B8 && format != D3DFMT_X8R8G8B8))
        return D3DERR_INVALIDCALL;
    out.Reset(new Surface(int(width), int(height), format));
    return out->section ? D3D_OK : E_OUTOFMEMORY;
}

HRESULT HandOut(const ComRef<Surface>& surface, bool isAsked, IDirect3DSurface9** out)
{
    *out = isAsked ? surface.Get() : nullptr;
    if (!isAsked)
        return D3DERR_INVALIDCALL;
    surface->AddRef();
    return D3D_OK;
}

class Texture final : public PictureObject<IDirect3DTexture9> {
public:
    HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** out) override { return HandOut(surface, level == 0, out); }

    ComRef<Surface> surface;
};

RECT Intersect(const RECT& a, const RECT& b)
{
    return { std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom) };
}

struct FloatRect {
    float left, top, right, bottom;
};

// Weighs two pixels; the share of the second one has 256 parts.
uint32_t Mix(uint32_t a, uint32_t b, uint32_t share)
{
    constexpr uint32_t kLanes = 0xff00ff;
    const uint32_t low = (a & kLanes) * (256 - share) + (b & kLanes) * share;
    const uint32_t high = (a >> 8 & kLanes) * (256 - share) + (b >> 8 & kLanes) * share;
    return (low >> 8 & kLanes) | (high & ~kLanes);
}

// Reads a part of a picture in another size.
class StretchedPicture {
public:
    StretchedPicture(const Surface& picture, const FloatRect& part, const RECT& to, bool isSmooth)
        : m_picture(picture)
        , m_part(part)
        , m_to(to)
        , m_isSmooth(isSmooth)
        , m_rowStep((part.bottom - part.top) / float(to.bottom - to.top))
        , m_isPlain(part.right - part.left == float(to.right - to.left)
              && part.bottom - part.top == float(to.bottom - to.top) && part.left == std::floor(part.left)
              && part.top == std::floor(part.top))
    {
    }

    // The pixels for a row of the target, from a column on. They stay until the next call.
    const uint32_t* Row(int y, int left, int count)
    {
        if (m_isPlain)
            return m_picture.Row(y - m_to.top + int(m_part.top)) + left - m_to.left + int(m_part.left);
        if (m_columns.empty())
            PlaceColumns(left, count);
        const Place row = PlaceOf(m_part.top, m_rowStep, y - m_to.top, m_picture.height);
        const uint32_t* const first = m_picture.Row(row.first);
        const uint32_t* const second = m_picture.Row(row.second);
        for (int x = m_columns.front().first; x <= m_columns.back().second; x++)
            m_mixed[size_t(x)] = Mix(first[x], second[x], row.share);
        for (int i = 0; i < count; i++) {
            const Place& column = m_columns[size_t(i)];
            m_row[size_t(i)] = Mix(m_mixed[size_t(column.first)], m_mixed[size_t(column.second)], column.share);
        }
        return m_row.data();
    }

private:
    // Between two neighbours.
    struct Place {
        int first, second;
        uint32_t share; // of the second
    };

    Place PlaceOf(float start, float step, int index, int size) const
    {
        const float centre = start + (float(index) + 0.5f) * step;
        const auto place = int64_t(std::floor((m_isSmooth ? centre - 0.5f : centre) * 256));
        const auto inside = [size](int64_t pixel) { return int(std::clamp(pixel, int64_t(0), int64_t(size - 1))); };
        return { inside(place >> 8), inside((place >> 8) + 1), m_isSmooth ? uint32_t(place & 255) : 0 };
    }
    void PlaceColumns(int left, int count)
    {
        const float step = (m_part.right - m_part.left) / float(m_to.right - m_to.left);
        for (int i = 0; i < count; i++)
            m_columns.push_back(PlaceOf(m_part.left, step, left - m_to.left + i, m_picture.width));
        m_mixed.resize(size_t(m_picture.width));
        m_row.resize(size_t(count));
    }

    const Surface& m_picture;
    const FloatRect m_part;
    const RECT m_to;
    const bool m_isSmooth;
    const float m_rowStep;
    const bool m_isPlain;
    std::vector<Place> m_columns;
    std::vector<uint32_t> m_mixed; // two rows of the picture in one
    std::vector<uint32_t> m_row;
};

bool LiesInside(const FloatRect& part, const Surface& picture)
{
    return part.left >= 0 && part.top >= 0 && part.left <= part.right && part.top <= part.bottom
        && part.right <= float(picture.width) && part.bottom <= float(picture.height);
}

void PaintPicture(const Surface& target, const RECT& to, const RECT& clip, StretchedPicture& picture, bool blends)
{
    const RECT area = Intersect(Intersect(to, clip), target.Whole());
    const int count = area.right - area.left;
    for (int y = area.top; count > 0 && y < area.bottom; y++) {
        const uint32_t* const row = picture.Row(y, area.left, count);
        uint32_t* const pixels = target.Row(y) + area.left;
        if (blends)
            CompositeSpanOver(row, pixels, count);
        else
            memmove(pixels, row, size_t(count) * sizeof *row);
    }
}

// ---- the window

class SwapChain final : public PictureObject<IDirect3DSwapChain9> {
public:
    explicit SwapChain(HWND window)
        : m_window(window)
    {
    }
    HRESULT GetBackBuffer(UINT index, D3DBACKBUFFER_TYPE, IDirect3DSurface9** out) override
    {
        return HandOut(backBuffer, index == 0, out);
    }
    HRESULT Present(const RECT* source, const RECT* destination, HWND window, const void*, DWORD) override
    {
        const RECT whole = backBuffer->Whole();
        const RECT& from = source ? *source : whole;
        const RECT& to = destination ? *destination : whole;
        const HWND shown = window ? window : m_window;
        const HDC target = GetDC(shown);
        const HDC picture = CreateCompatibleDC(target);
        const HGDIOBJ old = SelectObject(picture, backBuffer->section);
        const BOOL isShown = BitBlt(
            target, to.left, to.top, to.right - to.left, to.bottom - to.top, picture, from.left, from.top, SRCCOPY);
        SelectObject(picture, old);
        DeleteDC(picture);
        ReleaseDC(shown, target);
        return isShown ? D3D_OK : D3DERR_INVALIDCALL;
    }

    ComRef<Surface> backBuffer;

private:
    const HWND m_window;
};

// ---- the device

class Device final : public PictureObject<IDirect3DDevice9> {
public:
    explicit Device(HWND window)
        : m_window(window)
    {
    }

    HRESULT GetDeviceCaps(D3DCAPS9* caps) override
    {
        *caps = { D3DDEVTYPE_HAL, kLargestSide, kLargestSide };
        return D3D_OK;
    }
    HRESULT CreateAdditionalSwapChain(D3DPRESENT_PARAMETERS* parameters, IDirect3DSwapChain9** out) override;
    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
        IDirect3DTexture9** out, HANDLE* shared) override;

    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* target) override
    {
        if (index != 0 || !target)
            return D3DERR_INVALIDCALL;
        m_target.Share(static_cast<Surface*>(target));
        m_scissor = m_target->Whole();
        return D3D_OK;
    }
    HRESULT SetScissorRect(const RECT* rect) override
    {
        m_scissor = *rect;
        return D3D_OK;
    }
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
    HRESULT SetSamplerState(DWORD, D3DSAMPLERSTATETYPE, DWORD value) override
    {
        m_isSmooth = value == D3DTEXF_LINEAR;
        return D3D_OK;
    }
    HRESULT SetTexture(DWORD stage, IDirect3DTexture9* texture) override
    {
        if (stage != 0)
            return D3DERR_INVALIDCALL;
        m_texture.Share(static_cast<Texture*>(texture));
        return D3D_OK;
    }
    HRESULT SetFVF(DWORD format) override { return format == kVertexFormat ? D3D_OK : D3DERR_INVALIDCALL; }

    // Everything is drawn at once.
    HRESULT BeginScene() override { return D3D_OK; }
    HRESULT EndScene() override { return D3D_OK; }

    HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* rect, DWORD colour) override;
    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* from, IDirect3DSurface9* destination, const RECT* to,
        D3DTEXTUREFILTERTYPE filter) override;
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride) override;

private:
    struct Vertex {
        float x, y, z, w, u, v;
    };
    static constexpr DWORD kVertexFormat = D3DFVF_XYZRHW | D3DFVF_TEX1;

    const HWND m_window;
    ComRef<Surface> m_target;
    ComRef<Texture> m_texture;
    RECT m_scissor = {};
    bool m_hasScissor = false;
    bool m_blends = false;
    bool m_isSmooth = false;
};

HRESULT Device::CreateAdditionalSwapChain(D3DPRESENT_PARAMETERS* parameters, IDirect3DSwapChain9** out)
{
    const HWND window = parameters->hDeviceWindow ? parameters->hDeviceWindow : m_window;
    RECT client = {};
    if (!parameters->BackBufferWidth && GetClientRect(window, &client)) {
        parameters->BackBufferWidth = UINT(client.right);
        parameters->BackBufferHeight = UINT(client.bottom);
    }
    ComRef<SwapChain> chain;
    chain.Reset(new SwapChain(window));
    const HRESULT result = MakeSurface(
        parameters->BackBufferWidth, parameters->BackBufferHeight, parameters->BackBufferFormat, chain->backBuffer);
    *out = result == D3D_OK ? chain.Detach() : nullptr;
    return result;
}

HRESULT Device::CreateTexture(
    UINT width, UINT height, UINT levels, DWORD, D3DFORMAT format, D3DPOOL, IDirect3DTexture9** out, HANDLE*)
{
    ComRef<Texture> texture;
    texture.Reset(new Texture);
    const HRESULT result = levels == 1 ? MakeSurface(width, height, format, texture->surface) : D3DERR_INVALIDCALL;
    *out = result == D3D_OK ? texture.Detach() : nullptr;
    return result;
}

HRESULT Device::SetRenderState(D3DRENDERSTATETYPE state, DWORD value)
{
    switch (state) {
    case D3DRS_ALPHABLENDENABLE:
        m_blends = value;
        return D3D_OK;
    case D3DRS_SCISSORTESTENABLE:
        m_hasScissor = value;
        return D3D_OK;
    // There is one way to blend.
    case D3DRS_SRCBLEND:
        return value == D3DBLEND_ONE ? D3D_OK : D3DERR_INVALIDCALL;
    case D3DRS_DESTBLEND:
        return value == D3DBLEND_INVSRCALPHA ? D3D_OK : D3DERR_INVALIDCALL;
    }
    return D3DERR_INVALIDCALL;
}

HRESULT Device::ColorFill(IDirect3DSurface9* surface, const RECT* rect, DWORD colour)
{
    const Surface& target = *static_cast<Surface*>(surface);
    const RECT area = rect ? Intersect(*rect, target.Whole()) : target.Whole();
    for (int y = area.top; area.left < area.right && y < area.bottom; y++)
        FillWords32(target.Row(y) + area.left, colour, area.right - area.left);
    return D3D_OK;
}

HRESULT Device::StretchRect(IDirect3DSurface9* source, const RECT* from, IDirect3DSurface9* destination, const RECT* to,
    D3DTEXTUREFILTERTYPE filter)
{
    const Surface& picture = *static_cast<Surface*>(source);
    const Surface& target = *static_cast<Surface*>(destination);
    const RECT part = from ? *from : picture.Whole();
    const RECT place = to ? *to : target.Whole();
    const FloatRect exact = { float(part.left), float(part.top), float(part.right), float(part.bottom) };
    if (!LiesInside(exact, picture) || place.left >= place.right || place.top >= place.bottom)
        return D3DERR_INVALIDCALL;
    StretchedPicture stretched(picture, exact, place, filter == D3DTEXF_LINEAR);
    PaintPicture(target, place, target.Whole(), stretched, false);
    return D3D_OK;
}

// The one figure that anybody draws: an upright rectangle with a picture.
HRESULT Device::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride)
{
    if (type != D3DPT_TRIANGLESTRIP || count != 2 || stride != sizeof(Vertex) || !m_target || !m_texture)
        return D3DERR_INVALIDCALL;
    const auto* const corners = static_cast<const Vertex*>(vertices);
    const Vertex& first = corners[0];
    const Vertex& last = corners[3];
    // Pixels have their centres at whole numbers.
    const auto edge = [](float place) { return LONG(std::lround(place + 0.5f)); };
    const RECT to = { edge(first.x), edge(first.y), edge(last.x), edge(last.y) };
    const Surface& picture = *m_texture->surface.Get();
    const auto texel = [](float place, int size) { return std::round(place * float(size) * 256) / 256; };
    const FloatRect part = { texel(first.u, picture.width), texel(first.v, picture.height),
        texel(last.u, picture.width), texel(last.v, picture.height) };
    if (corners[1].y != first.y || corners[2].x != first.x || to.left >= to.right || to.top >= to.bottom
        || !LiesInside(part, picture))
        return D3DERR_INVALIDCALL;
    StretchedPicture stretched(picture, part, to, m_isSmooth);
    PaintPicture(*m_target.Get(), to, m_hasScissor ? m_scissor : m_target->Whole(), stretched,
        m_blends && picture.format == D3DFMT_A8R8G8B8);
    return D3D_OK;
}

// ---- the library

class Direct3D final : public PictureObject<IDirect3D9> {
public:
    HRESULT GetAdapterIdentifier(UINT, DWORD, D3DADAPTER_IDENTIFIER9* identifier) override
    {
        *identifier = { "Software", 0, 0, 0, 0 };
        return D3D_OK;
    }
    HRESULT CreateDevice(
        UINT, D3DDEVTYPE, HWND focusWindow, DWORD, D3DPRESENT_PARAMETERS*, IDirect3DDevice9** device) override
    {
        *device = new Device(focusWindow);
        return D3D_OK;
    }
};

IDirect3D9* WINAPI Create(UINT version)
{
    return version == D3D_SDK_VERSION ? new Direct3D : nullptr;
}

} // namespace

ProgramLibrary Direct3D9Library()
{
    static const ProgramLibrary::Export exports[] = { { "Direct3DCreate9", reinterpret_cast<void (*)()>(Create) } };
    return { "d3d9", exports, std::size(exports) };
}
