#include "config/CoreGlobals.h"

#include "memory/Collector.h"
#include "memory/PlayerEntryGuard.h"
#include "player/CorePlayer.h"

CoreGlobals::CoreGlobals(GlobalServices& services)
    : services(services)
{
}

void CoreGlobals::DestroyPlayer(CorePlayer* player)
{
    Collector* collector = player->collector;
    {
        CollectorEntryScope scope(collector);
        player->Shutdown();
        services.DetachPlayer(*player);
        collector->CollectNow(); // destructors of what it dropped may ask it
    }
    delete player;
    delete collector;
    Release();
}
