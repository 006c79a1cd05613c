#pragma once

#include "rirur/FlatTabs.h"
#include "rirur/ShareLists.h"
#include "rirur/SharePicker.h"
#include "rirur/Thumbnail.h"

#include <atomic>
#include <memory>

// The picker with live pictures: a tab for each kind, and a box to tick under each picture.
// Belongs to the thread that runs it.
class ScreenShareChooser {
public:
    ScreenShareChooser(const ShareRules& rules, const ScreenShareOptions& options, int mode);

    // dialog: its window while it is open
    ShareChoice Run(HWND owner, std::atomic<HWND>& dialog);

private:
    struct Item {
        std::unique_ptr<Thumbnail> picture;
        int32_t target = 0; // kNoTarget: a part of the desktop, drawn by the user
        std::string program;
        HICON icon = nullptr;
        int count = 1; // of windows
        bool isBlocked = false;
        HWND button = nullptr;
        RECT cell {}; // empty while it is scrolled away
    };

    static INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    BOOL Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void Begin(HWND dialog);
    void Rebuild();
    void Add(Item item, const std::string& title, HWND window, const RECT& part);
    void Scroll(int rows);
    void Place();
    void RefreshNext();
    void Paint();
    void Click(POINT point);
    bool IsTicked(const Item& item) const;
    void TellTicked();
    bool Commit(); // false: the user drew no area

    const ShareRules& m_rules;
    const ScreenShareOptions& m_options;
    ShareLists m_lists;
    std::atomic<HWND>* m_openDialog = nullptr;
    HWND m_dialog = nullptr;
    std::unique_ptr<CustomFlatTabCtrl> m_tabs;
    std::vector<int> m_modes; // of the tabs
    int m_mode;
    std::vector<Item> m_items;
    RECT m_area {}; // of all cells
    int m_columns = 1;
    int m_visibleRows = 1;
    int m_firstRow = 0;
    size_t m_nextPicture = 0;
    ShareChoice m_choice;
};
