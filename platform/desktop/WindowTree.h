#pragma once

#include "winuser.h"

struct MessageQueue;
struct WindowClass;
struct Desktop;

// Takes a thread's windows away when it ends. Their procedures are not called any more.
void DestroyWindowsOf(MessageQueue& queue);

// Under the lock. name: a text or an atom.
WindowClass* FindWindowClass(Desktop& desktop, LPCWSTR name);
