/*
 * Scales advances by as much as fitting to whole pixels changes the shapes of glyphs, measured at
 * one pixel for 20 twips whatever the stage's scale. SelectFont has to come before Fit, which
 * otherwise returns the advance as it was.
 */
#include "text/FittedAdvances.h"

#include "display/DisplayHooks.h"
#include "display/SObject.h"
#include "raster/RRasterizer.h"
#include "text/RichEdit.h"
#include "textengine/aa/AaRasterizer.h"

#include <algorithm>
#include <cmath>

FittedAdvances::FittedAdvances(SObject& node)
{
    // GlyphRenderContext divides by the same scale, which leaves axes of 1/20 and a scale of 1.
    const double parts = node.GetRasterContext()->GetScale() / double(kTwips);
    m_transform.Reset(node.GetPlayer());
    MatrixSet(m_transform.matrix, parts, 0, 0, parts, 0, 0);
    m_context.Reset(new GlyphRenderContext(node, m_transform));
}

bool FittedAdvances::AreFitted() const
{
    return m_context->GridFit() == kAaFitPixel;
}

void FittedAdvances::SelectFont(CharacterDef* font, int32_t height)
{
    if (font == m_font && height == m_height)
        return;
    m_font = font;
    m_height = height;
    std::fill(std::begin(m_slots), std::end(m_slots), Slot());
}

int32_t FittedAdvances::Fit(char16_t code, int32_t advance)
{
    if (!m_font || code == ' ')
        return advance;
    // Codes 128 apart share a slot and push each other out; a glyph without a measure keeps ratio
    // 1 and shift 0.
    Slot& slot = m_slots[code % kSlots];
    if (slot.code != code) {
        AaGlyphScale scale;
        slot = { code, 1, 0 };
        if (m_context->LayoutGlyph(*m_font, code, m_height, 0xff000000, 0, 0, true, &scale) && scale.rawX > 0)
            slot = { code, scale.fittedX / scale.rawX, scale.shiftX * kTwips };
    }
    const float fitted = std::nearbyint(float(advance) * slot.ratio + slot.shift);
    return std::fabs(fitted) < RichEdit::kFar ? int32_t(fitted) : advance;
}
