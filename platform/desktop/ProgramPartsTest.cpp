#include "platform/desktop/IconFile.h"
#include "platform/desktop/TaskbarList.h"
#include "platform/desktop/WindowLog.h"
#include "platform/kernel/Resources.h"

// What a program brings along: menus, keys, icons and cursors.

namespace {

constexpr MenuItemResource kFileMenu[]
    = { { u"&Open", 11, 0, nullptr }, { u"", 0, 0, nullptr }, { u"&Close", 12, MF_GRAYED, nullptr }, {} };
constexpr MenuItemResource kMenu[] = { { u"&File", 0, 0, kFileMenu }, {} };
constexpr AcceleratorResource kKeys[] = { { FVIRTKEY | FCONTROL, 'O', 11 }, { FVIRTKEY | FCONTROL, 'W', 12 },
    { FVIRTKEY | FCONTROL | FSHIFT, 'O', 13 }, { 0, 'x', 14 } };

// Two by two pixels with their alpha: the lower row first, then the mask.
constexpr BYTE kCursor[] = { 0, 0, 2, 0, 1, 0, 2, 2, 0, 0, 1, 0, 0, 0, 64, 0, 0, 0, 22, 0, 0, 0, //
    40, 0, 0, 0, 2, 0, 0, 0, 4, 0, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    0,
    0,                                                    //
    1, 2, 3, 255, 4, 5, 6, 128, 7, 8, 9, 255, 0, 0, 0, 0, //
    0, 0, 0, 0, 0, 0, 0, 0 };

constexpr ResourceEntry kEntries[] = {
    { ResourceType::Cursor, 5, 0, kCursor, sizeof kCursor },
    { ResourceType::Menu, 7, 0, kMenu, sizeof kMenu },
    { ResourceType::Accelerators, 7, 0, kKeys, sizeof kKeys },
};

} // namespace

const ResourceTable& ProgramResources()
{
    static constexpr ResourceTable kTable = { kEntries, std::size(kEntries) };
    return kTable;
}

class ProgramPartsTest : public DesktopFixture {
protected:
    static LRESULT CALLBACK Commands(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
    {
        if (message == WM_COMMAND)
            commands.push_back(wParam);
        return DefWindowProcW(window, message, wParam, lParam);
    }
    static inline std::vector<WPARAM> commands;
};

TEST_F(ProgramPartsTest, KeysBecomeTheCommandsOfItemsThatAreNotGrey)
{
    const HWND window = MakeShown(u"w");
    SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(Commands));
    const HMENU menu = LoadMenuW(nullptr, MAKEINTRESOURCEW(7));
    ASSERT_TRUE(SetMenu(window, menu));
    const HACCEL table = LoadAcceleratorsW(nullptr, MAKEINTRESOURCEW(7));
    ASSERT_TRUE(table);
    EXPECT_FALSE(LoadAcceleratorsW(nullptr, MAKEINTRESOURCEW(8)));
    m_desktop.Key('O', { VK_CONTROL });
    m_desktop.Key('W', { VK_CONTROL });
    m_desktop.Key('O', { VK_CONTROL, VK_SHIFT });
    m_desktop.Key('O');
    m_desktop.Type(u"x");
    MSG message;
    while (PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE)) {
        if (!TranslateAcceleratorW(window, table, &message)) {
            TranslateMessage(&message);
            DispatchMessageW(&message);
        }
    }
    EXPECT_EQ(commands, (std::vector<WPARAM> { 0x1000b, 0x1000d, 0x1000e }));
    DestroyMenu(menu);
}

TEST_F(ProgramPartsTest, CursorFilesAreReadAndCutOnesRefused)
{
    const std::shared_ptr<const IconPicture> picture = ReadIconFile(kCursor, sizeof kCursor, 32);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->pixels, (std::vector<uint32_t> { 0xff090807, 0, 0xff030201, 0x80060504 }));
    EXPECT_EQ(picture->hotspot.x, 1);
    for (size_t size = 0; size < sizeof kCursor; size++) {
        const std::vector<BYTE> cut(kCursor, kCursor + size);
        EXPECT_FALSE(ReadIconFile(cut.data(), size, 32)) << size;
    }
    const HCURSOR cursor = LoadCursorW(reinterpret_cast<HINSTANCE>(1), MAKEINTRESOURCEW(5));
    EXPECT_TRUE(cursor);
    EXPECT_TRUE(DestroyCursor(cursor));
    EXPECT_EQ(LoadCursorW(reinterpret_cast<HINSTANCE>(1), MAKEINTRESOURCEW(5)), cursor) << "shared ones stay";
    EXPECT_FALSE(LoadIconW(nullptr, MAKEINTRESOURCEW(99)));
}

TEST(Taskbar, MarksTheIconWithABarAndASmallerOne)
{
    auto icon = std::make_shared<IconPicture>();
    icon->width = icon->height = 30;
    icon->pixels.assign(900, 0xff0000ff);
    auto small = std::make_shared<IconPicture>();
    small->width = small->height = 2;
    small->pixels.assign(4, 0xff000000);
    const auto at = [](const IconPicture& picture, int x, int y) { return picture.pixels[size_t(y * 30 + x)]; };
    EXPECT_EQ(MarkIcon(icon, {}), icon);
    const auto marked = MarkIcon(icon, { TBPF_ERROR, 0.5, small });
    EXPECT_EQ(at(*marked, 5, 5), 0xff0000ffu);
    EXPECT_EQ(at(*marked, 25, 20), 0xff000000u);
    EXPECT_NE(at(*marked, 14, 29), at(*marked, 16, 29));
    EXPECT_EQ(at(*marked, 16, 29), at(*marked, 29, 25));
    EXPECT_TRUE(MarkIcon(nullptr, { TBPF_NORMAL, 1, nullptr }));

    void* list = nullptr;
    ASSERT_EQ(CoCreateInstance(CLSID_TaskbarList, nullptr, CLSCTX_INPROC_SERVER, IID_ITaskbarList3, &list), S_OK);
    auto* const taskbar = static_cast<ITaskbarList3*>(list);
    EXPECT_NE(taskbar->SetProgressValue(nullptr, 1, 2), S_OK);
    taskbar->Release();
}
