#include "host/WindowClass.h"

#include "host/ResourceIds.h"
#include "player/HostWindowInterface.h"
#include "runtime/PlayerTrace.h"

static constexpr char16_t kClassName[] = u"RumblevoxZyrel";
static ATOM s_class = 0;

const char16_t* HostWindowClass(HINSTANCE instance)
{
    if (s_class)
        return kClassName;
    WNDCLASSEXW description = {};
    description.cbSize = sizeof description;
    description.style = CS_DBLCLKS;
    description.lpfnWndProc = DefWindowProcW;
    description.hInstance = instance;
    description.hIcon = description.hIconSm = LoadIconW(instance, MAKEINTRESOURCEW(kProgramIcon));
    description.hCursor = LoadCursorW(nullptr, IDC_ARROW);
    description.hbrBackground = reinterpret_cast<HBRUSH>(LONG_PTR(COLOR_WINDOW + 1));
    description.lpszClassName = kClassName;
    s_class = RegisterClassExW(&description);
    if (!s_class)
        TraceAssert();
    return kClassName;
}

void UnregisterHostWindowClass(HINSTANCE instance)
{
    if (s_class)
        UnregisterClassW(kClassName, instance);
    s_class = 0;
}

WindowStyles StylesFor(const WindowParams& params)
{
    WindowStyles out = { WS_CLIPCHILDREN, 0 };
    switch (params.type) {
    case WindowParams::kNormal:
        out.style |= WS_SYSMENU;
        break;
    case WindowParams::kPopup:
        out = { WS_CLIPCHILDREN | WS_POPUP, WS_EX_TOOLWINDOW };
        break;
    case WindowParams::kTool:
        out = { WS_CLIPCHILDREN | WS_SYSMENU, WS_EX_WINDOWEDGE | WS_EX_TOOLWINDOW };
        break;
    }
    if (params.minimizable)
        out.style |= WS_MINIMIZEBOX;
    if (params.maximizable)
        out.style |= WS_MAXIMIZEBOX;
    if (params.resizable)
        out.style |= WS_THICKFRAME;
    if (params.transparent)
        out.extended |= WS_EX_LAYERED;
    return out;
}

WindowSize GetMinWindowSize()
{
    return { GetSystemMetrics(SM_CXMINTRACK), GetSystemMetrics(SM_CYMINTRACK) };
}

int GetMaxWindowSize(int swfVersion, int sizeVersion)
{
    if (swfVersion >= 13)
        return 107374182;
    return sizeVersion < 8 ? 2880 : 4095;
}
