#include "scriptapi/automation/Configuration.h"

#include "config/CoreGlobals.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"

String* ConfigurationClass::get_testAutomationConfiguration()
{
    const CharString& text = player()->globals->screenShareConfigText;
    const bool isAllowed = SecurityContext::CanAccess(
        toplevel()->getCurrentSecurityContext(), player()->GetRootSecurityContext(), false);
    return isAllowed && !text.IsEmpty() ? core()->internStringUTF8(text.Text(), text.Length()) : nullptr;
}
