#pragma once

#include "net/SecurityContext.h"

// By what tables that have a limit tell sites (SiteShares.h). Null: the content may access the opened movie, and counts
// as its site. A domain stays as long as its player.
inline const SecurityDomain* GuestSiteOf(const SecurityContext* content)
{
    if (!content || content->OwnsStage())
        return nullptr;
    return content->domain;
}
