#include "player/PagePrinter.h"

#include "player/movie/ScriptThread.h"
#include "player/script/ActionFrame.h"

void ShowFrameForPaper(ScriptThread& clip, int frame)
{
    const ActionEntry* const waiting = clip.lastAction;
    const bool isScriptDue = clip.HasFlag(ScriptThread::kScriptDue);
    clip.GotoFrame(frame);
    for (ActionEntry* entry = clip.lastAction; entry && entry != waiting; entry = entry->previousOfClip)
        entry->isVoid |= entry->isOfFrame;
    clip.SetFlag(ScriptThread::kScriptDue, isScriptDue);
}
