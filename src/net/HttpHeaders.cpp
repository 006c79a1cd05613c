#include "net/HttpHeaders.h"

#include <cstring>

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
    whole.Append(text);
    for (const char* start = whole.Text(); *start;) {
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
        if (CStringsEqual(line->name.Text(), name))
            return line->value.Text();
    }
    return nullptr;
}

bool HttpHeaders::IsAllowed(const char* name, const char* value)
{
    static constexpr const char* kRefused[]
        = { "Host", "Cookie", "Referer", "Content-Length", "Connection", "Transfer-Encoding", "User-Agent" };
    if (!*name || name[strcspn(name, " \t\r\n:()<>@,;\\\"/[]?={}")])
        return false;
    for (const char* refused : kRefused) {
        if (CStringsEqual(refused, name))
            return false;
    }
    return !value[strcspn(value, "\r\n")];
}
