// The cursor as content wants it. What a guest has asked for ends with that guest: otherwise the person would be left
// without a cursor.

#include "player/CorePlayer.h"
#include "player/MovieLevels.h"
#include "player/MovieWishes.h"
#include "player/input/PlayerInput.h"
#include "player/movie/ScriptPlayer.h"

void PlayerInput::HideCursor(const ScriptThread* clip)
{
    ScriptThread* const movie = clip ? static_cast<ScriptThread*>(clip->rootMovie) : m_player.RootMovie();
    if (movie && m_cursorHiders.Find(movie) < 0)
        m_cursorHiders.Add(m_player.collector, movie);
    (hideBlock ? hidePending : cursorHidden) = true;
}

void PlayerInput::ShowCursor()
{
    m_cursorHiders.Clear();
    cursorHidden = hidePending = false;
}

void PlayerInput::ChooseCursor(int type, const ScriptThread* clip)
{
    const ScriptThread* const movie = clip ? static_cast<const ScriptThread*>(clip->rootMovie) : nullptr;
    m_player.wishes.cursorType = type;
    m_cursorChooser = movie == m_player.RootMovie() ? nullptr : movie;
}

void PlayerInput::ForgetCursorOf(const ScriptThread* movie)
{
    constexpr int kAsTheStageWants = -1;
    const bool hasHidden = m_cursorHiders.Remove(movie), hasChosen = m_cursorChooser == movie;
    if (hasChosen)
        m_cursorChooser = nullptr;
    if (!m_player.movies.sl3Movie || !(hasHidden || hasChosen)) // movies of old content share the mouse
        return;
    if (hasHidden && m_cursorHiders.Count() == 0)
        ShowCursor();
    if (hasChosen)
        m_player.wishes.cursorType = 0;
    m_player.SetCursorKind(kAsTheStageWants);
}
