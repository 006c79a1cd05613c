// What LoadVars and XML exchange with servers (SlvmOneClass::kLoadVars).

#include "memory/CStrings.h"
#include "memory/Unicode.h"
#include "player/PlayerURLRequest.h"
#include "player/RequestQueue.h"
#include "player/RequestTexts.h"
#include "player/input/UserEvent.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"

namespace {

enum Method : int { kLoad, kSend, kSendAndLoad, kDecode };

// What the request is made of; scripts run while it is collected.
struct Parts {
    CharString url;
    CharString window;
    CharString payload;
    CharString headers;
    ScriptObject* target = nullptr;
    int flags = 0;
};

bool ReadPayload(NativeCallRecord* call, Parts& parts)
{
    CorePlayer& player = *call->player;
    CharString method;
    if (call->argumentCount > 2)
        player.values.ToStringInto(call->arguments[2], method);
    const bool isGet = CStringsEqualNoCase(method.Text(), "GET");
    parts.flags = isGet ? PlayerURLRequest::kGet : PlayerURLRequest::kPost;
    player.values.ToStringInto(call->thisValue, parts.payload);
    if (UsesCodePage(player, player.CurrentContext()) || player.GetSwfVersion() < 6) {
        char* converted = ConvertUtf8ToSystemCodePage(parts.payload.Text());
        parts.payload = converted;
        FixedFree(converted);
    }
    if (isGet) {
        parts.url.AppendChar('?');
        parts.url.Append(parts.payload);
        parts.payload.Free();
        return true;
    }
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    if (!object)
        return false;
    ScriptValue type, headers;
    player.variables.GetMemberByName(object, "contentType", type);
    player.variables.GetMemberByName(object, "_customHeaders", headers);
    CharString contentType("application/x-www-form-urlencoded");
    if (type.IsString())
        player.values.ToStringInto(type, contentType);
    return BuildRequestHeaders(contentType.Text(), headers.IsObject() ? headers.GetObject() : nullptr, parts.headers);
}

bool ReadRequest(NativeCallRecord* call, Parts& parts)
{
    CorePlayer& player = *call->player;
    const bool needsTarget = call->method == kSendAndLoad;
    if (call->argumentCount < (needsTarget ? 2 : 1) || (needsTarget && !call->arguments[1].IsObject()))
        return false;
    player.values.ToStringInto(call->arguments[0], parts.url);
    if (SkipPrefixNoCase(parts.url.Text(), "asfunction:"))
        return false;
    if (call->method != kLoad && !ReadPayload(call, parts))
        return false;
    const ScriptValue second = Argument(call, 1);
    switch (call->method) {
    case kLoad:
        parts.flags |= PlayerURLRequest::kFromScript | PlayerURLRequest::kVariables;
        parts.target = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
        break;
    case kSend:
        if (second.IsUndefined() || second.IsNull())
            parts.flags |= PlayerURLRequest::kFromScript;
        else
            player.values.ToStringInto(second, parts.window);
        break;
    case kSendAndLoad:
        parts.flags |= PlayerURLRequest::kFromScript | PlayerURLRequest::kVariables;
        parts.target = second.GetObject();
        break;
    }
    return true;
}

} // namespace

void LoadDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    if (call->method == kDecode) {
        ScriptObject* object = player.values.ToObject(call->thisValue);
        if (!object || call->argumentCount < 1)
            return;
        CharString text;
        player.values.ToStringInto(call->arguments[0], text);
        DecodeUrlVariables(object, text.Text(), player.GetSwfVersion());
        return;
    }
    Parts parts;
    call->result = ScriptValue::FromBoolean(false);
    if (call->method < kLoad || call->method > kDecode || !ReadRequest(call, parts))
        return;
    if (parts.target) {
        constexpr int kHidden = kDontEnum | kDontDelete;
        parts.target->SetBooleanMemberByName("loaded", false, kHidden);
        parts.target->SetNumberMemberByName("_bytesLoaded", 0, kHidden);
        parts.target->SetMemberByName("_bytesTotal", ScriptValue(), kHidden);
    }
    PlayerURLRequest* request = new PlayerURLRequest(&player);
    request->url = parts.url;
    request->target = parts.window;
    request->flags = uint8_t(parts.flags);
    request->headers = parts.headers;
    request->SetPostData(parts.payload.Text(), parts.payload.Length());
    request->targetObject = parts.target;
    request->movie = CallingClip(call);
    request->context = player.CurrentContext();
    request->madeByScript = true;
    request->userInitiated = IsUserInitiated(player, player.CurrentContext());
    if (player.requests.Add(request))
        call->result = ScriptValue::FromBoolean(true);
    else
        delete request;
}
