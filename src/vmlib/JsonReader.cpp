#include "vm/String.h"
#include "vm/Toplevel.h"
#include "vm/VMCore.h"
#include "vm/lib/NumberConversion.h"
#include "vmlib/ArrayObject.h"
#include "vmlib/Json.h"

#include <cstring>

namespace {

// Reads the UTF-8 bytes of the text. Errors leave by a jump.
class JsonReader {
public:
    JsonReader(Toplevel* toplevel, String* source)
        : m_toplevel(toplevel)
        , m_core(toplevel->core())
        , m_source(source)
        , m_utf8(source)
        , m_position(m_utf8.c_str())
        , m_end(m_position + m_utf8.length())
    {
    }

    Atom readAll();

private:
    enum Token : char {
        kEnd = 0,
        kString = '"',
        kNumber = '0',
        kTrue = 't',
        kFalse = 'f',
        kNull = 'n',
        // and [ ] { } , : by themselves
    };

    [[noreturn]] void fail() { m_toplevel->throwErrorOfClass(CoreClass::SyntaxError, 1132); }
    void next();
    void expectWord(const char* rest);
    void readNumber();
    void skipDigits(); // at least one
    void readString();
    char16_t readEscape();
    String* textOf(const char* start, const char* end);

    Atom readValue();
    Atom readArray();
    Atom readObject();

    Toplevel* m_toplevel;
    VMCore* m_core;
    String* m_source;
    Utf8StringCopy m_utf8;
    const char* m_position;
    const char* m_end;
    bool m_isAscii = true; // so far: then bytes and characters have the same places
    char m_token = kEnd;
    String* m_text = nullptr; // of a string or number
};

Atom JsonReader::readAll()
{
    next();
    const Atom value = readValue();
    if (m_token != kEnd)
        fail();
    return value;
}

// --- Tokens

void JsonReader::next()
{
    while (m_position < m_end && strchr("\t\n\r ", *m_position) && *m_position)
        m_position++;
    if (m_position == m_end) {
        m_token = kEnd;
        return;
    }
    m_token = *m_position++;
    switch (m_token) {
    case ',':
    case ':':
    case '[':
    case ']':
    case '{':
    case '}':
        return;
    case '"':
        return readString();
    case 't':
        return expectWord("rue");
    case 'f':
        return expectWord("alse");
    case 'n':
        return expectWord("ull");
    default:
        m_position--;
        readNumber();
    }
}

void JsonReader::expectWord(const char* rest)
{
    const size_t length = strlen(rest);
    if (size_t(m_end - m_position) < length || memcmp(m_position, rest, length) != 0)
        fail();
    m_position += length;
}

void JsonReader::skipDigits()
{
    const char* const start = m_position;
    while (m_position < m_end && *m_position >= '0' && *m_position <= '9')
        m_position++;
    if (m_position == start)
        fail();
}

void JsonReader::readNumber()
{
    const char* const start = m_position;
    if (*m_position == '-')
        m_position++;
    skipDigits();
    if (m_position < m_end && *m_position == '.') {
        m_position++;
        skipDigits();
    }
    if (m_position < m_end && (*m_position == 'e' || *m_position == 'E')) {
        m_position++;
        if (m_position < m_end && (*m_position == '+' || *m_position == '-'))
            m_position++;
        skipDigits();
    }
    m_token = kNumber;
    m_text = textOf(start, m_position);
}

String* JsonReader::textOf(const char* start, const char* end)
{
    if (m_isAscii)
        return m_source->substringRange(int(start - m_utf8.c_str()), int(end - m_utf8.c_str()));
    return m_core->newStringUTF8(start, int(end - start));
}

void JsonReader::readString()
{
    m_text = nullptr;
    const char* run = m_position;
    for (;; m_position++) {
        if (m_position == m_end || uint8_t(*m_position) < 0x20)
            fail();
        if (*m_position == '"')
            break;
        if (uint8_t(*m_position) >= 0x80)
            m_isAscii = false;
        if (*m_position != '\\')
            continue;
        String* const before = textOf(run, m_position);
        m_position++;
        const char16_t unit = readEscape();
        m_text = String::concat(m_text ? String::concat(m_text, before) : before, m_core->newStringUTF16(&unit, 1));
        run = m_position + 1;
    }
    String* const rest = textOf(run, m_position);
    m_text = m_text ? String::concat(m_text, rest) : rest;
    m_position++;
}

// Ends at its last character.
char16_t JsonReader::readEscape()
{
    static constexpr char kLetters[] = "\"/\\bfnrt";
    static constexpr char kMeanings[] = "\"/\\\b\f\n\r\t";
    if (m_position == m_end)
        fail();
    if (const void* const letter = memchr(kLetters, *m_position, sizeof(kLetters) - 1))
        return uint8_t(kMeanings[static_cast<const char*>(letter) - kLetters]);
    if (*m_position != 'u' || m_end - m_position < 5)
        fail();
    uint32_t unit = 0;
    for (int i = 0; i < 4; i++) {
        const char digit = *++m_position;
        const char lower = char(digit | 0x20);
        if (digit >= '0' && digit <= '9')
            unit = unit << 4 | uint32_t(digit - '0');
        else if (lower >= 'a' && lower <= 'f')
            unit = unit << 4 | uint32_t(lower - 'a' + 10);
        else
            fail();
    }
    return char16_t(unit);
}

// --- Values

Atom JsonReader::readValue()
{
    m_toplevel->checkStack();
    Atom value;
    switch (m_token) {
    case kString:
        value = Atom::Of(m_text);
        break;
    case kNumber:
        value = m_core->doubleToAtom(stringToNumber(m_text));
        break;
    case kTrue:
        value = kTrueAtom;
        break;
    case kFalse:
        value = kFalseAtom;
        break;
    case kNull:
        value = kNullAtom;
        break;
    case '[':
        value = readArray();
        break;
    case '{':
        value = readObject();
        break;
    default:
        fail();
    }
    next();
    return value;
}

// Both end with the closing bracket as the token.
Atom JsonReader::readArray()
{
    VMObject* const array = m_toplevel->newArray(nullptr, 0);
    next();
    if (m_token == ']')
        return Atom::Of(array);
    for (;;) {
        const Atom value = readValue();
        array->asArrayObject()->push(&value, 1);
        if (m_token == ']')
            return Atom::Of(array);
        if (m_token != ',')
            fail();
        next();
    }
}

Atom JsonReader::readObject()
{
    VMObject* const object = m_toplevel->newPlainObject();
    next();
    if (m_token == '}')
        return Atom::Of(object);
    for (;;) {
        if (m_token != kString)
            fail();
        String* const key = m_text;
        next();
        if (m_token != ':')
            fail();
        next();
        const Atom value = readValue();
        uint32_t index;
        if (key->asArrayIndex(index))
            object->setPropertyByIndex(index, value);
        else
            object->setPropertyByName(Atom::Of(m_core->internString(key)), value);
        if (m_token == '}')
            return Atom::Of(object);
        if (m_token != ',')
            fail();
        next();
    }
}

} // namespace

Atom JSONClass::parseCore(String* text)
{
    return JsonReader(toplevel(), text).readAll();
}
