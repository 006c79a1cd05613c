#pragma once

#include "memory/CharString.h"
#include "player/PlatformOperations.h"
#include "runtime/WideText.h"

#include "windows.h"

#include <atomic>

// One dialog in which a movie's user chooses files.
//
// It may be open on a thread of its own when its player ends. So the two share this
// object, and the thread touches nothing else of the player.
class FileDialog : public FixedObject {
public:
    static FileDialog* ForOpening(const FileDialogRequest& request, HWND owner);
    static FileDialog* ForSaving(const FileDialogRequest& request, HWND owner);

    void AddRef() { m_references++; }
    void Release();

    bool Run(); // true: something was chosen, and the player still waits for it
    bool IsOpen() const { return m_isOpen; }
    // The player ends: closes the dialog and waits for its thread, but not for ever.
    void Abandon();

    // The paths that were chosen.
    void Collect(void (*add)(void* list, const char* path), void* list) const;

private:
    static constexpr int kPathUnits = 16384;

    FileDialog(const FileDialogRequest& request, HWND owner, bool saves);
    ~FileDialog();

    static UINT_PTR CALLBACK Hook(HWND part, UINT message, WPARAM wParam, LPARAM lParam);
    void ConvertChosen();
    void ShowCaption() const;
    static void LayOutPart(HWND part);
    void StartAt(const char* path);
    void Start(const char* fileName);

    std::atomic<int> m_references { 1 };
    std::atomic<bool> m_isOpen { false };
    std::atomic<bool> m_isAbandoned { false };
    std::atomic<HWND> m_window { nullptr };
    const HANDLE m_closed; // event
    const bool m_saves;
    CharString m_title;
    CharString m_host; // that asks; empty: the title stands alone
    WideText m_plainTitle;
    WideText m_types;
    WideText m_folder;
    WideText m_extension;
    WideText m_path; // what the system writes the answer to
    OPENFILENAMEW m_parameters = {};
};
