#pragma once

#include "windef.h"

struct CaptionTexts {
    LANGID language;
    const char16_t* stop; // on the button
    const char16_t* start;
    const char16_t* pause; // in the menu
    const char16_t* resume;
    const char16_t* chooseWindow;
    const char16_t* stopWindow;
    const char16_t* shareWindow;
    const char16_t* stopAll;
    const char16_t* help;
};

// In the language, else in another form of it, else in English.
const CaptionTexts& TextsOf(LANGID language);
// Those need a larger font.
bool HasAsianTexts(LANGID language);
