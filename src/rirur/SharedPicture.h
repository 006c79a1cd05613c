#pragma once

#include "rirur/SharedWindows.h"

#include <cstdint>

class BitmapSurface;

// The picture that attendees get: 32 bits a pixel, the top row first.
//
// Shared windows paint themselves into it one by one, so nothing else can come in, not even
// what opens in the middle of the work. Only a shared desktop is copied from the screen.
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
    const uint32_t* Row(int y) const { return m_bitmaps[m_current].pixels + size_t(y) * size_t(m_width); }
    bool HasChanged() const; // since the one before

private:
    struct Bitmap {
        void* handle = nullptr;
        uint32_t* pixels = nullptr;
    };

    // What the picture depends on, besides pixels.
    struct View {
        uint64_t screenChanges = 0; // 0: nobody can tell
        int mode = 0;
        RECT area {};
        std::vector<SharedWindows::Entry> windows;
        HWND player = nullptr;
        POINT cursor {};
        HCURSOR cursorShape = nullptr; // null: there is none to be seen

        bool IsSame(const View& other) const;
    };

    View LookAt(SharedWindows& windows, bool withCursor) const;
    bool Begin(const RECT& area);
    bool End(bool isTaken);
    void Free();
    bool TakeDesktop(const View& view);
    bool TakeWindows(const View& view);
    bool MayWait();
    void Fill(uint32_t pixel);
    void Hatch(const RECT& rect); // on the screen
    void DrawCursor(const View& view);

    HDC m_dc;
    Bitmap m_bitmaps[2]; // this picture and the one before
    int m_current = 0;
    int m_width = 0;
    int m_height = 0;
    RECT m_area {}; // on the screen
    std::vector<RECT> m_shared;
    int m_taken = 0; // of this size
    View m_view;     // that the picture shows
    bool m_isStill = false;
    uint64_t m_waitsSince = 0;
};
