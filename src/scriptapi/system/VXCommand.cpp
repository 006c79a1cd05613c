#include "scriptapi/system/VXCommand.h"

#include "player/ContentRules.h"
#include "player/CorePlayer.h"
#include "player/PlayerURLRequest.h"
#include "player/RequestQueue.h"
#include "vm/String.h"

#include <algorithm>

void VXCommandClass::_vxcommand(String* command, String* arguments)
{
    static constexpr const char* kForEverybody[] = { "allowscale", "exec", "quit", "fullscreen", "trapAllKeys" };
    toplevel()->checkNullArgument(command, "command");
    SecurityContext* const caller = toplevel()->getCurrentSecurityContext();
    const bool isOpen = std::any_of(std::begin(kForEverybody), std::end(kForEverybody),
        [command](const char* name) { return command->equalsLatin1(name); });
    if (!isOpen && !player()->rules.OutboundScriptingPermitted(caller))
        toplevel()->throwSecurityError(ScriptError::MayNotCommandContainer);
    auto* const request = new PlayerURLRequest(player());
    request->url.Format("VXCommand:%s", Utf8StringCopy(command).c_str());
    if (arguments)
        request->target = Utf8StringCopy(arguments).c_str();
    request->context = caller;
    request->userInitiated = true;
    if (!player()->requests.Add(request))
        delete request;
}
