#pragma once

#include "memory/TracedPointer.h"

class ScriptPlayer;
class ScriptThread;

// A clip into which something is loaded. The load holds on to it whatever the clip is called, wherever it lies, and
// also when other content takes its place meanwhile.
class ClipSeat : public CollectedObject {
public:
    static ClipSeat* Of(ScriptThread* clip); // null for none
    // Null once the clip has been removed, even if there is a new one of its name.
    ScriptThread* Clip() const;
    // What takes a clip's place gets its seat, too.
    static ClipSeat* TakeFrom(ScriptThread& clip); // null if nobody has asked for it yet
    void GiveTo(ScriptThread& clip);

    static void EndLoad(ScriptPlayer& movie); // it is there, or won't come

    TracedPointer<ScriptPlayer> load; // on its way there; else it would be kept when it ends

private:
    TracedPointer<ScriptThread> m_clip;
};
