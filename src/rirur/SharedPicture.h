#pragma once

#include "rirur/SharedWindows.h"

#include <cstdint>

class BitmapSurface;

// The picture that attendees get: 32 bits a pixel, the top row first.
//
// Shared windows paint themselves into it one by one, so nothing else can come in, not even
// what opens in the middle of the work. Only a shared desktop is copied from the screen.
//
// It stays from one look to the next, and only what may have changed is painted anew: where the
// screen or a window shows something new, or all of it once windows open, move or close.
//
// Belongs to one thread.
class SharedPicture {
public:
    SharedPicture();
    ~SharedPicture();
    SharedPicture(const SharedPicture&) = delete;
    SharedPicture& operator=(const SharedPicture&) = delete;

    // False when there is none yet: a window that has just appeared still shows what lay under it.
    bool Take(SharedWindows& windows, bool withCursor);
    // What the player has drawn, without these edges.
    bool TakeStage(BitmapSurface& stage, const RECT& edges);

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    const uint32_t* Row(int y) const { return m_pixels + size_t(y) * size_t(m_width); }
    // What of it was painted by the last look.
    const std::vector<RECT>& Painted() const { return m_painted; }
    // All of it was, though hardly anything may have changed: the display doesn't tell.
    bool IsGuess() const { return m_isGuess; }

private:
    // What the picture depends on, besides pixels.
    struct View {
        bool isWhole = false; // all of the screen, else windows
        RECT area {};
        std::vector<SharedWindows::Entry> windows;
        HWND player = nullptr; // it is covered in a desktop; null: nobody knows where it is

        bool IsSame(const View& other) const;
        bool IsShared(POINT point) const;
    };
    struct Cursor {
        HCURSOR shape = nullptr; // null: there is none to be seen
        RECT place {};           // on the screen

        bool IsSame(const Cursor& other) const;
    };

    static View LookAt(SharedWindows& windows);
    static void KeepPictures(const View& view);
    Cursor FindCursor(const View& view) const;
    bool MakeRoom(const RECT& area);
    bool Paint(const View& view, const RECT& part); // parts are places on the screen
    bool PaintDesktop(const View& view, const RECT& part);
    bool PaintWindows(const View& view, const RECT& part);
    bool MayWait();
    void Fill(const RECT& part, uint32_t pixel);
    void Hatch(const RECT& part);
    uint32_t* RowOnScreen(int y) const { return m_pixels + ptrdiff_t(y - m_area.top) * m_width - m_area.left; }

    HDC m_dc;
    void* m_bitmap = nullptr;
    uint32_t* m_pixels = nullptr;
    int m_width = 0;
    int m_height = 0;
    RECT m_area {}; // on the screen

    // What the picture shows.
    bool m_isWhole = false; // else the next one begins anew
    View m_view;
    Cursor m_cursor;
    uint64_t m_moment = 0; // up to which it has all changes; 0: the display doesn't tell them
    std::vector<RECT> m_painted;
    bool m_isGuess = false;
    uint64_t m_waitsSince = 0;
};
