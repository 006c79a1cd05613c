#pragma once

#include "memory/CharString.h"
#include "memory/PlainArray.h"

#include <cstdint>

// A long text often gets a little more HTML ("htmlText += row"), so a field remembers what it
// has written and read. Only what differs is written and read again.

// The field's HTML as it was written last.
struct WrittenHtml {
    struct Paragraph {
        int32_t start; // in the field
        int32_t html;  // in the HTML
        bool isInTextFormat;
    };

    PlainArray<char> html;
    PlainArray<Paragraph> paragraphs;
    int length = 0;    // of the field's text then
    int unchanged = 0; // so many characters are as they were, with their formats
};

// The HTML that was read last.
struct ReadHtml {
    // A place where no tag is open, and the formats there.
    struct Place {
        int32_t html;
        int32_t text;
        uint32_t charFormat;
        uint32_t paraFormat;
        uint32_t paragraphEnd;
    };

    bool isShown = false; // the field is as it made it
    CharString html;
    PlainArray<Place> places; // first its beginning
    int formats = 0;          // that the field had when it read the whole
    bool isMultiline = false;
    bool condensesWhite = false;
};
