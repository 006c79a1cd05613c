#include "rirur/SharePicker.h"

#include "rirur/AddInSettings.h"
#include "rirur/PickerDialog.h"
#include "rirur/ScreenShareChooser.h"

#include "ScreenChanges.h"
#include "windows.h"

#include <utility>

static constexpr int kPickerThread = 125;

SharePicker::SharePicker(const ShareRules& rules)
    : m_rules(rules)
    , m_thread(kPickerThread)
{
}

// While it ends, the dialog sends messages to its owner, which is of this thread.
SharePicker::~SharePicker()
{
    constexpr int kPatienceMs = 5000;
    for (int i = 0; m_thread.IsRunning() && !m_isDone && i < kPatienceMs; i++) {
        Close();
        MSG message;
        PeekMessageW(&message, nullptr, 0, 0, PM_NOREMOVE);
        Sleep(1);
    }
}

void SharePicker::Open(HWND owner, const ScreenShareOptions& options, int mode, std::u16string guest)
{
    constexpr uint32_t kEndingMs = 2000;
    m_isAsked = true;
    if (m_thread.IsRunning() && !(m_isDone && m_thread.StopAndWait(kEndingMs)))
        return;
    m_owner = owner;
    m_options = options;
    m_mode = mode;
    m_guest = std::move(guest);
    m_choice = {};
    m_isDone = false;
    m_thread.Start([](void* self) { static_cast<SharePicker*>(self)->Run(); }, this);
    if (!m_thread.IsRunning())
        m_isDone = true;
}

bool IsModeOffered(const ScreenShareOptions& options, int mode)
{
    const uint32_t type = mode == kShareWindows ? ScreenShareOptions::kWindows
        : mode == kShareApplications            ? ScreenShareOptions::kApplications
                                                : ScreenShareOptions::kDesktop;
    return !(options.disabledCaptureTypes & type)
        && (mode == kShareDesktop || (!options.simplifiedSharing && HasWindowPictures()));
}

void SharePicker::Run()
{
    if (IsDwmPickerActive())
        m_choice = ScreenShareChooser(m_rules, m_options, m_mode).Run(m_owner, m_guest, m_dialog);
    else
        m_choice = PickerDialog(m_rules, m_options, m_mode).Run(m_owner, m_guest, m_dialog);
    m_isDone = true;
}

// The dialog's own thread takes it apart.
void SharePicker::Close()
{
    if (const HWND dialog = m_dialog)
        PostMessageW(dialog, WM_COMMAND, IDCANCEL, 0);
}

bool SharePicker::TakeChoice(ShareChoice& choice)
{
    if (!m_isAsked || !m_isDone)
        return false;
    m_isAsked = false;
    choice = m_choice;
    return true;
}
