#pragma once

#include "net/SecurityContext.h"

// By what tables that have a limit tell sites (SiteShares.h). Null: the content may access the opened movie, and counts
// as its site. What a guest brings counts as that guest, which could otherwise take a share for each name of its own,
// or that of the opened movie. A domain stays as long as its player.
inline const SecurityDomain* GuestSiteOf(const SecurityContext* content)
{
    if (!content || content->bringer)
        return content ? +content->bringer : nullptr;
    return content->OwnsStage() ? nullptr : +content->domain;
}
