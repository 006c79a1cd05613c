#pragma once

#include "scriptapi/text/ImeClient.h"
#include "windows.h"

class RichEdit;
class StageHost;

// Brings what an input method composes into the text field that has the focus, which shows it
// among its own text, or into a script's own component. All else gets finished characters only.
class WinImeController {
public:
    WinImeController(StageHost& host, HWND window);
    ~WinImeController();
    WinImeController(const WinImeController&) = delete;
    WinImeController& operator=(const WinImeController&) = delete;

    bool HandleMessage(UINT message, LPARAM what); // false: not for the stage
    bool IsOn() const { return m_isWanted; }       // as scripts want it
    bool Switch(bool on);
    bool Complete(); // what is being composed becomes text

    // The system's caret follows that of the field: there the candidates appear. Passwords
    // are never shown to an input method.
    void UpdateCaret();

private:
    RichEdit* Target() const; // null: no field takes compositions
    bool ComposeForScript(UINT message, LPARAM what);
    void Associate(bool on);
    void HideCaret();

    StageHost& m_host;
    const HWND m_window;
    ImeClient m_client;
    HBITMAP m_caret = nullptr; // null: there is none
    bool m_isWanted = true;
    bool m_isAssociated = true;
};
