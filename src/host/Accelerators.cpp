#include "host/Accelerators.h"

#include "host/CommandIds.h"

#include "windows.h"

namespace {

struct Accelerator {
    int key;
    bool control;
    bool alt;
    int command;
};

constexpr int kSlashKey = 0xbf; // "/" and "?"

constexpr Accelerator kAccelerators[] = {
    { kSlashKey, false, true, kIdAbout },
    { 'F', true, false, kIdFullScreen },
    { 'H', true, false, kIdHighQuality },
    { 'O', true, false, kIdOpen },
    { 'Q', true, false, kIdExit },
    { 'R', true, false, kIdRewind },
    { 'W', true, false, kIdClose },
    { VK_ESCAPE, false, false, kIdLeaveFullScreen },
    { VK_RETURN, true, false, kIdPlay },
};

} // namespace

int FindAccelerator(int virtualKey, bool control, bool alt, bool shift)
{
    for (const Accelerator& accelerator : kAccelerators) {
        const bool shiftFits = !shift || accelerator.key == kSlashKey;
        if (accelerator.key == virtualKey && accelerator.control == control && accelerator.alt == alt && shiftFits)
            return accelerator.command;
    }
    return 0;
}
