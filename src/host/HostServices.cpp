#include "host/HostServices.h"

#include "config/NativeSettingsDialogs.h"
#include "config/SettingsManager.h"
#include "host/HostApp.h"
#include "host/WinPlayer.h"
#include "slvm1/SlvmOne.h"

// A panel may still be open on its thread when the player has gone.
static NativeSettingsDialogs& SettingsPanels()
{
    static NativeSettingsDialogs s_panels;
    return s_panels;
}

void HostServices::SetDialogOwner(HWND window)
{
    SettingsPanels().SetOwner(window);
}

CorePlayer* HostServices::MakePlayer(CoreGlobals& globals, Collector& collector)
{
    return new WinPlayer(globals, collector, 0);
}

void HostServices::AttachPlayer(CorePlayer& player)
{
    player.settings->dialogs = &SettingsPanels();
    SlvmOne::Attach(player);
}

void HostServices::DetachPlayer(CorePlayer& player)
{
    SlvmOne::Detach(player);
    HostApp* app = HostApp::Current();
    if (app && app->Player() == &player)
        app->ForgetPlayer();
}

void HostServices::ReportError(int code)
{
    if (HostApp* app = HostApp::Current())
        app->ReportError(code);
}

void HostServices::ReportProgress(int value)
{
    if (HostApp* app = HostApp::Current())
        app->ReportProgress(value);
}
