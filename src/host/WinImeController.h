#pragma once

#include "scriptapi/text/ImeClient.h"
#include "windows.h"

class RichEdit;
class SObject;
class StageHost;
struct IMECHARPOSITION;
struct RECONVERTSTRING;

// Brings what an input method composes into the text field that has the focus, which shows it
// among its own text, or into a script's own component. All else gets finished characters only.
class WinImeController {
public:
    WinImeController(StageHost& host, HWND window);
    ~WinImeController();
    WinImeController(const WinImeController&) = delete;
    WinImeController& operator=(const WinImeController&) = delete;

    bool HandleMessage(UINT message, LPARAM what); // false: not for the stage
    LRESULT Answer(WPARAM request, LPARAM buffer); // WM_IME_REQUEST; 0: nothing to tell
    bool IsOn() const { return m_isWanted; }       // as scripts want it
    bool Switch(bool on);
    // What is being composed becomes text. isAbandoned: a click or a script ends it, not the input method.
    bool Complete(bool isAbandoned);

    // The system's caret follows that of the field: there the candidates appear. Passwords
    // are never shown to an input method.
    void UpdateCaret();

private:
    struct Text;

    bool Read(DWORD what, Text& text) const;
    RichEdit* Target() const; // null: no field takes compositions
    bool TakesText(const RichEdit* field) const;
    bool ComposeForScript(SObject* node, const Text& text, bool isResult);
    void TellReading(SObject* node);
    void LeaveBehind();
    LRESULT GiveSelection(RichEdit* field, RECONVERTSTRING* out);
    LRESULT GivePlace(RichEdit* field, IMECHARPOSITION& out);
    bool FindPlace(RichEdit* field, int start, int end, IntRect& out);
    bool FindCaret(RichEdit* field, IntRect& place);
    void Associate(bool on);
    void HideCaret();

    StageHost& m_host;
    const HWND m_window;
    ImeClient m_client;
    HBITMAP m_caret = nullptr;            // null: there is none
    const SObject* m_composing = nullptr; // the field that it is for; compared only
    bool m_isAbandoned = false;
    bool m_isWanted = true;
    bool m_isAssociated = true;
};
