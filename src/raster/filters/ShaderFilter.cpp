#include "raster/filters/ShaderFilter.h"

#include "display/BitmapSurface.h"
#include "player/CorePlayer.h"
#include "raster/ShaderInstance.h"
#include "raster/filters/FilterPixels.h"

#include <algorithm>
#include <atomic>

ShaderFilter::ShaderFilter(Collector& collector)
    : m_collector(collector)
    , m_root(&collector, &m_scriptShader, sizeof m_scriptShader)
{
}

ShaderFilter::ShaderFilter(const ShaderFilter& other)
    : BitmapFilter(other)
    , left(other.left)
    , right(other.right)
    , top(other.top)
    , bottom(other.bottom)
    , m_collector(other.m_collector)
    , m_root(&m_collector, &m_scriptShader, sizeof m_scriptShader)
{
    SetShader(other.m_scriptShader, other.m_instance);
}

ShaderFilter::~ShaderFilter()
{
    SetShader(nullptr, nullptr);
}

void ShaderFilter::SetShader(void* newScriptShader, ShaderInstance* newInstance)
{
    if (newInstance)
        newInstance->AddRef();
    if (m_instance)
        m_instance->Release();
    m_scriptShader = newScriptShader;
    m_instance = newInstance;
}

BitmapFilter* ShaderFilter::Clone() const
{
    return new (kMayFail) ShaderFilter(*this);
}

bool ShaderFilter::Equals(const BitmapFilter& other) const
{
    return other.GetType() == GetType() && m_scriptShader == static_cast<const ShaderFilter&>(other).m_scriptShader;
}

IntRect ShaderFilter::GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const
{
    return { input.xmin - multiplier * left, input.xmax + multiplier * right, input.ymin - multiplier * top,
        input.ymax + multiplier * bottom };
}

// ---- Pictures

static void SetUpRunner(
    ShaderProgram& runner, const LockedPixels& out, const FilterBuffer& texture, int width, int height)
{
    runner.Image(0)->Set(out.GetWidth(), out.GetHeight(), out.GetStep(), ShaderImage::kBytes, 4, nullptr);
    runner.Image(1)->Set(width, height, width * 4, ShaderImage::kBytes, 4, texture.Bytes());
    for (int k = 0; k < ShaderProgram::kMaxImages; k++) {
        ShaderInputState& input = *runner.InputState(k);
        input.xStep = input.yRowStep = 1;
    }
    // The texture has a frame of one pixel.
    runner.InputState(1)->xOffset = runner.InputState(1)->yOffset = 0.5f;
}

bool ShaderFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale&) const
{
    if (!IsFilterFormat(source) || !IsFilterFormat(destination) || !m_instance || m_instance->ops.empty())
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    const FilterInput in(source, sourceBounds, false);
    const LockedPixels out(destination);
    // The shader sees transparent pixels around the source.
    const int width = in.GetWidth() + 2;
    const int height = in.GetHeight() + 2;
    const FilterBuffer texture(size_t(width) * size_t(height) * sizeof(uint32_t));
    if (!in || !out || !texture)
        return false;
    for (int y = 0; y < height; y++)
        in.CopyRow({ -1, width - 1, 0, 0 }, y - 1, texture.Pixels() + ptrdiff_t(y) * width);

    // The result's corner lies (left, top) before the source's.
    const int x0 = std::max(destinationRect.xmin + left, 0);
    const int y0 = std::max(destinationRect.ymin + top, 0);
    const int x1 = std::min(destinationRect.xmax + left, out.GetWidth());
    const int y1 = std::min(destinationRect.ymax + top, out.GetHeight());
    const int dx = sourceRect.xmin - left - (destinationRect.xmin + left);
    const int dy = sourceRect.ymin - top - (destinationRect.ymin + top);
    if (x0 >= x1 || y0 >= y1)
        return true;

    // A band has a runner of its own. All are made here: workers may not run out of memory.
    const int64_t area = int64_t(x1 - x0) * (y1 - y0);
    RasterPlayer* const player = destination.GetPlayer();
    ShaderProgram* const runners
        = CreateShaderRunners(m_instance->ops.data(), m_instance->images, UsesBands(player, area));
    SetUpRunner(*runners, out, texture, width, height);
    runners->ShareSetup();
    std::atomic<int> bands = 0;
    ForFilterRows(player, y1 - y0, area, [&](int first, int last) {
        ShaderProgram& runner = *runners->GetRunner(bands++);
        const int top = y0 + first;
        const auto run = [&](int x, int columns, int lanes) {
            runner.Image(0)->pixels = reinterpret_cast<uint8_t*>(out[top] + x);
            runner.InputState(0)->SetStart(float(x + dx), float(top + dy));
            runner.Run(columns, last - first, lanes);
        };
        const int fours = (x1 - x0) & ~3;
        const int rest = (x1 - x0) & 3;
        if (fours)
            run(x0, fours, 4);
        if (rest)
            run(x0 + fours, rest, rest);
        for (int y = top; y < y0 + last && out.GetOpaqueBits(); y++) {
            for (int x = x0; x < x1; x++)
                out[y][x] |= out.GetOpaqueBits();
        }
    });
    DestroyShaderRunners(runners);
    return true;
}
