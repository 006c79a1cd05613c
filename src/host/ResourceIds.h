#pragma once

#include "windef.h"

// Numbers of what the program carries besides its code.

enum ResourceId : WORD {
    kProgramIcon = 200,
    kAboutDialog = 401,
    kOpenDialog = 403,
    kPanCursor = 500,
    kNoneCursor = 502,
    kMainMenu = 602, // and the accelerators
    kSecurityDialog = 9101,
    kFileDialogPart = 9103, // below the files of an upload or a download
};

enum StringId : WORD {
    kMovieFilter = 3,   // "|" between its parts
    kProgramFilter = 4, // "|" between its parts
    kProductText = 5,
    kCopyrightText = 6,
    kSlowScriptQuestion = 104,
    kPlayerName = 105,
    kWarningText = 106,
    kWarningCaption = 107,
    kFileWarning = 223,
    kSaveAsTitle = 258,
    kOtherRunsText = 274,
    kOtherRunsCaption = 275,
    kCantBeOpenedText = 276, // the movie's address follows
    kDamagedText = 277,      // the movie's address follows
    kUploadOneTitle = 9000,  // the host that asks follows
    kUploadManyTitle = 9001, // the host that asks follows
    kDownloadTitle = 9002,   // the host that asks follows
    kChooseFilesTitle = 9105,
    kMovieFiles = 9106,
    kProgramFiles = 9107,
    kAllFiles = 9108,
    kChooseFolderTitle = 9110,
};

enum ControlId : WORD {
    // About
    kAboutProduct = 532,
    kAboutVersion = 534,
    kAboutCopyright = 535,
    kAboutName = 536,
    // Open
    kLocation = 525,
    kBrowse = 526,
    // Security
    kSecurityIcon = 1004,
    kSecurityApplication = 1005,
    kSecurityLocation = 1006,
    kSecurityOk = 1007,
    kSecuritySettings = 1017,
    // Below the files
    kFileWarningText = 536,
};
