#pragma once

// A part of what an input method composes, in characters of the composition.
struct CompositionClause {
    int start;
    int end;
    bool isSelected; // what the keys change now
    bool isConverted;
};
