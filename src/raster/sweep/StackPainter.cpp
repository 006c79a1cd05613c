/*
 * Composes the fills that cover a stretch of one row, from the lowest up; a stack lists its slots
 * topmost first. Paint writes to the row and GetColors to the caller's buffer, and both go through
 * Lay, which looks for a known result before LayEach takes the fills singly or ComposeGroup takes
 * a whole group. SetRow must come first, since m_y and m_pixels belong to the row, while known
 * colours and glyph cursors stay in the pools between calls.
 */
#include "raster/sweep/StackPainter.h"

#include "raster/RFillStyle.h"
#include "raster/RasterPools.h"
#include "raster/fills/BitmapSpans.h"
#include "raster/fills/GlyphSpans.h"
#include "raster/fills/GradientSpans.h"
#include "raster/fills/PerspectiveSpans.h"
#include "raster/fills/ShaderSpans.h"
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/BlendSpans.h"
#include "raster/sweep/FillLayers.h"
#include "raster/sweep/OpenFills.h"

#include <algorithm>

// What several fills come to over pixels that are kept, samples and whole pixels alike. Letters look at what they are
// written on.
bool StackPainter::IsComposedAlone(const RStack& stack) const
{
    return m_job.keepTarget && stack.count > 1 && !(stack.flags & (RFillSlot::kOpaque | RFillSlot::kSpecial))
        && std::none_of(
            stack.slots, stack.slots + stack.count, [&](uint32_t slot) { return m_job.slots[slot].fill->GetGlyphs(); });
}

void StackPainter::Paint(const RStack& stack, int x0, int x1)
{
    // The fills are composed over transparent pixels in a buffer, and the result is laid over the
    // target once.
    if (IsComposedAlone(stack)) {
        for (int x = x0; x < x1; x += kChunk) {
            const int end = std::min(x + kChunk, x1);
            uint32_t colors[kChunk];
            GetColors(stack, x, end, colors);
            CompositeSpanOver(colors, m_pixels + x, end - x);
        }
        return;
    }
    // Straight onto the row, which holds what lies below.
    if (!(stack.flags & RFillSlot::kOpaque) && (stack.flags & RFillSlot::kSpecial || !m_job.keepTarget))
        ReadBackground(x0, x1, m_pixels + x0);
    // ComposeGroup keeps pixels in buffers of kChunk, so a grouped stack is cut up: 600 pixels go
    // as 256, 256 and 88. Other stacks take the span in one step.
    const int step = stack.flags & RFillSlot::kGrouped ? kChunk : x1 - x0;
    for (int x = x0; x < x1; x += step)
        Lay(stack, x, std::min(x + step, x1), m_pixels + x);
}

void StackPainter::GetColors(const RStack& stack, int x0, int x1, uint32_t* out)
{
    if (!(stack.flags & (RFillSlot::kOpaque | RFillSlot::kSpecial)))
        std::fill_n(out, x1 - x0, 0);
    else if (!(stack.flags & RFillSlot::kOpaque))
        ReadBackground(x0, x1, out);
    Lay(stack, x0, x1, out);
}

void StackPainter::ReadBackground(int x0, int x1, uint32_t* out)
{
    if (!m_job.keepTarget) {
        std::fill_n(out, x1 - x0, m_job.clearsRows ? 0 : 0xffffffff);
        return;
    }
    // Paint passes the row itself as out, so a pixel may be read and written in one place. An
    // opaque target's alpha is forced to full: 0x00123456 becomes 0xff123456.
    for (int x = x0; x < x1; x++)
        out[x - x0] = m_pixels[x] | (m_job.opaqueTarget ? 0xff000000 : 0);
}

// Lays the fills over the pixels. Plain colours come to the same wherever these are the same.
void StackPainter::Lay(const RStack& stack, int x0, int x1, uint32_t* out)
{
    const int count = x1 - x0;
    // Comparing the span with itself shifted by one tells whether all pixels are equal. A single
    // pixel passes; count must not be 0, as the range would then end before it begins.
    if (!(stack.flags & RFillSlot::kSteady) || !std::equal(out + 1, out + count, out))
        return LayEach(stack, x0, x1, out);
    // The ground's colour is part of the key, since the same fills come to something else over
    // another ground.
    const uint64_t signature = stack.signature ^ SignatureOf(*out | uint64_t(1) << 33); // no slot has this number
    // The highest bits of the signature choose the entry. It holds one result, so another
    // signature that lands there replaces it, and one pixel is composed anew.
    KnownColor& known = m_pools.knownColors[signature >> (64 - KnownColor::kTableBits)];
    if (known.signature != signature) {
        LayEach(stack, x0, x0 + 1, out);
        known = { signature, ColorToWide(*out) };
    }
    FillWords32(out, PackWide(known.color), count);
}

void StackPainter::LayEach(const RStack& stack, int x0, int x1, uint32_t* out)
{
    for (int left = stack.count; left > 0;) {
        const uint32_t slot = stack.slots[left - 1];
        const RFillSlot& place = m_job.slots[slot];
        const bool isAlone = left == 1 || m_job.slots[stack.slots[left - 2]].groupId != place.groupId;
        if (!place.layers) {
            LayFill(slot, x0, x1, out);
            // kBlendModeCount stands for no mode here. With another value the plain colour is
            // blended straight onto the pixels, without a buffer.
            left--;
        } else if (isAlone && place.groupBlend != kBlendModeCount) {
            BlendConstant(BlendMode(place.groupBlend), PackWide(place.color), out, x1 - x0);
            left--;
        } else {
            // This must take at least one fill or the loop would not end, which relies on the
            // layers having a level 0.
            left = ComposeGroup(stack, left, x0, x1, out, -1);
        }
    }
}

static void BlendLayer(const FillLayers& layers, int level, int band, const uint32_t* source, uint32_t* out, int count)
{
    // A level past the last one means that no blend is left to apply.
    if (level >= layers.count)
        return CompositeSpanOver(source, out, count);
    const BlendLevel& group = layers.levels[level];
    if (group.type == kBlendShader && group.shader)
        BlendWithShader(group.shader, band, source, out, count);
    else
        BlendSpan(BlendMode(group.type), source, out, count);
}

// Lays the group of the lowest fill that is left over the pixels, and everything else that
// belongs to the same group at the given level; -1 is the outside of all groups. Answers how
// many fills are left then.
int StackPainter::ComposeGroup(const RStack& stack, int left, int x0, int x1, uint32_t* out, int level)
{
    // The outermost call handles one group of level 0, so fills are matched by that level then.
    const int compared = std::max(level, 0);
    const int count = x1 - x0;
    const auto layersAt = [&](int i) { return i > 0 ? m_job.slots[stack.slots[i - 1]].layers : nullptr; };
    const auto isInGroup = [&](int i, int groupLevel, uint32_t id) {
        const FillLayers* layers = layersAt(i);
        return layers && layers->count > groupLevel && layers->levels[groupLevel].groupId == id;
    };

    const uint32_t group = layersAt(left)->levels[compared].groupId;
    while (isInGroup(left, compared, group)) {
        const FillLayers& layers = *layersAt(left);
        const int inner = layers.FindBlend(level + 1);
        // Inside a group an eraser has the group's own pixels to cut into, so the fill is dropped
        // in the outermost call only.
        if (level == -1 && !m_job.targetIsLayer && layers.HasMaskMode(inner)) {
            left--; // nothing of its own to cut into
            continue;
        }
        // Shared means that the next fill up belongs to the same inner group. Two opaque 0x808080
        // fills that share a multiply group over white come to 0x808080; in groups of their own,
        // the second multiplies the first to 0x404040.
        const bool shared = inner < layers.count && isInGroup(left - 1, inner, layers.levels[inner].groupId);
        uint32_t pixels[kChunk];
        if (inner < layers.count && (shared || !layers.CanBlendDirectly(inner))) {
            std::fill_n(pixels, count, 0);
            left = ComposeGroup(stack, left, x0, x1, pixels, inner);
            // The transform comes after the group is composed, so covered fills don't show
            // through: opaque red over black at half alpha gives 0xffff8080 on white, with no
            // trace of the black.
            if (layers.tables[inner])
                ApplyColorTransformSpan(*layers.tables[inner], pixels, count);
            BlendLayer(layers, inner, m_band, pixels, out, count);
            continue;
        }
        const uint32_t slot = stack.slots[--left];
        // Subpixel letters need the pixels they are written on, so they skip the transparent
        // buffer, and with it the colours and the blend below.
        if (m_job.slots[slot].fill->GetKind() == kFillSubpixelGlyphs) {
            LayFill(slot, x0, x1, out);
            continue;
        }
        std::fill_n(pixels, count, 0);
        LayFill(slot, x0, x1, pixels);
        layers.ApplyColors(inner, pixels, count);
        BlendLayer(layers, inner, m_band, pixels, out, count);
    }
    return left;
}

void StackPainter::LayFill(uint32_t slot, int x0, int x1, uint32_t* out)
{
    const RFillSlot& place = m_job.slots[slot];
    const RFillStyle& fill = *place.fill;
    const int count = x1 - x0;
    const bool opaque = place.flags & RFillSlot::kOpaque;
    if (place.flags & RFillSlot::kColor) {
        const uint32_t color = PackWide(fill.color);
        return opaque ? FillWords32(out, color, count) : CompositeConstantOver(color, out, count);
    }
    if (const GlyphRunList* glyphs = fill.GetGlyphs()) {
        GlyphCursor*& cursor = m_pools.glyphCursors[slot];
        // The cursor is made at the slot's first span and kept for later ones. If none can be
        // made, nothing is painted and the next span tries again.
        if (!cursor)
            cursor = GlyphCursor::Make(*glyphs, m_pools.paintArena);
        const int x = m_job.area.xmin + x0;
        if (cursor)
            cursor->Paint(fill.GetKind() == kFillSubpixelGlyphs, x, x + count, m_y, out);
        return;
    }
    if (opaque)
        return GetFillColors(fill, x0, x1, out);
    if (const BitmapFillData* const bitmap = fill.GetBitmap()) {
        if (const uint32_t* const colors = FindBitmapColors(*bitmap, m_job.area.xmin + x0, m_y, count))
            return CompositeSpanOver(colors, out, count);
    }
    for (int x = x0; x < x1; x += kChunk) {
        const int end = std::min(x + kChunk, x1);
        uint32_t pixels[kChunk];
        GetFillColors(fill, x, end, pixels);
        CompositeSpanOver(pixels, out + (x - x0), end - x);
    }
}

void StackPainter::GetFillColors(const RFillStyle& fill, int x0, int x1, uint32_t* out)
{
    const int x = m_job.area.xmin + x0;
    const int count = x1 - x0;
    switch (fill.GetKind()) {
    case kFillBitmap:
        return GetBitmapColors(*fill.GetBitmap(), x, m_y, count, m_band, out);
    case kFillGradient:
        return GetGradientColors(*fill.GetGradient(), m_job.scale, x, m_y, count, out);
    case kFillTriangles:
        return GetTriangleColors(*fill.GetTriangles(), x, m_y, count, out);
    case kFillShader:
        return GetShaderColors(*fill.GetShader(), m_band, x, m_y, count, out);
    case kFillSolid: // these are painted elsewhere
    case kFillSubpixelGlyphs:
    case kFillGreyGlyphs:
    case kFillClip:
    case kFillClear:
        break;
    }
    // Zero is transparent, so composing such a fill over pixels leaves them as they are.
    std::fill_n(out, count, 0);
}
