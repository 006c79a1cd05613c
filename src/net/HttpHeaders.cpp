#include "net/HttpHeaders.h"

#include "player/CorePlayer.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"

#include <algorithm>
#include <cstring>

constexpr int kMaxBytes = 65536;
constexpr int kMaxLines = 256;

struct HttpHeaders::Line : FixedObject {
    Line* next;
    CharString name;
    CharString value;
};

HttpHeaders::HttpHeaders(const char* text, int kind)
{
    CharString whole;
    if (kind == kRequest)
        whole = "Content-Type: ";
    whole.AppendN(text, kMaxBytes);
    int lines = 0;
    for (const char* start = whole.Text(); *start && lines < kMaxLines; lines++) {
        const int length = int(strcspn(start, "\r\n"));
        CharString line;
        line.Assign(start, length);
        start += length;
        start += strspn(start, "\r\n");
        const char* colon = strchr(line.Text(), ':');
        if (!colon)
            continue;
        Line* record = new Line;
        record->name.Assign(line.Text(), int(colon - line.Text()));
        record->value = colon + 1 + strspn(colon + 1, " \t");
        record->next = m_lines;
        m_lines = record;
    }
}

HttpHeaders::~HttpHeaders()
{
    while (Line* line = m_lines) {
        m_lines = line->next;
        delete line;
    }
}

const char* HttpHeaders::Find(const char* name) const
{
    for (const Line* line = m_lines; line; line = line->next) {
        if (CStringsEqualNoCase(line->name.Text(), name))
            return line->value.Text();
    }
    return nullptr;
}

int HttpHeaders::Count() const
{
    int count = 0;
    for (const Line* line = m_lines; line; line = line->next)
        count++;
    return count;
}

HttpHeaders::Field HttpHeaders::At(int index) const
{
    const Line* line = m_lines; // the last one
    for (int i = Count() - 1; i > index; i--)
        line = line->next;
    return { line->name.Text(), line->value.Text() };
}

// Headers that steer the connection, name the sender or say what only the program knows.
static constexpr const char* kRefusedNames[]
    = { "Accept-Charset", "Accept-Encoding", "Accept-Ranges", "Age", "Allow", "Allowed", "CONNECT", "Connection",
          "Content-Length", "Content-Location", "Content-Range", "Cookie", "Date", "DELETE", "ETag", "Expect", "GET",
          "HEAD", "Host", "If-Modified-Since", "Keep-Alive", "Last-Modified", "Location", "Max-Forwards", "OPTIONS",
          "Origin", "POST", "Proxy-Authenticate", "Proxy-Authorization", "Proxy-Connection", "Public", "PUT", "Range",
          "Referer", "Request-Range", "Retry-After", "Server", "TE", "TRACE", "Trailer", "Transfer-Encoding", "Upgrade",
          "URI", "User-Agent", "Vary", "Via", "Warning", "WWW-Authenticate", "x-zyrel-version" };

static bool IsOneLine(const char* text)
{
    for (; *text; text++) {
        if (uint8_t(*text) < 32 || *text == 127)
            return false;
    }
    return true;
}

bool HttpHeaders::IsAllowed(const char* name, const char* value)
{
    // Many servers take "user_agent" for "User-Agent".
    CharString dashed;
    for (const char* c = name; *c; c++) {
        if (uint8_t(*c) <= 32 || uint8_t(*c) >= 127 || *c == ':')
            return false;
        dashed.AppendChar(*c == '_' ? '-' : *c);
    }
    for (const char* refused : kRefusedNames) {
        if (CStringsEqualNoCase(refused, dashed.Text()))
            return false;
    }
    return !dashed.IsEmpty() && IsOneLine(value);
}

// ---- Those that scripts ask for

// Empty for anything but a string: no script runs here.
static CharString ElementText(ScriptObject* list, int index)
{
    ScriptValue value;
    CharString text;
    list->GetElement(index, value);
    if (value.IsString())
        list->GetPlayer()->values.ToStringInto(value, text);
    return text;
}

bool BuildRequestHeaders(const char* contentType, ScriptObject* pairs, CharString& out)
{
    struct Pair {
        CharString name;
        CharString value;
    } kept[kMaxLines];
    int count = 0;
    CharString type(contentType && *contentType ? contentType : "application/x-www-form-urlencoded");
    const int length = pairs ? std::min(pairs->GetLength(), 2 * kMaxLines) : 0;
    for (int i = 0; i + 1 < length; i += 2) {
        const CharString name = ElementText(pairs, i), value = ElementText(pairs, i + 1);
        if (name.IsEmpty() || value.IsEmpty())
            continue;
        if (!HttpHeaders::IsAllowed(name.Text(), value.Text()))
            return false;
        if (CStringsEqualNoCase(name.Text(), "Content-Type")) {
            type = value;
            continue;
        }
        Pair* pair = std::find_if(kept, kept + count,
            [&name](const Pair& other) { return CStringsEqualNoCase(other.name.Text(), name.Text()); });
        if (pair == kept + count)
            kept[count++].name = name;
        pair->value = value;
    }
    if (!IsOneLine(type.Text()))
        return false;
    out = type;
    while (count-- > 0)
        out.AppendFormat("\r\n%s: %s", kept[count].name.Text(), kept[count].value.Text());
    return true;
}
