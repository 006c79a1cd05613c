#include "rirur/ShareDialog.h"

#include "platform/kernel/Resources.h"
#include "rirur/AreaSelection.h"
#include "rirur/DialogGeometry.h"
#include "rirur/DialogThread.h"
#include "rirur/ShareRules.h"

#include "windows.h"

#include <algorithm>

ShareDialog::ShareDialog(
    const DialogResource& form, const ShareRules& rules, const ScreenShareOptions& options, int mode)
    : m_rules(rules)
    , m_options(options)
    , m_mode(mode)
    , m_form(form)
    , m_lists(rules)
{
    for (const int each : { kShareDesktop, kShareApplications, kShareWindows }) {
        if (IsModeOffered(options, each))
            m_modes.push_back(each);
    }
    for (const int next : { kShareDesktop, kShareWindows, kShareApplications }) {
        if (!IsModeOffered(options, m_mode))
            m_mode = next;
    }
}

ShareChoice ShareDialog::Run(HWND owner, const std::u16string& site, DialogThread& thread)
{
    if (m_modes.empty())
        return {};
    m_thread = &thread;
    m_site = site;
    const INT_PTR answer
        = DialogBoxIndirectParamW(GetModuleHandleW(nullptr), &m_form, owner, Procedure, reinterpret_cast<LPARAM>(this));
    m_choice.isShared = answer == IDOK && !m_choice.selection.IsEmpty();
    return m_choice;
}

INT_PTR CALLBACK ShareDialog::Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        ShareDialog* const self = reinterpret_cast<ShareDialog*>(lParam);
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        self->m_dialog = dialog;
        FitStaticTextHeight(dialog, kAsker, (u"Asked by: " + self->m_site).c_str(), {});
        const HWND box = GetDlgItem(dialog, kFullScreenBox);
        ShowWindow(box, self->m_options.allowParticipantViewSelection ? SW_SHOW : SW_HIDE);
        SendMessageW(box, BM_SETCHECK, self->m_options.changeParticipantView ? BST_CHECKED : BST_UNCHECKED, 0);
        const bool isFirst = self->Begin();
        self->m_thread->Opened(dialog);
        return isFirst;
    }
    ShareDialog* const self = reinterpret_cast<ShareDialog*>(GetWindowLongPtrW(dialog, DWLP_USER));
    if (self && message == WM_COMMAND && LOWORD(wParam) == IDCANCEL) {
        EndDialog(dialog, IDCANCEL);
        return TRUE;
    }
    return self && self->Handle(message, wParam, lParam);
}

const char16_t* ShareDialog::NameOf(int mode) const
{
    return mode == kShareApplications    ? u"&Applications"
        : mode == kShareWindows          ? u"&Windows"
        : m_options.secureDesktopSharing ? u"Secure Desktop Sharing"
                                         : u"&Desktop";
}

void ShareDialog::Offer(int mode, bool withBlocked)
{
    m_mode = mode;
    m_candidates.clear();
    if (mode == kShareDesktop) {
        for (const ShareMonitor& monitor : ListMonitors())
            m_candidates.push_back({ .title = monitor.name, .monitor = monitor.handle, .part = monitor.rect });
        return;
    }
    m_lists.RefreshShareLists(m_dialog, withBlocked);
    if (mode == kShareApplications) {
        for (const ShareAppEntry& app : m_lists.apps)
            m_candidates.push_back({ .title = app.name + " (" + app.moduleName + ")",
                .program = app.moduleName,
                .window = app.mainWindow,
                .icon = app.icon,
                .windowCount = app.windowCount,
                .isBlocked = app.isBlocked });
        return;
    }
    for (const ShareWindowEntry& window : m_lists.windows)
        m_candidates.push_back(
            { .title = window.title, .window = window.window, .icon = window.icon, .isBlocked = window.isBlocked });
}

bool ShareDialog::Commit(const std::vector<const ShareCandidate*>& chosen)
{
    const auto hasClosed = [](const ShareCandidate* each) { return each->window && !IsWindow(each->window); };
    if (std::ranges::any_of(chosen, hasClosed))
        return false;
    ShareSelection selection;
    selection.mode = m_mode;
    for (const ShareCandidate* const each : chosen) {
        if (m_mode == kShareWindows) {
            selection.windows.push_back(each->window);
        } else if (m_mode == kShareApplications) {
            selection.applications.push_back(each->program);
        } else if (each->monitor) {
            selection.monitor = each->monitor;
        } else {
            const std::optional<RECT> area = SelectAreaBehind(m_dialog);
            if (!area)
                return false;
            selection.mode = kShareArea;
            selection.SetArea(*area);
        }
    }
    m_rules.Guard(selection, m_options.secureDesktopSharing);
    m_choice.selection = std::move(selection);
    m_choice.changeParticipantView
        = SendMessageW(GetDlgItem(m_dialog, kFullScreenBox), BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED);
    return true;
}
