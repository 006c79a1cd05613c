#pragma once

class SObject;

// The focused text field as it was, so that the focus can come back.
struct SavedFocus {
    SObject* node = nullptr;
    int depth = 0;
    int selectionStart = 0;
    int selectionEnd = 0;
    int scroll = 0;
};
