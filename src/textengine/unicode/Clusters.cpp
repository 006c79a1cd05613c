#include "textengine/unicode/Clusters.h"

#include "textengine/unicode/Characters.h"

static bool IsVirama(int graphemeClass)
{
    return graphemeClass == kGraphemeVirama || graphemeClass == kGraphemeBalineseVirama;
}

static bool IsExtending(int graphemeClass)
{
    return graphemeClass == kGraphemeExtend || graphemeClass == kGraphemeSpacingMark;
}

bool tle_cluster_rules::BreaksBefore(int32_t code)
{
    constexpr int32_t kJoiner = 0x200d;

    const CharacterRecord& character = tle_character(code);
    const int next = character.graphemeClass;
    const bool isPicture = character.flags & kCharacterPicture;
    const bool breaks = Decide(next, character.script, isPicture);
    if (IsVirama(next))
        m_viramaScript = character.script;
    if (isPicture)
        m_picture = kShown;
    else if (m_picture != kShown || !IsExtending(next))
        m_picture = kNone;
    else if (code == kJoiner)
        m_picture = kJoining;
    m_isHalfFlag = next == kGraphemeFlagLetter && !m_isHalfFlag;
    if (!(IsExtending(next) && IsVirama(m_previous))) // the virama still joins what comes then
        m_previous = next;
    return breaks;
}

bool tle_cluster_rules::Decide(int next, int script, bool isPicture) const
{
    const int previous = m_previous;
    if (previous == kGraphemeCR)
        return next != kGraphemeLF;
    if (previous == kGraphemeLF || previous == kGraphemeControl || previous == kNothing)
        return true;
    if (next == kGraphemeCR || next == kGraphemeLF || next == kGraphemeControl)
        return true;
    if (previous == kGraphemeL
        && (next == kGraphemeL || next == kGraphemeV || next == kGraphemeLV || next == kGraphemeLVT))
        return false;
    if ((previous == kGraphemeLV || previous == kGraphemeV) && (next == kGraphemeV || next == kGraphemeT))
        return false;
    if ((previous == kGraphemeLVT || previous == kGraphemeT) && next == kGraphemeT)
        return false;
    if (IsExtending(next) || IsVirama(next) || previous == kGraphemePrepend)
        return false;
    if (isPicture && m_picture == kJoining)
        return false;
    if (next == kGraphemeFlagLetter && m_isHalfFlag)
        return false;
    if (IsVirama(previous))
        return next != kGraphemeConsonant || script != m_viramaScript;
    return true;
}

bool tle_cluster_starts_anew(int32_t code)
{
    const int graphemeClass = tle_grapheme_class(code);
    return !IsExtending(graphemeClass) && graphemeClass != kGraphemeFlagLetter;
}

bool tle_cluster_extends(int32_t code)
{
    return IsExtending(tle_grapheme_class(code));
}
