#pragma once

#include "memory/TracedPointer.h"
#include "swf/Geometry.h"
#include "text/InlineImage.h"

#include <cstdint>

class RichEdit;
class SObject;
struct EditLine;

// The pictures in a field's HTML. Each is a clip below the field's node, beside the text that
// flows around it; a character of the text stands for it.
class FieldImages {
public:
    explicit FieldImages(RichEdit& field)
        : m_field(field)
    {
    }

    bool IsEmpty() const { return m_images.Count() == 0; }

    // ---- In the text

    // Behind all of it; Reflow comes later. The tag is how the picture is written again.
    void Add(InlineImage* image, const char* tag);
    void Drop(int start, int end);
    void Shift(int start, int change); // those from there on

    // ---- In the layout, which asks for one line after the other

    void BeginLayout();
    void Place(int end, int64_t top);           // those whose characters come before the end, and have no place yet
    void MakeRoom(EditLine& line, int64_t top); // says what they take of it
    IntRect GetExtent() const;                  // twips
    const InlineImage* GetAt(IntPoint point);   // of the layout; null: none

    // ---- On the stage

    // Clips are made, moved and removed once the text is at rest, since that runs scripts. These
    // may change the text, or take the field away.
    void Settle();
    bool NeedSettling() const { return m_haveMoved; }
    void OnLoaded(SObject* clip, int width, int height); // pixels; 0: as large as the clip

private:
    int32_t BottomOf(const InlineImage& image) const;
    double Scale() const;
    bool IsFieldInUse() const; // else a script has taken it away
    bool MayMakeClip();
    void MakeClip(InlineImage& image);
    void Fetch(const InlineImage& image);
    void Fit(InlineImage& image, double width, double height);
    void Mask(InlineImage& image);
    void Put(InlineImage& image);

    RichEdit& m_field;
    TracedList<InlineImage> m_images; // in the order of the text
    TracedList<SObject> m_leaving;    // clips whose tags are gone
    int m_placed = 0;                 // the first of them, by the layout under way
    int m_passed = 0;                 // of these, the first that lie above the line
    int32_t m_ends[2] = {};           // where the next picture may stand, left and right
    int m_within = 0;                 // that texts within the pictures have made
    bool m_haveMoved = false;
    bool m_isSettling = false;
};
