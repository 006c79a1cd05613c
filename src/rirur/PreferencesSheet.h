#pragma once

#include "rirur/FlatTabs.h"
#include "rirur/ToastTheme.h"

#include <functional>
#include <map>
#include <memory>
#include <string>

enum PreferencesPage : int { kCustomizePage, kSharePage, kPageCount };

// The dialog of the preferences: a page for toasts and uploads, and one for sharing the screen. OK
// writes only the pages that the user has seen.
class PreferencesSheet {
public:
    // Gets the colours that toasts have until the program ends; null: their own.
    using UseTheme = std::function<void(const ToastTheme* theme)>;

    explicit PreferencesSheet(UseTheme useTheme);

    void Show(HWND owner);

private:
    static INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    static LRESULT CALLBACK ListProcedure(HWND list, UINT message, WPARAM wParam, LPARAM lParam);
    BOOL Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void Begin(HWND dialog);
    void ShowPage(int page);
    void Command(WORD control, WORD code);
    void Save();

    void ShowThemes(const std::u16string& chosen);
    std::u16string ChosenTheme() const;
    void SaveTheme();
    void Paint();
    void EditColourAt(POINT point);
    void ChooseColour(); // by key, too
    void EditColour(COLORREF& colour);

    bool StartPicking(POINT point);
    void PickAt(POINT point);
    void EndPicking();
    void ShowPicked(const std::u16string& text);
    void ChooseProgram(); // by key, too
    void AddProgram(const std::u16string& program);

    const UseTheme m_useTheme;
    HWND m_dialog = nullptr;
    std::unique_ptr<CustomFlatTabCtrl> m_tabs;
    int m_page = 0;
    bool m_wasSeen[kPageCount] = {};

    ToastTheme m_theme; // that the picture shows
    std::map<std::u16string, ToastTheme> m_themes;

    bool m_isPicking = false; // the user drags the crosshair
    std::u16string m_picked;  // the program under it; empty: none
};
