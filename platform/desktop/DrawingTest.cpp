#include "platform/desktop/WindowLog.h"

class DrawingTest : public DesktopFixture {
protected:
    static constexpr COLORREF kRed = RGB(255, 0, 0);
    static constexpr COLORREF kBlue = RGB(0, 0, 255);

    static void Fill(HDC dc, RECT rect, COLORREF colour)
    {
        const HBRUSH brush = CreateSolidBrush(colour);
        FillRect(dc, &rect, brush);
        DeleteObject(brush);
    }

    // A bitmap in a memory context, all of one colour.
    struct Picture {
        Picture(int width, int height, uint32_t pixel, WORD bitsPerPixel = 32)
        {
            BITMAPINFO information {};
            information.bmiHeader.biSize = sizeof information.bmiHeader;
            information.bmiHeader.biWidth = width;
            information.bmiHeader.biHeight = -height;
            information.bmiHeader.biPlanes = 1;
            information.bmiHeader.biBitCount = bitsPerPixel;
            information.bmiHeader.biClrUsed = bitsPerPixel <= 8 ? 1 : 0; // black; greys follow
            bitmap = CreateDIBSection(
                nullptr, &information, DIB_RGB_COLORS, reinterpret_cast<void**>(&pixels), nullptr, 0);
            if (bitsPerPixel == 32)
                std::fill_n(pixels, width * height, pixel);
            dc = CreateCompatibleDC(nullptr);
            old = SelectObject(dc, bitmap);
        }
        ~Picture()
        {
            SelectObject(dc, old);
            DeleteDC(dc);
            DeleteObject(bitmap);
        }
        uint32_t* pixels = nullptr;
        HBITMAP bitmap;
        HDC dc;
        HGDIOBJ old;
    };
};

TEST_F(DrawingTest, WindowsShowWhatIsPaintedWhereTheyCanBeSeen)
{
    const HWND window = MakeShown(u"w", WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN);
    const HWND child = MakeShown(u"c", WS_CHILD, window, { 10, 10, 60, 60 });
    const HWND hidden = Make(u"h", WS_CHILD, window, { 70, 10, 90, 60 });
    const HDC dc = GetDC(window);
    Fill(dc, { 0, 0, 5000, 5000 }, kRed);
    ReleaseDC(window, dc);
    const HDC childDc = GetDC(child);
    Fill(childDc, { 40, 40, 5000, 5000 }, kBlue);
    ReleaseDC(child, childDc);
    const HDC hiddenDc = GetDC(hidden);
    Fill(hiddenDc, { 0, 0, 10, 10 }, kBlue);
    RECT box;
    EXPECT_EQ(GetClipBox(hiddenDc, &box), NULLREGION);
    ReleaseDC(hidden, hiddenDc);

    const DesktopPicture picture = m_desktop.Picture(window);
    EXPECT_EQ(picture.At(9, 9), 0xff0000u);
    EXPECT_EQ(picture.At(10, 10), 0xffffffu) << "the child's own";
    EXPECT_EQ(picture.At(59, 59), 0x0000ffu);
    EXPECT_EQ(picture.At(60, 60), 0xff0000u);
    EXPECT_EQ(picture.At(75, 15), 0xff0000u);
    EXPECT_EQ(m_desktop.Picture(child).At(49, 49), 0x0000ffu);

    const DesktopPicture screen = m_desktop.Screen();
    EXPECT_EQ(screen.At(100 + 59, 50 + 59), 0x0000ffu);
    const std::string file = testing::TempDir() + "desktop.png";
    EXPECT_TRUE(screen.SavePng(file));
    std::remove(file.c_str());
}

TEST_F(DrawingTest, PaintingEmptiesTheAreaOnceAndStaysInside)
{
    const HWND window = MakeShown(u"w");
    const HDC all = GetDC(window);
    Fill(all, { 0, 0, 320, 240 }, kBlue);
    ReleaseDC(window, all);
    const RECT dirty[] = { { 10, 10, 20, 20 }, { 30, 5, 40, 15 } };
    InvalidateRect(window, &dirty[0], FALSE);
    InvalidateRect(window, &dirty[1], FALSE);
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    RECT box;
    GetClipBox(dc, &box);
    const RECT both = { 10, 5, 40, 20 };
    EXPECT_TRUE(EqualRect(&box, &both));
    EXPECT_TRUE(EqualRect(&paint.rcPaint, &both));
    Fill(dc, { 0, 0, 320, 240 }, kRed);
    EndPaint(window, &paint);
    EXPECT_EQ(m_desktop.Picture(window).At(10, 5), 0xff0000u);
    EXPECT_EQ(m_desktop.Picture(window).At(9, 5), 0x0000ffu);
    MSG message;
    EXPECT_FALSE(PeekMessageW(&message, window, WM_PAINT, WM_PAINT, PM_REMOVE));

    InvalidateRect(window, nullptr, TRUE);
    EXPECT_TRUE(PeekMessageW(&message, window, WM_PAINT, WM_PAINT, PM_REMOVE));
    EXPECT_TRUE(PeekMessageW(&message, window, WM_PAINT, WM_PAINT, PM_REMOVE)) << "until it is painted";
    ValidateRect(window, nullptr);
    EXPECT_FALSE(PeekMessageW(&message, window, WM_PAINT, WM_PAINT, PM_REMOVE));

    // A larger window keeps its picture; only what is new has to be painted.
    MoveWindow(window, 100, 50, 500, 240, TRUE);
    EXPECT_EQ(m_desktop.Picture(window).At(319, 100), 0x0000ffu);
    EXPECT_EQ(m_desktop.Picture(window).At(320, 100), 0xffffffu);
    BeginPaint(window, &paint);
    EndPaint(window, &paint);
    EXPECT_EQ(paint.rcPaint.left, 320);
}

TEST_F(DrawingTest, CopiesAndStretchesBitmaps)
{
    const HWND window = MakeShown(u"w");
    Picture picture(4, 2, 0x00ff00);
    picture.pixels[1] = 0x123456;
    const HDC dc = GetDC(window);
    EXPECT_TRUE(BitBlt(dc, 10, 10, 4, 2, picture.dc, 0, 0, SRCCOPY));
    SetStretchBltMode(dc, COLORONCOLOR);
    EXPECT_TRUE(StretchBlt(dc, 20, 20, 8, 4, picture.dc, 0, 0, 4, 2, SRCCOPY));
    EXPECT_TRUE(BitBlt(dc, -2, 0, 4, 2, picture.dc, 0, 0, SRCCOPY));
    EXPECT_TRUE(BitBlt(dc, 11, 10, 4, 2, dc, 10, 10, SRCCOPY)) << "onto itself";
    ReleaseDC(window, dc);
    const DesktopPicture shown = m_desktop.Picture(window);
    EXPECT_EQ(shown.At(20, 20), 0x00ff00u);
    EXPECT_EQ(shown.At(23, 21), 0x123456u);
    EXPECT_EQ(shown.At(24, 20), 0x00ff00u);
    EXPECT_EQ(shown.At(0, 0), 0x00ff00u);
    EXPECT_EQ(shown.At(11, 10), 0x00ff00u);
    EXPECT_EQ(shown.At(12, 10), 0x123456u);

    const struct {
        WORD bitsPerPixel;
        uint32_t red; // as it comes back
    } formats[] = { { 32, 0xff0000 }, { 24, 0xff0000 }, { 16, 0xff0000 }, { 8, 0x555555 }, { 1, 0x000000 } };
    for (const auto& format : formats) {
        Picture other(16, 2, 0, format.bitsPerPixel);
        Fill(other.dc, { 3, 1, 9, 2 }, kRed);
        Picture back(16, 2, 0);
        BitBlt(back.dc, 0, 0, 16, 2, other.dc, 0, 0, SRCCOPY);
        EXPECT_EQ(back.pixels[16 + 8] & 0xffffff, format.red) << format.bitsPerPixel;
        EXPECT_EQ(back.pixels[16 + 9] & 0xffffff, 0u) << format.bitsPerPixel;
    }
}

TEST_F(DrawingTest, LayeredWindowsLetTheirBackgroundThrough)
{
    m_desktop.AddForeignWindow({ { 0, 0, 1280, 800 }, u"Under", 9, RGB(0, 0, 200) });
    const HWND window = MakeShown(u"w", WS_POPUP, nullptr, { 100, 100, 104, 104 }, WS_EX_LAYERED);
    Picture picture(4, 4, 0x80800000); // half red, premultiplied
    const SIZE size = { 4, 4 };
    const POINT corner = {};
    const BLENDFUNCTION blend = { AC_SRC_OVER, 0, 255, AC_SRC_ALPHA };
    EXPECT_TRUE(UpdateLayeredWindow(window, nullptr, nullptr, &size, picture.dc, &corner, 0, &blend, ULW_ALPHA));
    EXPECT_EQ(m_desktop.Screen().At(101, 101), 0x800064u);

    EXPECT_TRUE(SetLayeredWindowAttributes(window, RGB(0, 0, 0), 127, LWA_COLORKEY | LWA_ALPHA));
    const HDC dc = GetDC(window);
    Fill(dc, { 0, 0, 2, 4 }, RGB(0, 0, 0));
    Fill(dc, { 2, 0, 4, 4 }, RGB(254, 0, 0));
    ReleaseDC(window, dc);
    EXPECT_EQ(m_desktop.Screen().At(100, 100), 0x0000c8u);
    EXPECT_EQ(m_desktop.Screen().At(103, 100), 0x7f0064u);
    EXPECT_FALSE(UpdateLayeredWindow(window, nullptr, nullptr, &size, picture.dc, &corner, 0, &blend, ULW_ALPHA));
}

TEST_F(DrawingTest, SelectedObjectsOutliveTheirHandles)
{
    const HDC dc = CreateCompatibleDC(nullptr);
    const HBITMAP bitmap = CreateBitmap(8, 8, 1, 32, nullptr);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    EXPECT_TRUE(DeleteObject(bitmap));
    BITMAP description;
    EXPECT_EQ(GetObjectW(bitmap, sizeof description, &description), 0);
    Fill(dc, { 0, 0, 8, 8 }, kRed);
    Picture copy(8, 8, 0);
    BitBlt(copy.dc, 0, 0, 8, 8, dc, 0, 0, SRCCOPY);
    EXPECT_EQ(copy.pixels[63] & 0xffffff, 0xff0000u);
    EXPECT_EQ(SelectObject(dc, old), bitmap);
    DeleteDC(dc);

    EXPECT_EQ(CreateBitmap(1 << 30, 1 << 30, 1, 32, nullptr), nullptr);
    DIBSECTION section;
    EXPECT_EQ(GetObjectW(copy.bitmap, sizeof section, &section), int(sizeof section));
    EXPECT_EQ(section.dsBm.bmBits, copy.pixels);
    EXPECT_LT(uintptr_t(copy.pixels), uintptr_t(1) << 32);
    EXPECT_EQ(GetDeviceCaps(copy.dc, BITSPIXEL), 32);
    m_desktop.SetPalette(true);
    EXPECT_EQ(GetDeviceCaps(copy.dc, BITSPIXEL), 8);
    EXPECT_EQ(GetDeviceCaps(copy.dc, SIZEPALETTE), 256);

    struct {
        LOGPALETTE header { 0x300, 256, { { 1, 1, 1, 0 } } };
        PALETTEENTRY others[255] = {};
    } grey;
    grey.others[10] = { 1, 2, 3, 0 };
    const HPALETTE palette = CreatePalette(&grey.header);
    SelectPalette(copy.dc, palette, FALSE);
    EXPECT_EQ(RealizePalette(copy.dc), 1u);
    PALETTEENTRY system[256];
    EXPECT_EQ(GetSystemPaletteEntries(copy.dc, 0, 256, system), 256u);
    EXPECT_EQ(system[11].peBlue, 3);
    EXPECT_EQ(system[255].peBlue, 255) << "the system keeps its own";
    DeleteObject(palette);
}
