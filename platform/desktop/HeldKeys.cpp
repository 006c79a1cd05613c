#include "platform/desktop/HeldKeys.h"

#include "winuser.h"

#include <initializer_list>

namespace {

constexpr int kMouseButtons[] = { VK_LBUTTON, VK_RBUTTON, VK_MBUTTON };

void SetHeld(HeldKeys& keys, std::initializer_list<int> codes, bool isDown)
{
    for (const int code : codes)
        keys[code] = BYTE((keys[code] & 1) | (isDown ? 0x80 : 0));
}

void SetToggled(HeldKeys& keys, int code, bool isOn)
{
    keys[code] = BYTE((keys[code] & 0x80) | isOn);
}

// Events of other programs do not come here, so keys may have changed between two of ours.
void TakeModifiers(HeldKeys& keys, BYTE modifiers)
{
    const struct {
        BYTE held;
        int key, left, right;
    } kinds[] = {
        { kHeldShift, VK_SHIFT, VK_LSHIFT, VK_RSHIFT },
        { kHeldControl, VK_CONTROL, VK_LCONTROL, VK_RCONTROL },
        { kHeldAlt, VK_MENU, VK_LMENU, VK_RMENU },
    };
    for (const auto& kind : kinds) {
        const bool isHeld = modifiers & kind.held;
        if (!isHeld)
            SetHeld(keys, { kind.key, kind.left, kind.right }, false);
        else if (!(keys[kind.key] & 0x80))
            SetHeld(keys, { kind.key, kind.left }, true);
    }
    SetHeld(keys, { VK_LBUTTON }, modifiers & kHeldLeft);
    SetHeld(keys, { VK_RBUTTON }, modifiers & kHeldRight);
}

// The second press of a lock's key ends it at once, but the modifiers say so only when the key has come up.
void TakeLocks(HeldKeys& keys, const InputEvent& event)
{
    constexpr struct {
        int key;
        BYTE isOn;
    } kLocks[] = { { VK_CAPITAL, kCapsLock }, { VK_NUMLOCK, kNumLock }, { VK_SCROLL, kScrollLock } };
    for (const auto& lock : kLocks) {
        const bool isHeld = event.kind == InputKind::Key && event.key == lock.key && (!event.isDown || event.isRepeat);
        if (!isHeld)
            SetToggled(keys, lock.key, event.modifiers & lock.isOn);
    }
}

int SideOf(const InputEvent& event)
{
    switch (event.key) {
    case VK_SHIFT:
        return event.isRight ? VK_RSHIFT : VK_LSHIFT;
    case VK_CONTROL:
        return event.isRight ? VK_RCONTROL : VK_LCONTROL;
    case VK_MENU:
        return event.isRight ? VK_RMENU : VK_LMENU;
    default:
        return 0;
    }
}

} // namespace

void TakeKeys(HeldKeys& keys, const InputEvent& event)
{
    if (event.kind == InputKind::Key) {
        SetHeld(keys, { event.key }, event.isDown);
        if (const int side = SideOf(event))
            SetHeld(keys, { side }, event.isDown);
        if (event.isDown && !event.isRepeat)
            keys[event.key] ^= 1;
    }
    if (event.kind != InputKind::Character) {
        TakeModifiers(keys, event.modifiers);
        TakeLocks(keys, event);
    }
    if (event.kind == InputKind::Button)
        SetHeld(keys, { kMouseButtons[event.button] }, event.isDown);
}

WPARAM MouseKeys(const HeldKeys& keys)
{
    const auto held = [&](int key, WPARAM flag) { return keys[key] & 0x80 ? flag : 0; };
    return held(VK_LBUTTON, MK_LBUTTON) | held(VK_RBUTTON, MK_RBUTTON) | held(VK_MBUTTON, MK_MBUTTON)
        | held(VK_SHIFT, MK_SHIFT) | held(VK_CONTROL, MK_CONTROL);
}
