#pragma once

#include "player/ContentRules.h"
#include "player/input/PlayerInput.h"
#include "player/script/ScriptCalls.h"
#include "player/script/ScriptMachine.h"
#include "slvm1/SlvmOne.h"
#include "text/TextServices.h"
#include "tools/testkit/Dice.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

// A player in use, for generated movies: it paints, and the dice click and press
// keys. Scripts that take long are aborted.
class UsedPlayer : public TestPlayer {
public:
    static constexpr int kWidth = 120, kHeight = 90;

    UsedPlayer()
        : TestPlayer(nullptr, nullptr, MakePlayer<Impatient>)
        , m_surfaces(player)
    {
        static TextServices s_text;
        // Time passes whenever the clock is read.
        SetMemoryHooks({ memoryHooks.trace, [] { return uint64_t(clockMs += 20); } });
        SetTraceSink([](const char*) { return true; });
        SlvmOne::Attach(*player);
        player->text = &s_text;
        player->rules.networking = ContentRules::Networking::none; // nothing is fetched
        player->machine.SetScriptStuckTimeout(1000);
        Display().stageWidth = kWidth;
        Display().stageHeight = kHeight;
        Display().RecalcStageLayout(DisplayContext::kLayoutSize);
    }
    ~UsedPlayer()
    {
        SlvmOne::Detach(*player);
        SetTraceSink(nullptr);
    }

    void Use(Dice& dice, int rounds)
    {
        for (int i = 0; i < rounds; i++) {
            RunFrames(1);
            Paint();
            Click({ dice.Below(kWidth), dice.Below(kHeight) }, i & 1);
            if (dice.Chance(30))
                Display().FocusNext(dice.Chance(50));
            if (dice.Chance(20))
                Display().PressFocusedButton();
            if (dice.Chance(30))
                collector->CollectNow();
        }
        Paint();
    }

private:
    struct Impatient : CorePlayer {
        using CorePlayer::CorePlayer;
        bool AskAbortSlowScript() override { return true; }
    };
    struct Window : TestSurfaces {
        using TestSurfaces::TestSurfaces;
        void GetViewRect(IntRect& out) override { out = { 0, kWidth, 0, kHeight }; }
    };

    DisplayContext& Display() { return *player->mainDisplay; }

    void Paint() { Display().DrawPendingInvalid(&m_picture); }

    void Click(IntPoint point, bool down)
    {
        PlayerInput& input = player->input;
        input.mousePosition = point;
        input.mouseButtonDown[0] = down;
        input.DispatchClipEvents(1u << (down ? kEventMouseDown : kEventMouseUp), true);
        player->calls.BroadcastEvent("Mouse", down ? "onMouseDown" : "onMouseUp");
        input.UpdateDrag(point.x, point.y);
        input.UpdateButton(Display().HitTestAtPoint(point, 0), down);
        player->machine.DoActions(false);
        input.DispatchClipEvents(1u << (down ? kEventKeyDown : kEventKeyUp), true);
    }

    Window m_surfaces;
    MemorySurface m_picture { kWidth, kHeight, kSurfaceRgb32 };
};
