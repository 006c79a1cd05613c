// The text of an object, and what is selected of it, in characters.

#include "platform/access/NodeText.h"

#include <algorithm>
#include <atk/atk.h>

namespace {

const char* ValueOf(gpointer object)
{
    const AccessibleFacts* const facts = FactsOf(object);
    return facts ? facts->value.c_str() : "";
}

char* GetText(AtkText* object, int start, int end)
{
    const char* const text = ValueOf(object);
    const int length = int(g_utf8_strlen(text, -1));
    start = std::clamp(start, 0, length);
    end = end < 0 ? length : std::clamp(end, start, length);
    return g_utf8_substring(text, start, end);
}

int CountCharacters(AtkText* object)
{
    return int(g_utf8_strlen(ValueOf(object), -1));
}

gunichar GetCharacter(AtkText* object, int at)
{
    if (at < 0 || at >= CountCharacters(object))
        return 0;
    const char* const text = ValueOf(object);
    return g_utf8_get_char(g_utf8_offset_to_pointer(text, at));
}

int GetCaret(AtkText* object)
{
    const AccessibleFacts* const facts = FactsOf(object);
    return facts ? facts->selectionEnd : 0;
}

int CountSelections(AtkText* object)
{
    const AccessibleFacts* const facts = FactsOf(object);
    return facts && facts->selectionStart != facts->selectionEnd;
}

char* GetSelection(AtkText* object, int, int* start, int* end)
{
    const AccessibleFacts* const facts = FactsOf(object);
    *start = facts ? std::min(facts->selectionStart, facts->selectionEnd) : 0;
    *end = facts ? std::max(facts->selectionStart, facts->selectionEnd) : 0;
    return GetText(object, *start, *end);
}

bool EndsUnit(gunichar character, AtkTextGranularity unit)
{
    switch (unit) {
    case ATK_TEXT_GRANULARITY_CHAR:
        return true;
    case ATK_TEXT_GRANULARITY_WORD:
        return g_unichar_isspace(character);
    case ATK_TEXT_GRANULARITY_SENTENCE:
        return character == '.' || character == '!' || character == '?' || character == '\n';
    default:
        return character == '\n';
    }
}

char* GetStringAt(AtkText* object, int at, AtkTextGranularity unit, int* start, int* end)
{
    const int length = CountCharacters(object);
    *start = *end = std::clamp(at, 0, length);
    while (*start > 0 && !EndsUnit(GetCharacter(object, *start - 1), unit))
        --*start;
    while (*end < length && !EndsUnit(GetCharacter(object, (*end)++), unit)) { }
    return GetText(object, *start, *end);
}

} // namespace

void MakeTextInterface(gpointer given, gpointer)
{
    auto* const text = static_cast<AtkTextIface*>(given);
    text->get_text = GetText;
    text->get_character_count = CountCharacters;
    text->get_character_at_offset = GetCharacter;
    text->get_caret_offset = GetCaret;
    text->get_n_selections = CountSelections;
    text->get_selection = GetSelection;
    text->get_string_at_offset = GetStringAt;
}
