// The drawing methods of MovieClip (SlvmOneClass::kDrawing).

#include "display/DrawCommandBuffer.h"
#include "display/SObject.h"
#include "player/movie/ScriptThread.h"
#include "player/script/ScriptTargets.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "raster/BitmapDataLink.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"

#include <algorithm>
#include <cmath>

namespace {

enum Method : int {
    kCreateEmptyMovieClip,
    kBeginFill,
    kBeginGradientFill,
    kMoveTo,
    kLineTo,
    kCurveTo,
    kLineStyle,
    kEndFill,
    kClear,
    kLineGradientStyle,
    kBeginMeshFill,
    kBeginBitmapFill,
    kGetScale9Grid,
    kSetScale9Grid,
};

struct Drawing {
    NativeCallRecord* call;
    CorePlayer& player;
    SObject* node;
    int version;

    // Asked for once the arguments are converted, since the buffer goes with its clip; then
    // null.
    DrawCommandBuffer* Commands() const { return IsRemoved(node) ? nullptr : node->EnsureDrawCommandBuffer(); }

    bool Has(int index) const { return index < call->argumentCount && !call->arguments[index].IsUndefined(); }
    bool IsText(int index, const char* wanted) const
    {
        if (index >= call->argumentCount)
            return false;
        CharString text;
        player.values.ToStringInto(call->arguments[index], text);
        return text.Equals(wanted);
    }
    IntPoint Point(int index) const
    {
        return { ToTwips(NumberArgument(call, index)), ToTwips(NumberArgument(call, index + 1)) };
    }
    double Alpha(int index) const // percent; older content has whole ones
    {
        if (index >= call->argumentCount)
            return 100;
        return version < 8 ? player.values.ToInteger(call->arguments[index]) : NumberArgument(call, index);
    }
    int Whole(const ScriptValue& value) const // below SWF 8 only numbers count
    {
        return version >= 8 || value.IsNumber() ? player.values.ToInteger(value) : 0;
    }
};

void LineStyle(const Drawing& in)
{
    // As the command buffer keeps them.
    enum : int {
        kHinting = 1,
        kVertical = 2,
        kHorizontal = 4,
        kNoScale = 6,
        kBevel = 0x10,
        kMiter = 0x20,
        kNoCaps = 0x140,
        kSquareCaps = 0x280
    };
    const bool noLine = !in.Has(0);
    const int thickness = noLine ? 1 : TruncatedArgument(in.call, 0);
    const int rgb = in.player.values.ToInteger(Argument(in.call, 1));
    const double alpha = in.Alpha(2);
    int flags = 0, miterLimit = 0;
    if (in.version >= 8) {
        if (in.player.values.ToBoolean(Argument(in.call, 3)))
            flags |= kHinting;
        if (in.IsText(4, "vertical"))
            flags |= kVertical;
        else if (in.IsText(4, "horizontal"))
            flags |= kHorizontal;
        else if (in.IsText(4, "none"))
            flags |= kNoScale;
        if (in.IsText(5, "none"))
            flags |= kNoCaps;
        else if (in.IsText(5, "square"))
            flags |= kSquareCaps;
        if (in.IsText(6, "bevel")) {
            flags |= kBevel;
        } else if (in.IsText(6, "miter")) {
            flags |= kMiter;
            miterLimit = 3 * 256;
        }
        if (in.call->argumentCount > 7)
            miterLimit = TruncateToInt(NumberArgument(in.call, 7) * 256) & 0xffff;
    }
    if (DrawCommandBuffer* commands = in.Commands())
        commands->LineStyle(in.node, thickness, uint32_t(rgb) & 0xffffff, alpha, noLine, flags, miterLimit);
}

void BeginFill(const Drawing& in)
{
    const bool noFill = !in.Has(0);
    const uint32_t rgb = noFill ? 0xffffff : uint32_t(in.player.values.ToInteger(in.call->arguments[0])) & 0xffffff;
    const double alpha = in.Alpha(1);
    if (DrawCommandBuffer* commands = in.Commands())
        commands->BeginFill(in.node, rgb, alpha, noFill);
}

// The members of an object as numbers; false when one is missing.
template <int kCount>
bool ReadMembers(const Drawing& in, ScriptObject* object, const char* const (&names)[kCount], double (&out)[kCount])
{
    for (int i = 0; i < kCount; i++) {
        ScriptValue value;
        if (!in.player.variables.GetMemberByName(object, names[i], value))
            return false;
        out[i] = in.player.values.ToNumber(value);
    }
    return true;
}

// The square of a gradient is 32768 twips wide.
constexpr double kGradientUnit = 20 / 32768.0;

bool ReadGradientMatrix(const Drawing& in, const ScriptValue& value, Matrix2D& out)
{
    if (in.player.values.ReadMatrixObject(value, out))
        return true;
    ScriptObject* object = value.GetObject();
    ScriptValue type;
    MatrixIdentity(out, &in.player);
    if (in.player.variables.GetMemberByName(object, "matrixType", type)) {
        CharString name;
        in.player.values.ToStringInto(type, name);
        double box[5];
        if (!name.Equals("box") || !ReadMembers(in, object, { "x", "y", "w", "h", "r" }, box))
            return false;
        const double width = box[2] * kGradientUnit, height = box[3] * kGradientUnit;
        const double sine = std::sin(box[4]), cosine = std::cos(box[4]);
        MatrixSet(out, cosine * width, sine * height, -sine * width, cosine * height, ToTwips(box[0] + box[2] / 2),
            ToTwips(box[1] + box[3] / 2));
        return true;
    }
    double old[6];
    if (!ReadMembers(in, object, { "a", "b", "d", "e", "g", "h" }, old))
        return false;
    MatrixSet(out, old[0] * kGradientUnit, old[1] * kGradientUnit, old[2] * kGradientUnit, old[3] * kGradientUnit,
        ToTwips(old[4]), ToTwips(old[5]));
    return true;
}

void BeginGradient(const Drawing& in, bool isLine)
{
    enum : uint32_t { kLinearLight = 0x200, kReflect = 0x800, kRepeat = 0x1000 };
    constexpr int kMostStops = 16;
    const NativeCallRecord* call = in.call;
    uint32_t colors[kMostStops] = {};
    double alphas[kMostStops] = {}, ratios[kMostStops] = {};
    Matrix2D matrix;
    MatrixIdentity(matrix, &in.player);
    if (!in.Has(0)) {
        in.Commands()->BeginGradientFill(in.node, true, 0, colors, alphas, ratios, matrix, true, 0, isLine);
        return;
    }
    if (call->argumentCount < 5 || call->argumentCount > (in.version >= 8 ? 8 : 5))
        return;
    const bool isLinear = in.IsText(0, "linear");
    if (!isLinear && !in.IsText(0, "radial"))
        return;
    uint32_t flags = 0;
    if (in.IsText(5, "reflect"))
        flags = kReflect;
    else if (in.IsText(5, "repeat"))
        flags = kRepeat;
    if (in.IsText(6, "linearRGB"))
        flags |= kLinearLight;
    if (!isLinear && call->argumentCount == 8)
        flags |= uint32_t(std::clamp(TruncateToInt(NumberArgument(call, 7) * 255), -255, 255)) & 0x1ff;

    ScriptObject* lists[3];
    for (int i = 0; i < 4; i++) {
        if (!call->arguments[i + 1].IsObject())
            return;
        if (i < 3)
            lists[i] = call->arguments[i + 1].GetObject();
    }
    int count = lists[0]->GetLength();
    if (count < 0 || lists[1]->GetLength() != count || lists[2]->GetLength() != count)
        return;
    count = std::min(count, in.version >= 8 ? kMostStops : 8);
    for (int i = 0; i < count; i++) {
        ScriptValue color, alpha, ratio;
        lists[0]->GetElement(i, color);
        lists[1]->GetElement(i, alpha);
        lists[2]->GetElement(i, ratio);
        colors[i] = uint32_t(in.Whole(color)) & 0xffffff;
        alphas[i] = in.version >= 8 ? in.player.values.ToNumber(alpha) : in.Whole(alpha);
        ratios[i] = in.Whole(ratio);
    }
    if (!ReadGradientMatrix(in, call->arguments[4], matrix))
        return;
    if (DrawCommandBuffer* commands = in.Commands())
        commands->BeginGradientFill(in.node, isLinear, count, colors, alphas, ratios, matrix, false, flags, isLine);
}

void BeginBitmapFill(const Drawing& in)
{
    const NativeCallRecord* call = in.call;
    if (call->argumentCount < 1)
        return;
    Matrix2D matrix;
    if (in.player.values.ReadMatrixObject(Argument(call, 1), matrix))
        MatrixSet(matrix, MatrixGetA(matrix) * 20, MatrixGetB(matrix) * 20, MatrixGetC(matrix) * 20,
            MatrixGetD(matrix) * 20, matrix.tx, matrix.ty);
    else
        MatrixSetScaleFloat(20, 20, matrix);
    const bool repeats = call->argumentCount < 3 || in.player.values.ToBoolean(call->arguments[2]);
    const bool smoothing = in.player.values.ToBoolean(Argument(call, 3));
    PlayerBitmapData* bitmap = BitmapOf(call, call->arguments[0], false);
    DrawCommandBuffer* commands = in.Commands();
    if (!commands || !bitmap || !bitmap->HasPixels())
        return;
    bitmap->AddUser(nullptr);
    BitmapDataLink* link = new BitmapDataLink(bitmap);
    link->SetUser(in.node);
    commands->BeginBitmapFill(in.node, link, matrix, !repeats, smoothing, false);
}

} // namespace

void DrawingDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    ScriptThread* clip = ClipOf(call, call->thisValue);
    SObject* node = clip && player.targets.MayScript(clip) ? static_cast<SObject*>(clip->node) : nullptr;
    if (!node)
        return;
    switch (call->method) {
    case kCreateEmptyMovieClip:
        AttachClip(call, clip, false);
        return;
    case kGetScale9Grid:
        GetScale9Grid(call, node);
        return;
    case kSetScale9Grid:
        SetScale9Grid(call, node);
        return;
    }
    DrawCommandBuffer* commands = node->EnsureDrawCommandBuffer();
    if (!commands)
        return;
    const Drawing in = { call, player, node, player.GetSwfVersion() };
    switch (call->method) {
    case kBeginFill:
        BeginFill(in);
        break;
    case kBeginGradientFill:
    case kLineGradientStyle:
        BeginGradient(in, call->method == kLineGradientStyle);
        break;
    case kMoveTo:
    case kLineTo:
        if (call->argumentCount >= 2) {
            const IntPoint to = in.Point(0);
            commands = in.Commands();
            if (commands && call->method == kMoveTo)
                commands->MoveTo(node, to);
            else if (commands)
                commands->LineTo(node, to);
        }
        break;
    case kCurveTo:
        if (call->argumentCount >= 4) {
            const IntPoint control = in.Point(0), to = in.Point(2);
            commands = in.Commands();
            if (commands)
                commands->CurveTo(node, control, to);
        }
        break;
    case kLineStyle:
        LineStyle(in);
        break;
    case kBeginMeshFill: // content may call it, and nothing comes of it
        break;
    case kEndFill:
        commands->EndFill(node);
        break;
    case kClear:
        commands->Clear(node);
        break;
    case kBeginBitmapFill:
        BeginBitmapFill(in);
        break;
    }
}
