// What the user gets while a script runs: player/WindowAnswer.h.

#include "host/WindowAnswers.h"

#include "host/HostApp.h"
#include "host/StageHost.h"
#include "host/WinPlayer.h"
#include "host/runtime/NativePause.h"
#include "memory/PlayerEntryGuard.h"
#include "player/DisplayContext.h"
#include "player/FrameLoop.h"
#include "player/MainThreadQueue.h"
#include "player/WindowAnswer.h"
#include "player/input/ContextMenu.h"
#include "player/script/ScriptCalls.h"
#include "player/script/ScriptMachine.h"
#include "slvm1/MenuItemCallback.h"
#include "vm/InterruptReason.h"
#include "vmglue/ScriptVmHost.h"

#include "WindowCalls.h"

namespace {

// The stage has another size now, and scripts haven't heard of it.
class SizeNews : public MainThreadMessage {
public:
    SizeNews(WinPlayer& player, bool hasLeftFullScreen)
        : m_player(player)
        , m_hasLeftFullScreen(hasLeftFullScreen)
    {
    }
    void Run() override
    {
        m_player.calls.BroadcastEvent("Stage", "onResize", nullptr, 0, false);
        if (m_player.vmHost)
            m_player.vmHost->dispatchResize(m_player.mainDisplay->stageObject);
        if (m_hasLeftFullScreen)
            m_player.Stage().OnFullScreen(false);
    }

private:
    WinPlayer& m_player;
    const bool m_hasLeftFullScreen;
};

class Choice : public MainThreadMessage {
public:
    Choice(WinPlayer& player, const PopupMenuItem& item)
        : m_root(player.collector)
        , m_player(player)
        , m_callback(item.callback)
        , m_owner(player.menu.menuOwner)
        , m_command(item.command)
        , m_linkUrl(player.menu.menuLinkUrl)
        , m_linkTarget(player.menu.menuLinkTarget)
        , m_point(player.menu.menuPoint)
    {
        IncrementCount(m_callback);
    }
    ~Choice() override { DecrementCount(m_callback); }
    void Run() override
    {
        m_player.menu.menuOwner = m_owner; // the menu has forgotten it, or was about something else since
        m_player.menu.menuLinkUrl = m_linkUrl;
        m_player.menu.menuLinkTarget = m_linkTarget;
        m_player.menu.menuPoint = m_point;
        if (m_callback)
            m_callback->Invoke(true);
        else
            m_player.menu.DoMenuCommand(m_command);
        m_player.menu.menuOwner = nullptr;
    }

private:
    const CollectorRoot m_root; // the script goes on, and may drop what follows
    WinPlayer& m_player;
    MenuItemCallback* const m_callback;
    SObject* const m_owner;
    const int m_command;
    const CharString m_linkUrl, m_linkTarget;
    const IntPoint m_point;
};

IntPoint StageSize(const WinPlayer& player)
{
    IntPoint size;
    player.mainDisplay->GetStageSize(size.x, size.y);
    return size;
}

bool TakeRightClick(HWND window, IntPoint& place)
{
    MSG click;
    for (const UINT message : { WM_RBUTTONDOWN, WM_RBUTTONDBLCLK }) {
        if (PeekMessageW(&click, window, message, message, PM_REMOVE)) {
            place = { short(LOWORD(click.lParam)), short(HIWORD(click.lParam)) };
            return true;
        }
    }
    return false;
}

void GiveAnswer(CorePlayer& corePlayer)
{
    auto& player = static_cast<WinPlayer&>(corePlayer);
    StageHost& stage = player.Stage();
    const IntPoint size = StageSize(player);
    const unsigned calls = WaitingWindowCalls();
    const bool leaves = calls & kCallEscape && stage.IsFullScreen();
    if (calls & kCallCommand)
        ServeOpenMenu();
    if (!leaves && !(calls & kCallMenu))
        return;
    player.frames.SuspendPlayback();
    PlayerEntryGuard::Run(&player, [&] { // when memory runs out, the script and its frame still go on
        IntPoint place;
        if (leaves)
            stage.SetFullScreenByUser(false);
        else if (TakeRightClick(player.StageWindow(), place))
            player.menu.ShowContextMenu(place.x, place.y);
    });
    player.frames.ResumePlayback();
    PlayerEntryGuard::Run(&player, [&] {
        const IntPoint newSize = StageSize(player);
        if (leaves || newSize.x != size.x || newSize.y != size.y)
            player.frames.PostToMainThread(new SizeNews(player, leaves));
    });
}

// In the middle of a native, but no sooner than between two instructions.
void GiveAnswerInNative()
{
    constexpr double kUnnoticedMs = 50;
    const HostApp* const app = HostApp::Current();
    WinPlayer* const player = app ? app->Player() : nullptr;
    if (!player)
        return;
    const auto* const host = static_cast<ScriptVmHost*>(player->vmHost);
    const ScriptMachine& machine = player->machine;
    const bool isOldScriptLate
        = machine.drainDepth > 0 && player->frames.Now() - machine.drainStartTime >= kUnnoticedMs;
    if (isOldScriptLate || (host && host->interruptReason == kUserCalls))
        WindowAnswer::Give(*player);
}

} // namespace

void LetWindowAnswer()
{
    WindowAnswer::SetGiver(GiveAnswer);
    NativePause::SetGiver(GiveAnswerInNative);
}

void ChooseLater(WinPlayer& player, const PopupMenuItem& item)
{
    player.frames.PostToMainThread(new Choice(player, item));
}
