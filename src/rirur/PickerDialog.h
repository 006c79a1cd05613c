#pragma once

#include "rirur/ShareLists.h"
#include "rirur/SharePicker.h"

#include "commctrl.h"

#include <atomic>

// The dialog of the picker: the desktop, windows or programs, with a box to tick for each.
// Belongs to the thread that runs it.
class PickerDialog {
public:
    PickerDialog(const ShareRules& rules, const ScreenShareOptions& options, int mode);
    ~PickerDialog();

    // dialog: its window while it is open
    ShareChoice Run(HWND owner, std::atomic<HWND>& dialog);

private:
    static INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam);
    void Begin(HWND dialog);
    void HideRefusedModes();
    void ShowCandidates(int mode);
    void AddRow(const std::string& text, int image);
    void FillIcons();
    void OnTick(int row);
    bool IsTicked(int row) const;
    void SetTicked(int row, bool isTicked);
    int RowCount() const;
    void ChooseArea();
    void Commit();

    const ShareRules& m_rules;
    const ScreenShareOptions& m_options;
    ShareLists m_lists;
    std::atomic<HWND>* m_openDialog = nullptr;
    HWND m_dialog = nullptr;
    HWND m_list = nullptr;
    HIMAGELIST m_icons = nullptr;
    int m_mode;
    bool m_isChanging = false; // the ticks, by itself
    ShareChoice m_choice;
};
