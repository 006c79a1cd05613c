// The methods of MovieClip (class 900).

#include "display/CharacterDef.h"
#include "display/DisplaySurface.h"
#include "display/SObject.h"
#include "display/SObjectProps.h"
#include "host/runtime/PlayerTrace.h"
#include "player/DisplayContext.h"
#include "player/movie/PlaceInfo.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/BitmapDataLink.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"
#include "slvm1/SlvmOne.h"

#include <algorithm>

namespace {

enum Method : int {
    kAttachMovie,
    kSwapDepths,
    kLocalToGlobal,
    kGlobalToLocal,
    kHitTest,
    kGetBounds,
    kGetBytesTotal,
    kGetBytesLoaded,
    kAttachAudio,
    kAttachVideo,
    kGetDepth,
    kSetMask,
    kPlay,
    kStop,
    kNextFrame,
    kPrevFrame,
    kGotoAndPlay,
    kGotoAndStop,
    kDuplicateMovieClip,
    kRemoveMovieClip,
    kStartDrag,
    kStopDrag,
    kGetNextHighestDepth,
    kGetInstanceAtDepth,
    kGetSwfVersion,
    kAttachBitmap,
    kGetRect,

    // Getters; the setters follow them.
    kTabIndex = 200,
    kLockRoot = 300,
    kCacheAsBitmap = 401,
    kOpaqueBackground = 403,
    kScrollRect = 405,
    kFilters = 417,
    kTransform = 419,
    kBlendMode = 500,
    kForceSmoothing = 502,
};

struct Clip {
    NativeCallRecord* call;
    CorePlayer& player;
    ScriptThread* timeline;
    SObject* node;

    void Answer(double number) const { call->result = player.MakeNumberValue(number); }
    void AnswerBoolean(bool value) const { call->result = ScriptValue::FromBoolean(value); }
};

// ---- Geometry

void ConvertPoint(const Clip& clip, bool toLocal)
{
    CorePlayer& player = clip.player;
    ScriptObject* object = clip.call->argumentCount == 1 && clip.call->arguments[0].IsObject()
        ? clip.call->arguments[0].GetObject()
        : nullptr;
    ScriptValue x, y;
    if (!object || !player.GetMember(object, player.known.xName, x) || !player.GetMember(object, player.known.yName, y)
        || !x.IsNumber() || !y.IsNumber() || IsRemoved(clip.node))
        return;
    IntPoint point = { ToTwips(x.GetNumber()), ToTwips(y.GetNumber()) };
    if (toLocal)
        player.GlobalToLocal(clip.node, point);
    else
        player.LocalToGlobal(clip.node, point);
    player.SetMember(object, player.known.xName, player.MakeNumberValue(point.x / 20.0));
    player.SetMember(object, player.known.yName, player.MakeNumberValue(point.y / 20.0));
}

IntRect BoundsOnStage(SObject* node)
{
    Matrix2D toStage;
    node->GetConcatenatedMatrixTwips(toStage, false);
    return node->GetBoundsInSpace(toStage, true, false);
}

bool HitTest(const Clip& clip)
{
    const NativeCallRecord* call = clip.call;
    const IntRect bounds = BoundsOnStage(clip.node);
    if (call->argumentCount == 1) {
        SObject* other = NodeOf(call, call->arguments[0]);
        if (!other || bounds.IsEmpty())
            return false;
        const IntRect otherBounds = BoundsOnStage(other);
        return !otherBounds.IsEmpty() && bounds.Overlaps(otherBounds);
    }
    if (call->argumentCount < 2)
        return false;
    IntPoint point = { ToTwips(NumberArgument(call, 0)), ToTwips(NumberArgument(call, 1)) };
    if (IsRemoved(clip.node))
        return false;
    if (!clip.player.ToBoolean(Argument(call, 2)))
        return !bounds.IsEmpty() && bounds.ContainsPoint(point);
    const DisplayContext* display = clip.node->GetDisplay();
    if (!display)
        return false;
    point = MatrixTransformPoint(display->GetScaledMatrix(), point);
    DrawTransform parent;
    return clip.node->GetParentTransform(parent, &point) && clip.node->HitTest(parent, point, false, false);
}

void GetBounds(const Clip& clip, bool withoutStrokes)
{
    CorePlayer& player = clip.player;
    Matrix2D identity;
    MatrixIdentity(identity, &player);
    IntRect bounds = clip.node->GetBoundsInSpace(identity, true, withoutStrokes);
    if (clip.call->argumentCount > 0) {
        SObject* space = NodeOf(clip.call, clip.call->arguments[0]);
        if (!space)
            return;
        if (space != clip.node && !bounds.IsEmpty()) {
            IntRect mapped;
            for (int i = 0; i < 4; i++) {
                IntPoint corner = { i & 1 ? bounds.xmax : bounds.xmin, i & 2 ? bounds.ymax : bounds.ymin };
                player.LocalToGlobal(clip.node, corner);
                player.GlobalToLocal(space, corner);
                mapped.AddPoint(corner);
            }
            bounds = mapped;
        }
    }
    ScriptObject* out = player.NewObject();
    out->SetNumberMemberByName("xMin", bounds.xmin / 20.0);
    out->SetNumberMemberByName("xMax", bounds.xmax / 20.0);
    out->SetNumberMemberByName("yMin", bounds.ymin / 20.0);
    out->SetNumberMemberByName("yMax", bounds.ymax / 20.0);
    clip.call->result = ScriptValue::FromObject(out);
}

// ---- Depths

void SwapDepths(const Clip& clip)
{
    if (clip.call->argumentCount < 1)
        return;
    const ScriptValue& given = clip.call->arguments[0];
    int depth;
    if (given.IsNumber()) {
        depth = StoredDepth(given.GetNumber());
    } else {
        const SObject* other = NodeOf(clip.call, given);
        if (!other || other->parent != clip.node->parent)
            return;
        depth = other->depth;
    }
    if (depth >= 0 && depth <= kMaxStoredDepth && clip.node->depth <= kMaxStoredDepth && !clip.timeline->AsMovie())
        clip.player.SwapDepths(clip.node, depth);
}

void GetNextHighestDepth(const Clip& clip)
{
    int next = 0;
    for (const SObject* child = clip.node->firstChild; child; child = child->nextSibling) {
        if (child->depth <= kMaxStoredDepth)
            next = std::max(next, child->depth - kScriptDepthBase + 1);
    }
    clip.Answer(next);
}

void GetInstanceAtDepth(const Clip& clip)
{
    const ScriptValue given = Argument(clip.call, 0);
    const int depth = clip.player.ToInteger(given);
    if (given.IsUndefined() || depth > kMaxStoredDepth - kScriptDepthBase)
        return;
    const SObject* child = clip.node->FindChildByDepth(StoredDepth(depth));
    ScriptThread* timeline = child ? static_cast<ScriptThread*>(child->scriptThread) : nullptr;
    if (timeline && clip.player.MayScript(timeline))
        clip.call->result.InitMovieClipRef(timeline);
}

void Duplicate(const Clip& clip)
{
    const NativeCallRecord* call = clip.call;
    if (call->argumentCount < 1)
        return;
    CorePlayer& player = clip.player;
    const ScriptValue name = player.ToName(call->arguments[0]);
    const int depth = StoredDepth(player.ToInteger(Argument(call, 1)));
    ScriptThread* copy = player.DuplicateClip(clip.timeline, name, depth, player.ToObject(Argument(call, 2)));
    if (copy && player.GetSwfVersion() >= 6)
        clip.call->result.InitMovieClipRef(copy);
}

void Remove(const Clip& clip)
{
    const int end = clip.player.GetSwfVersion() < 9 ? 0x104000 : 0x7efffff0;
    if (clip.node->depth >= kScriptDepthBase && clip.node->depth < end)
        clip.player.RemoveClip(clip.timeline);
}

// ---- Playing

void GotoFrame(const Clip& clip, bool plays)
{
    if (clip.call->argumentCount < 1)
        return;
    char* text = clip.player.ToString(clip.call->arguments[0]);
    const FrameTarget target = clip.player.ResolveFrame(text, clip.timeline);
    FixedFree(text);
    if (!target.clip)
        return;
    target.clip->GotoAndStop(target.frame);
    if (plays)
        target.clip->Play();
}

void StartDrag(const Clip& clip)
{
    const NativeCallRecord* call = clip.call;
    const bool hasBounds = !Argument(call, 1).IsUndefined();
    double bounds[4] = {};
    for (int i = 0; hasBounds && i < 4; i++)
        bounds[i] = clip.player.ToInteger(Argument(call, i + 1));
    clip.player.StartDrag(
        clip.timeline, clip.player.ToBoolean(Argument(call, 0)), hasBounds, bounds[0], bounds[1], bounds[2], bounds[3]);
}

void GetBytes(const Clip& clip, bool total)
{
    const ScriptPlayer* movie = clip.timeline->rootMovie;
    if (!movie)
        return;
    if (movie->contentKind & kContentImages)
        clip.Answer(total ? movie->totalLength : movie->bytesLoaded);
    else if (clip.timeline == movie)
        clip.Answer(total ? std::max(movie->totalLength, movie->bytesLoaded) : movie->bytesLoaded);
    else // a sprite is there with its definition
        clip.Answer(
            clip.node->character->tagLength == CharacterDef::kUnknownLength ? 0 : clip.node->character->tagLength);
}

void SetMask(const Clip& clip)
{
    if (clip.call->argumentCount < 1)
        return;
    const ScriptValue& given = clip.call->arguments[0];
    SObject* mask = nullptr;
    if (!given.IsUndefined() && !given.IsNull()) {
        mask = NodeOf(clip.call, given);
        if (!mask) {
            clip.AnswerBoolean(false);
            return;
        }
    }
    clip.AnswerBoolean(clip.node->SetMask(mask));
}

void AttachBitmap(const Clip& clip)
{
    const NativeCallRecord* call = clip.call;
    CorePlayer& player = clip.player;
    if (call->argumentCount < 2) {
        PlayerTrace("attachBitmap failure : NOT ENOUGH ARGUMENTS\n");
        return;
    }
    const int depth = StoredDepth(player.ToInteger(call->arguments[1]));
    CharString snapping;
    if (call->argumentCount > 2)
        player.ToStringInto(call->arguments[2], snapping);
    const bool smoothing = player.ToBoolean(Argument(call, 3));
    PlayerBitmapData* bitmap = BitmapOf(call, call->arguments[0], false);
    if (IsRemoved(clip.node) || !bitmap || !bitmap->HasPixels() || depth < 0 || depth > kMaxStoredDepth)
        return;
    CharacterDef* definition
        = new CharacterDef(clip.timeline->rootMovie, kIdAttachedBitmap, kKindScriptBitmap, kTagPlayerMade);
    definition->bounds = { 0, WrapMul(bitmap->GetWidth(), 20), 0, WrapMul(bitmap->GetHeight(), 20) };
    definition->edgeBounds = definition->bounds;
    bitmap->AddUser(nullptr);
    BitmapDataLink* link = new BitmapDataLink(bitmap);
    link->snapping = snapping.Equals("always") ? BitmapDataLink::kSnapAlways
        : snapping.Equals("never")             ? BitmapDataLink::kSnapNever
                                               : BitmapDataLink::kSnapUnscaled;
    link->smoothing = smoothing;
    definition->bitmapLink = link;
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript | PlaceInfo::kOwnsDefinition;
    place.definition = definition;
    place.depth = depth;
    if (SObject* node = CreateDisplayObject(player, clip.node, place)) {
        link->SetUser(node);
    } else {
        definition->FreeData();
        delete definition;
    }
}

// ---- Properties

// Everything below the node looks for "_root" anew.
void SetLockRoot(const Clip& clip)
{
    if (clip.call->argumentCount < 1)
        return;
    if (clip.player.ToBoolean(clip.call->arguments[0]))
        clip.node->flags |= SObject::kLockRoot;
    else
        clip.node->flags &= ~uint32_t(SObject::kLockRoot);
    clip.timeline->InvalidatePaths();
}

void ChangeSurface(const Clip& clip, DisplaySurface& surface)
{
    surface.MarkForFullUpdate();
    NoteScriptedChange(clip.node, SObject::kChanged);
}

void OpaqueBackground(const Clip& clip, bool isSetter)
{
    DisplaySurface& surface = clip.node->EnsureCacheSurface();
    CacheParams& params = surface.current;
    if (!isSetter) {
        if (params.flags & CacheParams::kOpaqueBackground)
            clip.Answer(params.backgroundColor & 0xffffff);
        return;
    }
    const ScriptValue given = Argument(clip.call, 0);
    if (given.IsNumber()) {
        params.flags |= CacheParams::kOpaqueBackground;
        params.backgroundColor = 0xff000000 | (uint32_t(clip.player.ToInteger(given)) & 0xffffff);
    } else {
        params.flags &= ~uint32_t(CacheParams::kOpaqueBackground);
    }
    ChangeSurface(clip, surface);
}

void ScrollRect(const Clip& clip, bool isSetter)
{
    const ScriptValue given = Argument(clip.call, 0);
    IntRect rect;
    if (isSetter && given.IsObject() && (!clip.player.ReadRectangleObject(given, rect) || IsRemoved(clip.node)))
        return;
    DisplaySurface& surface = clip.node->EnsureCacheSurface();
    CacheParams& params = surface.current;
    if (!isSetter) {
        if (params.flags & CacheParams::kScrollRect)
            NewRectangleObject(
                clip.call, params.scrollX / 20, params.scrollY / 20, params.scrollWidth / 20, params.scrollHeight / 20);
        return;
    }
    if (given.IsObject()) {
        params.flags |= CacheParams::kScrollRect;
        params.scrollX = WrapMul(rect.xmin, 20);
        params.scrollY = WrapMul(rect.ymin, 20);
        params.scrollWidth = WrapMul(rect.Width(), 20);
        params.scrollHeight = WrapMul(rect.Height(), 20);
    } else {
        params.flags &= ~uint32_t(CacheParams::kScrollRect);
    }
    ChangeSurface(clip, surface);
}

void GetTransform(const Clip& clip)
{
    CorePlayer& player = clip.player;
    CallRequest request;
    request.target = CallingClip(clip.call);
    request.construct = true;
    if (!player.GetVariable(request.target, player.MakeName("zyrel.geom.Transform"), request.function)) {
        PlayerTrace("Assert\n");
        return;
    }
    const ScriptValue argument = ScriptValue().InitMovieClipRef(clip.timeline);
    player.CallFunction(request, &argument, 1, &clip.call->result);
}

// Takes over the look of the clip that another Transform views.
void SetTransform(const Clip& clip)
{
    const ScriptValue given = Argument(clip.call, 0);
    const ScriptObject* object = given.IsObject() ? given.GetObject() : nullptr;
    if (!object || object->GetKind() != ScriptObject::kTransform)
        return;
    ScriptObjectRef* reference = object->NativeDataAs<ScriptObjectRef>();
    const ScriptThread* viewed = reference ? reference->GetClip() : nullptr;
    if (!viewed || !viewed->node || !clip.player.MayPlace(viewed))
        return;
    clip.node->SetMatrix(viewed->node->matrix);
    clip.node->SetColorTransform(viewed->node->props->colorTransform);
    NoteScriptedChange(clip.node, SObject::kChanged);
}

void AccessTabIndex(NativeCallRecord* call, SObject* node, bool isSetter)
{
    if (!isSetter) {
        if (node->props->tabIndex != -1)
            call->result = call->player->MakeNumberValue(node->props->tabIndex);
    } else if (call->argumentCount > 0) {
        const ScriptValue& given = call->arguments[0];
        node->SetTabIndex(given.IsNull() || given.IsUndefined() ? -1 : TruncatedArgument(call, 0));
    }
}

void AccessBlendMode(NativeCallRecord* call, SObject* node, bool isSetter)
{
    if (isSetter)
        node->SetBlendModeFromValue(Argument(call, 0));
    else if (const char* name = node->GetBlendModeName())
        call->result = call->player->MakeString(name);
}

void RunAccessor(const Clip& clip, int method)
{
    NativeCallRecord* call = clip.call;
    switch (method) {
    case kTabIndex:
    case kTabIndex + 1:
        AccessTabIndex(call, clip.node, method != kTabIndex);
        break;
    case kLockRoot:
        clip.AnswerBoolean(clip.node->flags & SObject::kLockRoot);
        break;
    case kLockRoot + 1:
        SetLockRoot(clip);
        break;
    case kCacheAsBitmap:
        clip.AnswerBoolean(clip.node->GetCacheAsBitmap());
        break;
    case kCacheAsBitmap + 1:
        clip.node->SetCacheAsBitmap(Argument(call, 0));
        break;
    case kOpaqueBackground:
    case kOpaqueBackground + 1:
        OpaqueBackground(clip, method != kOpaqueBackground);
        break;
    case kScrollRect:
    case kScrollRect + 1:
        ScrollRect(clip, method != kScrollRect);
        break;
    case kFilters:
        clip.node->GetFilters(call->result);
        break;
    case kFilters + 1:
        clip.node->SetFilters(Argument(call, 0));
        break;
    case kTransform:
        GetTransform(clip);
        break;
    case kTransform + 1:
        SetTransform(clip);
        break;
    case kBlendMode:
    case kBlendMode + 1:
        AccessBlendMode(call, clip.node, method != kBlendMode);
        break;
    case kForceSmoothing + 1:
        clip.node->SetForceSmoothing(clip.player.ToBoolean(Argument(call, 0)));
        break;
    }
}

} // namespace

// Whether a method reaches into the clip, while the others only treat it as a whole.
static bool UsesContent(int method)
{
    static constexpr int kMethods[] = { kAttachMovie, kAttachAudio, kAttachVideo, kPlay, kStop, kNextFrame, kPrevFrame,
        kGotoAndPlay, kGotoAndStop, kDuplicateMovieClip, kGetNextHighestDepth, kGetInstanceAtDepth, kAttachBitmap };
    return std::ranges::find(kMethods, method) != std::end(kMethods);
}

void MovieClipDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    ScriptThread* timeline = ClipOf(call, call->thisValue);
    if (!timeline || !timeline->node || (UsesContent(call->method) && !player.MayScript(timeline)))
        return;
    const Clip clip = { call, player, timeline, timeline->node };
    switch (call->method) {
    case kAttachMovie:
        AttachClip(call, timeline, true);
        break;
    case kSwapDepths:
        SwapDepths(clip);
        break;
    case kLocalToGlobal:
    case kGlobalToLocal:
        ConvertPoint(clip, call->method == kGlobalToLocal);
        break;
    case kHitTest:
        clip.AnswerBoolean(HitTest(clip));
        break;
    case kGetBounds:
    case kGetRect:
        GetBounds(clip, call->method == kGetRect);
        break;
    case kGetBytesTotal:
    case kGetBytesLoaded:
        GetBytes(clip, call->method == kGetBytesTotal);
        break;
    case kAttachAudio:
        SlvmOne::Of(player).services->AttachAudio(timeline, Argument(call, 0));
        break;
    case kGetDepth:
        clip.Answer(clip.node->depth - kScriptDepthBase);
        break;
    case kSetMask:
        SetMask(clip);
        break;
    case kPlay:
        timeline->Play();
        break;
    case kStop:
        timeline->StopPlaying();
        break;
    case kNextFrame:
        timeline->GotoAndStop(timeline->currentFrame + 1);
        break;
    case kPrevFrame:
        timeline->GotoAndStop(timeline->currentFrame - 1);
        break;
    case kGotoAndPlay:
    case kGotoAndStop:
        GotoFrame(clip, call->method == kGotoAndPlay);
        break;
    case kDuplicateMovieClip:
        Duplicate(clip);
        break;
    case kRemoveMovieClip:
        Remove(clip);
        break;
    case kStartDrag:
        StartDrag(clip);
        break;
    case kStopDrag:
        player.StopDrag();
        break;
    case kGetNextHighestDepth:
        GetNextHighestDepth(clip);
        break;
    case kGetInstanceAtDepth:
        GetInstanceAtDepth(clip);
        break;
    case kGetSwfVersion: {
        ScriptPlayer* movie = timeline->rootMovie;
        clip.Answer(movie && movie->contentKind == kContentSwf ? movie->GetSwfVersion() : -1);
        break;
    }
    case kAttachBitmap:
        AttachBitmap(clip);
        break;
    default:
        RunAccessor(clip, call->method);
        break;
    }
}

// ---- Button (class 105)

void ButtonDispatchProc(NativeCallRecord* call)
{
    enum : int {
        kConstructor,
        kGetTabIndex,
        kSetTabIndex,
        kGetDepth,
        kGetGrid,
        kSetGrid,
        kGetFilters,
        kSetFilters,
        kGetCache,
        kSetCache,
        kGetBlendMode,
        kSetBlendMode
    };
    CorePlayer& player = *call->player;
    ScriptObject* object = call->thisValue.IsClipRef() ? call->thisValue.GetClipRef()->Get()
        : call->thisValue.IsObject()                   ? call->thisValue.GetObject()
                                                       : nullptr;
    if (!object)
        return;
    if (call->method == kConstructor) {
        if (call->constructing && object->GetKind() == ScriptObject::kPlain) {
            object->SetKind(ScriptObject::kButton);
            object->AddNativeProperty("tabIndex", ButtonDispatchProc, kGetTabIndex, kSetTabIndex);
        }
        return;
    }
    SObject* node = object->GetKind() == ScriptObject::kButton ? object->GetNativePeer() : nullptr;
    if (!node || node->kind != kKindButton)
        return;
    switch (call->method) {
    case kGetTabIndex:
    case kSetTabIndex:
        AccessTabIndex(call, node, call->method == kSetTabIndex);
        break;
    case kGetDepth:
        call->result = player.MakeNumberValue(node->depth - kScriptDepthBase);
        break;
    case kGetGrid:
        if (node->GetSwfVersion() >= 8)
            GetScale9Grid(call, node);
        break;
    case kSetGrid:
        if (node->GetSwfVersion() >= 8)
            SetScale9Grid(call, node);
        break;
    case kGetFilters:
        node->GetFilters(call->result);
        break;
    case kSetFilters:
        node->SetFilters(Argument(call, 0));
        break;
    case kGetCache:
        call->result = ScriptValue::FromBoolean(node->GetCacheAsBitmap());
        break;
    case kSetCache:
        node->SetCacheAsBitmap(Argument(call, 0));
        break;
    case kGetBlendMode:
    case kSetBlendMode:
        AccessBlendMode(call, node, call->method == kSetBlendMode);
        break;
    }
}
