#pragma once

#include "HarmlessBases.h"
#include "textengine/layout/Buffer.h"
#include "textengine/layout/Justifier.h"

HARMLESS_BASES_BEGIN

constexpr int32_t kUnlimitedWidth = INT32_MAX;

struct tle_tab_stop {
    enum Kind { kStart = 1, kCentre = 2, kDecimal = 3, kEnd = 4 };

    int32_t position = 0; // from the line's start
    Kind kind = kStart;
    const void* token = nullptr; // the host's, of decimal ones
};

// What a line asks of the text's owner. The base knows no tabs and never hyphenates.
class tle_line_host {
public:
    virtual ~tle_line_host() = default;

    virtual bool HasTabs() { return false; }
    virtual bool FindTab(int32_t width, tle_tab_stop& out) { return false; } // the next one behind a width
    virtual bool AdvancesTabs() { return false; }                            // one without room still takes a pixel
    virtual bool IsDecimal(int textIndex, const void* token) { return false; }

    // Where a word may be parted, as text indexes between the two; -1: nowhere.
    virtual int NextHyphen(int after, int end) { return -1; }
    // The same text with a hyphen there, shaped; null: it failed. The caller frees it.
    virtual tle_buffer* Hyphenate(tle_status* status, int start, int hyphen, int end) { return nullptr; }
};

struct tle_line {
    int contentEnd = 0; // what may hang past the width comes behind it
    int end = 0;        // the line's start: nothing fits
    int32_t naturalWidth = 0;
    int32_t width = 0;
    bool hasTabs = false;
    bool isHyphenated = false; // the paragraph has changed: make later lines anew
};

// Decides where a line of a shaped paragraph ends, and gives its spaces their widths.
// Answers the paragraph's new end. fit: something is taken even when nothing fits. host may
// be null.
int tle_create_line(tle_buffer* buffer, int start, int end, int32_t width, bool fit, tle_justifier* justifier,
    tle_line_host* host, tle_line& out);

HARMLESS_BASES_END
