#include "platform/desktop/Keys.h"

#include "platform/desktop/InputEvent.h"
#include "winuser.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr UsKey kKeys[] = {
    { 0x01, VK_ESCAPE, 0, 0 },
    { 0x02, '1', '1', '!' },
    { 0x03, '2', '2', '@' },
    { 0x04, '3', '3', '#' },
    { 0x05, '4', '4', '$' },
    { 0x06, '5', '5', '%' },
    { 0x07, '6', '6', '^' },
    { 0x08, '7', '7', '&' },
    { 0x09, '8', '8', '*' },
    { 0x0A, '9', '9', '(' },
    { 0x0B, '0', '0', ')' },
    { 0x0C, VK_OEM_MINUS, '-', '_' },
    { 0x0D, VK_OEM_PLUS, '=', '+' },
    { 0x0E, VK_BACK, 0, 0 },
    { 0x0F, VK_TAB, 0, 0 },
    { 0x10, 'Q', 'q', 'Q' },
    { 0x11, 'W', 'w', 'W' },
    { 0x12, 'E', 'e', 'E' },
    { 0x13, 'R', 'r', 'R' },
    { 0x14, 'T', 't', 'T' },
    { 0x15, 'Y', 'y', 'Y' },
    { 0x16, 'U', 'u', 'U' },
    { 0x17, 'I', 'i', 'I' },
    { 0x18, 'O', 'o', 'O' },
    { 0x19, 'P', 'p', 'P' },
    { 0x1A, VK_OEM_4, '[', '{' },
    { 0x1B, VK_OEM_6, ']', '}' },
    { 0x1C, VK_RETURN, 0, 0 },
    { 0x1D, VK_CONTROL, 0, 0 },
    { 0x1E, 'A', 'a', 'A' },
    { 0x1F, 'S', 's', 'S' },
    { 0x20, 'D', 'd', 'D' },
    { 0x21, 'F', 'f', 'F' },
    { 0x22, 'G', 'g', 'G' },
    { 0x23, 'H', 'h', 'H' },
    { 0x24, 'J', 'j', 'J' },
    { 0x25, 'K', 'k', 'K' },
    { 0x26, 'L', 'l', 'L' },
    { 0x27, VK_OEM_1, ';', ':' },
    { 0x28, VK_OEM_7, '\'', '"' },
    { 0x29, VK_OEM_3, '`', '~' },
    { 0x2A, VK_SHIFT, 0, 0 },
    { 0x2B, VK_OEM_5, '\\', '|' },
    { 0x2C, 'Z', 'z', 'Z' },
    { 0x2D, 'X', 'x', 'X' },
    { 0x2E, 'C', 'c', 'C' },
    { 0x2F, 'V', 'v', 'V' },
    { 0x30, 'B', 'b', 'B' },
    { 0x31, 'N', 'n', 'N' },
    { 0x32, 'M', 'm', 'M' },
    { 0x33, VK_OEM_COMMA, ',', '<' },
    { 0x34, VK_OEM_PERIOD, '.', '>' },
    { 0x35, VK_OEM_2, '/', '?' },
    { 0x38, VK_MENU, 0, 0 },
    { 0x39, VK_SPACE, ' ', ' ' },
    { 0x3A, VK_CAPITAL, 0, 0 },
    { 0x45, VK_NUMLOCK, 0, 0 },
    { 0x46, VK_SCROLL, 0, 0 },
    { 0x56, VK_OEM_102, '\\', '|' },
    // The number pad, and beside it the same places once more.
    { 0x37, VK_MULTIPLY, '*', '*' },
    { 0x47, VK_NUMPAD0 + 7, '7', '7' },
    { 0x48, VK_NUMPAD0 + 8, '8', '8' },
    { 0x49, VK_NUMPAD0 + 9, '9', '9' },
    { 0x4A, VK_SUBTRACT, '-', '-' },
    { 0x4B, VK_NUMPAD0 + 4, '4', '4' },
    { 0x4C, VK_NUMPAD0 + 5, '5', '5' },
    { 0x4D, VK_NUMPAD0 + 6, '6', '6' },
    { 0x4E, VK_ADD, '+', '+' },
    { 0x4F, VK_NUMPAD0 + 1, '1', '1' },
    { 0x50, VK_NUMPAD0 + 2, '2', '2' },
    { 0x51, VK_NUMPAD0 + 3, '3', '3' },
    { 0x52, VK_NUMPAD0, '0', '0' },
    { 0x53, VK_DECIMAL, '.', '.' },
    { 0x35, VK_DIVIDE, '/', '/' },
    { 0x47, VK_HOME, 0, 0 },
    { 0x48, VK_UP, 0, 0 },
    { 0x49, VK_PRIOR, 0, 0 },
    { 0x4B, VK_LEFT, 0, 0 },
    { 0x4D, VK_RIGHT, 0, 0 },
    { 0x4F, VK_END, 0, 0 },
    { 0x50, VK_DOWN, 0, 0 },
    { 0x51, VK_NEXT, 0, 0 },
    { 0x52, VK_INSERT, 0, 0 },
    { 0x53, VK_DELETE, 0, 0 },
    { 0x5B, VK_LWIN, 0, 0 },
    { 0x5C, VK_RWIN, 0, 0 },
    { 0x5D, VK_APPS, 0, 0 },
    { 0x3B, VK_F1, 0, 0 },
    { 0x3C, VK_F1 + 1, 0, 0 },
    { 0x3D, VK_F1 + 2, 0, 0 },
    { 0x3E, VK_F1 + 3, 0, 0 },
    { 0x3F, VK_F1 + 4, 0, 0 },
    { 0x40, VK_F1 + 5, 0, 0 },
    { 0x41, VK_F1 + 6, 0, 0 },
    { 0x42, VK_F1 + 7, 0, 0 },
    { 0x43, VK_F1 + 8, 0, 0 },
    { 0x44, VK_F10, 0, 0 },
    { 0x57, VK_F10 + 1, 0, 0 },
    { 0x58, VK_F10 + 2, 0, 0 },
};

template <class Matches> const UsKey* Find(Matches matches)
{
    const auto found = std::ranges::find_if(kKeys, matches);
    return found == std::end(kKeys) ? nullptr : found;
}

bool IsLetter(BYTE key)
{
    return key >= 'A' && key <= 'Z';
}

} // namespace

const UsKey* FindUsKeyByPlace(BYTE scanCode)
{
    return Find([=](const UsKey& each) { return each.scanCode == scanCode; });
}

const UsKey* FindUsKey(BYTE key)
{
    return Find([=](const UsKey& each) { return each.key == key; });
}

const UsKey* FindUsKeyFor(WCHAR character, bool& isShifted)
{
    const UsKey* found = Find([=](const UsKey& each) { return character && each.plain == character; });
    isShifted = !found;
    return found ? found : Find([=](const UsKey& each) { return character && each.shifted == character; });
}

WCHAR UsCharacter(BYTE key, BYTE modifiers)
{
    const UsKey* found = FindUsKey(key);
    if (!found)
        return 0;
    const bool isShifted = modifiers & kHeldShift;
    const bool isCapital = IsLetter(key) && modifiers & kCapsLock;
    return WCHAR(isShifted != isCapital ? found->shifted : found->plain);
}

bool IsExtendedKey(BYTE key)
{
    return (key >= VK_PRIOR && key <= VK_DOWN) || key == VK_INSERT || key == VK_DELETE || key == VK_LWIN
        || key == VK_RWIN || key == VK_APPS || key == VK_DIVIDE || key == VK_NUMLOCK;
}
