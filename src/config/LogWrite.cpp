#include "config/LogWrite.h"

#include "memory/CharString.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

bool LogWrite(LogKind kind, const char* line)
{
    return false;
}

bool LogFormat(LogKind kind, const char* format, ...)
{
    char line[2048];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    return LogWrite(kind, line);
}

CharString RedactLogLine(const char* text)
{
    CharString out;
    while (*text) {
        const char* value = SkipPrefixNoCase(text, "ticket=");
        if (!value)
            value = SkipPrefixNoCase(text, "password=");
        if (!value) {
            out.AppendChar(*text++);
            continue;
        }
        out.AppendN(text, int(value - text));
        out.Append("<Snipped>");
        text = value + strcspn(value, "& \t\r\n\"'");
    }
    return out;
}

void WriteTraceFile(const char* text) { }
