/*
 * Declares the types, constants and calls for drawing into device contexts; apart from the colour
 * helpers, which are worked out here, the calls are only declared. A caller gets a context,
 * creates a bitmap, font, brush or palette, selects it and then draws or measures. Selected
 * objects, colours and modes are state of the context, so the order of calls matters: what is set
 * applies to later drawing. Many structures are filled in place by calls or callers, so the order
 * and width of their fields must stay as they are.
 */
#pragma once

#include "windef.h"

// Device contexts, bitmaps, brushes, fonts and palettes. A deleted object that a
// context still has selected stays alive until another one takes its place.

constexpr COLORREF RGB(BYTE red, BYTE green, BYTE blue)
{
    // The bytes widen to int before the shift, so nothing is lost. RGB(0x12, 0x34, 0x56) gives
    // 0x00563412, red lowest.
    return COLORREF(red | green << 8 | blue << 16);
}
constexpr BYTE GetRValue(COLORREF colour)
{
    return BYTE(colour);
}
constexpr BYTE GetGValue(COLORREF colour)
{
    // The cast keeps only the low byte: 0x00563412 shifted by 8 is 0x5634, which leaves 0x34.
    return BYTE(colour >> 8);
}
constexpr BYTE GetBValue(COLORREF colour)
{
    return BYTE(colour >> 16);
}
// RGB leaves the top byte 0, so it can't produce this value. Compare before taking a colour apart:
// the three getters would each read 255 from it, which looks like white.
constexpr COLORREF CLR_INVALID = 0xFFFFFFFF;

// ---- device contexts

HDC WINAPI CreateCompatibleDC(HDC dc);
// "DISPLAY", or the name of a monitor: the whole screen.
HDC WINAPI CreateDCA(LPCSTR driver, LPCSTR device, LPCSTR port, const void* settings);
BOOL WINAPI DeleteDC(HDC dc);
// Hands back the object that was selected before; keep it and select it again before the new one
// is deleted or the context goes away.
HGDIOBJ WINAPI SelectObject(HDC dc, HGDIOBJ object);
BOOL WINAPI DeleteObject(HGDIOBJ object);
int WINAPI GetObjectW(HGDIOBJ object, int size, LPVOID information);

constexpr int NULLREGION = 1;
constexpr int SIMPLEREGION = 2;
constexpr int COMPLEXREGION = 3;

int WINAPI GetClipBox(HDC dc, LPRECT rect);

constexpr int HORZSIZE = 4;
constexpr int VERTSIZE = 6;
constexpr int HORZRES = 8;
constexpr int VERTRES = 10;
constexpr int BITSPIXEL = 12;
constexpr int PLANES = 14;
constexpr int RASTERCAPS = 38;
constexpr int LOGPIXELSX = 88;
constexpr int LOGPIXELSY = 90;
constexpr int SIZEPALETTE = 104;
constexpr int NUMRESERVED = 106;
// The RC_ values are bits to test in the answer for RASTERCAPS, not indices for GetDeviceCaps like
// those above.
constexpr int RC_BITBLT = 0x0001;
constexpr int RC_DI_BITMAP = 0x0080;
constexpr int RC_PALETTE = 0x0100;

int WINAPI GetDeviceCaps(HDC dc, int index);
BOOL WINAPI GetICMProfileA(HDC dc, LPDWORD size, LPSTR name);

// ---- bitmaps

struct BITMAP {
    LONG bmType;
    LONG bmWidth;
    LONG bmHeight;
    // The distance from one row to the next, padding included. In a DIB section, 5 pixels of 24
    // bits fill 15 bytes but the row takes 16.
    LONG bmWidthBytes;
    WORD bmPlanes;
    WORD bmBitsPixel;
    LPVOID bmBits; // null unless it is a DIB section
};

// Blue comes first, the reverse of a COLORREF, so the two can't be copied into each other without
// swapping red and blue.
struct RGBQUAD {
    BYTE rgbBlue;
    BYTE rgbGreen;
    BYTE rgbRed;
    BYTE rgbReserved;
};

constexpr DWORD BI_RGB = 0;
constexpr DWORD BI_BITFIELDS = 3;

struct BITMAPINFOHEADER {
    DWORD biSize;
    LONG biWidth;
    LONG biHeight; // negative: the top row comes first
    WORD biPlanes;
    WORD biBitCount;
    DWORD biCompression;
    DWORD biSizeImage;
    LONG biXPelsPerMeter;
    LONG biYPelsPerMeter;
    DWORD biClrUsed;
    DWORD biClrImportant;
};

struct BITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    // Only the first entry is declared; further ones follow directly in memory. With BI_BITFIELDS
    // three DWORD masks stand here instead, so 40 + 12 = 52 bytes are needed, more than the 44 of
    // this structure.
    RGBQUAD bmiColors[1];
};

struct CIEXYZTRIPLE {
    LONG values[9];
};

// The fields up to bV5ClrImportant lie as in BITMAPINFOHEADER, so a pointer to this can be passed
// as a BITMAPINFO; the size in the first field, 124 instead of 40, tells them apart.
struct BITMAPV5HEADER {
    DWORD bV5Size;
    LONG bV5Width;
    LONG bV5Height;
    WORD bV5Planes;
    WORD bV5BitCount;
    DWORD bV5Compression;
    DWORD bV5SizeImage;
    LONG bV5XPelsPerMeter;
    LONG bV5YPelsPerMeter;
    DWORD bV5ClrUsed;
    DWORD bV5ClrImportant;
    DWORD bV5RedMask;
    DWORD bV5GreenMask;
    DWORD bV5BlueMask;
    DWORD bV5AlphaMask;
    DWORD bV5CSType;
    CIEXYZTRIPLE bV5Endpoints;
    DWORD bV5GammaRed;
    DWORD bV5GammaGreen;
    DWORD bV5GammaBlue;
    DWORD bV5Intent;
    DWORD bV5ProfileData;
    DWORD bV5ProfileSize;
    DWORD bV5Reserved;
};

struct DIBSECTION {
    BITMAP dsBm;
    BITMAPINFOHEADER dsBmih;
    DWORD dsBitfields[3];
    HANDLE dshSection;
    DWORD dsOffset;
};

constexpr UINT DIB_RGB_COLORS = 0;

HBITMAP WINAPI CreateBitmap(int width, int height, UINT planes, UINT bitsPerPixel, const void* bits);
// Rows are multiples of 4 bytes. The pixels lie below 4 GB; bits gets their address.
HBITMAP WINAPI CreateDIBSection(
    HDC dc, const BITMAPINFO* information, UINT usage, void** bits, HANDLE section, DWORD offset);

constexpr DWORD SRCCOPY = 0x00CC0020;
// A bit to be combined with SRCCOPY by or, not an operation of its own.
constexpr DWORD CAPTUREBLT = 0x40000000; // layered windows, too: they are always there

constexpr int BLACKONWHITE = 1;
constexpr int COLORONCOLOR = 3;
constexpr int HALFTONE = 4;

BOOL WINAPI BitBlt(HDC dc, int x, int y, int width, int height, HDC source, int sourceX, int sourceY, DWORD operation);
BOOL WINAPI StretchBlt(HDC dc, int x, int y, int width, int height, HDC source, int sourceX, int sourceY,
    int sourceWidth, int sourceHeight, DWORD operation);
// The mode stays with the context and affects later StretchBlt calls; the previous one is
// returned, so that it can be restored.
int WINAPI SetStretchBltMode(HDC dc, int mode);

constexpr BYTE AC_SRC_OVER = 0;
constexpr BYTE AC_SRC_ALPHA = 1;

struct BLENDFUNCTION {
    BYTE BlendOp;
    BYTE BlendFlags;
    BYTE SourceConstantAlpha;
    BYTE AlphaFormat;
};

// ---- colours, brushes, palettes

constexpr int TRANSPARENT = 1;
constexpr int OPAQUE = 2;

COLORREF WINAPI SetBkColor(HDC dc, COLORREF colour);
COLORREF WINAPI SetTextColor(HDC dc, COLORREF colour);
int WINAPI SetBkMode(HDC dc, int mode);
HBRUSH WINAPI CreateSolidBrush(COLORREF colour);

struct LOGBRUSH {
    UINT lbStyle;
    COLORREF lbColor;
    ULONG_PTR lbHatch;
};

constexpr int WHITE_BRUSH = 0;
constexpr int LTGRAY_BRUSH = 1;
constexpr int GRAY_BRUSH = 2;
constexpr int DKGRAY_BRUSH = 3;
constexpr int BLACK_BRUSH = 4;
constexpr int NULL_BRUSH = 5;
constexpr int SYSTEM_FONT = 13;
constexpr int DEFAULT_PALETTE = 15;
constexpr int DEFAULT_GUI_FONT = 17;

HGDIOBJ WINAPI GetStockObject(int index);

constexpr BYTE PC_RESERVED = 0x01;
constexpr BYTE PC_EXPLICIT = 0x02;
constexpr BYTE PC_NOCOLLAPSE = 0x04;

// Red comes first, as in a COLORREF and unlike RGBQUAD; the flags take the place of the top byte.
struct PALETTEENTRY {
    BYTE peRed;
    BYTE peGreen;
    BYTE peBlue;
    BYTE peFlags;
};
using LPPALETTEENTRY = PALETTEENTRY*;

struct LOGPALETTE {
    WORD palVersion; // 0x300
    WORD palNumEntries;
    // As many entries as palNumEntries says must follow here, so allocate for them: 256 entries
    // take 4 + 256 * 4 = 1028 bytes.
    PALETTEENTRY palPalEntry[1];
};

HPALETTE WINAPI CreatePalette(const LOGPALETTE* palette);
HPALETTE WINAPI SelectPalette(HDC dc, HPALETTE palette, BOOL background);
UINT WINAPI RealizePalette(HDC dc);
UINT WINAPI GetPaletteEntries(HPALETTE palette, UINT first, UINT count, LPPALETTEENTRY entries);
UINT WINAPI GetSystemPaletteEntries(HDC dc, UINT first, UINT count, LPPALETTEENTRY entries);

// ---- text

constexpr LONG FW_DONTCARE = 0;
constexpr LONG FW_NORMAL = 400;
constexpr LONG FW_BOLD = 700;
constexpr BYTE ANSI_CHARSET = 0;
constexpr BYTE DEFAULT_CHARSET = 1;
constexpr BYTE SYMBOL_CHARSET = 2;
constexpr BYTE OUT_DEFAULT_PRECIS = 0;
constexpr BYTE OUT_STROKE_PRECIS = 3;
constexpr BYTE CLIP_DEFAULT_PRECIS = 0;
constexpr BYTE CLIP_STROKE_PRECIS = 2;
constexpr BYTE DEFAULT_QUALITY = 0;
constexpr BYTE NONANTIALIASED_QUALITY = 3;
constexpr BYTE ANTIALIASED_QUALITY = 4;
constexpr BYTE DEFAULT_PITCH = 0;
constexpr BYTE FIXED_PITCH = 1;
constexpr BYTE VARIABLE_PITCH = 2;
// The family sits in the high four bits and the pitch in the low two, so both share
// lfPitchAndFamily: VARIABLE_PITCH | FF_SWISS is 0x22.
constexpr BYTE FF_DONTCARE = 0x00;
constexpr BYTE FF_ROMAN = 0x10;
constexpr BYTE FF_SWISS = 0x20;
constexpr BYTE FF_MODERN = 0x30;
// Counts the closing zero, so a name has at most 31 characters.
constexpr int LF_FACESIZE = 32;

struct LOGFONTW {
    LONG lfHeight; // negative: of the characters, positive: of the cell
    LONG lfWidth;
    LONG lfEscapement;
    LONG lfOrientation;
    LONG lfWeight;
    BYTE lfItalic;
    BYTE lfUnderline;
    BYTE lfStrikeOut;
    BYTE lfCharSet;
    BYTE lfOutPrecision;
    BYTE lfClipPrecision;
    BYTE lfQuality;
    BYTE lfPitchAndFamily;
    WCHAR lfFaceName[LF_FACESIZE];
};

struct TEXTMETRICW {
    LONG tmHeight;
    LONG tmAscent;
    LONG tmDescent;
    // Part of tmHeight. Height less this is the character height that a negative lfHeight asks
    // for: 16 - 3 = 13 matches -13.
    LONG tmInternalLeading;
    LONG tmExternalLeading;
    LONG tmAveCharWidth;
    LONG tmMaxCharWidth;
    LONG tmWeight;
    LONG tmOverhang;
    LONG tmDigitizedAspectX;
    LONG tmDigitizedAspectY;
    WCHAR tmFirstChar;
    WCHAR tmLastChar;
    WCHAR tmDefaultChar;
    WCHAR tmBreakChar;
    BYTE tmItalic;
    BYTE tmUnderlined;
    BYTE tmStruckOut;
    // The lowest bit is set for fonts of variable pitch, the opposite of what FIXED_PITCH
    // suggests.
    BYTE tmPitchAndFamily;
    BYTE tmCharSet;
};
using LPTEXTMETRICW = TEXTMETRICW*;

constexpr UINT ETO_OPAQUE = 0x0002;
constexpr UINT ETO_CLIPPED = 0x0004;

struct NEWTEXTMETRICW : TEXTMETRICW {
    DWORD ntmFlags;
    UINT ntmSizeEM;
    UINT ntmCellHeight;
    UINT ntmAvgWidth;
};

using LPLOGFONTW = LOGFONTW*;
using FONTENUMPROCW = int(CALLBACK*)(const LOGFONTW*, const TEXTMETRICW*, DWORD, LPARAM);
constexpr DWORD TRUETYPE_FONTTYPE = 4;
constexpr DWORD GDI_ERROR = 0xFFFFFFFF;

HFONT WINAPI CreateFontIndirectW(const LOGFONTW* font);
// The callback returns 0 to stop and anything else to go on.
int WINAPI EnumFontFamiliesExW(HDC dc, LPLOGFONTW font, FONTENUMPROCW found, LPARAM parameter, DWORD flags);
// Without a buffer the size is returned. Check for GDI_ERROR before using the result as a length.
DWORD WINAPI GetFontData(HDC dc, DWORD table, DWORD offset, PVOID buffer, DWORD length);
BOOL WINAPI ExtTextOutW(
    HDC dc, int x, int y, UINT options, const RECT* rect, LPCWSTR text, UINT length, const INT* widths);
BOOL WINAPI GetTextExtentPoint32W(HDC dc, LPCWSTR text, int length, LPSIZE size);
// The ends add up, they aren't single widths: characters 7, 5 and 9 wide with a room of 14 give a
// fitting of 2 and ends of 7 and 12.
BOOL WINAPI GetTextExtentExPointW(HDC dc, LPCWSTR text, int length, int room, LPINT fitting, LPINT ends, LPSIZE size);
BOOL WINAPI GetTextExtentPoint32A(HDC dc, LPCSTR text, int length, LPSIZE size);
BOOL WINAPI GetTextMetricsW(HDC dc, LPTEXTMETRICW metrics);

// ---- what the display is called and can do

struct DEVMODEW {
    WCHAR dmDeviceName[32];
    WORD dmSpecVersion;
    WORD dmDriverVersion;
    WORD dmSize;
    WORD dmDriverExtra;
    DWORD dmFields;
    POINT dmPosition;
    DWORD dmDisplayOrientation;
    DWORD dmDisplayFixedOutput;
    SHORT dmColor;
    SHORT dmDuplex;
    SHORT dmYResolution;
    SHORT dmTTOption;
    SHORT dmCollate;
    WCHAR dmFormName[32];
    WORD dmLogPixels;
    DWORD dmBitsPerPel;
    DWORD dmPelsWidth;
    DWORD dmPelsHeight;
    DWORD dmDisplayFlags;
    DWORD dmDisplayFrequency;
};

constexpr DWORD DISPLAY_DEVICE_ATTACHED_TO_DESKTOP = 0x00000001;
constexpr DWORD DISPLAY_DEVICE_PRIMARY_DEVICE = 0x00000004;

struct DISPLAY_DEVICEA {
    // To be set to the size of the structure before the call that fills it.
    DWORD cb;
    CHAR DeviceName[32];
    CHAR DeviceString[128];
    DWORD StateFlags;
    CHAR DeviceID[128];
    CHAR DeviceKey[128];
};
