#include "raster/fills/ShaderSpans.h"

#include "raster/ShaderProgram.h"
#include "raster/pixels/ColorTransformTable.h"
#include "runtime/PaintBreak.h"

#include <algorithm>

// Binds a row of pixels.
static void Bind(ShaderProgram& runner, int image, uint32_t* pixels, int count)
{
    runner.Image(image)->Set(count, 1, count * 4, ShaderImage::kBytes, 4, pixels);
}

// Calls run(first, count, lanes) for the pixels that make up groups of four, and again for
// the rest, which runs with fewer lanes.
template <class Run> static void ForEachRun(const ShaderProgram& runner, int count, Run run)
{
    for (int first = 0; first < count && !PaintBreak::IsDue();) {
        const int lanes = std::min(count - first, 4);
        const int pixels = std::min((count - first) / lanes * lanes, runner.PixelsAtOnce());
        run(first, pixels, lanes);
        first += pixels;
    }
}

void GetShaderColors(const ShaderFillData& shader, int band, int x, int y, int count, uint32_t* out)
{
    // The shader may write nothing.
    std::fill_n(out, count, 0);
    ShaderProgram* runner = shader.runner ? shader.runner->GetRunner(band) : nullptr;
    if (!runner)
        return;
    const FillMatrix& m = shader.matrix;
    const double unit = 1.0 / 65536;
    const double startX = (double(m.a) * x + double(m.c) * y + double(m.tx) + shader.offsetX) * unit;
    const double startY = (double(m.b) * x + double(m.d) * y + double(m.ty) + shader.offsetY) * unit;
    ShaderInputState& position = *runner->InputState(0);
    position.xStep = float(m.a * unit);
    position.yStep = float(m.b * unit);
    position.xRowStep = 0;
    position.yRowStep = 1;
    position.xOffset = position.yOffset = -0.5f;
    ForEachRun(*runner, count, [&](int first, int pixels, int lanes) {
        Bind(*runner, 0, out + first, pixels);
        position.SetStart(float(startX + m.a * unit * first), float(startY + m.b * unit * first));
        runner->Run(pixels, 1, lanes);
    });
    if (shader.table)
        ApplyColorTransformSpan(*shader.table, out, count);
}

void BlendWithShader(ShaderProgram* first, int band, const uint32_t* source, uint32_t* destination, int count)
{
    ShaderProgram* runner = first->GetRunner(band);
    if (!runner)
        return;
    for (int texture : { 1, 2 })
        runner->InputState(texture)->flags |= ShaderInputState::kDirectFetch;
    ForEachRun(*runner, count, [&](int start, int pixels, int lanes) {
        Bind(*runner, 0, destination + start, pixels);
        Bind(*runner, 1, destination + start, pixels);
        Bind(*runner, 2, const_cast<uint32_t*>(source) + start, pixels); // only read
        runner->Run(pixels, 1, lanes);
    });
}
