#include "scriptapi/automation/Configuration.h"

#include "config/CoreGlobals.h"
#include "player/CorePlayer.h"

String* ConfigurationClass::get_testAutomationConfiguration()
{
    const CharString& text = player()->globals->screenShareConfigText;
    return !text.IsEmpty() ? core()->internStringUTF8(text.Text(), text.Length()) : nullptr;
}
