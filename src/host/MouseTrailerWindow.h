#pragma once

#include "swf/Geometry.h"

#include "windows.h"

class BitmapSurface;
class CorePlayer;

// Shows the picture of one display object beside the mouse, above all windows, or at a
// fixed place of the screen. Black is transparent.
class MouseTrailerWindow {
public:
    explicit MouseTrailerWindow(CorePlayer& player)
        : m_player(player)
    {
    }
    ~MouseTrailerWindow() { Hide(); }

    void Show();
    void Update(bool force); // follows the mouse, the player's wishes and the object's picture
    void Hide();

private:
    bool IsWelcome() const;
    BitmapSurface* Picture() const; // null: the object has none
    IntPoint Place() const;
    void ApplyTransparency();
    void Draw(BitmapSurface& picture);

    CorePlayer& m_player;
    HWND m_window = nullptr;
    IntPoint m_place;
    int m_width = 0, m_height = 0;
    int m_transparency = -1;
};
