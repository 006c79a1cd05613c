#pragma once

#include "HarmlessBases.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class SObject;

// What scripts ask of the window that shows a stage. The StageHostHooks of a real window
// implement this class too: WindowHooks::Of(display.stageHost).
class WindowHooks {
public:
    virtual ~WindowHooks() = default;

    // Null when nothing like that is there.
    template <class StageHostHooks> static WindowHooks* Of(StageHostHooks* stageHost)
    {
        return dynamic_cast<WindowHooks*>(stageHost);
    }

    // The input method.
    virtual bool IsInputMethodOn() { return false; }
    virtual bool SwitchInputMethod(bool on) { return false; }
    // It becomes text. isAbandoned: because something else moves the selection.
    virtual bool CompleteComposition(bool isAbandoned) { return false; }

    // Programs that read the stage to people who can't see it.
    virtual bool IsAccessibilityActive() { return false; } // one looks at the window
    // inessential: a client may do without.
    virtual void SendAccessibilityEvent(SObject* source, uint32_t childId, uint32_t event, bool inessential) { }
};

HARMLESS_BASES_END
