// The cursor as content wants it. What a guest has chosen ends with him: the person would else be left without one.

#include "player/CorePlayer.h"
#include "player/MovieLevels.h"
#include "player/input/PlayerInput.h"
#include "player/movie/ScriptPlayer.h"

static const ScriptThread* GuestOf(const CorePlayer& player, const ScriptThread* clip)
{
    const ScriptThread* const movie = clip ? static_cast<const ScriptThread*>(clip->rootMovie) : nullptr;
    return movie == player.RootMovie() ? nullptr : movie;
}

void PlayerInput::HideCursor(const ScriptThread* clip)
{
    const ScriptThread* const guest = GuestOf(m_player, clip);
    if (!guest || (!cursorHidden && !hidePending)) // else it is hidden for somebody else, too
        m_cursorHider = guest;
    (hideBlock ? hidePending : cursorHidden) = true;
}

void PlayerInput::ChooseCursor(int type, const ScriptThread* clip)
{
    cursorType = type;
    m_cursorChooser = GuestOf(m_player, clip);
}

void PlayerInput::ForgetCursorOf(const ScriptThread* movie)
{
    constexpr int kAsTheStageWants = -1;
    const bool hasHidden = m_cursorHider == movie, hasChosen = m_cursorChooser == movie;
    if (hasHidden)
        m_cursorHider = nullptr;
    if (hasChosen)
        m_cursorChooser = nullptr;
    if (!m_player.movies.sl3Movie || !(hasHidden || hasChosen)) // movies of old content share the mouse
        return;
    if (hasHidden)
        ShowCursor();
    if (hasChosen)
        cursorType = 0;
    m_player.SetCursorKind(kAsTheStageWants);
}
