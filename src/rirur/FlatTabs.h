#pragma once

#include "windef.h"

#include <string>
#include <vector>

// A strip of tabs, of which one is chosen. The parent hears of another one with kChanged.
class CustomFlatTabCtrl {
public:
    static constexpr UINT kChanged = 0x401; // wParam: the new tab

    CustomFlatTabCtrl(HWND parent, const RECT& place, int id);
    ~CustomFlatTabCtrl();
    CustomFlatTabCtrl(const CustomFlatTabCtrl&) = delete;
    CustomFlatTabCtrl& operator=(const CustomFlatTabCtrl&) = delete;

    void Add(const std::u16string& text);
    void Select(int index);
    HWND Window() const { return m_window; }

private:
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void ShowSelected();
    void Paint();
    int TabWidth(HDC dc) const;
    int TabAt(int x) const; // -1: none
    void SetHot(int index);

    HWND m_window;
    std::vector<std::u16string> m_tabs;
    int m_selected = 0;
    int m_hot = -1; // under the mouse
};
