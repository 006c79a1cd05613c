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

bool PlayerInput::MayHearKey(const SecurityContext* listener, int keyCode) const
{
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

bool IsTypedElsewhere(const CorePlayer& player, const ScriptThread* clip)
{
    const SObject* focus = player.mainDisplay ? player.mainDisplay->GetFocusNode() : nullptr;
    const ScriptPlayer* const home = focus && focus->GetEditText() ? player.movies.HomeOf(clip) : nullptr;
    if (!home || home == player.RootMovie())
        return false;
    while (focus && !focus->scriptThread)
        focus = focus->parent;
    return player.movies.HomeOf(ScriptThread::Of(focus)) != home;
}
