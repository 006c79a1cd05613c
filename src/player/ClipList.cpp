#include "player/ClipList.h"

#include "memory/EntryMarks.h"
#include "memory/GrowArray.h"
#include "player/movie/ScriptThread.h"

ClipList::~ClipList()
{
    RemoveEntryMarks(this, sizeof *this);
    FixedFree(clips);
}

void ClipList::AddClip(ScriptThread* clip)
{
    if (!clips)
        AddEntryMarks(m_walks);
    GrowArray(clips, clipCount, m_capacity, clipCount + 1, 64);
    clip->clipIndex = clipCount;
    clips[clipCount++] = clip;
}

void ClipList::ForgetClip(const ScriptThread* clip)
{
    const int index = clip->clipIndex;
    if (index >= 0 && index < clipCount && clips[index] == clip)
        clips[index] = nullptr;
}

void ClipList::CompactClips()
{
    if (m_walks > 0)
        return;
    int kept = 0;
    for (int i = 0; i < clipCount; i++) {
        ScriptThread* clip = clips[i];
        if (!clip)
            continue;
        clip->clipIndex = kept;
        clips[kept++] = clip;
    }
    clipCount = kept;
}
