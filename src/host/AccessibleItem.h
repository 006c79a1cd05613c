#pragma once

#include "display/SObject.h"
#include "host/AccessibleStage.h"

#include <vector>

// An element of a scripted object has the number of the object and its own.
constexpr int kElementBits = 20;

// A node that readers hear of, while the stage is worked out.
struct AccessibleStage::Item {
    SObject* node;
    AccessibleFacts facts;  // places in pixels of the stage, as scripts tell them
    bool isPicture = false; // without a text of its own
    bool isLabel = false;   // may become the name of something else
    bool wantsLabel = false;
    bool isScripted = false;
    std::vector<AccessibleFacts> elements; // of a scripted object
    int64_t focusedElement = 0;
};

// Of a field's text. Readers count characters, fields UTF-16 units.
int CharactersBefore(const RichEdit& field, int units);
std::vector<int> FindLines(const RichEdit& field); // where those begin that are seen
