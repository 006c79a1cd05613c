#include "player/script/ScriptValues.h"
#include "rtmp/NetConnectionCore.h"
#include "rtmp/shared/SharedObjects.h"

#include "slvm1/NativeArguments.h"

#include <algorithm>

namespace {

enum Method : int {
    kConnect = 0,
    kSend = 1,
    kFlush = 2,
    kClose = 3,
    kGetSize = 4,
    kSetFps = 5,
    kClear = 6,
    kFindLocal = 202,
    kFindRemote = 203,
    kMakeLocal = 204,
    kMakeRemote = 205,
    kDeleteAll = 206,
    kGetDiskUsage = 207,
};

std::string TextArgument(NativeCallRecord* call, int index)
{
    const ScriptValue value = Argument(call, index);
    if (value.IsUndefined() || value.IsNull())
        return {};
    CharString text;
    call->player->values.ToStringInto(value, text);
    return text.Text();
}

SharedObjectPlace ReadLocal(NativeCallRecord* call, int first)
{
    const std::string name = TextArgument(call, first);
    const std::string localPath = TextArgument(call, first + 1);
    const bool isSecure = call->player->values.ToBoolean(Argument(call, first + 2));
    return SharedObjectPlace::Local(*call->player, name, localPath, isSecure);
}

SharedObjectPlace ReadRemote(NativeCallRecord* call, int first)
{
    const ScriptValue persistence = Argument(call, first + 2);
    return { TextArgument(call, first), {}, TextArgument(call, first + 1),
        persistence.IsString() || (persistence.IsBoolean() && persistence.GetBoolean()) };
}

// Undefined when there is none that the caller may have.
void Find(NativeCallRecord* call, SharedObjects& objects, const SharedObjectPlace& place)
{
    if (SharedObjectCore* const found = objects.Find(place, false))
        call->result = ScriptValue::FromObject(found->GetScriptObject());
}

// Undefined when it is refused.
void Make(NativeCallRecord* call, SharedObjects& objects, const SharedObjectPlace& place)
{
    const ScriptValue target = Argument(call, 0);
    if (!target.IsObject() || !place.IsAllowed()
        || !target.GetObject()->BecomeNative(ScriptObject::kSharedObject, nullptr, nullptr))
        return;
    constexpr uint32_t kFlags = kGCZeroFill | kGCPointers | kGCFinalize;
    objects.Add(
        new (call->player->collector, kFlags) SharedObjectCore(call->player, target.GetObject(), place.name), place);
    call->result.SetBoolean(true);
}

void DispatchMember(NativeCallRecord* call, SharedObjectCore* object)
{
    const ScriptValue first = Argument(call, 0);
    std::string content;
    switch (call->method) {
    case kConnect: {
        NetConnectionCore* const connection = first.IsObject() ? NetConnectionCore::Of(first.GetObject()) : nullptr;
        call->result.SetBoolean(connection && object->Connect(connection));
        break;
    }
    case kSend:
        call->result.SetBoolean(object->Send(call->arguments, call->argumentCount));
        break;
    case kFlush: {
        const double room = call->argumentCount ? call->player->values.ToNumber(first) : 0;
        const auto result = object->FlushOrAsk(room > 0 ? int64_t(std::min(room, 1e15)) : 0);
        if (result == SharedObjectCore::FlushResult::kPending)
            call->result = call->player->values.MakeString("pending");
        else
            call->result.SetBoolean(result == SharedObjectCore::FlushResult::kWritten);
        break;
    }
    case kClose:
        object->Close();
        break;
    case kGetSize:
        object->Serialize(content);
        call->result = call->player->values.MakeNumberValue(double(content.size()));
        break;
    case kSetFps:
        object->SetFps(call->player->values.ToNumber(first));
        break;
    case kClear:
        object->Clear();
        break;
    }
}

} // namespace

void DispatchSharedObjectNative(NativeCallRecord* call)
{
    SharedObjects* const objects = SharedObjects::Of(*call->player);
    if (!objects)
        return;
    ScriptObject* const object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    if (SharedObjectCore* const core = SharedObjectCore::Of(object)) // who is lent one has none of the others by it
        return DispatchMember(call, core);
    switch (call->method) {
    case kFindLocal:
        return Find(call, *objects, ReadLocal(call, 0));
    case kFindRemote:
        return Find(call, *objects, ReadRemote(call, 0));
    case kMakeLocal:
        return Make(call, *objects, ReadLocal(call, 1));
    case kMakeRemote:
        return Make(call, *objects, ReadRemote(call, 1));
    case kDeleteAll:
        call->result = call->player->values.MakeNumberValue(objects->DeleteAll(TextArgument(call, 0)));
        return;
    case kGetDiskUsage:
        call->result = call->player->values.MakeNumberValue(double(objects->UsageOf(TextArgument(call, 0))));
        return;
    }
}
