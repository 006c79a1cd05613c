#pragma once

// The script and the region that go with most languages, and where others do.

struct LikelySubtags {
    const char* language;
    const char* script;
    const char* region;
};

// Null for languages that are not known.
const LikelySubtags* FindLikelySubtags(const char* language);
// "zh_TW" is written in Hant, "zh_Hant" in TW; empty where it is as usual.
const char* FindScriptOfRegion(const char* languageAndRegion);
const char* FindRegionOfScript(const char* languageAndScript);
