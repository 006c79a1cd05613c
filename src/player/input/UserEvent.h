#pragma once

#include <cstdint>

class CorePlayer;
class SecurityContext;
class SObject;

// What the person does: a click, a key or a menu choice, from its first listener to its
// last.
//
// Everybody hears clicks and keys. So a guest, content that may not access the opened
// movie (SecurityContext::OwnsStage), is believed only when the event hit something of
// his own. Code without a context is the program itself and may do all of this.

class UserEvent {
public:
    UserEvent(CorePlayer& player, const SObject* hit); // null: the stage
    UserEvent(CorePlayer& player, SecurityContext* owner);
    ~UserEvent();
    UserEvent(const UserEvent&) = delete;
    UserEvent& operator=(const UserEvent&) = delete;

    SecurityContext* const owner; // of what was hit; null: nobody's
    bool hasOpenedDialog = false;

private:
    CorePlayer& m_player;
    const uintptr_t m_outer;
};

// Whose code a display object belongs to.
SecurityContext* OwnerOf(CorePlayer& player, const SObject* node);

// Whether an event is being handled that hit something the caller may access.
bool IsInOwnUserEvent(const CorePlayer& player, const SecurityContext* caller);

// Whether the caller may open a dialog now: of files, printers, settings or devices. The
// opened movie may do so by itself, since clients do when their server asks; a guest opens
// one in each user event of his own. Ask only when it is opened then: true uses the event up.
bool MayOpenDialog(CorePlayer& player, const SecurityContext* caller);

// Whether a user event of the caller's own was handled a moment ago: his server may have to
// answer before he fills the clipboard.
bool HadOwnUserEvent(CorePlayer& player, const SecurityContext* caller);
