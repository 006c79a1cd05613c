#pragma once

#include <string>
#include <string_view>
#include <vector>

// A locale by its name, as "zh_Hant-TW@collation=stroke", taken apart. What the name doesn't
// say, the script or the region, follows from what it says.
class LocaleIdRecord {
public:
    LocaleIdRecord()
        : LocaleIdRecord("i-default")
    {
    }
    explicit LocaleIdRecord(std::string_view name);

    const std::string& Name() const { return m_name; }
    std::string_view Language() const { return Part(m_language); }
    std::string_view Variants() const { return Part(m_variants); }
    // With the status "fallback" when it was not in the name.
    std::string_view Script(int& status) const { return Either(m_script, m_likelyScript, status); }
    std::string_view Region(int& status) const { return Either(m_region, m_likelyRegion, status); }
    const std::string& LikelyRegion() const { return m_likelyRegion; }
    bool IsDefault() const { return m_name == "i-default"; }

    struct Keyword {
        std::string key; // in small letters
        std::string value;
        bool hasValue;
    };
    const std::vector<Keyword>& Keywords() const { return m_keywords; }
    std::string_view Value(std::string_view key, int& status) const; // exactly so written

    enum Direction : int { kLeftToRight = 1, kRightToLeft = 2, kTopToBottom = 4 };
    Direction TextDirection() const;

    // What the system calls it, for those of its list; empty: the user's.
    std::u16string systemName;
    const char16_t* SystemName() const { return systemName.empty() ? nullptr : systemName.c_str(); }

private:
    struct Span {
        size_t start = 0;
        size_t length = 0;
    };

    struct Token;

    Token Next(size_t position);
    void Parse();
    void Derive();
    std::string_view Part(Span span) const { return std::string_view(m_name).substr(span.start, span.length); }
    std::string_view Either(Span span, const std::string& likely, int& status) const;

    std::string m_name;
    Span m_language, m_script, m_region, m_variants;
    std::vector<Keyword> m_keywords;
    std::string m_likelyScript;
    std::string m_likelyRegion;
};
