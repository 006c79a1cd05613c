#include "host/HostServices.h"

#include "host/HostApp.h"
#include "host/WinPlayer.h"

CorePlayer* HostServices::MakePlayer(CoreGlobals& globals, Collector& collector)
{
    return new WinPlayer(globals, collector, 0);
}

void HostServices::DetachPlayer(CorePlayer& player)
{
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
