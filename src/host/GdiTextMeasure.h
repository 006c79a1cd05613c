#pragma once

#include "memory/CharString.h"

#include "windows.h"

// How much room text takes in a window, in the font of dialogs.
class GdiTextMeasure {
public:
    explicit GdiTextMeasure(HWND window);
    ~GdiTextMeasure();
    GdiTextMeasure(const GdiTextMeasure&) = delete;
    GdiTextMeasure& operator=(const GdiTextMeasure&) = delete;

    int TextWidth(const char* text) const; // 1 when it can't be measured

    // Leaves parts between the separators out until the text fits: "C:\...\movie.swf".
    CharString Shorten(const char* text, char separator, int width) const;

private:
    const HWND m_window;
    const HDC m_dc;
    const HGDIOBJ m_oldFont;
};
