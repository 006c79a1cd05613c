#pragma once

#include "memory/ChainHashTable.h"
#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"

#include <cstddef>

// The settings of the user and of single sites, and the text that keeps them: pairs as
// in a configuration file, the user's own first, then those of each site behind a line
// "[site]". A site that changes moves to the end, so the first ones are those that have
// stayed the same for longest.
class SettingsText {
public:
    static constexpr int kLargest = 1024 * 1024; // of a written text

    SettingsText();
    ~SettingsText() { Clear(); }
    SettingsText(const SettingsText&) = delete;
    SettingsText& operator=(const SettingsText&) = delete;

    // Replaces everything. A damaged text reads as far as it goes.
    void Parse(const char* text, size_t length);
    void Write(CharString& out) const; // without the first sites when it would be too large

    // A null site: the user's own. Null when not set.
    const char* Find(const char* site, const char* name);
    const char* NextSite(const char* site); // null before the first one and behind the last
    // False, and nothing changed, for what the text could not hold.
    bool Set(const char* site, const char* name, const char* value);
    void Clear();

private:
    struct Pair : FixedObject {
        Pair* next = nullptr;
        CharString name;
        CharString value;
    };
    struct Section : FixedObject {
        ~Section();
        Pair* FindPair(const char* name) const;
        void Set(const char* name, const char* value);
        int WrittenSize() const;
        void Write(CharString& out) const;

        Section* next = nullptr;
        Section* previous = nullptr;
        CharString site;
        Pair* pairs = nullptr;
    };

    Section* FindSite(const char* site);
    Section* SiteAtEnd(const char* site);

    Section m_user;
    Section* m_sites = nullptr;
    Section* m_lastSite = nullptr;
    ChainHashTable m_byName; // the sections of sites
};
