#include "display/SObject.h"

#include "display/DrawCommandBuffer.h"
#include "display/TextRenderOptions.h"
#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/ScriptPlayer.h"
#include "raster/DisplaySurface.h"

#include <algorithm>

CorePlayer* GetObjectPlayer(const void* collected)
{
    Collector* collector = Collector::Of(collected);
    return collector ? collector->player : nullptr;
}

CorePlayer* SObject::GetPlayer() const
{
    return GetObjectPlayer(this);
}

// ---- Life

SObject* SObject::Create(CorePlayer* player)
{
    constexpr uint32_t flags = kGCZeroFill | kGCPointers | kGCFinalize | kGCExactTrace | kGCMayFail;
    return new (player->collector, flags) SObject(player);
}

SObject::SObject(CorePlayer* player)
{
    if (!player->defaultProps)
        PlayerTrace("Assert\n");
    props = player->defaultProps;
}

SObject::~SObject()
{
    Release();
}

bool SObject::gcTrace(Collector* collector, uint32_t)
{
    for (const TracedPointer<SObject>* link : { &parent, &nextSibling, &previousSibling, &firstChild, &lastChild })
        collector->TraceObject(*link);
    collector->TraceObject(props);
    collector->TraceObject(scriptThread);
    collector->TraceObject(m_childArray.Storage());
    collector->TraceObject(m_scriptObject);
    collector->TraceWord(name.Word());
    // The definition must live as long as a node shows it, also when a script has taken
    // the node out of its movie.
    if (character)
        collector->TraceObject(character->movie);
    return false;
}

void SObject::Release()
{
    CorePlayer* player = GetPlayer();
    // While the collector runs destructors, other nodes, the timeline and the definition
    // may be gone already.
    const bool alone = Collector::Of(this)->IsRunningDestructors();

    if (alone) {
        FreeCachedEdges();
    } else {
        if (SObject* partner = props->maskLink) {
            if (partner->props->maskLink != this)
                PlayerTrace("Assert\n");
            partner->SetMaskLink(nullptr);
            partner->flags &= ~kIsMask;
            if (partner->displaySurface && !player->IsShuttingDown())
                partner->SetDirty(kChanged);
            SetMaskLink(nullptr);
        }
        InvalidateCachedRendering();
        GetDisplay()->ForgetNode(this);
        if (player->overNode == this)
            player->overNode = nullptr;
        if (player->pressedNode == this)
            player->pressedNode = nullptr;
        if (player->drag.node == this)
            player->StopDrag();
        if (props->editText)
            player->UnbindVariable(nullptr, props->editText);
        if (scriptThread && scriptThread->node == this)
            scriptThread->node = nullptr;
        if (VMObject* object = GetScriptObject(); object && player->vmHost)
            player->vmHost->setSObject(object, nullptr);
    }

    if (flags & kOwnsDefinition) {
        if (alone)
            character->movie = nullptr;
        character->FreeData();
        delete character;
        flags &= ~kOwnsDefinition;
    }
    character = nullptr;
    kind = kKindNone;

    if (!alone && !props->isShared) { // else its own destructor frees it
        if (props->accessibility)
            GetDisplay()->stageHost->ReleaseAccessibility(props->accessibility);
        props->FreeOwned();
        props = player->defaultProps;
    }
    if (displaySurface) {
        displaySurface->Release();
        displaySurface = nullptr;
    }
    if (alone)
        return;

    SetScriptObject(nullptr);
    name.Release();
    scriptThread = nullptr;
    m_childArray.Clear();
    parent = nextSibling = previousSibling = firstChild = lastChild = nullptr;
}

// ---- Links

void SObject::LinkChild(SObject* child, SObject* before)
{
    SObject* previous = before ? before->previousSibling : lastChild;
    child->parent = this;
    child->previousSibling = previous;
    child->nextSibling = before;
    if (previous)
        previous->nextSibling = child;
    else
        firstChild = child;
    if (before)
        before->previousSibling = child;
    else
        lastChild = child;
    if (child->props->clipDepth)
        flags |= kHasMasks;
    MarkChildListChanged();
    child->ShowOn(GetRenderDisplaySurface());
}

void SObject::UnlinkChild(SObject* child)
{
    if (child->parent != this)
        return;
    if (child->previousSibling)
        child->previousSibling->nextSibling = child->nextSibling;
    else
        firstChild = child->nextSibling;
    if (child->nextSibling)
        child->nextSibling->previousSibling = child->previousSibling;
    else
        lastChild = child->previousSibling;
    child->parent = child->previousSibling = child->nextSibling = nullptr;
    MarkChildListChanged();
}

void SObject::LinkChildByDepth(SObject* child)
{
    // The timeline's children lie in ascending depth with those of scripts among them.
    // From both ends at once, since most are placed next to one.
    SObject* before = nullptr; // the lowest known sibling above the child
    SObject* front = firstChild;
    SObject* back = lastChild;
    while (front && back) {
        if (front->depth != kScriptDepth && front->depth > child->depth) {
            LinkChild(child, front);
            return;
        }
        if (back->depth != kScriptDepth) {
            if (back->depth <= child->depth) {
                LinkChild(child, before ? before : back->nextSibling);
                return;
            }
            before = back;
        }
        front = front->nextSibling;
        back = back->previousSibling;
    }
    LinkChild(child, before ? before : firstChild);
}

SObject* SObject::FindChildByDepth(int32_t wanted) const
{
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (child->depth == wanted)
            return child;
    }
    return nullptr;
}

SObject* SObject::FindChildByName(const ScriptValue& wanted) const
{
    if (!wanted.IsName())
        return nullptr;
    const ScriptString* text = wanted.GetString();
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        if (child->name.IsName() && child->name.GetString() == text)
            return child;
    }
    return nullptr;
}

bool SObject::HasAncestor(const SObject* node) const
{
    for (const SObject* p = this; p; p = p->parent) {
        if (p == node)
            return true;
    }
    return false;
}

void SObject::ShowOn(DisplaySurface* surface)
{
    if (surface == displaySurface)
        return;
    if (surface)
        surface->AddRef();
    if (displaySurface)
        displaySurface->Release();
    displaySurface = surface;
}

// ---- The children as scripts see them

void SObject::MarkChildListChanged()
{
    flags |= kChildArrayStale;
}

void SObject::UpdateChildList()
{
    if (!(flags & kChildArrayStale))
        return;
    m_childArray.Clear();
    Collector* collector = Collector::Of(this);
    const bool hidesPlanes = GetSwfVersion() >= 13;
    for (SObject* child = firstChild; child; child = child->nextSibling) {
        const bool isPlane = child->kind == kKindVideo && (child->character->video.flags & VideoData::kHiddenPlane);
        if (!isPlane || !hidesPlanes)
            m_childArray.Add(collector, child);
    }
    flags &= ~kChildArrayStale;
}

int SObject::GetListedChildCount()
{
    UpdateChildList();
    return m_childArray.Count();
}

SObject* SObject::GetListedChild(int index)
{
    UpdateChildList();
    return index >= 0 && index < m_childArray.Count() ? m_childArray.At(index) : nullptr;
}

// ---- Whose it is

void SObject::SetScriptThread(ScriptThread* timeline)
{
    scriptThread = timeline;
    flags = timeline && timeline->IsSl3() ? flags | kSl3Movie : flags & ~kSl3Movie;
}

ScriptPlayer* SObject::GetRootMovie()
{
    for (SObject* node = this; node; node = node->parent) {
        if (node->scriptThread)
            return node->scriptThread->rootMovie;
    }
    PlayerTrace("Assert: %s\n", "SObject has NULL parent pointer");
    return nullptr;
}

int SObject::GetSwfVersion() const
{
    if (scriptThread)
        return scriptThread->GetSwfVersion();
    return character && character->movie ? character->movie->GetSwfVersion() : 15;
}

ScriptThread* SObject::GetDefiningMovie()
{
    if (scriptThread && GetSwfVersion() < 6)
        return scriptThread->rootMovie;
    for (SObject* node = this; node; node = node->parent) {
        if (node->scriptThread && node->kind != kKindButton && node->kind != kKindEditText)
            return node->scriptThread->rootMovie;
    }
    return nullptr;
}

DisplayContext* SObject::GetDisplay() const
{
    return displaySurface ? displaySurface->display : GetPlayer()->GetMainDisplay();
}

DisplaySurface* SObject::GetDisplaySurface()
{
    if (!displaySurface)
        ShowOn(GetPlayer()->GetMainDisplay()->mainSurface);
    return displaySurface;
}

RRasterizer* SObject::GetRasterContext()
{
    const DisplaySurface* own = props->cacheSurface;
    if (own && own->record3D && IsCacheRequested())
        return own->rasterizer;
    DisplaySurface* surface = GetDisplaySurface();
    DisplayContext* display = surface->display;
    return surface == display->mainSurface ? display->GetRasterizer() : surface->rasterizer;
}
