#pragma once

#include "objbase.h"
#include "wingdi.h"

// Direct3D 9, as far as a stage in a window needs it. The system has no such device: the program
// brings one along, in the library "d3d9" among its resources.

constexpr UINT D3D_SDK_VERSION = 32;
constexpr UINT D3DADAPTER_DEFAULT = 0;
constexpr HRESULT D3D_OK = S_OK;
constexpr HRESULT D3DERR_INVALIDCALL = HRESULT(0x8876086C);

enum D3DDEVTYPE : int { D3DDEVTYPE_HAL = 1 };
enum D3DFORMAT : int { D3DFMT_UNKNOWN = 0, D3DFMT_A8R8G8B8 = 21, D3DFMT_X8R8G8B8 = 22 };
enum D3DPOOL : int { D3DPOOL_DEFAULT = 0, D3DPOOL_MANAGED = 1 };
enum D3DSWAPEFFECT : int { D3DSWAPEFFECT_COPY = 3 };
enum D3DBACKBUFFER_TYPE : int { D3DBACKBUFFER_TYPE_MONO = 0 };
enum D3DPRIMITIVETYPE : int { D3DPT_TRIANGLESTRIP = 5 };
enum D3DTEXTUREFILTERTYPE : int { D3DTEXF_POINT = 1, D3DTEXF_LINEAR = 2 };
enum D3DSAMPLERSTATETYPE : int { D3DSAMP_MAGFILTER = 5 };
enum D3DRENDERSTATETYPE : int {
    D3DRS_SRCBLEND = 19,
    D3DRS_DESTBLEND = 20,
    D3DRS_ALPHABLENDENABLE = 27,
    D3DRS_SCISSORTESTENABLE = 174,
};
enum D3DBLEND : int { D3DBLEND_ONE = 2, D3DBLEND_INVSRCALPHA = 6 };

constexpr DWORD D3DPRESENTFLAG_LOCKABLE_BACKBUFFER = 0x1;

constexpr DWORD D3DFVF_XYZRHW = 0x4;
constexpr DWORD D3DFVF_TEX1 = 0x100;

constexpr DWORD D3DCREATE_FPU_PRESERVE = 0x2;
constexpr DWORD D3DCREATE_MULTITHREADED = 0x4;
constexpr DWORD D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40;

struct D3DLOCKED_RECT {
    INT Pitch;
    void* pBits;
};

struct D3DPRESENT_PARAMETERS {
    UINT BackBufferWidth; // 0, as the height: the window's
    UINT BackBufferHeight;
    D3DFORMAT BackBufferFormat;
    UINT BackBufferCount;
    D3DSWAPEFFECT SwapEffect;
    HWND hDeviceWindow;
    BOOL Windowed;
    DWORD Flags;
};

struct D3DADAPTER_IDENTIFIER9 {
    char Description[512];
    DWORD DriverVersionLowPart;
    DWORD DriverVersionHighPart;
    DWORD VendorId;
    DWORD DeviceId;
};

struct D3DCAPS9 {
    D3DDEVTYPE DeviceType;
    DWORD MaxTextureWidth;
    DWORD MaxTextureHeight;
};

struct IDirect3DSurface9 : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE LockRect(D3DLOCKED_RECT* locked, const RECT* rect, DWORD flags) = 0;
    virtual HRESULT STDMETHODCALLTYPE UnlockRect() = 0;

protected:
    ~IDirect3DSurface9() = default;
};

struct IDirect3DTexture9 : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) = 0;

protected:
    ~IDirect3DTexture9() = default;
};

struct IDirect3DSwapChain9 : IUnknown {
    // Without rectangles: everything.
    virtual HRESULT STDMETHODCALLTYPE Present(
        const RECT* source, const RECT* destination, HWND window, const void* dirtyRegion, DWORD flags)
        = 0;
    virtual HRESULT STDMETHODCALLTYPE GetBackBuffer(UINT index, D3DBACKBUFFER_TYPE type, IDirect3DSurface9** surface)
        = 0;

protected:
    ~IDirect3DSwapChain9() = default;
};

struct IDirect3DDevice9 : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetDeviceCaps(D3DCAPS9* caps) = 0;
    virtual HRESULT STDMETHODCALLTYPE CreateAdditionalSwapChain(
        D3DPRESENT_PARAMETERS* parameters, IDirect3DSwapChain9** chain)
        = 0;
    virtual HRESULT STDMETHODCALLTYPE CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
        D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared)
        = 0;
    virtual HRESULT STDMETHODCALLTYPE SetRenderTarget(DWORD index, IDirect3DSurface9* target) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetScissorRect(const RECT* rect) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetTexture(DWORD stage, IDirect3DTexture9* texture) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetFVF(DWORD format) = 0;
    virtual HRESULT STDMETHODCALLTYPE BeginScene() = 0;
    virtual HRESULT STDMETHODCALLTYPE EndScene() = 0;
    virtual HRESULT STDMETHODCALLTYPE ColorFill(IDirect3DSurface9* surface, const RECT* rect, DWORD colour) = 0;
    virtual HRESULT STDMETHODCALLTYPE StretchRect(IDirect3DSurface9* source, const RECT* from,
        IDirect3DSurface9* destination, const RECT* to, D3DTEXTUREFILTERTYPE filter)
        = 0;
    virtual HRESULT STDMETHODCALLTYPE DrawPrimitiveUP(
        D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride)
        = 0;

protected:
    ~IDirect3DDevice9() = default;
};

struct IDirect3D9 : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetAdapterIdentifier(
        UINT adapter, DWORD flags, D3DADAPTER_IDENTIFIER9* identifier)
        = 0;
    virtual HRESULT STDMETHODCALLTYPE CreateDevice(UINT adapter, D3DDEVTYPE type, HWND focusWindow, DWORD flags,
        D3DPRESENT_PARAMETERS* parameters, IDirect3DDevice9** device)
        = 0;

protected:
    ~IDirect3D9() = default;
};

using Direct3DCreate9Call = IDirect3D9*(WINAPI*)(UINT version);
