#pragma once

#include "memory/CharString.h"
#include "memory/Collector.h"
#include "memory/TracedPointer.h"
#include "swf/Geometry.h"

#include <cstdint>

class SObject;

// A picture in the HTML of a field. Lengths are pixels of the field.
struct InlineImage : CollectedObject {
    int position = 0; // of the character that stands for it
    CharString source;
    CharString id;
    bool isFile = false; // else the source names a symbol or a class
    bool checkPolicyFile = false;
    bool isRight = false;
    bool isSized = false;          // the tag says both
    int32_t width = 0, height = 0; // 0: not known yet
    int32_t hspace = 0, vspace = 0;

    int32_t top = 0;    // in the layout, device units
    int32_t margin = 0; // of the paragraph, on the picture's side

    bool isMade = false;
    int depth = 0; // of the clip; 0: made by a script object
    TracedPointer<SObject> clip;
    TracedPointer<SObject> mask; // the field's frame
    IntRect maskedFrame;         // as it was then
};
