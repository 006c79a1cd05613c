#pragma once

#include "player/script/ScriptObject.h"

// The script object of a timeline: of a clip, button, text field or video.
class Slvm1MovieClip : public ScriptObject {
public:
    // With the context of the clip's movie; the constructor of its global class has run.
    static Slvm1MovieClip* create(ScriptThread* clip);
    explicit Slvm1MovieClip(CorePlayer* player)
        : ScriptObject(player)
    {
    }

    ScriptThread* GetClip() const override; // null once its node is gone
    SObject* GetNativePeer() const override;
    bool IsOfClip() const override { return true; }

private:
    TracedPointer<ScriptThread> m_clip;
};
