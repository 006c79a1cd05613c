#include "scriptapi/accessibility/Accessibility.h"

#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/input/WindowHooks.h"
#include "runtime/PlayerTrace.h"
#include "scriptapi/display/DisplayObject.h"

template <class Visit> static void ForEachDisplay(CorePlayer& player, Visit visit)
{
    SafeList::Iterator displays;
    for (displays.Begin(player.displays); auto* const display = displays.Next<DisplayContext>();)
        visit(*display);
}

bool AccessibilityClass::get_active()
{
    bool isActive = false;
    ForEachDisplay(*player(), [&](DisplayContext& display) {
        WindowHooks* const window = WindowHooks::Of(display.stageHost);
        isActive |= window && window->IsAccessibilityActive();
    });
    return isActive;
}

void AccessibilityClass::updateProperties()
{
    constexpr int kPropertiesChanged = 3;
    ForEachDisplay(
        *player(), [](DisplayContext& display) { display.stageHost->NotifyAccessibility(kPropertiesChanged); });
}

void AccessibilityClass::sendEvent(DisplayObject* source, uint32_t childId, uint32_t eventType, bool inessential)
{
    toplevel()->checkNullArgument(source, "source");
    SObject* const node = source->node();
    DisplayContext* const display = node ? DisplayContext::Of(node) : nullptr;
    if (!display) {
        PlayerTrace("Calling sendEvent on object with no displaylist");
        return;
    }
    if (WindowHooks* const window = WindowHooks::Of(display->stageHost))
        window->SendAccessibilityEvent(node, childId, eventType, inessential);
}
