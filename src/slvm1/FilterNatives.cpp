// The filter classes: one procedure for each, all over the same table of properties.

#include "player/script/ScriptClasses.h"
#include "player/script/ScriptFilters.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "raster/PlayerBitmapData.h"
#include "raster/filters/BlurFilter.h"
#include "raster/filters/DisplacementMapFilter.h"
#include "raster/filters/GradientFilter.h"
#include "raster/filters/MatrixFilters.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr double kDegrees = 180 / 3.14159265358979323846;

double Clamp(double value, double most)
{
    return value > 0 ? std::min(value, most) : 0;
}

// One property of a filter: its getter when the value is null, else its setter. The value
// is converted before the filter is looked at again, since that may run a script.
class Accessor {
public:
    Accessor(NativeCallRecord* call, bool isSetter)
        : call(call)
        , player(*call->player)
        , isSetter(isSetter)
    {
        if (isSetter)
            given = Argument(call, 0);
    }

    void Number(double& field, double most = 0) // 0: any
    {
        if (isSetter)
            field = most > 0 ? Clamp(player.values.ToNumber(given), most) : player.values.ToNumber(given);
        else
            Answer(field);
    }
    void Float(float& field, float most = 0) // either sign
    {
        if (!isSetter) {
            Answer(field);
            return;
        }
        const float value = float(player.values.ToNumber(given));
        field = most == 0 ? value : std::isnan(value) ? 0 : std::clamp(value, -most, most);
    }
    void Angle(double& field)
    {
        if (isSetter)
            field = std::fmod(player.values.ToNumber(given), 360) / kDegrees;
        else
            Answer(field * kDegrees);
    }
    void Integer(int& field, int least, int most)
    {
        if (isSetter)
            field = std::clamp(player.values.ToInteger(given), least, most);
        else
            Answer(field);
    }
    void Quality(int& field) { Integer(field, 0, 15); }
    void Strength(int& field)
    {
        if (isSetter)
            field = int(Clamp(player.values.ToNumber(given) * 256, 65280));
        else
            Answer(field / 256.0);
    }
    void Color(uint32_t& field)
    {
        if (isSetter)
            field = (field & 0xff000000) | (uint32_t(player.values.ToInteger(given)) & 0xffffff);
        else
            Answer(field & 0xffffff);
    }
    void Alpha(uint32_t& field)
    {
        if (isSetter)
            field = (field & 0xffffff) | uint32_t(Clamp(player.values.ToNumber(given), 1) * 255) << 24;
        else
            Answer((field >> 24) / 255.0);
    }
    void Boolean(bool& field, bool isInverse = false)
    {
        if (isSetter)
            field = player.values.ToBoolean(given) != isInverse;
        else
            call->result = ScriptValue::FromBoolean(field != isInverse);
    }
    void Type(DropShadowFilter& filter)
    {
        if (!isSetter) {
            call->result = player.values.MakeString(filter.onTop ? "full" : filter.inner ? "inner" : "outer");
            return;
        }
        CharString text;
        player.values.ToStringInto(given, text);
        filter.inner = text.Equals("inner");
        filter.onTop = !filter.inner && !text.Equals("outer");
    }
    void Answer(double value) { call->result = player.values.MakeNumberValue(value); }

    ScriptObject* GivenArray() const
    {
        ScriptObject* array = given.IsObject() ? given.GetObject() : nullptr;
        return array && array->GetKind() == ScriptObject::kArray ? array : nullptr;
    }
    double Element(ScriptObject* array, int index, double missing = 0)
    {
        ScriptValue element;
        return array->GetElement(index, element) ? player.values.ToNumber(element) : missing;
    }
    template <class Value> void AnswerList(int count, Value value)
    {
        ScriptObject* list = player.classes.NewArray();
        for (int i = 0; i < count; i++)
            list->PushElement(player.values.MakeNumberValue(value(i)));
        call->result = ScriptValue::FromObject(list);
    }

    NativeCallRecord* call;
    CorePlayer& player;
    ScriptValue given;
    const bool isSetter;
};

enum Property : uint8_t {
    kDistance = 1, // 0 names none
    kAngle,
    kColor,
    kAlpha,
    kSecondColor,
    kSecondAlpha,
    kQuality,
    kInner,
    kKnockout,
    kBlurX,
    kBlurY,
    kStrength,
    kHideObject,
    kType,
    kColors,
    kAlphas,
    kRatios,
};

// In the order of the accessors; getters have odd numbers.
constexpr Property kShadowProperties[]
    = { kDistance, kAngle, kColor, kAlpha, kQuality, kInner, kKnockout, kBlurX, kBlurY, kStrength, kHideObject };
constexpr Property kGlowProperties[] = { kColor, kAlpha, kQuality, kInner, kKnockout, kBlurX, kBlurY, kStrength };
constexpr Property kBevelProperties[] = { kDistance, kAngle, kColor, kAlpha, kSecondColor, kSecondAlpha, kQuality,
    kStrength, kKnockout, kBlurX, kBlurY, kType };
constexpr Property kGradientProperties[]
    = { kDistance, kAngle, kColors, kAlphas, kRatios, kBlurX, kBlurY, kQuality, kStrength, kKnockout, kType };

void AccessGradient(Accessor& access, GradientFilter& filter, Property property)
{
    GradientRecord& record = filter.record;
    if (!access.isSetter) {
        access.AnswerList(record.count, [&record, property](int i) {
            return property == kColors ? record.colors[i] & 0xffffff
                : property == kAlphas  ? (record.colors[i] >> 24) / 255.0
                                       : record.ratios[i];
        });
        return;
    }
    ScriptObject* list = access.GivenArray();
    if (!list)
        return;
    const int length = std::max(list->GetLength(), 0);
    if (property == kColors)
        record.count = uint8_t(std::min(length, int(GradientRecord::kMaxStops)));
    else if (property == kRatios)
        record.count = uint8_t(std::min(length, int(record.count)));
    for (int i = 0; i < record.count; i++) {
        if (property == kColors) {
            ScriptValue color;
            list->GetElement(i, color);
            record.colors[i]
                = (record.colors[i] & 0xff000000) | (uint32_t(access.player.values.ToInteger(color)) & 0xffffff);
        } else if (property == kAlphas) {
            const double alpha = i < length ? Clamp(access.Element(list, i, 1) * 255 + 0.5, 255) : 255;
            record.colors[i] = (record.colors[i] & 0xffffff) | uint32_t(alpha) << 24;
        } else {
            record.ratios[i] = uint8_t(Clamp(access.Element(list, i), 255));
        }
    }
    filter.RebuildColorRamp();
}

void AccessShadow(Accessor& access, DropShadowFilter& filter, Property property)
{
    switch (property) {
    case kDistance:
        access.Number(filter.distance);
        break;
    case kAngle:
        access.Angle(filter.angle);
        break;
    case kColor:
        access.Color(filter.color);
        break;
    case kAlpha:
        access.Alpha(filter.color);
        break;
    case kSecondColor:
        access.Color(filter.secondColor);
        break;
    case kSecondAlpha:
        access.Alpha(filter.secondColor);
        break;
    case kQuality:
        access.Quality(filter.quality);
        break;
    case kInner:
        access.Boolean(filter.inner);
        break;
    case kKnockout:
        access.Boolean(filter.knockout);
        break;
    case kBlurX:
        access.Number(filter.blurX, 255);
        break;
    case kBlurY:
        access.Number(filter.blurY, 255);
        break;
    case kStrength:
        access.Strength(filter.strength);
        break;
    case kHideObject:
        access.Boolean(filter.compositeSource, true);
        break;
    case kType:
        access.Type(filter);
        break;
    case kColors:
    case kAlphas:
    case kRatios:
        AccessGradient(access, static_cast<GradientFilter&>(filter), property);
        break;
    default:
        break;
    }
}

// The filter of a call on an object of the right kind, and which property the method means.
// Constructors are done here.
BitmapFilter* Begin(NativeCallRecord* call, int objectKind, int constructor, int& property)
{
    if (call->method == constructor) {
        ScriptObject* object = call->constructing ? call->player->values.ToObject(call->thisValue) : nullptr;
        BitmapFilter* filter
            = object ? NewScriptFilter(*call->player, objectKind, call->arguments, call->argumentCount) : nullptr;
        // A second construction would take the filter from under a running setter.
        if (object && GetScriptFilter(*object))
            delete filter;
        else if (filter)
            SetScriptFilter(*object, objectKind, filter);
        else
            call->constructing = 0;
        return nullptr;
    }
    const ScriptObject* object = ThisOfKind(call, objectKind);
    property = (call->method - 1) / 2;
    const bool isSetter = !(call->method & 1);
    return object && call->method > 0 && (!isSetter || call->argumentCount > 0) ? GetScriptFilter(*object) : nullptr;
}

template <size_t kCount>
void RunShadow(NativeCallRecord* call, int objectKind, const Property (&properties)[kCount], int constructor = 0)
{
    int property;
    BitmapFilter* filter = Begin(call, objectKind, constructor, property);
    if (!filter || property >= int(kCount))
        return;
    Accessor access(call, !(call->method & 1));
    AccessShadow(access, static_cast<DropShadowFilter&>(*filter), properties[property]);
}

} // namespace

void DropShadowFilterDispatchProc(NativeCallRecord* call)
{
    RunShadow(call, ScriptFilterKind(kDropShadowFilter), kShadowProperties);
}

void GlowFilterDispatchProc(NativeCallRecord* call)
{
    RunShadow(call, ScriptFilterKind(kGlowFilter), kGlowProperties);
}

void BevelFilterDispatchProc(NativeCallRecord* call)
{
    RunShadow(call, ScriptFilterKind(kBevelFilter), kBevelProperties);
}

void GradientFilterDispatchProc(NativeCallRecord* call)
{
    constexpr int kBevelConstructor = 1000;
    const bool isBevel = call->method == kBevelConstructor || ThisOfKind(call, ScriptFilterKind(kGradientBevelFilter));
    RunShadow(call, isBevel ? ScriptFilterKind(kGradientBevelFilter) : ScriptFilterKind(kGradientGlowFilter),
        kGradientProperties, isBevel ? kBevelConstructor : 0);
}

void BlurFilterDispatchProc(NativeCallRecord* call)
{
    int property;
    BitmapFilter* made = Begin(call, ScriptFilterKind(kBlurFilter), 0, property);
    if (!made)
        return;
    BlurFilter& filter = static_cast<BlurFilter&>(*made);
    Accessor access(call, !(call->method & 1));
    if (property < 2)
        access.Number(property == 0 ? filter.blurX : filter.blurY, 255);
    else if (property == 2)
        access.Quality(filter.quality);
}

void ConvolutionFilterDispatchProc(NativeCallRecord* call)
{
    enum : int { kMatrixX, kMatrixY, kMatrix, kDivisor, kBias, kPreserveAlpha, kClamp, kColor, kAlpha };
    int property;
    BitmapFilter* made = Begin(call, ScriptFilterKind(kConvolutionFilter), 0, property);
    if (!made)
        return;
    ConvolutionFilter& filter = static_cast<ConvolutionFilter&>(*made);
    Accessor access(call, !(call->method & 1));
    switch (property) {
    case kMatrixX:
    case kMatrixY: {
        int size = property == kMatrixX ? filter.columns : filter.rows;
        access.Integer(size, 0, 15);
        if (access.isSetter)
            filter.Resize(property == kMatrixX ? size : filter.columns, property == kMatrixY ? size : filter.rows);
        break;
    }
    case kMatrix: {
        if (!access.isSetter) {
            access.AnswerList(filter.columns * filter.rows, [&filter](int i) { return filter.matrix[size_t(i)]; });
            break;
        }
        // All are kept: columns and rows may come later.
        ScriptObject* list = access.GivenArray();
        float values[15 * 15];
        const int count = list ? std::clamp(list->GetLength(), 0, 15 * 15) : 0;
        for (int i = 0; i < count; i++)
            values[i] = float(access.Element(list, i));
        filter.matrix.assign(values, values + count);
        filter.Resize(filter.columns, filter.rows);
        break;
    }
    case kDivisor:
        access.Float(filter.divisor);
        break;
    case kBias:
        access.Float(filter.bias);
        break;
    case kPreserveAlpha:
        access.Boolean(filter.preserveAlpha);
        break;
    case kClamp:
        access.Boolean(filter.clamp);
        break;
    case kColor:
        access.Color(filter.defaultColor);
        break;
    case kAlpha:
        access.Alpha(filter.defaultColor);
        break;
    }
}

void ColorMatrixFilterDispatchProc(NativeCallRecord* call)
{
    int property;
    BitmapFilter* made = Begin(call, ScriptFilterKind(kColorMatrixFilter), 0, property);
    if (!made || property != 0)
        return;
    ColorMatrixFilter& filter = static_cast<ColorMatrixFilter&>(*made);
    Accessor access(call, !(call->method & 1));
    if (!access.isSetter) {
        access.AnswerList(20, [&filter](int i) { return filter.matrix[i / 5][i % 5]; });
    } else if (ScriptObject* list = access.GivenArray()) {
        float values[4][5];
        for (int i = 0; i < 20; i++)
            values[i / 5][i % 5] = float(access.Element(list, i));
        memcpy(filter.matrix, values, sizeof values);
        filter.Prepare();
    }
}

void DisplacementMapFilterDispatchProc(NativeCallRecord* call)
{
    enum : int { kMapBitmap, kMapPoint, kComponentX, kComponentY, kScaleX, kScaleY, kMode, kColor, kAlpha };
    int property;
    BitmapFilter* made = Begin(call, ScriptFilterKind(kDisplacementMapFilter), 0, property);
    if (!made)
        return;
    DisplacementMapFilter& filter = static_cast<DisplacementMapFilter&>(*made);
    CorePlayer& player = *call->player;
    Accessor access(call, !(call->method & 1));
    switch (property) {
    case kMapBitmap:
        if (access.isSetter) {
            if (PlayerBitmapData* map = BitmapOf(call, access.given, false))
                filter.SetMap(map);
        } else if (PlayerBitmapData* map = filter.GetMap()) {
            map->AddUser(nullptr);
            NewBitmapDataObject(call, map);
        }
        break;
    case kMapPoint:
        if (!access.isSetter) {
            NewPointObject(call, filter.mapPoint.x, filter.mapPoint.y);
        } else {
            IntPoint point;
            player.values.ReadPointObject(access.given, point);
            filter.mapPoint = point;
        }
        break;
    case kComponentX:
    case kComponentY: {
        access.Integer(property == kComponentX ? filter.componentX : filter.componentY, -2147483647 - 1, 2147483647);
        if (access.isSetter)
            filter.SetMap(filter.GetMap()); // which is read anew
        break;
    }
    case kScaleX:
    case kScaleY:
        access.Float(property == kScaleX ? filter.scaleX : filter.scaleY, 65535);
        break;
    case kMode: {
        if (!access.isSetter) {
            call->result = player.values.MakeString(DisplacementModeToString(filter.mode));
            break;
        }
        CharString name;
        player.values.ToStringInto(access.given, name);
        filter.mode = DisplacementModeFromString(name.Text());
        break;
    }
    case kColor:
        access.Color(filter.color);
        break;
    case kAlpha:
        access.Alpha(filter.color);
        break;
    }
}

// BitmapFilter: what all share.
void BitmapFilterDispatchProc(NativeCallRecord* call)
{
    constexpr int kClone = 1;
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    const BitmapFilter* filter = object && call->method == kClone ? GetScriptFilter(*object) : nullptr;
    if (!filter)
        return;
    ScriptObject* copy = ScriptObject::Create(call->player);
    copy->SetProto(object->ProtoObject(), 0);
    SetScriptFilter(*copy, object->GetKind(), filter->Clone());
    call->result = ScriptValue::FromObject(copy);
}
