#pragma once

// Commands of the menus and accelerators, as WM_COMMAND carries them.
enum CommandId : int {
    kIdOpen = 20002,
    kIdExit = 20007,
    kIdAbout = 20017,
    kIdRewind = 20025,
    kIdZoomOut = 20030,
    kIdZoomIn = 20033,
    kIdShowAll = 20034,
    kIdLowQuality = 20035,
    kIdMediumQuality = 20036,
    kIdHighQuality = 20037,
    kIdPlay = 20039,
    kIdForward = 20040,
    kIdBack = 20041,
    kIdZoomInHere = 20042, // where the right-click menu was opened
    kIdLoop = 20043,
    kIdAboutPlayer = 20044,
    kIdActualSize = 20046,
    kIdMakeProjector = 20047,
    kIdFullScreen = 20048,
    kIdLeaveFullScreen = 20050,
    kIdClose = 20051,
    kIdPrint = 20054,
    kIdSettings = 20058,
    kIdFirstRecent = 20092, // of nine
    kIdRecentSeparator = 20101,
    kIdDelete = 57632,
    kIdCopy = 57634,
    kIdCut = 57635,
    kIdPaste = 57637,
    kIdSelectAll = 57642,
    kIdOpenLink = 57645,
    kIdCopyLink = 57647,
};
