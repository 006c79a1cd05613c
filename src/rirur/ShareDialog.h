#pragma once

#include "rirur/ShareLists.h"
#include "rirur/SharePicker.h"

class DialogThread;
struct DialogResource;

// One thing that can be shared.
struct ShareCandidate {
    std::string title;
    std::string program;        // of an application: its file
    HWND window = nullptr;      // that it looks like; null: a part of the screen
    HMONITOR monitor = nullptr; // of the desktop; null: the user draws a part of it
    RECT part {};
    HICON icon = nullptr;
    int windowCount = 1;
    bool isBlocked = false; // by the lists of programs
};

// Of a box in both forms: whether attendees see the share as large as it goes.
constexpr WORD kFullScreenBox = 545;
constexpr WORD kAsker = 544; // names the site

// What both forms of the picker have in common: what there is to choose from, and what becomes of
// the choice. Belongs to the thread that runs it.
class ShareDialog {
public:
    ShareDialog(const ShareDialog&) = delete;
    ShareDialog& operator=(const ShareDialog&) = delete;

    ShareChoice Run(HWND owner, const std::u16string& site, DialogThread& thread);

protected:
    ShareDialog(const DialogResource& form, const ShareRules& rules, const ScreenShareOptions& options, int mode);
    ~ShareDialog() = default;

    virtual bool Begin() = 0; // true: the first control gets the focus
    virtual BOOL Handle(UINT message, WPARAM wParam, LPARAM lParam) = 0;

    const std::vector<int>& Modes() const { return m_modes; } // that the user may choose from
    const char16_t* NameOf(int mode) const;
    // Lists what there is now. Blocked candidates are left out, unless the form can show that they are.
    void Offer(int mode, bool withBlocked);
    // False: a chosen window has closed, or the user was asked for an area, and drew none.
    bool Commit(const std::vector<const ShareCandidate*>& chosen);

    const ShareRules& m_rules;
    const ScreenShareOptions& m_options;
    HWND m_dialog = nullptr;
    int m_mode;
    std::vector<ShareCandidate> m_candidates;

private:
    static INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);

    const DialogResource& m_form;
    ShareLists m_lists; // owns the icons
    DialogThread* m_thread = nullptr;
    std::u16string m_site;
    std::vector<int> m_modes;
    ShareChoice m_choice;
};
