// Text in fonts of the platform, which draws pixels and no outlines: a picture of the
// field's text that the rasteriser shows over the box, so that masks, blending and colour
// transforms treat it as any other content.

#include "text/RichEdit.h"

#include "display/SObject.h"
#include "display/ShapeFills.h"
#include "display/TextRenderTarget.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/DrawTransform.h"
#include "raster/RFillStyle.h"
#include "raster/RRasterizer.h"

#include <algorithm>

void RichEdit::AddTextPicture(const DrawTransform& transform)
{
    constexpr int32_t kLargest = 4096; // of an area that is pictured whole, seen or not
    if ((m_flags & kNoText) || m_textArea.IsEmpty() || !m_deviceMatrix.IsPositiveScaleOnly())
        return;
    auto* fill = new RFillStyle(m_node->GetRasterContext());
    const int unit = std::max(fill->GetOwner()->GetScale(), 1);
    // Where the layout's origin lies on the target: another place than on the stage when the
    // field is drawn into the picture of a parent.
    const int32_t shiftX = int32_t(int64_t(transform.matrix.tx) * 20 / unit) / 20 - m_deviceMatrix.tx;
    const int32_t shiftY = int32_t(int64_t(transform.matrix.ty) * 20 / unit) / 20 - m_deviceMatrix.ty;

    IntRect area = m_textArea;
    int64_t bottom = area.ymin;
    for (int i = std::clamp(m_scroll, 0, GetLineCount() - 1); i < GetLineCount() && bottom < area.ymax; i++)
        bottom += std::max(Measured(i).height, 1);
    area.ymax = int32_t(std::min<int64_t>(area.ymax, bottom + 1)); // an underline may reach below
    if (area.Width() > kLargest || area.Height() > kLargest) {
        area.xmin = std::max(area.xmin, -shiftX);
        area.ymin = std::max(area.ymin, -shiftY);
        area.xmax = std::min(area.xmax, area.xmin + kLargest);
        area.ymax = std::min(area.ymax, area.ymin + kLargest);
    }
    m_textPicture.allocationMayFail = true;
    if (area.xmin >= area.xmax || area.ymin >= area.ymax
        || !m_textPicture.Init(kBitmap32, area.Width(), area.Height())) {
        delete fill;
        return;
    }
    m_textPicture.hasAlpha = m_textPicture.noMipLevels = true;
    TextRenderTarget target(nullptr, &area);
    target.picture = &m_textPicture;
    {
        const TextLock lock(*m_renderer, &target);
        PaintField(IntRect(), true); // the box is drawn
    }

    area.Offset(shiftX, shiftY);
    FillMatrix place; // one texel a pixel
    place.tx = -int64_t(area.xmin) * 65536;
    place.ty = -int64_t(area.ymin) * 65536;
    fill->SetBitmapFill(transform.colorTransform, &m_textPicture, place, true, false);
    fill->index = m_boxShapes.fills ? m_boxShapes.fills->index + 1 : 0;
    fill->next = m_boxShapes.fills;
    m_boxShapes.fills = fill;
    RectMultiplyByScale(area, unit);
    Matrix2D inSubPixels;
    MatrixIdentity(inSubPixels, m_player);
    AddTransformedRectToRegion(area, inSubPixels, fill, m_node->GetDisplay(), m_boxShapes.edges);
}
