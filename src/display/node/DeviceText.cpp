// Text that the platform's own fonts draw.

#include "display/DeviceTextHooks.h"
#include "display/EditTextHooks.h"
#include "display/SObject.h"

#include "config/telemetry/PlayerTelemetry.h"
#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/GlyphTables.h"
#include "display/StageCanvas.h"
#include "display/StaticText.h"
#include "display/TextRenderTarget.h"
#include "display/node/Changes.h"
#include "raster/BitmapSurface.h"
#include "raster/GlyphHooks.h"
#include "raster/RRasterizer.h"
#include "runtime/FixedDiv.h"

#include <algorithm>

// ---- Static text

namespace {

// The DefineFontInfo record of a font: its name, flags and codes.
struct FontInfo {
    enum { kWide = 0x1, kAnsi = 0x8, kShiftJis = 0x10 };

    explicit FontInfo(const CharacterDef& font)
    {
        SParser reader;
        reader.Attach(font.font.info, 0, font.font.infoLength);
        const int nameLength = reader.GetByte();
        if (nameLength > 0)
            reader.GetData(name, nameLength);
        name[nameLength] = 0;
        flags = reader.GetByte();
        if (font.font.infoTag == kTagDefineFontInfo2 && font.movie && font.movie->GetSwfVersion() >= 6)
            reader.GetByte(); // the language
        isWhole = !reader.IsUnsafe();
    }

    uint8_t name[256] = {};
    int flags;
    bool isWhole;
};

// Settles whether the text is left to the platform's fonts.
bool ProbeDeviceFonts(SObject& node, TextRenderTarget* target)
{
    constexpr int kProbeHeight = 24;

    DisplayHooks* player = node.GetPlayer();
    TextData& text = node.character->text;
    TextRecords records(*node.character);
    while (records.Next()) {
        if (!records.changesFont)
            continue;
        if (!records.font || records.font->tagCode != kTagDefineFont || !records.font->font.info) {
            text.deviceTextState = kUsesOutlines;
            return false;
        }
        FontData& font = records.font->font;
        if (font.deviceFontState == kNotProbed) {
            const FontInfo info(*records.font);
            if (!info.isWhole) {
                player->abortStatus = true;
                return false;
            }
            const bool isAnsi = (info.flags & (FontInfo::kAnsi | FontInfo::kShiftJis)) == FontInfo::kAnsi;
            const bool isInstalled = player->deviceText->SelectFont(
                kProbeHeight, info.name, info.flags, target, true, node.GetSwfVersion());
            font.deviceFontState = isInstalled || !isAnsi ? kUsesOutlines : kUsesDeviceFont;
        }
        if (font.deviceFontState == kUsesOutlines) {
            text.deviceTextState = kUsesOutlines;
            return false;
        }
    }
    text.deviceTextState = kUsesDeviceFont;
    return true;
}

// Hands the glyphs of one record to the platform, as many at once as it takes.
class CodeRun {
public:
    CodeRun(SObject& node, TextRenderTarget* target, const Matrix2D& toPixels)
        : m_node(node)
        , m_target(target)
        , m_toPixels(toPixels)
    {
    }

    void Draw(TextRecords& records, int& penX, int penY);

private:
    static constexpr int kMostBytes = 126;

    void Flush(const TextRecords& records, int& penX, int penY);

    SObject& m_node;
    TextRenderTarget* m_target;
    Matrix2D m_toPixels;
    uint8_t m_codes[kMostBytes];
    int m_advances[kMostBytes]; // device pixels
    int m_byteCount = 0;
    int m_glyphCount = 0;
    int m_advance = 0; // twips
    int m_deviceAdvance = 0;
};

void CodeRun::Draw(TextRecords& records, int& penX, int penY)
{
    const GlyphTables tables(records.font);
    const int codeSize = FontInfo(*records.font).flags & FontInfo::kWide ? 2 : 1;
    while (records.NextGlyph()) {
        const int code = std::max(tables.Code(records.glyph), 0);
        m_codes[m_byteCount++] = uint8_t(code);
        if (codeSize == 2)
            m_codes[m_byteCount++] = uint8_t(code >> 8);
        m_advance = WrapAdd(m_advance, records.advance);
        const FixedTerms* const fixed = m_toPixels.Fixed();
        const int end = fixed ? FixedMul(m_advance, fixed->a) : TruncateToInt(m_advance * MatrixGetA(m_toPixels));
        m_advances[m_glyphCount++] = WrapSub(end, m_deviceAdvance);
        m_deviceAdvance = end;
        if (m_byteCount + codeSize > kMostBytes)
            Flush(records, penX, penY);
    }
    Flush(records, penX, penY);
}

void CodeRun::Flush(const TextRecords& records, int& penX, int penY)
{
    constexpr int kEm = 1024;

    if (m_byteCount == 0)
        return;
    DisplayHooks* player = m_node.GetPlayer();
    Matrix2D pen;
    SetLetterSize(pen, records.height, kEm, player);
    pen.tx = penX;
    pen.ty = penY;
    Matrix2D placed;
    MatrixConcat(pen, m_toPixels, placed);

    int height, ratio;
    if (m_node.GetSwfVersion() > 7) {
        const FloatTerms& terms = MatrixToFloat(placed);
        height = TruncateToInt(double(terms.d) * kEm);
        ratio = terms.d != 0 ? TruncateToInt(double(terms.a) / terms.d * 65536) : 0;
    } else {
        const FixedTerms& terms = MatrixToFixed(placed);
        height = FixedMul(terms.d, kEm);
        ratio = FixedDiv(terms.a, terms.d);
    }
    player->deviceText->DrawCodes(m_target, height, ratio, placed.tx, placed.ty, records.color, m_codes, m_byteCount,
        m_advances, m_node.GetSwfVersion());
    penX = WrapAdd(penX, m_advance);
    m_byteCount = m_glyphCount = m_advance = m_deviceAdvance = 0;
}

} // namespace

bool SObject::RenderDeviceText(RRasterizer& rasterizer, DrawTransform& transform, TextRenderTarget* target)
{
    constexpr int kFontHeight = 1024;

    if (character->tagCode != kTagDefineText || character->text.deviceTextState == kUsesOutlines)
        return false;
    DisplayHooks* player = GetPlayer();
    TextRecords records(*character);
    Matrix2D toPixels;
    MatrixConcat(records.matrix, transform.matrix, toPixels);
    rasterizer.ScaleMatrixDownInPlace(toPixels);
    if (!toPixels.IsPositiveScaleOnly())
        return false;
    if (character->text.deviceTextState == kNotProbed && !ProbeDeviceFonts(*this, target))
        return false;

    rasterizer.BeginPaint();
    CodeRun run(*this, target, toPixels);
    int penX = 0;
    while (records.Next()) {
        if (records.changesFont) {
            const FontInfo info(*records.font);
            player->deviceText->SelectFont(kFontHeight, info.name, info.flags, target, false, GetSwfVersion());
        }
        if (records.movesX)
            penX = records.x;
        if (records.font)
            run.Draw(records, penX, records.y);
    }
    return true;
}

// ---- Text fields

namespace {

// Writes how long the drawing of a field took.
class FieldSpan {
public:
    explicit FieldSpan(DisplayHooks* player)
        : m_telemetry(player->telemetry && player->telemetry->IsActive() ? player->telemetry : nullptr)
        , m_start(m_telemetry ? m_telemetry->GetTimestamp() : 0)
    {
    }
    ~FieldSpan()
    {
        if (m_telemetry)
            m_telemetry->WriteSpan(".rend.text", m_start, false, false);
    }
    FieldSpan(const FieldSpan&) = delete;
    FieldSpan& operator=(const FieldSpan&) = delete;

private:
    PlayerTelemetry* m_telemetry;
    uint64_t m_start;
};

const DisplaySurface* ScrolledPicture(const SObject& node)
{
    const DisplaySurface* picture = node.IsCacheApplied() ? node.PeekDisplaySurface() : nullptr;
    return picture && (picture->applied.flags & CacheParams::kScrollRect) ? picture : nullptr;
}

// The masks and scroll rectangles around a field, up to the picture that it is part of.
template <class Visit> void ForEachFrame(SObject* field, Visit visit)
{
    for (SObject* node = field; node; node = node->parent) {
        if (node != field && node->IsCacheApplied() && node->PeekDisplaySurface()->HasOwnPicture())
            return;
        visit(*node, MaskOf(*node));
    }
}

} // namespace

// Past the rasteriser, which is clipped anew for what follows.
static void DrawFieldDirectly(
    SObject& self, RRasterizer& rasterizer, DrawTransform& transform, TextRenderTarget* target)
{
    if (target->surface && target->surface->GetGpuTarget())
        rasterizer.AttachSurfaceBits();
    else
        rasterizer.BeginPaint();
    EditTextHooks& field = *self.props->editText;
    field.SetColorTransform(transform.colorTransform);

    IntRect frame;
    frame.SetHuge();
    bool isFramed = false;
    ForEachFrame(&self, [&](SObject& node, SObject* maskNode) {
        if (const DisplaySurface* picture = ScrolledPicture(node)) {
            frame.Intersect(frame, picture->frameOnDevice);
            isFramed = true;
        }
        if (maskNode) {
            IntRect covered;
            maskNode->UnionEdgeBounds(covered);
            frame.Intersect(frame, covered);
            isFramed = true;
        }
    });
    if (!isFramed) {
        field.DrawDirect(target, &transform.layers, nullptr);
    } else if (!frame.IsEmpty() && frame.Overlaps(self.bounds)) {
        RectDivideByScale(frame, rasterizer.GetScale());
        field.DrawDirect(target, &transform.layers, &frame);
    }
    self.AddMaskEdgesUpChain(rasterizer);
}

bool SObject::RenderEditText(
    RRasterizer& rasterizer, DrawTransform& transform, TextRenderTarget* target, RFillStyle* clip)
{
    EditTextHooks* field = props->editText;
    if (!field)
        return false;
    const FieldSpan span(GetPlayer());
    BitmapSurface* surface = target ? target->surface : nullptr;
    bool mustRasterise = transform.layers.GetCount() > 0;
    if ((!target || surface) && GetSwfVersion() >= 10)
        mustRasterise |= transform.colorTransform.HasAlphaTransform() || (clip && !GetRectMaskBounds(nullptr, false));
    if (!mustRasterise) {
        if (!target)
            return false;
        if (!surface || !surface->RefusesDirectCopy()) {
            DrawFieldDirectly(*this, rasterizer, transform, target);
            return true;
        }
    }
    if (surface && surface->GetGpuTarget())
        PrepareRasterMasks(rasterizer, true);
    return field->DrawIntoRasterizer(transform, this, clip);
}
