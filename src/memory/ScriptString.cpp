#include "memory/ScriptString.h"

#include "memory/MemoryHooks.h"
#include "memory/Numbers.h"
#include "memory/Unicode.h"

#include <algorithm>
#include <cstring>

// --- ScriptString

// The units follow the record, in an object that is never scanned: text may look
// like addresses.
ScriptString* ScriptString::CreateWithRoom(Collector* collector, int count, bool legacy, char16_t** units)
{
    const size_t size = (size_t(count) + 1) * sizeof(char16_t);
    ScriptString* string = static_cast<ScriptString*>(collector->AllocExtra(sizeof(ScriptString), size, 0));
    *units = reinterpret_cast<char16_t*>(string + 1);
    (*units)[count] = 0;
    string->m_content = *units;
    string->m_right = nullptr;
    string->m_length = count;
    string->m_legacy = legacy;
    return string;
}

ScriptString* ScriptString::Create(Collector* collector, const char16_t* units, int count, bool legacy)
{
    char16_t* copy;
    ScriptString* string = CreateWithRoom(collector, count, legacy, &copy);
    if (count > 0)
        memcpy(copy, units, size_t(count) * sizeof(char16_t));
    return string;
}

ScriptString* ScriptString::Join(Collector* collector, ScriptString* left, ScriptString* right)
{
    constexpr int kCopiedAtOnce = 16; // units; a joined string would take as much memory

    if (left->m_length > kMaxJoinedLength - right->m_length)
        return left->m_length >= right->m_length ? left : right;
    const int length = left->m_length + right->m_length;
    if (length <= kCopiedAtOnce) {
        char16_t* units;
        ScriptString* string = CreateWithRoom(collector, length, left->m_legacy, &units);
        left->CopyUnits(units);
        right->CopyUnits(units + left->m_length);
        return string;
    }
    ScriptString* string = static_cast<ScriptString*>(collector->Alloc(sizeof(ScriptString), kGCPointers));
    string->m_content = left;
    string->m_right = right;
    string->m_length = length;
    string->m_legacy = left->m_legacy;
    return string;
}

const char16_t* ScriptString::GetBuffer(int* length)
{
    if (m_right)
        Flatten();
    if (length)
        *length = m_length;
    return static_cast<const char16_t*>(m_content);
}

void ScriptString::Flatten()
{
    Collector* const collector = Collector::Of(this);
    const size_t size = (size_t(m_length) + 1) * sizeof(char16_t);
    char16_t* const units = static_cast<char16_t*>(collector->AllocExtra(0, size, 0));
    CopyUnits(units);
    units[m_length] = 0;
    Collector::WriteBarrier(collector, this, &m_content, units);
    m_right = nullptr;
}

// Scripts build chains of a million joins, so this doesn't recurse. Of two halves
// the longer one waits; what waits above it is then at most half as long, and 31
// places are enough for any string.
void ScriptString::CopyUnits(char16_t* units) const
{
    struct {
        const ScriptString* string;
        char16_t* units;
    } waiting[31];
    int count = 0;

    for (const ScriptString* string = this;;) {
        if (string->m_right) {
            const ScriptString* const left = static_cast<const ScriptString*>(string->m_content);
            const ScriptString* const right = string->m_right;
            char16_t* const middle = units + left->m_length;
            if (left->m_length >= right->m_length) {
                waiting[count++] = { left, units };
                string = right;
                units = middle;
            } else {
                waiting[count++] = { right, middle };
                string = left;
            }
            continue;
        }
        memcpy(units, string->m_content, size_t(string->m_length) * sizeof(char16_t));
        if (count == 0)
            return;
        count--;
        string = waiting[count].string;
        units = waiting[count].units;
    }
}

char* ScriptString::DupEncoded()
{
    return m_legacy ? UTF16ToCodePageDup(GetBuffer(nullptr), kSystemCodePage) : DupUTF8();
}

char* ScriptString::DupUTF8()
{
    return UTF16ToUTF8Dup(GetBuffer(nullptr));
}

ScriptString* Collector::EmptyScriptString()
{
    if (!m_emptyScriptString)
        m_emptyScriptString = ScriptString::Create(this, nullptr, 0, false);
    return m_emptyScriptString;
}

// --- ScriptStringRef

void ScriptStringRef::Init(ScriptString* string)
{
    if (MemoryAssert(string))
        WriteBarrierSlot(&m_string, string);
}

void ScriptStringRef::InitEmpty(Collector* collector)
{
    Init(collector->EmptyScriptString());
}

void ScriptStringRef::InitFromChars(Collector* collector, const char* text, int swfVersion)
{
    if (!text || !*text) {
        InitEmpty(collector);
        return;
    }
    if (swfVersion < 6) {
        char16_t* const units = CodePageToUTF16Dup(text, -1, kSystemCodePage);
        InitFromUTF16(collector, units, WideStrLen(units), swfVersion);
        FixedFree(units);
        return;
    }
    const int count = UTF8ToUTF16(text, -1, nullptr, 0);
    char16_t* units;
    ScriptString* const string = ScriptString::CreateWithRoom(collector, count, false, &units);
    UTF8ToUTF16(text, -1, units, count);
    Init(string);
}

void ScriptStringRef::InitFromUTF16(Collector* collector, const char16_t* units, int count, int swfVersion)
{
    if (count <= 0)
        InitEmpty(collector);
    else
        Init(ScriptString::Create(collector, units, count, swfVersion < 6));
}

void ScriptStringRef::Append(const ScriptStringRef& other)
{
    if (other.Length() == 0)
        return;
    Init(Length() == 0 ? other.m_string : ScriptString::Join(Collector::Of(m_string), m_string, other.m_string));
}

ScriptStringRef ScriptStringRef::Substring(int start, int end) const
{
    int length;
    const char16_t* const units = GetBuffer(&length);
    if (end == -1)
        end = length;
    ScriptStringRef part;
    Collector* const collector = Collector::Of(m_string);
    if (start < 0 || start >= end || end > length)
        part.InitEmpty(collector);
    else if (start == 0 && end == length)
        part.Init(m_string);
    else
        part.Init(ScriptString::Create(collector, units + start, end - start, m_string->IsLegacy()));
    return part;
}

double ScriptStringRef::CharCodeAt(int index) const
{
    int length;
    const char16_t* const units = GetBuffer(&length);
    if (index >= 0 && index < length)
        return units[index];
    return index >= 0 && m_string->IsLegacy() ? 0 : GetNaN();
}

bool ScriptStringRef::MatchesAt(int start, int end, const ScriptStringRef& other) const
{
    int length, otherLength;
    const char16_t* const units = GetBuffer(&length);
    const char16_t* const otherUnits = other.GetBuffer(&otherLength);
    if (length == 0)
        return otherLength == 0;
    if (end == -1)
        end = length;
    if (start < 0 || start > end || end > length || end - start != otherLength)
        return false;
    return memcmp(units + start, otherUnits, size_t(otherLength) * sizeof(char16_t)) == 0;
}

ScriptStringRef ScriptStringRef::MapCase(bool upper) const
{
    int length;
    const char16_t* const units = GetBuffer(&length);
    if (length == 0)
        return *this;
    char16_t* copy;
    ScriptStringRef mapped;
    mapped.Init(ScriptString::CreateWithRoom(Collector::Of(m_string), length, m_string->IsLegacy(), &copy));
    memcpy(copy, units, size_t(length) * sizeof(char16_t));
    MapWideCase(copy, length, upper);
    return mapped;
}

ScriptStringRef ScriptStringRef::ToUpperCase() const
{
    return MapCase(true);
}
ScriptStringRef ScriptStringRef::ToLowerCase() const
{
    return MapCase(false);
}

int ScriptStringRef::Compare(const ScriptStringRef& other) const
{
    int length, otherLength;
    const char16_t* const units = GetBuffer(&length);
    const char16_t* const otherUnits = other.GetBuffer(&otherLength);
    const int common = std::min(length, otherLength);
    const auto [a, b] = std::mismatch(units, units + common, otherUnits);
    return a != units + common ? int(*a) - int(*b) : length - otherLength;
}

bool ScriptStringRef::Equals(const ScriptStringRef& other) const
{
    return m_string == other.m_string || (Length() == other.Length() && Compare(other) == 0);
}
