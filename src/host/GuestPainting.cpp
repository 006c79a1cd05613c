#include "host/GuestPainting.h"

#include "host/LeftOut.h"
#include "host/runtime/AwakeTime.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/MovieLevels.h"
#include "player/movie/ScriptPlayer.h"

#include <algorithm>

ScriptPlayer* GuestPainting::GuestAt(int clip) const
{
    ScriptPlayer* const movie = m_player.clips[clip] ? m_player.clips[clip]->AsMovie() : nullptr;
    const bool isGuest = movie && movie->node && movie->context && movie->contentKind == kContentSwf
        && !SecurityContext::CanAccess(movie->context, m_player.GetRootSecurityContext(), false);
    return isGuest ? movie : nullptr;
}

uint64_t GuestPainting::Begin(LeftOut& guest)
{
    m_startMs = GetAwakeMs();
    m_isSearch = false;
    if (m_heldMs < patienceMs)
        return 0;
    if (m_next < 0)
        m_next = m_player.clipCount;
    m_next = std::min(m_next, m_player.clipCount);
    while (!m_isSearch && m_next-- > 0) {
        if (ScriptPlayer* const movie = GuestAt(m_next)) {
            movie->node->SetDirty(SObject::kChanged);
            guest.Add(*movie->node);
            m_isSearch = true;
        }
    }
    if (!m_isSearch) // nobody's alone
        m_heldMs = 0;
    return m_isSearch ? slowMs : 0;
}

void GuestPainting::End(bool isWhole)
{
    constexpr uint64_t kMostCounted = 16000; // the program may have been stopped meanwhile
    constexpr int kForgiven = 4;             // a part of the time between
    const uint64_t now = GetAwakeMs(), took = now - m_startMs;
    if (m_isSearch) {
        ScriptPlayer* const movie = GuestAt(m_next);
        if (movie)
            movie->node->SetDirty(SObject::kChanged); // it is to be seen again
        if (movie && isWhole) {
            m_found = ~reinterpret_cast<uintptr_t>(movie);
            m_heldMs = 0;
            m_next = -1;
        } else if (took < slowMs) { // the user called for something else
            m_next++;
        }
    } else {
        m_heldMs -= std::min(m_heldMs, (m_startMs - m_endMs) / kForgiven);
        if (took >= slowMs)
            m_heldMs += std::min(took, kMostCounted);
    }
    m_endMs = now;
}

void GuestPainting::EndGuest()
{
    if (!m_found)
        return;
    const uintptr_t found = ~m_found;
    m_found = 0;
    for (int i = 0; i < m_player.clipCount; i++) {
        ScriptPlayer* const movie = GuestAt(i);
        if (reinterpret_cast<uintptr_t>(movie) != found)
            continue;
        if (!m_player.vmHost || !m_player.vmHost->endGuest(movie))
            m_player.movies.EmptyClip(movie);
        return;
    }
}
