#include "player/movie/PaperFrames.h"

#include "memory/Instead.h"
#include "player/CorePlayer.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceList.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptVariables.h"

#include "display/DisplaySurface.h"
#include "display/SObject.h"

#include <algorithm>

// All that another frame may change of a child that it has, too.
static PlaceInfo LookOf(const SObject& child)
{
    PlaceInfo look;
    look.flags = PlaceInfo::kMove | PlaceInfo::kHasMatrix | PlaceInfo::kHasColorTransform | PlaceInfo::kHasRatio
        | PlaceInfo::kHasClipDepth | PlaceInfo::kHasBlendMode | PlaceInfo::kHasFilters | PlaceInfo::kHasCache
        | PlaceInfo::kHasBackground;
    if (child.flags & SObject::kPlacedVisibility)
        look.flags |= PlaceInfo::kHasVisible;
    look.depth = child.placeDepth;
    look.matrix = child.matrix;
    look.colorTransform = child.props->colorTransform;
    look.ratio = child.props->ratio;
    look.clipDepth = child.props->clipDepth;
    look.blendMode = child.props->blendMode;
    look.visible = (child.flags & SObject::kVisible) != 0;
    if (const DisplaySurface* const surface = child.PeekDisplaySurface()) {
        const CacheParams& params = surface->current;
        look.cacheAsBitmap = (params.flags & CacheParams::kCacheAsBitmap) != 0;
        look.background = params.flags & CacheParams::kOpaqueBackground ? params.backgroundColor : 0;
        look.filters = surface->placedFilters;
        look.filtersLength = surface->placedFiltersLength;
    }
    return look;
}

PaperFrames::PaperFrames(ScriptThread& clip)
    : m_clip(clip)
    , m_ownFrame(clip.currentFrame)
{
    // The script that prints may have just filled in the form.
    clip.player->variables.bindings.Sync();
    for (SObject* child = clip.node ? static_cast<SObject*>(clip.node->firstChild) : nullptr; child;
         child = child->nextSibling) {
        m_children.Add(clip.player->collector, child);
        m_looks[child] = LookOf(*child);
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
    if (frame == m_ownFrame)
        return;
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

// What scripts have removed isn't in later frames, either, and what replaces a child looks like that does now.
void PaperFrames::KeepPresent(PlaceList& list)
{
    for (int depth = -1; const PlaceList::Child* const next = list.Above(depth);) {
        depth = next->place.depth;
        if (const SObject* const child = m_clip.node->FindPlacedChild(depth))
            list.Place(m_looks[child]);
        else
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
        if (!m_looks.contains(child))
            tree.Discard(child);
        child = next;
    }
    SObject* next = nullptr;
    for (int i = m_children.Count(); i-- > 0;) {
        SObject* const child = m_children.At(i);
        if (!child->character) // texts that scripts make may have taken it away
            continue;
        PlaceInfo look = m_looks[child];
        if (child->flags & SObject::kPlacedVisibility)
            look.flags |= PlaceInfo::kHasVisible;
        if (!node) { // the clip has gone, maybe without it
            if (!child->parent)
                tree.Discard(child);
            continue;
        }
        child->SetPlaceDepth(look.depth);
        if (!child->parent)
            node->LinkChild(child, next);
        if (IsTimelineDepth(look.depth) && m_clip.currentFrame != m_ownFrame)
            CreateDisplayObject(*m_clip.player, node, look);
        next = child;
    }
}
