#include "host/Palette.h"

#include "runtime/PlayerTrace.h"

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
