#include "host/Palette.h"

#include "host/runtime/PlayerTrace.h"

#include <cstring>
#include <utility>

static constexpr WORD kPaletteVersion = 0x300;

static PaletteRecord EmptyPalette(int count)
{
    return { kPaletteVersion, WORD(count), {} };
}

static HPALETTE MakePalette(const PaletteRecord& record)
{
    return CreatePalette(reinterpret_cast<const LOGPALETTE*>(&record));
}

void ColourTableToLogPalette(const RGBQUAD* table, int count, PaletteRecord& out)
{
    if (count <= 0 || count > kPaletteColours) {
        PlayerTrace("Assert\n");
        count = count <= 0 ? 0 : kPaletteColours;
    }
    out = EmptyPalette(count);
    for (int i = 0; i < count; i++)
        out.entries[i] = { table[i].rgbRed, table[i].rgbGreen, table[i].rgbBlue, PC_NOCOLLAPSE };
}

void LogPaletteToColourTable(const PaletteRecord& palette, RGBQUAD* out)
{
    for (int i = 0; i < palette.count; i++)
        out[i] = { palette.entries[i].peBlue, palette.entries[i].peGreen, palette.entries[i].peRed, 0 };
}

// ---- The halftone palette

static PaletteRecord HalftoneRecord(HDC screen)
{
    constexpr int kGreys = 20, kLevels = 6, kLevelStep = 51;
    const int kept = GetDeviceCaps(screen, NUMRESERVED) / 2; // at each end
    PaletteRecord record = EmptyPalette(kPaletteColours);
    GetSystemPaletteEntries(screen, 0, kPaletteColours, record.entries);
    for (PALETTEENTRY& entry : record.entries)
        entry.peFlags = 0;
    for (int i = kept; i < kPaletteColours - kept; i++) {
        const int n = i - kept;
        const BYTE grey = BYTE(255 * n / (kGreys - 1));
        const int cube = n - kGreys;
        const auto level = [cube](int place) { return BYTE(cube / place % kLevels * kLevelStep); };
        if (n < kGreys)
            record.entries[i] = { grey, grey, grey, PC_NOCOLLAPSE };
        else
            record.entries[i] = { level(kLevels * kLevels), level(kLevels), level(1), PC_NOCOLLAPSE };
    }
    return record;
}

HPALETTE GetHalftonePalette()
{
    static HPALETTE s_palette = nullptr;
    if (!s_palette) {
        const HDC screen = GetDC(nullptr);
        const PaletteRecord record = HalftoneRecord(screen);
        ReleaseDC(nullptr, screen);
        s_palette = MakePalette(record);
    }
    return s_palette;
}

// ---- The program's

HPALETTE HostPalette::Current()
{
    constexpr int kMostBits = 8;
    if (std::exchange(m_isRead, true))
        return m_palette;
    PlayerTrace("GetCurrentPaletteH with no Palette Init\n");
    const HDC screen = GetDC(nullptr);
    if (GetDeviceCaps(screen, PLANES) * GetDeviceCaps(screen, BITSPIXEL) <= kMostBits) {
        const bool isManaged = GetDeviceCaps(screen, RASTERCAPS) & RC_PALETTE;
        const int kept = GetDeviceCaps(screen, NUMRESERVED) / 2;
        GetSystemPaletteEntries(screen, 0, kPaletteColours, m_system);
        PaletteRecord record = EmptyPalette(kPaletteColours);
        memcpy(record.entries, m_system, sizeof m_system);
        for (int i = 0; i < kPaletteColours; i++)
            record.entries[i].peFlags = isManaged && i >= kept && i < kPaletteColours - kept ? PC_NOCOLLAPSE : 0;
        m_palette = MakePalette(record);
    }
    ReleaseDC(nullptr, screen);
    return m_palette;
}

void HostPalette::Check()
{
    if (!m_palette)
        return;
    PlayerTrace("CheckCurrentPalette\n");
    PALETTEENTRY now[kPaletteColours] = {};
    const HDC screen = GetDC(nullptr);
    GetSystemPaletteEntries(screen, 0, kPaletteColours, now);
    ReleaseDC(nullptr, screen);
    if (memcmp(now, m_system, sizeof now) != 0)
        Release();
}

void HostPalette::Release()
{
    if (m_palette)
        DeleteObject(std::exchange(m_palette, nullptr));
    m_isRead = false;
}

void HostPalette::Realize(HWND window)
{
    const HPALETTE palette = Current();
    if (!palette)
        return;
    const HDC dc = GetDC(window);
    const HPALETTE old = SelectPalette(dc, palette, FALSE);
    RealizePalette(dc);
    SelectPalette(dc, old, FALSE);
    ReleaseDC(window, dc);
}
