#pragma once

#include "windef.h"

// What the user orders about a share, wherever that is: in the tray, or in captions and menus of the shared windows.
struct ShareOrder {
    enum Kind {
        stop,
        stopControl,
        pause,
        resume,
        chooseWindow,
        chooseMonitor, // of a shared desktop
        help,
        showPlayer,
    };

    ShareOrder(Kind kind, HMONITOR monitor = nullptr)
        : kind(kind)
        , monitor(monitor)
    {
    }

    Kind kind;
    HMONITOR monitor; // the chosen one
};
