#pragma once

#include "slvm1/ScriptedPlayer.h"
#include "tools/scriptc/TestScript.h"

#include <map>
#include <memory>

// A movie written as one text: its scripts, and between them, behind "//@", what an author
// draws and places. Behind the last frame stands what the user does with it.
//
//   //@ symbol ball            a square of 40 pixels with the code that follows
//   //@ frame two              its next frame, with a label
//   //@ main                   back to the movie's own timeline
//   //@ place ball 100 50 b    an instance; scale in percent and rotation may follow
//   //@ on release             what the next one does then, as old movies say it
//   //@ place button 0 0 go    "button" and "field" are there without being defined
//   //@ click 120 60           also: move, down, up, key CODE, frames COUNT, collect
class ScriptScene {
public:
    ScriptScene(const std::string& text, int swfVersion);

    void Play(ScriptedPlayer& player); // in a window as large as the movie

private:
    void EndHandler();
    void EndFrame();
    void EndSymbol();
    void Place(std::istream& words);

    MovieMaker m_movie;
    std::unique_ptr<TimelineMaker> m_symbol; // that is being drawn
    std::string m_symbolName;
    std::map<std::string, int> m_ids;
    std::string m_code;      // of the frame, or of the handler
    std::string m_outerCode; // of the main timeline, while a symbol is drawn
    std::string m_frameCode; // while a handler is written
    std::string m_event;     // whose handler is being written
    std::vector<std::pair<std::string, ActionMaker>> m_handlers;
    int m_depth = 1;
    std::vector<std::string> m_steps;
};
