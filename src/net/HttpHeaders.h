#pragma once

#include "memory/CharString.h"

#include <cstdint>

class ScriptObject;

// The headers of a request or an answer, one record a line.
class HttpHeaders {
public:
    enum Kind : int { kResponse = 1, kRequest = 2 };

    HttpHeaders(const char* text, int kind);
    ~HttpHeaders();
    HttpHeaders(const HttpHeaders&) = delete;
    HttpHeaders& operator=(const HttpHeaders&) = delete;

    const char* Find(const char* name) const; // null when absent; case doesn't matter

    struct Field {
        const char* name;
        const char* value;
    };
    int Count() const;
    Field At(int index) const; // in the order of the text

    // Whether content may send this header.
    static bool IsAllowed(const char* name, const char* value);

private:
    struct Line;
    Line* m_lines = nullptr;
};

// The headers of a request as HttpHeaders::kRequest reads them, from an array of names and
// values. False when one of them is refused. An empty content type means form data.
bool BuildRequestHeaders(const char* contentType, ScriptObject* pairs, CharString& out);
