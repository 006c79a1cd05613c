#include "DesktopDriver.h"
#include "windows.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <vector>

// A whole frame of a movie on its way into the window, against a plain copy.

namespace {

constexpr int kWidth = 1280;
constexpr int kHeight = 720;

void BM_BitBltFrame(benchmark::State& state)
{
    DesktopDriver desktop;
    WNDCLASSEXW windowClass {};
    windowClass.cbSize = sizeof windowClass;
    windowClass.lpfnWndProc = DefWindowProcW;
    windowClass.lpszClassName = u"Frame";
    RegisterClassExW(&windowClass);
    const HWND window = CreateWindowExW(
        0, u"Frame", u"", WS_POPUP | WS_VISIBLE, 0, 0, kWidth, kHeight, nullptr, nullptr, nullptr, nullptr);
    BITMAPINFO information {};
    information.bmiHeader = { sizeof(BITMAPINFOHEADER), kWidth, -kHeight, 1, 32, BI_RGB };
    void* pixels;
    const HBITMAP bitmap = CreateDIBSection(nullptr, &information, DIB_RGB_COLORS, &pixels, nullptr, 0);
    std::memset(pixels, 1, size_t(kWidth) * kHeight * 4);
    for (auto _ : state) {
        const HDC dc = GetDC(window);
        const HDC source = CreateCompatibleDC(dc);
        const HGDIOBJ old = SelectObject(source, bitmap);
        BitBlt(dc, 0, 0, kWidth, kHeight, source, 0, 0, SRCCOPY);
        SelectObject(source, old);
        DeleteDC(source);
        ReleaseDC(window, dc);
    }
    DeleteObject(bitmap);
    state.counters["goal"] = 0.8;
}
BENCHMARK(BM_BitBltFrame);

void CopyFrame(benchmark::State& state)
{
    std::vector<char> from(size_t(kWidth) * kHeight * 4, 1);
    std::vector<char> to(from.size());
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyFrame)->Name("BM_BitBltFrame/reference");

} // namespace
