#pragma once

#include "swf/Geometry.h"

#include "windows.h"

class BitmapSurface;
class CorePlayer;

// Shows the picture of one display object beside the mouse, or at a fixed place of the screen, as far as it lies over
// its page. Black is transparent.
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
    RECT Room() const;              // on the screen; empty: nobody may see it now
    BitmapSurface* Picture() const; // null: the object has none
    IntPoint Place() const;
    void ApplyTransparency();
    void Draw(BitmapSurface& picture, IntPoint from);

    CorePlayer& m_player;
    HWND m_window = nullptr;
    RECT m_shown {};
    int m_transparency = -1;
};
