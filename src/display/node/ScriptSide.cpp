// What ties a display node to the objects of scripts.

#include "display/SObject.h"

#include "display/DisplaySurface.h"
#include "host/runtime/PlayerTrace.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptValues.h"
#include "player/script/ScriptVariables.h"

namespace {

// What VmHostHooks::getInteractiveFlags answers.
constexpr uint32_t kButtonMode = 0x4;
constexpr uint32_t kSimpleButton = 0x100;

// Press, release, releaseOutside, the four rolls and drags, and keyPress.
constexpr uint32_t kButtonEvents = 0x3fc00;

} // namespace

// ---- The second machine's object

void SObject::SetScriptObject(VMObject* object)
{
    if (flags & kWeakScriptObject) {
        m_scriptObject = nullptr; // a handle; no reference to drop
        flags &= ~kWeakScriptObject;
    }
    WriteBarrierCountedSlot(&m_scriptObject, object);
}

VMObject* SObject::GetScriptObject() const
{
    if (flags & kWeakScriptObject)
        return static_cast<VMObject*>(WeakHandle::Get(reinterpret_cast<WeakHandle*>(m_scriptObject)));
    return m_scriptObject;
}

// ---- The first machine's object

ScriptValue SObject::GetScriptProperty(const char* property)
{
    ScriptValue value;
    if (!character || !scriptThread)
        return value;
    if (ScriptObject* object = scriptThread->scriptObject) {
        const EnterSecurityContext context(object);
        GetPlayer()->variables.GetMemberByName(object, property, value);
    }
    return value;
}

bool SObject::GetScriptBoolProperty(const char* property, bool fallback)
{
    const ScriptValue value = GetScriptProperty(property);
    return value.IsUndefined() ? fallback : GetPlayer()->values.ToBoolean(value);
}

bool SObject::UsesTrackAsMenu()
{
    return GetScriptBoolProperty("trackAsMenu", kind == kKindButton && character->button.trackAsMenu);
}

bool SObject::IsButtonLike()
{
    if ((kind != kKindSprite && kind != kKindRootMovie) || !scriptThread)
        return false;
    if (flags & kSl3Movie) {
        VmHostHooks* host = GetPlayer()->vmHost;
        return GetScriptObject() && host && (host->getInteractiveFlags(this) & kButtonMode);
    }
    return (scriptThread->GetEventMask() & kButtonEvents) != 0;
}

bool SObject::IsInsideButton() const
{
    if (!parent)
        return false;
    if (parent->kind == kKindButton)
        return true;
    VmHostHooks* host = GetPlayer()->vmHost;
    return parent->GetScriptObject() && host && (host->getInteractiveFlags(parent) & kSimpleButton);
}

// ---- Properties that scripts of SL1 and SL2 set

namespace {

void NoteScriptChange(SObject& node)
{
    if (node.GetSwfVersion() > 8)
        node.flags |= SObject::kScriptChanged;
}

} // namespace

DisplaySurface& SObject::EnsureCacheSurface()
{
    if (!props->cacheSurface) {
        auto* surface = new DisplaySurface(GetPlayer(), GetDisplay());
        SetCacheSurface(surface);
        surface->Release(); // the node holds it
    }
    return *props->cacheSurface;
}

void SObject::SetFilters(const ScriptValue& filterArray)
{
    DisplaySurface& surface = EnsureCacheSurface();
    surface.SetFiltersFromScript(filterArray.IsObject() ? filterArray.GetObject() : nullptr);
    surface.MarkForFullUpdate();
    SetDirty(kChanged);
    NoteScriptChange(*this);
}

void SObject::GetFilters(ScriptValue& out)
{
    const DisplaySurface* surface = PeekDisplaySurface();
    ScriptObject* array = surface ? surface->GetFiltersForScript(scriptThread) : nullptr;
    out.SetObject(array ? array : GetPlayer()->classes.NewArray());
}

void SObject::SetCacheAsBitmap(const ScriptValue& value)
{
    DisplaySurface& surface = EnsureCacheSurface();
    const uint32_t before = surface.current.flags;
    if (GetPlayer()->values.ToBoolean(value))
        surface.current.flags |= CacheParams::kCacheAsBitmap;
    else
        surface.current.flags &= ~uint32_t(CacheParams::kCacheAsBitmap);
    if (surface.current.flags != before) {
        surface.MarkForFullUpdate();
        SetDirty(kChanged);
    }
    NoteScriptChange(*this);
}

bool SObject::GetCacheAsBitmap() const
{
    const DisplaySurface* surface = PeekDisplaySurface();
    return surface && (surface->current.flags & (CacheParams::kCacheAsBitmap | CacheParams::kFilters));
}

void SObject::SetBlendModeFromValue(const ScriptValue& value)
{
    int mode = -1;
    if (value.IsNumber()) {
        const double number = value.GetNumber();
        mode = number >= 1 && number < double(int(kBlendShader)) ? int(number) : -1;
    } else if (value.IsString()) {
        char* text = value.CopyStringUtf8();
        mode = BlendModeFromName(text);
        FixedFree(text);
    }
    if (mode <= kBlendOpaque)
        mode = kBlendNormal;
    if (props->blendMode != mode) {
        SetBlendMode(uint8_t(mode));
        SetDirty(kChanged);
        if (IsCacheRequested())
            flags |= kInvalidateArea;
    }
    NoteScriptChange(*this);
}

const char* SObject::GetBlendModeName() const
{
    return props->blendMode == kBlendOpaque ? nullptr : BlendModeName(props->blendMode);
}

// ---- Masks set by script

// Takes the node out of the pair that it forms, whichever role it has there.
static void DetachMask(SObject& self)
{
    SObject* partner = self.props->maskLink;
    if (!partner)
        return;
    for (SObject* node : { partner, &self }) {
        if (node->IsCacheRequested())
            node->props->cacheSurface->MarkForFullUpdate();
        node->SetMaskLink(nullptr);
        node->flags &= ~SObject::kIsMask;
        node->mask.Clear();
        node->SetDirty(SObject::kMaskChanged | SObject::kChanged);
    }
}

bool SObject::SetMask(SObject* newMask)
{
    if (newMask == this)
        return false;
    DetachMask(*this);
    SetClipDepth(0);
    if (newMask) {
        DetachMask(*newMask);
        newMask->SetMaskLink(this);
        newMask->flags |= kIsMask;
        newMask->SetClipDepth(0);
        newMask->SetDirty(kMaskChanged | kChanged);
        SetMaskLink(newMask);
        for (SObject* node : { newMask, this }) {
            if (node->IsCacheRequested())
                node->props->cacheSurface->MarkForFullUpdate();
        }
    }
    SetDirty(kMaskChanged | kChanged);
    return true;
}
