#include "config/CoreGlobals.h"

#include "memory/Collector.h"
#include "player/CorePlayer.h"

CoreGlobals::CoreGlobals(GlobalServices& services)
    : services(services)
{
}

void CoreGlobals::DestroyPlayer(CorePlayer* player)
{
    Collector* collector = player->collector;
    player->Shutdown();
    services.DetachPlayer(*player);
    collector->CollectNow();
    delete player;
    delete collector;
    Release();
}
