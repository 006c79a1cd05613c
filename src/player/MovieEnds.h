#pragma once

#include "memory/TracedPointer.h"

class CorePlayer;
class SObject;
class ScriptPlayer;
class ScriptThread;

// How movies end, and with them what they have begun: sounds, loads, connections, timers, listeners. Each of these
// belongs to the movie that asked for it, also where a function of another movie has made it.
//
// When: a movie of SL1 or SL2 ends once it has left its place and its unload handlers have run. One of SL3 ends when
// another movie takes its level or clip, when its Loader stops it, or with the player. When the Loader only lets go of
// it, it goes on like any clip that was removed, but without cameras and microphones. If it may not access the content
// around it, it ends then, too: it could go on listening to the user.
//
// In which order: all that have left end together, before the next script begins.
// 1. Their timelines stop, and scripts that wait there are dropped.
// 2. Listeners of SL1 and SL2 hear no more keys and clicks.
// 3. One movie after the other loses its sounds, libraries, loads and timers, and one of SL3 what it listens to of
//    others. While code of its own still runs, which may begin something new, it waits for a later turn.
// 4. Connections send what waits, and close; what the movies have stored is written.
//
// What lives on: objects, functions and classes that others use. Such objects of SL3 still hear clicks, but no frames.
// What they begin from now on belongs to the movie that uses them.
class MovieEnds {
public:
    explicit MovieEnds(CorePlayer& player)
        : m_player(player)
    {
    }

    void StopSubtree(SObject* root); // all movies that are there end
    void LeaveLoader(SObject* content);
    // Nothing of a movie will run any more: it ends with the next EndLeaving.
    void Leave(ScriptPlayer& movie);
    void EndLeaving();
    bool IsAnyLeaving() const { return m_leaving.Count() > 0; }
    // The movie stays as it is seen, and nothing of it runs any more, nor of what it has loaded.
    void EndScripts(ScriptPlayer& failed);

    // For what other folders keep of movies.
    void AddUnloadService(void (*run)(CorePlayer& player, ScriptThread* movie));
    void RunUnloadServices(ScriptThread* movie); // null: all that end together have ended, or the player ends

private:
    void StopLeaving();
    void DropListenersOfLeaving();
    void ReleaseMovie(ScriptPlayer& movie);

    CorePlayer& m_player;
    void (*m_unloadServices[8])(CorePlayer& player, ScriptThread* movie) = {};
    int m_unloadServiceCount = 0;
    TracedList<ScriptPlayer> m_leaving;
    bool m_isEnding = false; // what belongs to them
};
