#include "rtmp/NetConnectionCore.h"
#include "rtmp/shared/SharedObjectFiles.h"
#include "rtmp/shared/SharedObjects.h"

#include "net/CrackedURL.h"
#include "net/SecurityContext.h"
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
    kMakeLocalSl3 = 302,
    kMakeRemoteSl3 = 303,
};

// Which object is meant.
struct Wish {
    std::string name;
    std::string path; // local
    std::string uri;  // remote
    bool isPersistent = false;
};

std::string TextArgument(NativeCallRecord* call, int index)
{
    const ScriptValue value = Argument(call, index);
    if (value.IsUndefined() || value.IsNull())
        return {};
    CharString text;
    call->player->ToStringInto(value, text);
    return text.Text();
}

Wish ReadLocal(NativeCallRecord* call, int first)
{
    Wish wish { TextArgument(call, first), {}, {}, false };
    const std::string localPath = TextArgument(call, first + 1);
    const bool isSecure = call->player->ToBoolean(Argument(call, first + 2));
    if (const SecurityContext* const context = call->player->CurrentContext())
        wish.path = SharedObjectFiles::PathFor(*context, wish.name, localPath, isSecure);
    return wish;
}

Wish ReadRemote(NativeCallRecord* call, int first)
{
    const ScriptValue persistence = Argument(call, first + 2);
    Wish wish { TextArgument(call, first), {}, TextArgument(call, first + 1), false };
    wish.isPersistent = persistence.IsString() || (persistence.IsBoolean() && persistence.GetBoolean());
    return wish;
}

void Find(NativeCallRecord* call, SharedObjectCore* found)
{
    if (found)
        call->result = ScriptValue::FromObject(found->GetScriptObject());
}

// False when it is refused.
bool Make(NativeCallRecord* call, SharedObjects& objects, const ScriptValue& target, const Wish& wish, bool isSl3)
{
    if (!target.IsObject() || (wish.path.empty() && wish.uri.empty()) || wish.name.empty())
        return false;
    ScriptObject* const object = target.GetObject();
    if (!isSl3 && !object->BecomeNative(ScriptObject::kSharedObject, nullptr, nullptr))
        return false;
    constexpr uint32_t kFlags = kGCZeroFill | kGCPointers | kGCFinalize;
    SharedObjectCore* const core = isSl3 ? SharedObjects::makeForSl3(call->player, object, wish.name)
                                         : new (call->player->collector, kFlags)
                                             SharedObjectCore(call->player, object, wish.name);
    core->path = wish.path;
    core->uri = wish.uri;
    core->isPersistent = wish.isPersistent;
    object->SetNativeObject(core);
    core->Load();
    objects.Add(core);
    return true;
}

// The site's folder for a URL of the caller's own host; a privileged caller may name any.
std::string FolderFor(NativeCallRecord* call)
{
    const SecurityContext* const context = call->player->CurrentContext();
    CrackedURL url, own;
    if (!context || !CrackURL(TextArgument(call, 0).c_str(), url) || url.IsLocal()
        || !CrackURL(context->GetUrl().Text(), own))
        return {};
    if (!context->IsPrivileged() && !url.host.Equals(own.host.Text()))
        return {};
    return SharedObjectFiles::FolderOfHost(url.host.Text());
}

void DispatchMember(NativeCallRecord* call, SharedObjectCore* object)
{
    const ScriptValue first = Argument(call, 0);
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
        const double room = call->argumentCount ? call->player->ToNumber(first) : 0;
        const auto result = object->Flush(room > 0 ? int64_t(std::min(room, 1e15)) : 0, true);
        if (result == SharedObjectCore::FlushResult::kPending)
            call->result = call->player->MakeString("pending");
        else
            call->result.SetBoolean(result == SharedObjectCore::FlushResult::kWritten);
        break;
    }
    case kClose:
        object->Close();
        break;
    case kGetSize:
        call->result = call->player->MakeNumberValue(double(object->Serialize().size()));
        break;
    case kSetFps:
        object->SetFps(call->player->ToNumber(first));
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
    switch (call->method) {
    case kFindLocal:
        return Find(call, objects->FindLocal(ReadLocal(call, 0).path));
    case kFindRemote: {
        const Wish wish = ReadRemote(call, 0);
        return Find(call, objects->FindRemote(wish.name, wish.uri));
    }
    case kMakeLocal:
        if (Make(call, *objects, Argument(call, 0), ReadLocal(call, 1), false))
            call->result.SetBoolean(true);
        return;
    case kMakeRemote:
        if (Make(call, *objects, Argument(call, 0), ReadRemote(call, 1), false))
            call->result.SetBoolean(true);
        return;
    case kMakeLocalSl3:
    case kMakeRemoteSl3: {
        const ScriptValue target = Argument(call, call->argumentCount - 1);
        const Wish wish = call->method == kMakeLocalSl3 ? ReadLocal(call, 0) : ReadRemote(call, 0);
        call->result.SetBoolean(SharedObjects::makeForSl3 && Make(call, *objects, target, wish, true));
        return;
    }
    case kDeleteAll:
        call->result = call->player->MakeNumberValue(
            SharedObjectFiles(*call->player->GetFileSystem()).DeleteAll(FolderFor(call)));
        return;
    case kGetDiskUsage:
        call->result = call->player->MakeNumberValue(
            double(SharedObjectFiles(*call->player->GetFileSystem()).UsageOf(FolderFor(call))));
        return;
    }
    ScriptObject* const object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    if (SharedObjectCore* const core = SharedObjectCore::Of(object))
        DispatchMember(call, core);
}
