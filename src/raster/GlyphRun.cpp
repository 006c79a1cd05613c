#include "raster/GlyphRun.h"

#include "raster/GlyphHooks.h"
#include "raster/RasterPlayer.h"
#include "swf/Geometry.h"

#include <algorithm>

GlyphRunList::GlyphRunList(RasterPlayer* player)
    : m_player(*player->GetLink().AddRef())
{
}

GlyphRunList::~GlyphRunList()
{
    Clear();
    m_player.Release();
}

RasterPlayer* GlyphRunList::GetPlayer() const
{
    return m_player.Get();
}

GlyphHooks* GlyphRunList::GetGlyphHooks() const
{
    RasterPlayer* player = m_player.Get();
    return player ? player->GetGlyphHooks() : nullptr;
}

uint16_t GlyphRunList::FindStyle(const CsmSettings& style)
{
    const CsmSettings* const begin = m_styles.Data();
    const CsmSettings* const end = begin + m_styleCount;
    const CsmSettings* const found = std::find(begin, end, style);
    if (found != end)
        return uint16_t(found - begin);
    if (m_styleCount == 0x8000 || !m_styles.Reserve(size_t(m_styleCount) + 1, size_t(m_styleCount)))
        return 0;
    m_styles[size_t(m_styleCount)] = style;
    return uint16_t(m_styleCount++);
}

void GlyphRunList::AddGlyph(const GlyphRecord& glyph, const CsmSettings& style)
{
    if (m_prepared)
        Clear();
    const uint16_t styleIndex = FindStyle(style);
    if (!m_glyphs.Reserve(size_t(m_count) + 1, size_t(m_count)))
        return;
    GlyphRecord& added = m_glyphs[size_t(m_count++)];
    added = glyph;
    added.styleIndex = styleIndex;
}

void GlyphRunList::Reserve(int count)
{
    m_glyphs.Reserve(size_t(m_count) + size_t(std::max(count, 0)), size_t(m_count));
}

void GlyphRunList::Clear()
{
    GlyphHooks* text = GetGlyphHooks();
    for (int i = 0; i < m_count; i++) {
        if (text && m_glyphs[size_t(i)].bitmap)
            text->ReleaseGlyph(m_glyphs[size_t(i)].bitmap);
    }
    m_count = 0;
    m_styleCount = 0;
    m_prepared = false;
}

void GlyphRunList::Prepare(const IntRect& clip)
{
    if (!m_prepared) {
        if (!m_byTop.Reserve(size_t(m_count)))
            return Clear();
        for (int i = 0; i < m_count; i++)
            m_byTop[size_t(i)] = uint32_t(i);
        std::stable_sort(m_byTop.Data(), m_byTop.Data() + m_count,
            [&](uint32_t a, uint32_t b) { return m_glyphs[a].top < m_glyphs[b].top; });
        m_prepared = true;
    }
    GlyphHooks* text = GetGlyphHooks();
    for (int i = 0; i < m_count; i++) {
        GlyphRecord& glyph = m_glyphs[size_t(i)];
        // One pixel more on the right: coverage may be moved there.
        if (!text || glyph.rendered || glyph.bottom < clip.ymin || glyph.top >= clip.ymax || glyph.x1 < clip.xmin
            || glyph.x0 >= clip.xmax)
            continue;
        if (!glyph.bitmap)
            text->RenderGlyph(this, &glyph);
        glyph.rendered = true;
    }
}
