#pragma once

#include "memory/CharString.h"
#include "text/ParagraphFormat.h"

#include <cstdint>

class CharacterDef;

// What the definition of an edit text says. All that a bad one leaves out keeps its
// default.
struct EditTextDefinition {
    explicit EditTextDefinition(const CharacterDef& character);

    uint32_t flags = 0; // FieldFlag
    CharacterDef* font = nullptr;
    int32_t height = 0;          // of the font, in twips
    uint32_t color = 0xff000000; // ARGB
    int maxChars = 0;            // 0: any number
    ParagraphFormat paragraph;
    CharString variable;
    CharString text;
};
