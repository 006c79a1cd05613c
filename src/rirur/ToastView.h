#pragma once

#include "rirur/ToastPicture.h"

#include <functional>

// The window of one toast. It never takes the keyboard from what the user does.
class ToastView {
public:
    // clicked gets the name of what was.
    ToastView(const Toast& toast, std::function<void(const char* target)> clicked);
    ~ToastView();
    ToastView(const ToastView&) = delete;
    ToastView& operator=(const ToastView&) = delete;

    void Place(int x, int y, int height);
    void Hide();
    bool HasMouse() const;
    void SetLook(const ToastTheme* theme, bool hasMore); // the theme stays where it is
    void Repaint();

private:
    static LRESULT CALLBACK Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    const char* TargetAt(POINT point) const; // null: a click does nothing there
    void Paint();

    const Toast& m_toast;
    const std::function<void(const char* target)> m_clicked;
    HWND m_window;
    ToastLook m_look;
    const char* m_pressed = nullptr;
};
