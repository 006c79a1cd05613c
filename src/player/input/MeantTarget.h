#pragma once

#include "memory/TracedPointer.h"
#include "player/input/GuestPointers.h"
#include "swf/Geometry.h"

class DisplayContext;
class SObject;
class SeenParts;

// Guests draw wherever they like, also over what others show. The topmost thing gets the click, as everywhere, with
// three exceptions where a thing of another site below it waits for the mouse: a pointer gives way, and so does what
// nobody sees, or what has only just come under a resting mouse. What is typed is for the form that one sees. And
// nobody presses what guests' pictures hide, or hid a moment ago.
class MeantTarget {
public:
    explicit MeantTarget(DisplayContext& display)
        : pointers(display)
        , m_display(display)
    {
    }

    // What is meant where a search has found this.
    SObject* Find(SObject* found, IntPoint pixel, int searchKind);
    // A guest's thing that was clicked may lie in a field of another site, which then gets what is typed. Null: none.
    SObject* FindFieldBelow(SObject* found, IntPoint pixel);
    // For what no guest may get unseen: the first that isn't one's, or shows something there.
    SObject* FindSeen(SObject* found, IntPoint pixel);
    // People click what they see now, not what they saw a moment ago.
    void LookAnew() { m_looks.Clear(); }
    void Forget(const SObject& movie); // it goes

    GuestPointers pointers;

private:
    struct Look;

    // People click what they have seen. What a guest lays under the resting mouse is meant a little later, unless it
    // blinks.
    class Rest {
    public:
        bool HasJustCome(IntPoint pixel, bool isCovered); // to be asked at each search there
        bool HasJustGone() const;                         // what one saw: a second click may still be meant for it

    private:
        static constexpr uint64_t kSeenMs = 300;

        IntPoint m_pixel;
        bool m_isCovered = false;
        bool m_isNew = false;    // the cover came while the mouse rested there
        uint64_t m_sinceMs = 0;  // it is covered, or free
        uint64_t m_stayedMs = 0; // when the last cover went that had been seen; 0: none
    };

    bool GivesWay(SObject& upper, SObject& lower, IntPoint pixel);
    bool IsLeftToAim(SObject& thing, SObject& pointer, IntPoint pixel);
    bool IsHidden(SObject& target, IntPoint pixel);
    bool IsInForm(SObject& field, SObject& cover, IntPoint pixel);
    bool IsSeen(SObject& found, IntPoint pixel);
    bool Shows(SObject& thing, IntPoint pixel, bool rightThere);
    const SeenParts& LookAt(SObject& thing, IntPoint& pixel); // which moves to where the thing was then
    Look* FindLook(const SObject& thing, const SObject* field);
    void Keep(Look& look, uint64_t sinceMs);

    DisplayContext& m_display;
    TracedList<Look> m_looks; // that are new enough
    Rest m_rests[2];          // for each kind of search
};

// Besides what DisplayHooks::GetInteractiveFlags names: whether an object of SL3 itself has ever had a listener.
enum HearsFlag : uint32_t { kHearsMouse = 0x200, kHearsKeys = 0x400 };

// A Loader is hit, too, where its movie shows something outside of all clips. Null: the node is no Loader with a movie.
SObject* LoadedContent(const SObject* node);

// What lies at the pixel of guests and above everything else, from top to bottom.
void ListGuestsAt(DisplayContext& display, IntPoint pixel, TracedList<SObject>& out);
