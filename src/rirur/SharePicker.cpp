#include "rirur/SharePicker.h"

#include "rirur/AddInSettings.h"
#include "rirur/PickerDialog.h"
#include "rirur/ScreenShareChooser.h"
#include "rirur/ShareRules.h"

#include "ScreenChanges.h"
#include "windows.h"

#include <utility>

static constexpr int kPickerThread = 125;

SharePicker::SharePicker(const ShareRules& rules)
    : m_rules(rules)
    , m_thread(kPickerThread)
{
}

void SharePicker::Open(HWND owner, const ScreenShareOptions& options, int mode, std::u16string site, bool isGuest)
{
    m_isAsked = true;
    if (m_thread.IsOpen())
        return;
    m_choice = {};
    if (!KnowsAllWindows() && !isGuest && IsModeOffered(options, kShareDesktop)) {
        ShareSelection desktop { .mode = kShareDesktop, .monitor = MonitorFromWindow(owner, MONITOR_DEFAULTTOPRIMARY) };
        m_rules.Guard(desktop, options.secureDesktopSharing);
        if (desktop.IsWholePicture()) { // the desktop itself asks what to show
            m_choice = { true, std::move(desktop), options.changeParticipantView };
            return;
        }
    }
    m_thread.Start([=, this, site = std::move(site)] {
        m_choice = IsDwmPickerActive() ? ScreenShareChooser(m_rules, options, mode).Run(owner, site, m_thread)
                                       : PickerDialog(m_rules, options, mode).Run(owner, site, m_thread);
    });
}

bool IsModeOffered(const ScreenShareOptions& options, int mode)
{
    const uint32_t type = mode == kShareWindows ? ScreenShareOptions::kWindows
        : mode == kShareApplications            ? ScreenShareOptions::kApplications
                                                : ScreenShareOptions::kDesktop;
    return !(options.disabledCaptureTypes & type)
        && (mode == kShareDesktop || (!options.simplifiedSharing && HasWindowPictures()));
}

bool SharePicker::TakeChoice(ShareChoice& choice)
{
    if (!m_isAsked || m_thread.IsOpen())
        return false;
    m_isAsked = false;
    choice = m_choice;
    return true;
}
