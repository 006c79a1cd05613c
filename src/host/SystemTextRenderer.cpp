#include "host/SystemTextRenderer.h"

#include "display/TextRenderTarget.h"
#include "host/SystemFonts.h"
#include "raster/BitmapImage.h"
#include "raster/pixels/ArgbSpans.h"
#include "text/RichEdit.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

static constexpr int kAtOnce = 256; // characters

void SystemTextRenderer::PlatformLock(TextRenderTarget* target)
{
    m_target = target && target->picture ? target : nullptr;
    m_clip = m_target ? m_target->clip : IntRect();
    m_system = nullptr;
}

void SystemTextRenderer::PlatformUnlock()
{
    m_target = nullptr;
    m_system = nullptr; // others may take its place
}

void SystemTextRenderer::PlatformSelect(const TextFormatRecord& format)
{
    const int version = m_field.GetSwfVersion();
    const int32_t twips = RichEdit::Clamp(std::abs(int64_t(format.height)));
    m_system = &SystemFonts::Get().Find(format.font->NameFor(version).Text(), version, m_field.ToDevice(twips, true),
        format.flags & kFormatBold, format.flags & kFormatItalic, format.flags & kFormatShiftJis);
    m_spacing = version >= 8 ? m_field.ToDevice(format.letterSpacing) : 0;
}

FontMetrics SystemTextRenderer::PlatformMetrics()
{
    if (!m_system)
        return {};
    const TEXTMETRICW& metrics = m_system->Metrics();
    return { int32_t(metrics.tmAscent), int32_t(metrics.tmDescent), int32_t(metrics.tmAveCharWidth) };
}

// From each character to the next.
void SystemTextRenderer::GetWidths(const char16_t* text, int count, int* widths)
{
    const bool joins = !std::all_of(text, text + count, SystemFont::StandsAlone);
    if (joins)
        m_system->GetJoinedAdvances(text, count, widths);
    for (int i = 0; i < count; i++) {
        const int own = joins ? widths[i] : m_system->Advance(text[i]);
        const bool isPart = joins && own == 0; // of the letter before
        widths[i] = text[i] >= u' ' && !isPart ? own + m_spacing : 0;
    }
}

void SystemTextRenderer::PlatformMeasure(const char16_t* text, int count, int32_t x, int32_t* ends)
{
    for (int part; count > 0; text += part, ends += part, count -= part) {
        int widths[kAtOnce] = {};
        part = std::min(count, kAtOnce);
        if (m_system)
            GetWidths(text, part, widths);
        for (int i = 0; i < part; i++)
            ends[i] = x = RichEdit::Clamp(int64_t(x) + widths[i]);
    }
}

// ---- Drawing

IntRect SystemTextRenderer::Seen(int64_t xmin, int64_t xmax, int64_t ymin, int64_t ymax) const
{
    xmin = std::max<int64_t>(xmin, m_clip.xmin);
    xmax = std::min<int64_t>(xmax, m_clip.xmax);
    ymin = std::max<int64_t>(ymin, m_clip.ymin);
    ymax = std::min<int64_t>(ymax, m_clip.ymax);
    if (!m_target || xmin >= xmax || ymin >= ymax)
        return {};
    return { int32_t(xmin), int32_t(xmax), int32_t(ymin), int32_t(ymax) };
}

uint32_t* SystemTextRenderer::PixelAt(int32_t x, int32_t y) const
{
    const BitmapImage& picture = *m_target->picture;
    uint8_t* row = picture.pixels + ptrdiff_t(y - m_target->clip.ymin) * picture.rowBytes;
    return reinterpret_cast<uint32_t*>(row) + (x - m_target->clip.xmin);
}

// Not through IntRect, where what doesn't meet anything becomes "no clip".
void SystemTextRenderer::PlatformClip(const IntRect& rect)
{
    m_clip.xmin = std::max(m_clip.xmin, rect.xmin);
    m_clip.xmax = std::min(m_clip.xmax, rect.xmax);
    m_clip.ymin = std::max(m_clip.ymin, rect.ymin);
    m_clip.ymax = std::min(m_clip.ymax, rect.ymax);
}

void SystemTextRenderer::PlatformFill(const IntRect& rect, uint32_t argb)
{
    const IntRect seen = Seen(rect.xmin, rect.xmax, rect.ymin, rect.ymax);
    for (int32_t y = seen.ymin; !seen.IsEmpty() && y < seen.ymax; y++)
        std::fill_n(PixelAt(seen.xmin, y), seen.Width(), argb | 0xff000000);
}

void SystemTextRenderer::PlatformDraw(int32_t x, int32_t baseline, const char16_t* text, int count, uint32_t argb)
{
    if (!m_target || !m_system)
        return;
    for (; count > kAtOnce; text += kAtOnce, count -= kAtOnce) {
        int32_t ends[kAtOnce];
        PlatformDraw(x, baseline, text, kAtOnce, argb);
        PlatformMeasure(text, kAtOnce, x, ends);
        x = ends[kAtOnce - 1];
    }
    int widths[kAtOnce];
    GetWidths(text, count, widths);
    const int64_t end = std::accumulate(widths, widths + count, int64_t(x));
    const FontMetrics metrics = PlatformMetrics();
    const int64_t margin = m_system->Metrics().tmHeight; // slanted letters lean out of their cells
    const IntRect seen = Seen(std::min<int64_t>(x, end) - margin, std::max<int64_t>(x, end) + margin,
        int64_t(baseline) - metrics.Above(), int64_t(baseline) + metrics.Below());
    if (seen.IsEmpty())
        return;
    const uint8_t* ink = SystemFonts::Get().Draw(
        *m_system, { seen.Width(), seen.Height() }, { x - seen.xmin, baseline - seen.ymin }, text, count, widths);
    for (int32_t y = seen.ymin; ink && y < seen.ymax; y++, ink += seen.Width())
        InkSpan(argb | 0xff000000, ink, PixelAt(seen.xmin, y), seen.Width()); // text covers
}
