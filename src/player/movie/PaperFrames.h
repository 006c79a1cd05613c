#pragma once

#include "memory/TracedPointer.h"
#include "player/movie/PlaceInfo.h"

#include <unordered_map>

class PlaceList;
class SObject;
class ScriptThread;

// Shows other frames of a clip, for paper alone, and then its own again. Frames on paper run no scripts and begin no
// sounds; only objects that stand in a field's variable are asked for their text, which may take anything away, the
// clip included. What the clip's own frame has and they lack is only set aside: it comes back with all that was typed
// into it and that scripts have set.
class PaperFrames {
public:
    explicit PaperFrames(ScriptThread& clip);
    ~PaperFrames();
    PaperFrames(const PaperFrames&) = delete;
    PaperFrames& operator=(const PaperFrames&) = delete;

    void Show(int frame);

private:
    void SetAside(const PlaceList& list);
    void KeepPresent(PlaceList& list);
    void TakeBack();

    ScriptThread& m_clip;
    const int m_ownFrame;
    TracedList<SObject> m_children; // all that the clip has there, in their order
    std::unordered_map<const SObject*, PlaceInfo> m_looks;
};
