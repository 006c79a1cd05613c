#include "media/video/StereoFilm.h"

#include "display/ShaderTokenBuilder.h"
#include "media/video/StageVideoProgram.h"
#include "memory/Address.h"
#include "raster/BitmapImage.h"
#include "swgen3d/SoftRenderer.h"
#include "swgen3d/SoftSurface.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

void ApplyStereo(StereoSettings& settings, int layout)
{
    constexpr int kFirstView = 1;
    // Through the red side the eye sees how bright the left view is, through the other one the
    // right view's green and blue.
    static constexpr float kLeft[3][3] = { { 0.299f, 0, 0 }, { 0.587f, 0, 0 }, { 0.114f, 0, 0 } };
    static constexpr float kRight[3][3] = { { 0, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } };

    const int outputs[] = { StereoSettings::kDeviceStereo, StereoSettings::kMixedColors, kFirstView };
    if (layout == StereoSettings::kOneView
        || std::ranges::none_of(outputs, [&](int output) { return settings.SetMode(layout, output); }))
        settings.SetMode(StereoSettings::kOneView, 0);
    if (settings.output == StereoSettings::kMixedColors)
        settings.SetColorRows(kLeft, kRight);
}

StereoFilm::StereoFilm(WorkerPool* pool)
    : m_pool(pool)
{
}

StereoFilm::~StereoFilm() = default;

bool StereoFilm::CanSetMode(int newLayout, int newOutput) const
{
    return newLayout == kOneView || newOutput != kDeviceStereo;
}

static void CopyRows(uint8_t* to, ptrdiff_t toPitch, const uint8_t* from, ptrdiff_t fromPitch, int width, int height)
{
    for (int y = 0; y < height; y++)
        memcpy(to + y * toPitch, from + y * fromPitch, size_t(width) * sizeof(uint32_t));
}

// The renderer, with a program for the current output.
void StereoFilm::Prepare()
{
    if (!m_renderer) {
        m_renderer = std::make_unique<SoftRenderer>(m_pool);
        m_renderer->SetCullMode(CullMode::kNone);
        m_renderer->SetDepthEnable(false);
        m_renderer->SetTextureFilter(0, TextureFilter::kPoint);
        for (int axis = 0; axis < 2; axis++)
            m_renderer->SetAddressMode(0, axis, AddressMode::kClamp);
    }
    if (m_programOutput != output) {
        ShaderTokenBuilder tokens;
        BuildStageVideoProgram(tokens, this, false);
        auto program = std::make_unique<ShaderCode>(std::span(tokens.Tokens(), size_t(tokens.Count())));
        m_renderer->SetPixelShader(program.get());
        m_program = std::move(program);
        m_programOutput = output;
    }
    m_renderer->SetPixelShaderConstantsF(kStereoRowConstant, colorRows[0].left, 2 * int(std::size(colorRows)));
}

// Surfaces for pictures of this size, which all of a film have.
bool StereoFilm::MakeSurfaces(int width, int height)
{
    const int viewWidth = std::max(layout == kSideBySide ? width / 2 : width, 1);
    const int viewHeight = std::max(layout == kTopAndBottom ? height / 2 : height, 1);
    const auto fits = [](const SoftSurface* surface, int w, int h) {
        return surface && surface->Internal().width == w && surface->Internal().height == h;
    };
    if (fits(m_film.get(), width, height) && fits(m_target.get(), viewWidth, viewHeight))
        return true;
    m_renderer->SetTexture2D(0, 0, nullptr);
    m_renderer->SetRenderTarget(0, nullptr);
    m_film = std::make_unique<SoftSurface>(width, height, 1, kX8R8G8B8, SoftSurface::Use::kTexture);
    m_target = std::make_unique<SoftSurface>(viewWidth, viewHeight, 1, kX8R8G8B8, SoftSurface::Use::kTarget);
    if (!m_film->Allocate() || !m_target->Allocate()) {
        m_film.reset();
        return false;
    }
    m_renderer->SetTexture2D(0, 0, m_film.get());
    m_renderer->SetRenderTarget(0, m_target.get());
    return true;
}

void StereoFilm::DrawViews()
{
    struct alignas(16) Vertex {
        float position[4]; // in pixels, and 1
        float views[2][2]; // places in the film
    };
    Vertex corners[4];
    const auto width = float(m_target->Internal().width), height = float(m_target->Internal().height);
    // Where the second view begins.
    const float left = layout == kSideBySide ? 0.5f : 0;
    const float top = layout == kTopAndBottom ? 0.5f : 0;
    for (int i = 0; i < 4; i++) {
        const auto x = float(i & 1), y = float(i >> 1);
        const float u = x * (1 - left), v = y * (1 - top);
        // Pixels show what lies in their middle.
        corners[i] = { { x * width - 0.5f, y * height - 0.5f, 0, 1 }, { { u, v }, { u + left, v + top } } };
    }
    const auto stream = [](const float* first, uint32_t type) {
        return VertexStreamElement { ToWord(first), sizeof(Vertex), type };
    };
    m_renderer->SetStream(kUsageTransformedPosition, 0, stream(corners->position, 4));
    for (int view = 0; view < 2; view++)
        m_renderer->SetStream(kUsageTexCoord, view, stream(corners->views[view], 2));
    m_renderer->SetViewport({ 0, 0, width, height, 0, 1 });
    m_renderer->Draw(nullptr, DrawType::kTriangleStrip, 2, 4);
    m_renderer->Finish();
}

bool StereoFilm::Draw(BitmapImage& picture, BitmapImage& out)
{
    Prepare();
    if (!MakeSurfaces(picture.width, picture.height))
        return false;
    const SurfaceBuffer& film = m_film->Internal();
    const SurfaceBuffer& target = m_target->Internal();
    if (out.width != target.width || out.height != target.height || !out.HasPixels()) {
        out.allocationMayFail = true;
        if (!out.Init(kBitmap32, target.width, target.height))
            return false;
    }
    const uint8_t* const pixels = picture.AcquireBits();
    uint8_t* const mixed = out.AcquireBits();
    if (pixels && mixed) {
        CopyRows(m_film->LockInternal(0, 0, 0, SurfaceLock::kDiscard), film.rowBytes, pixels, picture.rowBytes,
            film.width, film.height);
        DrawViews();
        CopyRows(mixed, out.rowBytes, m_target->LockInternal(0, 0, 0, SurfaceLock::kRead), target.rowBytes,
            target.width, target.height);
    }
    out.InvalidateMipLevels();
    out.ReleaseBits();
    picture.ReleaseBits();
    return pixels && mixed;
}
