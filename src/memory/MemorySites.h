#pragma once

// Whose memory it is. A guest that wants more than half of it is refused, as if memory were exhausted, and when little
// is left, so is the one that has most, while all others still find some. What are counted are pages: each belongs to
// the site for which it was taken, which costs nothing for the many objects that find room in one.
//
// A site is any address below 4 GB that tells sites apart. Null: the opened movie's, or nobody's in particular.

using MemorySite = const void*;

// The site whose script runs on this thread. False: none runs. Asked for every page, so it answers fast.
extern bool (*findSiteOfScript)(MemorySite& site);

// Nearly all is in use: the opened movie's site still finds room, and so do guests that have little. This site holds
// most, and should give something back. Null: there is room, or no guest has enough to make any.
MemorySite FindMemoryGiver();
// Whether that is worth asking: since the last call, a site was refused, or has taken of what is left.
bool IsMemoryCrowded();
bool WasRefusedMemory(MemorySite site); // the last request of any guest was from this one, and refused

MemorySite MemorySiteAtWork(); // of the script that runs on this thread, else of the innermost TakeMemoryFor

// What the thread takes while no script runs is for this site, until the scope ends.
class TakeMemoryFor {
public:
    explicit TakeMemoryFor(MemorySite site);
    ~TakeMemoryFor();
    TakeMemoryFor(const TakeMemoryFor&) = delete;
    TakeMemoryFor& operator=(const TakeMemoryFor&) = delete;

    static void EndAll(); // on this thread, after a jump over some of them

private:
    const MemorySite m_outer;
};
