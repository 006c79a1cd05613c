// BitmapData (class 1100).

#include "display/CharacterDef.h"
#include "display/SObject.h"
#include "display/ScriptFilters.h"
#include "host/runtime/PlayerTrace.h"
#include "net/SecurityContext.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/BitmapSurface.h"
#include "raster/DrawTransform.h"
#include "raster/PlayerBitmapData.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "raster/filters/BitmapFilter.h"
#include "raster/pixels/ArgbSpans.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"

#include <algorithm>

namespace {

enum Method : int {
    kConstructor,
    kGetPixel,
    kSetPixel,
    kFillRect,
    kCopyPixels,
    kApplyFilter,
    kScroll,
    kThreshold,
    kDraw,
    kPixelDissolve,
    kGetPixel32,
    kSetPixel32,
    kFloodFill,
    kGetColorBoundsRect,
    kPerlinNoise,
    kColorTransform,
    kHitTest,
    kPaletteMap,
    kMerge,
    kNoise,
    kCopyChannel,
    kClone,
    kDispose,
    kGenerateFilterRect,
    kCompare,
    kLoadBitmap = 40,
    kWidth = 100,
    kHeight = 102,
    kRectangle = 104,
    kTransparent = 106,
};

enum Result : int {
    kNotRun = -1,
    kDone = 0,
    kNoBitmap = -2,
    kNoPixels = -3,
    kNoRectangle = -4,
    kNoFilter = -5,
    kRefused = -5, // draw
    kFilterFailed = -6,
    kNoMatrix = -4,
    kOtherWidth = -3,
    kOtherHeight = -4,
};

void ReleaseBitmap(void* data)
{
    static_cast<PlayerBitmapData*>(data)->Release(nullptr);
}

// A running call on a bitmap that has pixels of its own. The bitmap is held: a conversion may
// run a script that disposes of it, and then the surface is null.
struct Picture {
    NativeCallRecord* call;
    CorePlayer& player;
    PlayerBitmapData* bitmap;

    int Integer(int index, int otherwise = 0) const
    {
        return index < call->argumentCount ? player.ToInteger(call->arguments[index]) : otherwise;
    }
    bool Boolean(int index, bool otherwise) const
    {
        return index < call->argumentCount ? player.ToBoolean(call->arguments[index]) : otherwise;
    }
    double Number(int index) const { return NumberArgument(call, index); }
    void Trace(int code) const { PlayerTrace("Failure %f\n", double(code)); }

    BitmapSurface* Surface() const { return bitmap->GetSurface(); }
    IntRect Bounds() const { return { 0, bitmap->GetWidth(), 0, bitmap->GetHeight() }; }
    // As the surface keeps the colour.
    uint32_t Stored(int argb) const
    {
        const uint32_t color = uint32_t(argb) | 0xff000000;
        return bitmap->IsTransparent() ? PremultiplyPixel(color, uint32_t(argb) >> 24) : color;
    }
};

// The first three arguments of most operations.
struct Source {
    PlayerBitmapData* bitmap = nullptr;
    IntRect rect;
    IntPoint at;

    int Read(const Picture& to)
    {
        const bool hasRect = to.player.ReadRectangleObject(Argument(to.call, 1), rect);
        if (!to.player.ReadPointObject(Argument(to.call, 2), at))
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

void Changed(const Picture& in, const Source& source)
{
    IntRect area;
    area.Intersect(source.Destination(), in.Bounds());
    if (!area.IsEmpty())
        in.bitmap->InvalidateRect(area);
}

// ---- Making objects

// The object's memory is next to nothing beside the picture's, of which the collector hears.
void Hold(ScriptObject* object, PlayerBitmapData* bitmap)
{
    bitmap->StartMemoryAccounting();
    object->BecomeNative(ScriptObject::kBitmapData, bitmap, ReleaseBitmap);
}

void Construct(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    PlayerBitmapData* bitmap = nullptr;
    if (call->argumentCount >= 2 && object) {
        const int width = player.ToInteger(call->arguments[0]);
        const int height = player.ToInteger(call->arguments[1]);
        const bool isTransparent = call->argumentCount < 3 || player.ToBoolean(call->arguments[2]);
        const uint32_t color = call->argumentCount < 4 ? 0xffffffff : uint32_t(player.ToInteger(call->arguments[3]));
        bitmap = PlayerBitmapData::Create(&player, width, height, isTransparent, color, false);
    }
    if (!bitmap || !bitmap->HasPixels()) {
        if (bitmap)
            bitmap->Release(nullptr);
        call->constructing = 0; // the result is undefined
        return;
    }
    Hold(object, bitmap);
}

ScriptValue Wrap(CorePlayer& player, ScriptObject* prototype, PlayerBitmapData* bitmap)
{
    ScriptObject* object = ScriptObject::Create(&player);
    object->SetProto(prototype, 0);
    Hold(object, bitmap);
    return ScriptValue::FromObject(object);
}

void LoadBitmap(NativeCallRecord* call, ScriptObject* constructor)
{
    CorePlayer& player = *call->player;
    ScriptThread* caller = CallingClip(call);
    if (call->argumentCount < 1 || !caller)
        return;
    char* name = player.ToString(call->arguments[0]);
    const CharacterDef* character = caller->FindExportedCharacter(name);
    FixedFree(name);
    if (!character || character->kind != kKindBitmap || !character->image)
        return;
    PlayerBitmapData* bitmap = new PlayerBitmapData(&player, character->image);
    if (!bitmap->HasPixels()) {
        bitmap->Release(nullptr);
        return;
    }
    const ScriptValue* prototype = constructor->FindMember(player.known.prototype);
    call->result = Wrap(player, prototype && prototype->IsObject() ? prototype->GetObject() : nullptr, bitmap);
}

// ---- Copying

int CopyPixels(const Picture& in)
{
    Source source;
    if (in.call->argumentCount < 3)
        return kNotRun;
    IntPoint alphaAt;
    const bool usesAlpha = in.call->argumentCount >= 5;
    if (usesAlpha && !in.player.ReadPointObject(in.call->arguments[4], alphaAt))
        alphaAt = {};
    const bool merges = in.Boolean(5, false);
    if (const int failure = source.Read(in))
        return failure;
    PlayerBitmapData* alpha = usesAlpha ? BitmapOf(in.call, in.call->arguments[3], true) : nullptr;
    BitmapSurface* alphaSurface = alpha && alpha->HasPixels() && alpha->IsTransparent() ? alpha->GetSurface() : nullptr;

    // Pixels that the copy overwrites before it reads them are set aside.
    PlayerBitmapData* aside = nullptr;
    BitmapSurface* from = source.bitmap->GetSurface();
    IntRect rect = source.rect;
    rect.IntersectWith(in.Bounds());
    const bool isBehind = source.at.y > rect.ymin || (source.at.y == rect.ymin && source.at.x > rect.xmin);
    if (source.bitmap == in.bitmap && isBehind && !rect.IsEmpty() && rect.ContainsPoint(source.at))
        aside = PlayerBitmapData::Clone(&in.player, *in.bitmap);
    if (aside && aside->GetSurface())
        from = aside->GetSurface();
    const IntRect changed = PlayerBitmapData::CopyPixelsCore(PixelTarget(from), in.Surface(), source.rect, source.at,
        alphaSurface, alphaSurface ? &alphaAt : nullptr, !merges);
    if (aside)
        aside->Release(nullptr);
    if (!changed.IsEmpty())
        in.bitmap->InvalidateRect(changed);
    return kDone;
}

int ApplyFilter(const Picture& in)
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
    const IntRect sourceBounds = { 0, source.bitmap->GetWidth(), 0, source.bitmap->GetHeight() };
    IntRect rect = source.rect;
    rect.IntersectWith(sourceBounds);
    const FilterScale scale;
    IntRect area = rect.IsEmpty() ? rect : filter->GetFilterRect(sourceBounds, rect, 1, scale);
    if (area.IsEmpty() || !in.player.IsValidBitmapSize(area.Width(), area.Height()))
        return kFilterFailed;
    area.Offset(WrapSub(source.at.x, rect.xmin), WrapSub(source.at.y, rect.ymin));
    // So far away nothing meets the bitmap, and the far edges may have wrapped.
    const auto isFar = [](int edge) { return edge < -IntRect::kEmpty || edge > IntRect::kEmpty; };
    if (isFar(area.xmin) || isFar(area.ymin))
        return kDone;
    if (!filter->Apply(*source.bitmap->GetSurface(), rect, *in.Surface(), area, sourceBounds, scale))
        return kFilterFailed;
    area.IntersectWith(in.Bounds());
    if (!area.IsEmpty())
        in.bitmap->InvalidateRect(area);
    return kDone;
}

int CopyChannel(const Picture& in)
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

int Merge(const Picture& in)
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

int PaletteMap(const Picture& in)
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
            colors[i][j] = uint32_t(in.player.ToInteger(color));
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

int Threshold(const Picture& in)
{
    static constexpr const char* kNames[] = { "<", ">", "==", "!=", "<=", ">=" }; // as PlayerBitmapData::Comparison
    Source source;
    if (in.call->argumentCount < 5)
        return kNotRun;
    CharString name;
    in.player.ToStringInto(in.call->arguments[3], name);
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
    const uint32_t color = in.player.GetSwfVersion() >= 9 ? in.Stored(given) : uint32_t(given);
    const int count = PlayerBitmapData::Threshold(source.bitmap->GetSurface(), in.Surface(), source.rect, source.at,
        comparison, threshold, color, mask, copiesSource);
    Changed(in, source);
    return count;
}

int PixelDissolve(const Picture& in)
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

// ---- Drawing

int Draw(const Picture& in)
{
    const NativeCallRecord* call = in.call;
    if (call->argumentCount < 1)
        return kNotRun;
    DrawTransform transform;
    transform.Reset(&in.player);
    const ScriptValue matrix = Argument(call, 1);
    if (!matrix.IsUndefined() && !matrix.IsNull() && !in.player.ReadMatrixObject(matrix, transform.matrix)) {
        PlayerTrace("Image.draw Failure %f\n", double(kNoMatrix));
        return kNoMatrix;
    }
    double colors[8];
    if (ReadColorTransformValue(Argument(call, 2), colors))
        transform.colorTransform = ToColorTransformData(colors);
    const ScriptValue blend = Argument(call, 3);
    int mode = kBlendNormal;
    if (blend.IsNumber()) {
        const int number = TruncateToInt(blend.GetNumber());
        mode = number > kBlendNormal && number < kBlendShader ? number : int(kBlendNormal);
    } else if (blend.IsString()) {
        CharString name;
        in.player.ToStringInto(blend, name);
        mode = std::max(BlendModeFromName(name.Text()), int(kBlendNormal));
    }
    if (mode != kBlendNormal)
        transform.layers.Push(uint8_t(mode));
    IntRect clip;
    if (!in.player.ReadRectangleObject(Argument(call, 4), clip))
        clip = in.Bounds();
    const bool smoothing = in.Boolean(5, false);

    if (PlayerBitmapData* source = BitmapOf(call, call->arguments[0], false)) {
        if (!source->HasPixels())
            return kNoPixels;
        in.bitmap->DrawBitmapData(*source, transform, clip, smoothing);
        return kDone;
    }
    SObject* node = NodeOf(call, call->arguments[0]);
    if (!node)
        return kNoBitmap;
    DrawError error;
    if (in.bitmap->DrawDisplayObject(in.player.CurrentContext(), node, transform, clip, error))
        return kDone;
    LogInsecureRequest(&in.player, error.url.Text(), error.caller);
    return kRefused;
}

int FillRect(const Picture& in)
{
    IntRect rect;
    if (in.call->argumentCount < 2 || !in.player.ReadRectangleObject(in.call->arguments[0], rect))
        return kNotRun;
    const int color = in.Integer(1);
    rect.IntersectWith(in.Bounds());
    if (in.Surface() && !rect.IsEmpty() && SurfaceFillRect(in.Surface(), rect, in.Stored(color)))
        in.bitmap->InvalidateRect(rect);
    return kDone;
}

int ApplyColorTransform(const Picture& in)
{
    IntRect rect;
    double colors[8];
    if (in.call->argumentCount < 2)
        return kNotRun;
    const bool hasRect = in.player.ReadRectangleObject(in.call->arguments[0], rect);
    if (!hasRect || !ReadColorTransformValue(in.call->arguments[1], colors)) {
        const int failure = hasRect ? -3 : -2;
        PlayerTrace("Failure %d\n", failure);
        return failure;
    }
    rect.IntersectWith(in.Bounds());
    if (!in.Surface() || rect.IsEmpty())
        return kNotRun;
    PlayerBitmapData::ApplyColorTransform(in.Surface(), rect, ToColorTransformData(colors));
    in.bitmap->InvalidateRect(rect);
    return kNotRun;
}

int FloodFill(const Picture& in)
{
    if (in.call->argumentCount < 3)
        return kNotRun;
    const int x = in.Integer(0), y = in.Integer(1), color = in.Integer(2);
    IntRect changed;
    if (!in.Surface() || !PlayerBitmapData::FloodFill(in.Surface(), in.Bounds(), x, y, in.Stored(color), changed)
        || changed.IsEmpty())
        return kDone;
    in.bitmap->InvalidateRect(changed);
    return 1;
}

int Noise(const Picture& in)
{
    if (in.call->argumentCount < 1)
        return kNotRun;
    const int seed = in.Integer(0);
    const int low = std::clamp(in.Integer(1), 0, 255);
    const int high = std::clamp(in.Integer(2, 255), low, 255);
    const int channels = in.Integer(3, 7);
    const bool isGrey = in.Boolean(4, false);
    if (!in.Surface())
        return kNotRun;
    in.bitmap->Noise(in.Bounds(), seed, low, high, channels, isGrey);
    in.bitmap->InvalidateAll();
    return kDone;
}

int PerlinNoise(const Picture& in)
{
    constexpr int kMostOctaves = 30;
    if (in.call->argumentCount < 6)
        return kNotRun;
    double offsetsX[kMostOctaves + 1] = {}, offsetsY[kMostOctaves + 1] = {};
    PlayerBitmapData::Perlin noise = {};
    noise.baseX = in.Number(0);
    noise.baseY = in.Number(1);
    noise.octaves = std::clamp(in.Integer(2), 0, kMostOctaves);
    noise.seed = in.Integer(3);
    noise.stitch = in.Boolean(4, false);
    noise.fractal = in.Boolean(5, false);
    noise.channels = in.Integer(6, 7);
    noise.grey = in.Boolean(7, false);
    noise.offsetsX = offsetsX;
    noise.offsetsY = offsetsY;
    const ScriptValue offsets = Argument(in.call, 8);
    ScriptObject* list = offsets.IsObject() ? offsets.GetObject() : nullptr;
    const bool isArray = list && list->GetKind() == ScriptObject::kArray;
    for (int i = 0; list && i < noise.octaves; i++) {
        ScriptValue point = offsets, x, y;
        if (isArray && (i >= list->GetLength() || !list->GetElement(i, point)))
            break;
        if (!point.IsObject() || !in.player.GetMember(point.GetObject(), in.player.known.xName, x)
            || !in.player.GetMember(point.GetObject(), in.player.known.yName, y))
            continue;
        offsetsX[i] = in.player.ToNumber(x);
        offsetsY[i] = in.player.ToNumber(y);
    }
    if (!in.Surface() || !in.bitmap->PerlinNoise(in.Bounds(), noise))
        return kNotRun;
    in.bitmap->InvalidateAll();
    return kDone;
}

// ---- Looking

int GetColorBounds(const Picture& in)
{
    if (in.call->argumentCount < 2)
        return kNotRun;
    const uint32_t mask = uint32_t(in.Integer(0)), color = uint32_t(in.Integer(1));
    const bool findsColor = in.Boolean(2, true);
    IntRect found;
    if (!in.Surface()
        || !PlayerBitmapData::GetColorBoundsRect(in.Surface(), in.Bounds(), mask, color, findsColor, found))
        return kNotRun;
    NewRectangleObject(in.call, found.xmin, found.ymin, found.Width(), found.Height());
    return kNotRun;
}

int HitTest(const Picture& in)
{
    const NativeCallRecord* call = in.call;
    IntPoint first;
    if (call->argumentCount < 3)
        return kNotRun;
    if (!in.player.ReadPointObject(call->arguments[0], first)) {
        PlayerTrace("Failure %d\n", -2);
        return -2;
    }
    const int alpha = std::clamp(in.Integer(1), 0, 255);
    IntRect rect;
    IntPoint point;
    bool isHit;
    if (in.player.ReadRectangleObject(call->arguments[2], rect)) {
        isHit = in.bitmap->HitTestRect(alpha, first, rect);
    } else if (in.player.ReadPointObject(call->arguments[2], point)) {
        isHit = in.bitmap->HitTestPoint(alpha, first, point);
    } else {
        if (call->argumentCount > 3 && !in.player.ReadPointObject(call->arguments[3], point))
            return -4;
        const int otherAlpha = std::clamp(in.Integer(4, 1), 0, 255);
        const PlayerBitmapData* other = BitmapOf(call, call->arguments[2], true);
        if (!other || !other->HasPixels())
            return -3;
        isHit = in.bitmap->HitTestBitmap(alpha, first, *other, otherAlpha, point);
    }
    in.call->result = ScriptValue::FromBoolean(isHit);
    return kNotRun;
}

int GenerateFilterRect(const Picture& in)
{
    IntRect rect;
    if (in.call->argumentCount < 2 || !in.player.ReadRectangleObject(in.call->arguments[0], rect))
        return kNotRun;
    const ScriptValue& given = in.call->arguments[1];
    const BitmapFilter* filter = given.IsObject() ? GetScriptFilter(*given.GetObject()) : nullptr;
    if (!filter)
        return -2;
    rect.IntersectWith(in.Bounds());
    const IntRect area = filter->GetFilterRect(in.Bounds(), rect, 1, FilterScale());
    NewRectangleObject(in.call, area.xmin, area.ymin, area.Width(), area.Height());
    return kNotRun;
}

int Compare(const Picture& in)
{
    if (in.call->argumentCount < 1)
        return kNotRun;
    PlayerBitmapData* other = BitmapOf(in.call, in.call->arguments[0], true);
    if (!other || !other->GetSurface())
        return kNoBitmap;
    if (other->GetWidth() != in.bitmap->GetWidth())
        return kOtherWidth;
    if (other->GetHeight() != in.bitmap->GetHeight())
        return kOtherHeight;
    PlayerBitmapData* difference = in.bitmap->Compare(*other);
    if (!difference)
        return kDone;
    NewBitmapDataObject(in.call, difference);
    return kNotRun;
}

int Clone(const Picture& in)
{
    PlayerBitmapData* copy = PlayerBitmapData::Clone(&in.player, *in.bitmap);
    if (copy && copy->HasPixels())
        in.call->result = Wrap(in.player, in.call->thisValue.GetObject()->ProtoObject(), copy);
    else if (copy)
        copy->Release(nullptr);
    return kNotRun;
}

int Scroll(const Picture& in)
{
    if (in.call->argumentCount < 2)
        return kNotRun;
    const int dx = in.Integer(0), dy = in.Integer(1);
    if (!in.Surface())
        return kNotRun;
    SurfaceScroll(in.Surface(), dx, dy);
    in.bitmap->InvalidateAll();
    return kDone;
}

int AccessPixel(const Picture& in)
{
    const bool isSetter = in.call->method == kSetPixel || in.call->method == kSetPixel32;
    if (in.call->argumentCount < (isSetter ? 3 : 2))
        return kNotRun;
    const int x = in.Integer(0), y = in.Integer(1), color = in.Integer(2);
    if (!isSetter) {
        const uint32_t pixel = in.bitmap->GetPixel(x, y);
        const bool hasAlpha = in.call->method == kGetPixel32;
        in.call->result = in.player.MakeNumberValue(hasAlpha ? int32_t(pixel) : int32_t(pixel & 0xffffff));
        return kNotRun;
    }
    if (x < 0 || y < 0 || x >= in.bitmap->GetWidth() || y >= in.bitmap->GetHeight())
        return kDone;
    in.bitmap->SetPixel32(x, y, in.call->method == kSetPixel ? uint32_t(color) | 0xff000000 : uint32_t(color));
    in.bitmap->InvalidateRect({ x, x + 1, y, y + 1 });
    return kDone;
}

int Run(const Picture& in)
{
    switch (in.call->method) {
    case kGetPixel:
    case kSetPixel:
    case kGetPixel32:
    case kSetPixel32:
        return AccessPixel(in);
    case kFillRect:
        return FillRect(in);
    case kCopyPixels:
        return CopyPixels(in);
    case kApplyFilter:
        return ApplyFilter(in);
    case kScroll:
        return Scroll(in);
    case kThreshold:
        return Threshold(in);
    case kDraw:
        return Draw(in);
    case kPixelDissolve:
        return PixelDissolve(in);
    case kFloodFill:
        return FloodFill(in);
    case kGetColorBoundsRect:
        return GetColorBounds(in);
    case kPerlinNoise:
        return PerlinNoise(in);
    case kColorTransform:
        return ApplyColorTransform(in);
    case kHitTest:
        return HitTest(in);
    case kPaletteMap:
        return PaletteMap(in);
    case kMerge:
        return Merge(in);
    case kNoise:
        return Noise(in);
    case kCopyChannel:
        return CopyChannel(in);
    case kClone:
        return Clone(in);
    case kDispose:
        in.bitmap->InvalidateAll();
        in.bitmap->Dispose();
        return kNotRun;
    case kGenerateFilterRect:
        return GenerateFilterRect(in);
    case kCompare:
        return Compare(in);
    case kWidth:
        return in.bitmap->GetWidth();
    case kHeight:
        return in.bitmap->GetHeight();
    case kRectangle:
        NewRectangleObject(in.call, 0, 0, in.bitmap->GetWidth(), in.bitmap->GetHeight());
        return kNotRun;
    case kTransparent:
        in.call->result = ScriptValue::FromBoolean(in.bitmap->IsTransparent());
        return kNotRun;
    default:
        return kNotRun;
    }
}

} // namespace

void BitmapDataDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    if (call->method == kConstructor) {
        if (call->constructing)
            Construct(call);
        return;
    }
    ScriptObject* object = player.ToObject(call->thisValue);
    if (!object)
        return;
    if (call->method == kLoadBitmap) {
        LoadBitmap(call, object);
        return;
    }
    call->result = player.MakeNumberValue(kNotRun);
    PlayerBitmapData* bitmap
        = object->GetKind() == ScriptObject::kBitmapData ? object->NativeDataAs<PlayerBitmapData>() : nullptr;
    if (!bitmap || !bitmap->HasPixels())
        return;
    const bool needsPixels = call->method != kDispose && call->method != kGenerateFilterRect && call->method < kWidth;
    if (needsPixels)
        bitmap->SyncForPixelAccess();
    const ScriptValue before = call->result;
    const int code = Run({ call, player, bitmap });
    // Methods with a result of another kind have stored it.
    if (code != kNotRun && call->result.Word() == before.Word())
        call->result = player.MakeNumberValue(code);
}
