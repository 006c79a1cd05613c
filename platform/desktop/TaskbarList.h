#pragma once

#include "platform/desktop/DisplayLink.h"
#include "shobjidl.h"

class DesktopWindow;

// What a window wants the taskbar to show with its icon.
struct TaskbarMarks {
    TBPFLAG state = TBPF_NOPROGRESS;
    double part = 0;                            // that is done, 0 to 1
    std::shared_ptr<const IconPicture> overlay; // null: none
};

HRESULT MakeTaskbarList(REFIID interfaceId, void** object);

// The icon, which may be null, with the marks on it.
std::shared_ptr<const IconPicture> MarkIcon(std::shared_ptr<const IconPicture> icon, const TaskbarMarks& marks);
