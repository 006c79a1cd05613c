#pragma once

#include "windows.h"

// Counts clicks at one place: 1 for a single one, 2 for a double click, and so on.
class ClickCounter {
public:
    int Count(int button, DWORD time, int x, int y)
    {
        const bool isSame = button == m_button && PtInRect(&m_area, { x, y }) && time - m_time < GetDoubleClickTime();
        m_count = isSame ? m_count + 1 : 1;
        m_button = button;
        SetRect(&m_area, x, y, x, y);
        InflateRect(&m_area, GetSystemMetrics(SM_CXDOUBLECLK) / 2, GetSystemMetrics(SM_CYDOUBLECLK) / 2);
        m_time = time;
        return m_count;
    }

private:
    int m_button = -1;
    RECT m_area = {};
    DWORD m_time = 0;
    int m_count = 0;
};
