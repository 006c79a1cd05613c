// Takes secrets out of what goes into logs.

#include "config/telemetry/LogWrite.h"
#include "memory/CharString.h"

#include <cstring>

namespace {

// One character of a text that may hold URLs inside URLs: "=", "%3D" and "%253D" are the
// same one, encoded 0, 1 and 2 times.
struct UrlChar {
    char c;
    int depth;
    const char* next;
};

UrlChar ReadUrlChar(const char* text)
{
    int depth = 1;
    uint8_t byte;
    const char* digits = text + 1;
    if (*text != '%' || ParseHexByte(digits, &byte) != 2)
        return { *text, 0, text + (*text != 0) };
    while (byte == '%' && ParseHexByte(digits + 2, &byte) == 2) {
        digits += 2;
        depth++;
    }
    return { char(byte), depth, digits + 2 };
}

bool IsOneOf(char c, const char* characters)
{
    return c && strchr(characters, c);
}

constexpr char kBlanks[] = " \t\r\n\v\f";
constexpr char kSnipped[] = "<Snipped>";

// Where the value that begins at text ends: at a separator of its own URL or of one
// around it. A quoted value ends at its quote.
const char* SkipSecret(const char*& text, int depth)
{
    char quote = 0;
    for (UrlChar c = ReadUrlChar(text); IsOneOf(c.c, "\"'\\") && c.depth <= depth; c = ReadUrlChar(text)) {
        quote = c.c == '\\' ? quote : c.c;
        text = c.next;
    }
    const char* end = text;
    for (UrlChar c = ReadUrlChar(end); c.c || c.depth; c = ReadUrlChar(end)) {
        const bool ends = quote ? c.c == quote : IsOneOf(c.c, "&\"'") || IsOneOf(c.c, kBlanks);
        if (ends && c.depth <= depth)
            break;
        end = c.next;
    }
    return end;
}

// The value behind "ticket=" and the like, and how often its URL is encoded.
const char* FindSecret(const char* text, int& depth)
{
    for (const char* key : { "ticket", "token", "password" }) {
        const char* rest = SkipPrefixNoCase(text, key);
        if (!rest)
            continue;
        const UrlChar equals = ReadUrlChar(rest);
        depth = equals.depth;
        if (equals.c == '=')
            return equals.next;
    }
    return nullptr;
}

// The "@" behind a login, when text begins with the two slashes of a URL that has one.
const char* FindLogin(const char* text, const char*& end)
{
    const UrlChar first = ReadUrlChar(text);
    const UrlChar second = ReadUrlChar(first.next);
    if (first.c != '/' || second.c != '/' || first.depth != second.depth)
        return nullptr;
    end = nullptr;
    const char* position = second.next;
    for (UrlChar c = ReadUrlChar(position); c.c || c.depth; c = ReadUrlChar(position)) {
        if (c.depth <= first.depth && (IsOneOf(c.c, "/?#\"") || IsOneOf(c.c, kBlanks)))
            break;
        if (c.c == '@' && c.depth == first.depth)
            end = position;
        position = c.next;
    }
    return end ? second.next : nullptr;
}

} // namespace

CharString RedactLogLine(const char* text)
{
    CharString out;
    const char* copied = text;
    while (*text) {
        int depth = 0;
        const char* secret = FindSecret(text, depth);
        const char* end = nullptr;
        if (secret)
            end = SkipSecret(secret, depth);
        else
            secret = FindLogin(text, end);
        if (!secret) {
            text++;
            continue;
        }
        out.AppendN(copied, int(secret - copied));
        if (end > secret)
            out.Append(kSnipped);
        copied = text = end;
    }
    out.Append(copied);
    return out;
}
