#pragma once

#include "windows.h"

class WindowParams;

// The one class of all the program's own windows. Registered with the first window.
const char16_t* HostWindowClass(HINSTANCE instance);
void UnregisterHostWindowClass(HINSTANCE instance);

struct WindowStyles {
    DWORD style;
    DWORD extended;
};
WindowStyles StylesFor(const WindowParams& params);

struct WindowSize {
    int width;
    int height;
};
WindowSize GetMinWindowSize();
int GetMaxWindowSize(int swfVersion, int sizeVersion); // of width and height alike
