// Methods of BitmapData that take pixels from another bitmap, or from elsewhere in the same one.

#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "slvm1/BitmapCall.h"

#include "player/script/ScriptFilters.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "raster/filters/BitmapFilter.h"
#include "slvm1/ClipOperations.h"

#include <algorithm>

using enum BitmapCall::Method;
using enum BitmapCall::Result;

namespace {

// The first three arguments of most operations.
struct Source {
    PlayerBitmapData* bitmap = nullptr;
    IntRect rect;
    IntPoint at;

    int Read(const BitmapCall& to)
    {
        const bool hasRect = to.player.values.ReadRectangleObject(Argument(to.call, 1), rect);
        if (!to.player.values.ReadPointObject(Argument(to.call, 2), at))
            at = {};
        bitmap = BitmapOf(to.call, Argument(to.call, 0), true);
        if (!bitmap)
            return kNoBitmap;
        if (!bitmap->HasPixels() || !bitmap->GetSurface())
            return kNoPixels;
        if (!hasRect)
            return kNoRectangle;
        return to.Surface() ? kDone : kNotRun; // reading the arguments may have disposed of it
    }
    IntRect Destination() const { return { at.x, WrapAdd(at.x, rect.Width()), at.y, WrapAdd(at.y, rect.Height()) }; }
};

void Changed(const BitmapCall& in, const Source& source)
{
    IntRect area;
    area.Intersect(source.Destination(), in.Bounds());
    if (!area.IsEmpty())
        in.bitmap->InvalidateRect(area);
}

int CopyPixels(const BitmapCall& in)
{
    Source source;
    if (in.call->argumentCount < 3)
        return kNotRun;
    IntPoint alphaAt;
    const bool usesAlpha = in.call->argumentCount >= 5;
    if (usesAlpha && !in.player.values.ReadPointObject(in.call->arguments[4], alphaAt))
        alphaAt = {};
    const bool merges = in.Boolean(5, false);
    if (const int failure = source.Read(in))
        return failure;
    PlayerBitmapData* alpha = usesAlpha ? BitmapOf(in.call, in.call->arguments[3], true) : nullptr;
    PlayerBitmapData* const through = alpha && alpha->HasPixels() && alpha->IsTransparent() ? alpha : nullptr;
    const IntRect changed = in.bitmap->CopyPixels(*source.bitmap, source.rect, source.at, through, alphaAt, !merges);
    if (!changed.IsEmpty())
        in.bitmap->InvalidateRect(changed);
    return kDone;
}

int ApplyFilter(const BitmapCall& in)
{
    Source source;
    if (in.call->argumentCount < 4)
        return kNotRun;
    if (const int failure = source.Read(in))
        return failure;
    const ScriptValue& given = in.call->arguments[3];
    const BitmapFilter* filter = given.IsObject() ? GetScriptFilter(*given.GetObject()) : nullptr;
    if (!filter)
        return kNoFilter;
    IntRect changed;
    const auto result = in.bitmap->ApplyFilter(*filter, *source.bitmap->GetSurface(), source.rect, source.at, changed);
    if (result != PlayerBitmapData::Filtered::kDone)
        return kFilterFailed;
    changed.IntersectWith(in.Bounds());
    if (!changed.IsEmpty())
        in.bitmap->InvalidateRect(changed);
    return kDone;
}

int CopyChannel(const BitmapCall& in)
{
    Source source;
    if (in.call->argumentCount < 5)
        return kNotRun;
    const int from = in.Integer(3), to = in.Integer(4);
    if (const int failure = source.Read(in)) {
        in.Trace(failure);
        return failure;
    }
    in.bitmap->CopyChannel(source.bitmap->GetSurface(), source.rect, source.at, from, to);
    Changed(in, source);
    return kNotRun;
}

int Merge(const BitmapCall& in)
{
    Source source;
    if (in.call->argumentCount < 6)
        return kNotRun;
    const auto multiplier = [&in](int index) { return std::clamp(in.Integer(index, 256), 0, 256); };
    const PlayerBitmapData::Multipliers multipliers = { multiplier(3), multiplier(4), multiplier(5), multiplier(6) };
    if (const int failure = source.Read(in)) {
        in.Trace(failure);
        return failure;
    }
    in.bitmap->Merge(source.bitmap->GetSurface(), source.rect, source.at, multipliers);
    Changed(in, source);
    return kNotRun;
}

int PaletteMap(const BitmapCall& in)
{
    constexpr int kColors = 256;
    Source source;
    if (in.call->argumentCount < 4)
        return kNotRun;
    uint32_t colors[4][kColors] = {};
    const uint32_t* tables[4] = {};
    for (int i = 0; i < 4; i++) {
        const ScriptValue given = Argument(in.call, i + 3);
        ScriptObject* list = given.IsObject() ? given.GetObject() : nullptr;
        if (!list || list->GetKind() != ScriptObject::kArray)
            continue;
        const int count = std::clamp(list->GetLength(), 0, kColors);
        for (int j = 0; j < count; j++) {
            ScriptValue color;
            list->GetElement(j, color);
            colors[i][j] = uint32_t(in.player.values.ToInteger(color));
        }
        tables[i] = colors[i];
    }
    if (const int failure = source.Read(in)) {
        in.Trace(failure);
        return failure;
    }
    PlayerBitmapData::PaletteMap(
        source.bitmap->GetSurface(), in.Surface(), source.rect, source.at, tables[0], tables[1], tables[2], tables[3]);
    Changed(in, source);
    return kNotRun;
}

int Threshold(const BitmapCall& in)
{
    static constexpr const char* kNames[] = { "<", ">", "==", "!=", "<=", ">=" }; // as PlayerBitmapData::Comparison
    Source source;
    if (in.call->argumentCount < 5)
        return kNotRun;
    CharString name;
    in.player.values.ToStringInto(in.call->arguments[3], name);
    int comparison = 0;
    for (int i = 0; i < 6; i++) {
        if (name.Equals(kNames[i]))
            comparison = i;
    }
    const uint32_t threshold = uint32_t(in.Integer(4));
    const int given = in.Integer(5);
    const uint32_t mask = uint32_t(in.Integer(6, -1));
    const bool copiesSource = in.Boolean(7, false);
    if (const int failure = source.Read(in))
        return failure;
    // Older content gives transparent bitmaps the colour as they store it.
    const uint32_t color = in.player.GetSwfVersion() >= 9 ? in.Stored(given) : uint32_t(given);
    const int count = PlayerBitmapData::Threshold(source.bitmap->GetSurface(), in.Surface(), source.rect, source.at,
        comparison, threshold, color, mask, copiesSource);
    Changed(in, source);
    return count;
}

int PixelDissolve(const BitmapCall& in)
{
    Source source;
    if (in.call->argumentCount < 5)
        return kNotRun;
    const int seed = in.Integer(3), count = in.Integer(4), color = in.Integer(5);
    if (const int failure = source.Read(in))
        return failure;
    const int next = PlayerBitmapData::PixelDissolve(
        source.bitmap->GetSurface(), source.rect, in.Surface(), source.at, seed, count, in.Stored(color));
    Changed(in, source);
    return next;
}

} // namespace

int RunBitmapCopy(const BitmapCall& in)
{
    switch (in.call->method) {
    case kCopyPixels:
        return CopyPixels(in);
    case kApplyFilter:
        return ApplyFilter(in);
    case kThreshold:
        return Threshold(in);
    case kPixelDissolve:
        return PixelDissolve(in);
    case kPaletteMap:
        return PaletteMap(in);
    case kMerge:
        return Merge(in);
    case kCopyChannel:
        return CopyChannel(in);
    default:
        return kNotRun;
    }
}
