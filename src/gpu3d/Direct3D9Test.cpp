#include "gpu3d/Direct3D9.h"
#include "memory/ComRef.h"
#include "platform/kernel/Resources.h"
#include "tools/testkit/HeapTest.h"

#include "d3d9.h"

#include <algorithm>
#include <array>

namespace {

struct Corner {
    float x, y, z, w, u, v;
};

// A target of 8 x 4 pixels, and a picture of 2 x 1: half red, and blue.
class Direct3D : public HeapTest {
protected:
    Direct3D()
    {
        const auto create = reinterpret_cast<Direct3DCreate9Call>(Direct3D9Library().exports[0].address);
        direct3D.Reset(create(D3D_SDK_VERSION));
        D3DPRESENT_PARAMETERS parameters {};
        direct3D->CreateDevice(0, D3DDEVTYPE_HAL, nullptr, 0, &parameters, device.Receive());
        Make(8, 4, D3DFMT_X8R8G8B8, targetTexture, target);
        Make(2, 1, D3DFMT_A8R8G8B8, texture, picture);
        PixelsOf(picture)[0] = 0x80800000;
        PixelsOf(picture)[1] = 0xff0000ff;
        device->SetRenderTarget(0, target.Get());
        device->SetTexture(0, texture.Get());
        device->ColorFill(target.Get(), nullptr, 0xff00ff00);
    }
    void Make(
        UINT width, UINT height, D3DFORMAT format, ComRef<IDirect3DTexture9>& made, ComRef<IDirect3DSurface9>& level)
    {
        ASSERT_EQ(device->CreateTexture(width, height, 1, 0, format, D3DPOOL_DEFAULT, made.Receive(), nullptr), D3D_OK);
        ASSERT_EQ(made->GetSurfaceLevel(0, level.Receive()), D3D_OK);
    }
    static uint32_t* PixelsOf(ComRef<IDirect3DSurface9>& surface)
    {
        D3DLOCKED_RECT locked;
        surface->LockRect(&locked, nullptr, 0);
        surface->UnlockRect();
        return static_cast<uint32_t*>(locked.pBits);
    }
    uint32_t At(int x, int y) { return PixelsOf(target)[y * 8 + x] & 0xffffff; }
    // The whole picture; the edges lie between pixels.
    HRESULT Draw(float left, float top, float right, float bottom)
    {
        const Corner corners[] = { { left - 0.5f, top - 0.5f, 0, 1, 0, 0 }, { right - 0.5f, top - 0.5f, 0, 1, 1, 0 },
            { left - 0.5f, bottom - 0.5f, 0, 1, 0, 1 }, { right - 0.5f, bottom - 0.5f, 0, 1, 1, 1 } };
        return device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners, sizeof(Corner));
    }

    ComRef<IDirect3D9> direct3D;
    ComRef<IDirect3DDevice9> device;
    ComRef<IDirect3DTexture9> targetTexture, texture;
    ComRef<IDirect3DSurface9> target, picture;
};

TEST_F(Direct3D, LaysPicturesOverEachOther)
{
    const RECT inner = { 1, 1, 7, 3 };
    device->SetScissorRect(&inner);
    device->SetRenderState(D3DRS_SCISSORTESTENABLE, TRUE);
    ASSERT_EQ(Draw(0, 0, 8, 4), D3D_OK);
    EXPECT_EQ(At(0, 1), 0x00ff00u);
    EXPECT_EQ(At(1, 0), 0x00ff00u);
    EXPECT_EQ(At(3, 1), 0x800000u); // the nearest pixel
    EXPECT_EQ(At(4, 2), 0x0000ffu);

    device->SetRenderState(D3DRS_SCISSORTESTENABLE, FALSE);
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, TRUE);
    ASSERT_EQ(Draw(-1, 0, 1, 1), D3D_OK); // one pixel of it is left
    EXPECT_EQ(At(0, 0), 0x0000ffu);
    ASSERT_EQ(Draw(6, 3, 8, 4), D3D_OK);
    EXPECT_NEAR(int(At(6, 3) >> 8 & 255), 0x7f, 1);
    EXPECT_EQ(At(6, 3) >> 16, 0x80u);
}

TEST_F(Direct3D, StretchesSmoothly)
{
    PixelsOf(picture)[0] = 0xffff0000;
    device->SetSamplerState(0, D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
    ASSERT_EQ(Draw(0, 0, 8, 4), D3D_OK);
    const std::array<uint32_t, 8> drawn
        = { At(0, 3), At(1, 3), At(2, 3), At(3, 3), At(4, 3), At(5, 3), At(6, 3), At(7, 3) };
    device->ColorFill(target.Get(), nullptr, 0);
    ASSERT_EQ(device->StretchRect(picture.Get(), nullptr, target.Get(), nullptr, D3DTEXF_LINEAR), D3D_OK);
    for (int x = 0; x < 8; x++) {
        EXPECT_EQ(At(x, 0), drawn[size_t(x)]);
        // Between the centres of both pixels, at 2 and 6.
        const int blue = std::clamp(int((float(x) + 0.5f - 2) / 4 * 255), 0, 255);
        EXPECT_NEAR(int(At(x, 0) & 255), blue, 2) << x;
        EXPECT_NEAR(int(At(x, 0) >> 16), 255 - blue, 2) << x;
    }
}

TEST_F(Direct3D, RefusesWhatItCannotDo)
{
    const RECT outside = { 0, 0, 3, 1 }, empty = { 2, 0, 2, 1 };
    EXPECT_NE(device->StretchRect(picture.Get(), &outside, target.Get(), nullptr, D3DTEXF_POINT), D3D_OK);
    EXPECT_NE(device->StretchRect(picture.Get(), nullptr, target.Get(), &empty, D3DTEXF_POINT), D3D_OK);
    EXPECT_NE(Draw(3, 0, 3, 4), D3D_OK);
    const Corner leaning[] = { { 0, 0, 0, 1, 0, 0 }, { 8, 1, 0, 1, 1, 0 }, { 0, 4, 0, 1, 0, 1 }, { 8, 4, 0, 1, 1, 1 } };
    EXPECT_NE(device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, leaning, sizeof(Corner)), D3D_OK);
    ComRef<IDirect3DTexture9> made;
    for (const UINT width : { 0u, 8193u, UINT_MAX })
        EXPECT_NE(
            device->CreateTexture(width, 1, 1, 0, D3DFMT_X8R8G8B8, D3DPOOL_DEFAULT, made.Receive(), nullptr), D3D_OK);
    EXPECT_FALSE(made);
}

} // namespace
