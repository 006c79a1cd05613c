#pragma once

#include "windows.h"

#include <cstdint>

// The system's fonts as content names them. Main thread only.

// A font at one size. Widths are those that it is drawn with.
class SystemFont {
public:
    SystemFont(const LOGFONTW& description, HDC dc);
    ~SystemFont() { DeleteObject(m_font); }
    SystemFont(const SystemFont&) = delete;
    SystemFont& operator=(const SystemFont&) = delete;

    const LOGFONTW& Description() const { return m_description; }
    const TEXTMETRICW& Metrics() const { return m_metrics; }
    // Of the character that begins there, and how many units it takes.
    int Advance(const char16_t* text, int count, int& units);
    // The same for text whose letters join their neighbours; 0 for those that became part of one.
    void GetJoinedAdvances(const char16_t* text, int count, int* advances);
    void Select() { SelectObject(m_dc, m_font); }

private:
    static constexpr int kKept = 0x250; // the Latin characters
    static constexpr int16_t kUnknown = -1;

    const LOGFONTW m_description;
    const HDC m_dc;
    const HFONT m_font;
    TEXTMETRICW m_metrics = {};
    int16_t m_advances[kKept];
};

class SystemFonts {
public:
    static SystemFonts& Get();

    // names: one or several, with commas between them; generic ones such as "_sans" too.
    // The first that is installed counts. height: of the em, in pixels. The font stays until
    // kMostFonts others were asked for.
    SystemFont& Find(const char* names, int swfVersion, int height, bool bold, bool italic, bool japanese);

    // Draws black text on a white ground of that size, and answers its pixels; null without
    // memory. The point is the left end of the baseline. widths: from character to character.
    const uint32_t* Draw(SystemFont& font, int width, int height, POINT pen, const char16_t* text, int count,
        const int* widths, int& rowPixels);

private:
    static constexpr int kMostFonts = 64;
    static constexpr int kMostFaces = 64;

    // What a list of names was found to mean.
    struct Face {
        char names[128] = {};
        bool isLegacy = false;
        bool japanese = false;
        WCHAR name[LF_FACESIZE] = {};
    };

    SystemFonts();
    const WCHAR* FindFace(const char* names, int swfVersion, bool japanese);
    bool Reserve(int width, int height);

    const HDC m_dc;
    SystemFont* m_fonts[kMostFonts] = {};
    int m_nextFont = 0;
    Face m_faces[kMostFaces];
    int m_nextFace = 0;
    HBITMAP m_ground = nullptr;
    uint32_t* m_pixels = nullptr;
    int m_width = 0;
    int m_height = 0;
};
