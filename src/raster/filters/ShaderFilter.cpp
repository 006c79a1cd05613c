/*
 * Runs a script's shader over a picture as a bitmap filter. Apply copies the source into a texture
 * with a transparent frame, works out which destination pixels to paint, and makes the shader
 * runners before any band of rows starts. Each band then takes its own runner and paints small
 * tiles through PaintRows. The bands share the texture, the output and the target, of which only
 * the output is written, in separate rows. The shader instance is reference counted, and SetShader
 * is where its references change hands.
 */
#include "raster/filters/ShaderFilter.h"

#include "raster/BitmapSurface.h"
#include "raster/RasterPlayer.h"
#include "raster/ShaderInstance.h"
#include "raster/filters/FilterPixels.h"
#include "runtime/PaintBreak.h"

#include <algorithm>
#include <atomic>

ShaderFilter::ShaderFilter(Collector& collector)
    : m_collector(collector)
    , m_root(&collector, &m_scriptShader, sizeof m_scriptShader)
{
}

// m_root gets the address of this object's own m_scriptShader, as a copied root would point into
// the other filter. SetShader then adds a reference for the copy.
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
    // The new reference is taken before the old one is given up. Otherwise, setting the same
    // instance again could release its last reference.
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

// Scripts may ask for more than coordinates hold.
static int Reach(int amount)
{
    // Negative amounts count as 0, and large ones stop at 4194304, which leaves room to add them
    // to coordinates.
    return std::clamp(amount, 0, 1 << 22);
}

IntRect ShaderFilter::GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale&) const
{
    return { input.xmin - multiplier * Reach(left), input.xmax + multiplier * Reach(right),
        input.ymin - multiplier * Reach(top), input.ymax + multiplier * Reach(bottom) };
}

// ---- Pictures

namespace {

// The columns of the result to paint, and where a result's pixel lies in the source.
struct Target {
    const LockedPixels& out;
    int firstColumn;
    int lastColumn; // behind the last
    int dx;
    int dy;
};

void SetUpRunner(ShaderProgram& runner, const LockedPixels& out, uint8_t* texture, int width, int height)
{
    // The output has no pixels yet, because PaintRows sets their address for each piece.
    runner.Image(0)->Set(out.GetWidth(), out.GetHeight(), out.GetStep(), ShaderImage::kBytes, 4, nullptr);
    runner.Image(1)->Set(width, height, width * 4, ShaderImage::kBytes, 4, texture);
    ShaderInputState& position = *runner.InputState(0);
    position.xStep = position.yRowStep = 1;
    // The texture has a frame of one pixel.
    runner.InputState(1)->xOffset = runner.InputState(1)->yOffset = 0.5f;
}

void PaintRows(ShaderProgram& runner, const Target& target, int first, int last)
{
    const LockedPixels& out = target.out;
    const auto run = [&](int x, int columns, int lanes) {
        runner.Image(0)->pixels = reinterpret_cast<uint8_t*>(out[first] + x);
        // The start is a source position: the result's pixel moved by dx and dy.
        runner.InputState(0)->SetStart(float(x + target.dx), float(first + target.dy));
        runner.Run(columns, last - first, lanes);
    };
    const int columns = target.lastColumn - target.firstColumn;
    // Whole groups of four columns run first, then the one to three left over with as many lanes.
    // Ten columns run as eight with four lanes and two with two, so nothing is written beyond
    // lastColumn.
    const int rest = columns % 4;
    if (columns > rest)
        run(target.firstColumn, columns - rest, 4);
    if (rest)
        run(target.lastColumn - rest, rest, rest);
    // The shader may write any alpha, so a surface with opaque bits gets them set again. Without
    // such bits the loop ends at once.
    for (int y = first; y < last && out.GetOpaqueBits(); y++) {
        for (int x = target.firstColumn; x < target.lastColumn; x++)
            out[y][x] |= out.GetOpaqueBits();
    }
}

} // namespace

bool ShaderFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale&) const
{
    // Without a program there is nothing to run and the filter fails, while empty areas below
    // count as done.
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
    // Texture row 0 takes source row -1, and each row begins at column -1. A source 10 pixels wide
    // gives rows of 12, for columns -1 to 10.
    for (int y = 0; y < height; y++)
        in.CopyRow({ -1, width - 1, 0, 0 }, y - 1, texture.Pixels() + ptrdiff_t(y) * width);

    // The result's corner lies so far before the source's.
    const int before = Reach(left);
    const int above = Reach(top);
    const int x = destinationRect.xmin + before;
    const int y = destinationRect.ymin + above;
    const int firstRow = std::max(y, 0);
    const int lastRow = std::min(destinationRect.ymax + above, out.GetHeight());
    // With left 2, a destinationRect.xmin of -2 and a sourceRect.xmin of 0, x is 0 and dx is -2,
    // so result column 0 shows source column -2. The offsets use x and y before they are cut to
    // the surface.
    const Target target = { out, std::max(x, 0), std::min(destinationRect.xmax + before, out.GetWidth()),
        sourceRect.xmin - before - x, sourceRect.ymin - above - y };
    const int columns = target.lastColumn - target.firstColumn;
    const int rows = lastRow - firstRow;
    if (columns <= 0 || rows <= 0)
        return true;

    // A band has a runner of its own. All are made here: workers may not run out of memory.
    const int64_t work = int64_t(columns) * rows * 8;
    RasterPlayer* const player = destination.GetPlayer();
    // UsesBands has to get the same player and work as ForFilterRows below, so that the runners
    // made here match the bands that ask for them.
    ShaderProgram* const runners
        = CreateShaderRunners(m_instance->ops.data(), m_instance->images, UsesBands(player, work));
    SetUpRunner(*runners, out, texture.Bytes(), width, height);
    // Only the first runner was set up, so this has to follow SetUpRunner and come before a band
    // fetches its runner.
    runners->ShareSetup();
    // Bands may start at the same time, and the atomic count gives each a different runner.
    std::atomic<int> bands = 0;
    ForFilterRows(player, rows, work, [&](int first, int last) {
        const int pixels = runners->PixelsAtOnce();
        // A tile holds about as many pixels as a runner takes at once, which must be at least 1.
        // If that were 256, 100 columns would give tiles of 100 by 2, and 1000 columns tiles of
        // 256 by 1.
        const int wide = std::min(pixels, columns);
        const int high = std::clamp(pixels / wide, 1, 16);
        ShaderProgram& runner = *runners->GetRunner(bands++);
        for (int row = first; row < last; row += high) {
            // When a break is due, the remaining tiles of the strip stay unpainted, and Apply
            // still returns true.
            for (int x = target.firstColumn; x < target.lastColumn && !PaintBreak::IsDue(); x += wide) {
                const Target part = { out, x, std::min(x + wide, target.lastColumn), target.dx, target.dy };
                // Bands count rows from 0, so firstRow is added. The last strip of a band is cut
                // at its end, where the next band's rows begin.
                PaintRows(runner, part, firstRow + row, firstRow + std::min(row + high, last));
            }
        }
    });
    // The bands use the runners and this method's locals by reference, so ForFilterRows must not
    // return before they have all finished.
    DestroyShaderRunners(runners);
    return true;
}
