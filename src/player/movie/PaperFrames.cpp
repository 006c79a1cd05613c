#include "player/movie/PaperFrames.h"

#include "memory/Instead.h"
#include "player/CorePlayer.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceList.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptVariables.h"

#include "display/SObject.h"

#include <algorithm>

PaperFrames::PaperFrames(ScriptThread& clip)
    : m_clip(clip)
    , m_ownFrame(clip.currentFrame)
{
    // The script that prints may have just filled in the form.
    clip.player->variables.bindings.Sync();
    for (SObject* child = clip.node ? static_cast<SObject*>(clip.node->firstChild) : nullptr; child;
         child = child->nextSibling) {
        m_children.Add(clip.player->collector, child);
        m_placeDepths[child] = child->placeDepth;
    }
}

PaperFrames::~PaperFrames()
{
    Show(m_ownFrame);
}

void PaperFrames::Show(int frame)
{
    frame = std::clamp(frame, 0, std::max(m_clip.FramesLoaded() - 1, 0));
    const bool canMove = m_clip.HasFrames() && !m_clip.m_runningFrame && m_clip.player->CheckStackSpace() == 0;
    if (frame == m_clip.currentFrame || !canMove)
        return;
    TakeBack();
    if (!m_clip.node)
        return;
    const Instead<bool> running(m_clip.m_runningFrame, true), paper(m_clip.player->tree.isForPaper, true);
    PlaceList list;
    for (int i = 0; i <= frame; i++) {
        m_clip.RunCodeTags(i);
        m_clip.CollectPlacements(list, i);
        if (i == m_ownFrame)
            KeepPresent(list);
    }
    m_clip.currentFrame = frame;
    if (frame != m_ownFrame)
        SetAside(list);
    // Those that stay move to where the frame wants them.
    m_clip.ShowChildren(list, true, false);
    m_clip.ShowChildren(list, true, true);
}

void PaperFrames::SetAside(const PlaceList& list)
{
    TracedList<SObject> leaving;
    m_clip.FindLeaving(list, true, leaving);
    for (int i = 0; i < leaving.Count(); i++) {
        SObject* const child = leaving.At(i);
        if (child->depth == child->placeDepth || IsTimelineDepth(child->depth))
            m_clip.node->UnlinkChild(child);
        else // a script has made it its own: it stays, and the frame may place something else there
            child->SetPlaceDepth(SObject::kScriptDepth);
    }
}

// What scripts have removed doesn't come back, and isn't in later frames either.
void PaperFrames::KeepPresent(PlaceList& list)
{
    for (int i = list.Count(); i-- > 0;) {
        const int depth = list.At(i).place.depth;
        if (!m_clip.node->FindPlacedChild(depth))
            list.Remove(depth);
    }
}

// The clip has the children of its own frame again.
void PaperFrames::TakeBack()
{
    SObject* const node = m_clip.node;
    NodeTree& tree = m_clip.player->tree;
    for (SObject* child = node ? static_cast<SObject*>(node->firstChild) : nullptr; child;) {
        SObject* const next = child->nextSibling;
        if (!m_placeDepths.contains(child))
            tree.Discard(child);
        child = next;
    }
    SObject* next = nullptr;
    for (int i = m_children.Count(); i-- > 0;) {
        SObject* const child = m_children.At(i);
        if (!child->character) // texts that scripts make may have taken it away
            continue;
        if (node)
            child->SetPlaceDepth(m_placeDepths[child]);
        if (!node && !child->parent) // the clip has gone without it
            tree.Discard(child);
        else if (node && !child->parent)
            node->LinkChild(child, next);
        next = child;
    }
}
