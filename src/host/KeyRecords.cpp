#include "host/KeyRecords.h"

#include "windows.h"

#include <cstring>
#include <iterator>

namespace {

struct KeyName {
    uint8_t virtualKey;
    uint8_t code;
};

constexpr KeyName kNamedKeys[] = {
    { VK_BACK, kKeyBackspace },
    { VK_TAB, kKeyTab },
    { VK_CLEAR, kKeyClear },
    { VK_RETURN, kKeyEnter },
    { VK_PAUSE, kKeyPause },
    { VK_CAPITAL, kKeyCapsLock },
    { VK_ESCAPE, kKeyEscape },
    { VK_SPACE, kKeySpace },
    { VK_PRIOR, kKeyPageUp },
    { VK_NEXT, kKeyPageDown },
    { VK_END, kKeyEnd },
    { VK_HOME, kKeyHome },
    { VK_LEFT, kKeyLeft },
    { VK_UP, kKeyUp },
    { VK_RIGHT, kKeyRight },
    { VK_DOWN, kKeyDown },
    { VK_INSERT, kKeyInsert },
    { VK_DELETE, kKeyDelete },
    { VK_LWIN, kKeyLeftWindows },
    { VK_RWIN, kKeyRightWindows },
    { VK_APPS, kKeyApplications },
    { VK_NUMLOCK, kKeyNumLock },
    { VK_SCROLL, kKeyScrollLock },
};

bool IsDown(int key)
{
    return GetKeyState(key) < 0;
}

bool IsOn(int key)
{
    return GetKeyState(key) & 1;
}

// With Shift, on a US keyboard.
int ShiftedSymbol(int character)
{
    static constexpr char kPlain[] = "',-./0123456789;=[\\]`";
    static constexpr char kShifted[] = "\"<_>?)!@#$%^&*(:+{|}~";
    static_assert(std::size(kPlain) == std::size(kShifted));
    const char* place = character > 0 && character < 128 ? strchr(kPlain, character) : nullptr;
    return place ? kShifted[place - kPlain] : character;
}

int CharacterOf(int key, bool shift)
{
    const bool isShortcut = IsDown(VK_CONTROL) && !IsDown(VK_MENU);
    WCHAR typed;
    if (!isShortcut && ToUnicode(UINT(key), 0, nullptr, &typed, 1, 0) == 1)
        return typed;
    const int character = int(MapVirtualKeyW(UINT(key), MAPVK_VK_TO_CHAR));
    if (character > 255)
        return key;
    if (character >= 128)
        return character;
    const bool isLetter = character >= 'A' && character <= 'Z';
    if (isLetter)
        return IsOn(VK_CAPITAL) != shift ? character : character + 32;
    return shift ? ShiftedSymbol(character) : character;
}

} // namespace

KeyEventRecord BuildKeyEventRecord(int key, bool fromKeyMessage)
{
    enum Location { kLeft = 1, kRight = 2, kNumpad = 3 };
    KeyEventRecord record;
    record.shift = IsDown(VK_SHIFT);
    record.control = IsDown(VK_CONTROL) && !IsDown(VK_MENU);
    record.code = key;
    if (!fromKeyMessage)
        return record;
    record.held = IsDown(key);
    record.scriptKeyCode = key;

    const bool isDigit = key >= VK_NUMPAD0 && key <= VK_NUMPAD9 && IsOn(VK_NUMLOCK);
    const bool isOperator = key >= VK_MULTIPLY && key <= VK_DIVIDE;
    if (key == VK_SHIFT || key == VK_CONTROL) {
        record.special = true;
        record.code = key == VK_SHIFT ? kKeyShift : kKeyControl;
        record.location = IsDown(key == VK_SHIFT ? VK_RSHIFT : VK_RCONTROL) ? kRight : kLeft;
        return record;
    }
    if (isDigit || isOperator) {
        record.code = isDigit ? key - VK_NUMPAD0 + '0' : key - VK_MULTIPLY + '*';
        record.location = kNumpad;
        return record;
    }
    if (key >= VK_F1 && key <= VK_F1 + 14) {
        record.special = true;
        record.code = key - VK_F1 + kKeyF1;
        return record;
    }
    for (const KeyName& name : kNamedKeys) {
        if (name.virtualKey != key)
            continue;
        record.special = true;
        record.code = name.code;
        return record;
    }
    record.code = CharacterOf(key, record.shift);
    return record;
}

KeyEventRecord SpecialKeyRecord(int code)
{
    KeyEventRecord record;
    record.special = true;
    record.code = code;
    return record;
}
