// What guests learn of the mouse and the keys: what is meant for their own content. Whatever
// else the person does with the program is none of their business.

#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/MovieLevels.h"
#include "player/input/MouseOwner.h"
#include "player/input/PlayerInput.h"
#include "player/input/TypedElsewhere.h"
#include "player/input/UserEvent.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ActionFrame.h"

#include "display/SObject.h"

static bool IsGuest(const SecurityContext* content)
{
    return content && !content->OwnsStage();
}

bool PlayerInput::IsMouseOver(const SecurityContext* guest)
{
    return SecurityContext::CanAccess(guest, OwnerAtMouse(m_player), false);
}

bool PlayerInput::MayHearMouse(const SecurityContext* listener, bool isRelease)
{
    if (!IsGuest(listener))
        return true;
    // Content that heard a button go down follows it until it goes up.
    const bool isHeld = mouseButtonDown[0] || isRelease;
    return (isHeld && m_mouseHolder && SecurityContext::CanAccess(listener, m_mouseHolder, false))
        || IsMouseOver(listener);
}

IntPoint PlayerInput::MousePositionFor(const SecurityContext* content)
{
    if (!IsGuest(content))
        return mousePosition;
    SecurityDomain& domain = *content->domain;
    if (MayHearMouse(content))
        domain.knownMouse = mousePosition;
    return domain.knownMouse;
}

// Games have nothing that takes the focus: they get the keys once they were clicked. After a click on a bare stage,
// which may have been meant for the host, these are only keys that tell no secret, such as the arrows.
SecurityContext* PlayerInput::PressedOwner(int keyCode) const
{
    return keyCode < '0' ? m_mouseHolder : m_lastPressed;
}

// A game that the host's menu has just opened is to be played at once. Once a guest was clicked, all keys are for that
// one, and what tells a secret, as letters and the mouse's buttons do, stays the host's. So does every key while
// something has the focus, but for a button that was only clicked: keys don't press that.
bool PlayerInput::IsForEverybody(int keyCode) const
{
    const DisplayContext* const display = m_player.mainDisplay;
    SObject* const focus = display ? display->GetFocusNode() : nullptr;
    const bool isFree
        = !focus || (display->focusRect.IsEmpty() && (focus->kind == kKindButton || focus->IsButtonLike()));
    return isFree && keyCode >= 8 && keyCode < '0' && !IsGuest(PressedOwner(keyCode));
}

bool PlayerInput::MayHearKey(const SecurityContext* listener, int keyCode) const
{
    if (IsForEverybody(keyCode))
        return true;
    const SObject* const focus = m_player.mainDisplay ? m_player.mainDisplay->GetFocusNode() : nullptr;
    if (focus)
        return SecurityContext::CanAccess(listener, OwnerOf(m_player, focus), false);
    const SecurityContext* const pressed = PressedOwner(keyCode);
    return !IsGuest(listener) || (pressed && SecurityContext::CanAccess(listener, pressed, false));
}

void PlayerInput::NoteKey(const KeyEventRecord& key, bool pressed)
{
    const SObject* const focus = m_player.mainDisplay ? m_player.mainDisplay->GetFocusNode() : nullptr;
    m_keyHadFocus = focus;
    SecurityContext* const owner = focus ? OwnerOf(m_player, focus) : PressedOwner(key.scriptKeyCode);
    m_keyOwner = owner ? owner : m_player.GetRootSecurityContext();
    if (IsForEverybody(key.scriptKeyCode))
        m_keyOwner = nullptr;
    keyRecord = key;
    keyRecord.pressed = pressed;
}

bool PlayerInput::MayKnowLastKey(const SecurityContext* listener)
{
    return MayHearKey(listener, keyRecord.scriptKeyCode)
        && (!m_keyOwner || SecurityContext::CanAccess(listener, m_keyOwner, false)
            || (!m_keyHadFocus && !IsGuest(listener)));
}

bool PlayerInput::MayHear(const SecurityContext* listener, int event)
{
    switch (ClipEvent(event)) {
    case kEventMouseMove:
    case kEventMouseDown:
    case kEventMouseUp:
        return MayHearMouse(listener, event == kEventMouseUp);
    case kEventKeyDown:
    case kEventKeyUp:
    case kEventKeyPress:
        return !IsGuest(listener) || MayHearKey(listener, keyRecord.scriptKeyCode);
    case kEventPress: // these are for the clip under the mouse alone
    case kEventRelease:
    case kEventReleaseOutside:
    case kEventRollOver:
    case kEventRollOut:
    case kEventDragOver:
    case kEventDragOut:
    case kEventNone: // and the rest tells nothing of the person
    case kEventLoad:
    case kEventEnterFrame:
    case kEventUnload:
    case kEventData:
    case kEventInitialize:
    case kEventConstruct:
    case kEventChanged:
    case kEventScroller:
    case kEventLoadStart:
    case kEventLoadComplete:
    case kEventLoadError:
    case kEventLoadProgress:
    case kEventLoadInit:
    case kEventCount:
        break;
    }
    return true;
}

// What takes itself for the whole page: a guest, or an older movie within a newer one. Null: the opened movie.
SObject* PlayerInput::PageOf(const ScriptThread* clip) const
{
    const ScriptPlayer* const home = m_player.movies.HomeOf(clip);
    if (!home)
        return nullptr;
    if (home != m_player.RootMovie())
        return home->node;
    const SecurityContext* const site = clip ? clip->GetScriptContext() : nullptr;
    if (!IsGuest(site))
        return nullptr;
    SObject* node = clip->node;
    while (node && node->parent && node->parent->kind != kKindStage
        && SecurityContext::CanAccess(site, OwnerOf(m_player, node->parent), false))
        node = node->parent;
    return node;
}

void PlayerInput::NoteKeyUser(const ScriptThread* clip)
{
    SObject* const page = PageOf(clip);
    if (page && m_keyPages.Find(page) < 0)
        m_keyPages.Add(m_player.collector, page);
}

bool PlayerInput::IsForOtherPage(const ScriptThread* clip) const
{
    if (!m_pressedPage || m_keyPages.Find(m_pressedPage) < 0)
        return false;
    const SObject* const page = PageOf(clip);
    return page && page != m_pressedPage;
}

bool IsTypedElsewhere(const CorePlayer& player, const ScriptThread* clip)
{
    const SObject* focus = player.mainDisplay ? player.mainDisplay->GetFocusNode() : nullptr;
    if (!focus || !focus->GetEditText())
        return player.input.IsForOtherPage(clip);
    const ScriptPlayer* const home = player.movies.HomeOf(clip);
    if (!home || home == player.RootMovie())
        return false;
    while (focus && !focus->scriptThread)
        focus = focus->parent;
    return player.movies.HomeOf(ScriptThread::Of(focus)) != home;
}
