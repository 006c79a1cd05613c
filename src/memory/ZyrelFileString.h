#pragma once

#include "memory/FixedSizeHeap.h"

// A path or URL in three forms: UTF-8, UTF-16 and the platform's code page.
//
// The form that was set is kept as given; the others are made from it when first
// asked for. What a getter returns is never null and valid until the next change.
// Null texts make the string empty. One thread at a time uses a value.
class ZyrelFileString : public FixedObject {
public:
    ZyrelFileString() = default;
    explicit ZyrelFileString(const char* utf8);
    ZyrelFileString(const ZyrelFileString& other);
    ZyrelFileString(ZyrelFileString&& other) noexcept;
    ~ZyrelFileString();

    ZyrelFileString& operator=(const ZyrelFileString& other);
    ZyrelFileString& operator=(ZyrelFileString&& other) noexcept;

    const char* GetUTF8() const;
    const char16_t* GetUTF16() const;
    const char* GetPlatformChars() const;

    // The string's own buffers are allowed as arguments.
    void SetUTF8(const char* text);
    void SetUTF16(const char16_t* text);
    void SetPlatformChars(const char* text);

    void SetEmpty();
    bool IsEmpty() const;

    // Each appends a backslash and the component.
    void AppendPath(const char* utf8);
    void AppendPath(const ZyrelFileString& component);

    // Cuts at the last backslash or slash: keeps the folder and hands out the file
    // name. False, and nothing changed, without a separator.
    bool SplitPath(ZyrelFileString* fileName = nullptr);

    // Removes c when it is the last character; c is an ASCII character.
    bool RemoveTrailingChar(char c);

private:
    // At most one of these was set; the others are caches. All null: empty.
    mutable char* m_utf8 = nullptr;
    mutable char16_t* m_utf16 = nullptr;
    mutable char* m_platform = nullptr;
};
