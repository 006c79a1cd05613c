#pragma once

#include "rirur/ShareTargets.h"

class ShareRules;

// The programs and windows that the picker offers.

struct ShareWindowEntry {
    std::string title; // UTF-8
    HWND window;
    bool isBlocked = false; // by the lists of programs
    HICON icon = nullptr;
};

struct ShareAppEntry {
    std::string name; // the title of its main window
    HWND mainWindow;
    uint32_t processId;
    std::string moduleName; // its file's, in lower case
    int windowCount = 1;
    bool isBlocked = false;
    HICON icon = nullptr;
};

class ShareLists {
public:
    explicit ShareLists(const ShareRules& rules)
        : m_rules(rules)
    {
    }
    ~ShareLists() { Clear(); }
    ShareLists(const ShareLists&) = delete;
    ShareLists& operator=(const ShareLists&) = delete;

    // Asks for everything anew. Blocked entries are listed only where the picker can show that they are.
    void RefreshShareLists(HWND skipWindow, bool withBlocked);
    void Clear();

    std::vector<ShareWindowEntry> windows; // the lowest first
    std::vector<ShareAppEntry> apps;

private:
    static BOOL CALLBACK OnWindow(HWND window, LPARAM lists);
    void AddShareWindow(HWND window);
    bool IsWindowListable(HWND window, const std::u16string& title, const std::string& moduleName, bool& isDecided);
    ShareAppEntry* FindApp(HWND window, const std::string& title, uint32_t processId, const std::string& moduleName);

    const ShareRules& m_rules;
    HWND m_skipWindow = nullptr;
    bool m_withBlocked = false;
};
