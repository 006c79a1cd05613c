#pragma once

#include "vm/Ref.h"

#include <string_view>

class MethodInfo;
class Multiname;
class Traits;

// Takes bytes, whole or in pieces.
class TextSink {
public:
    virtual ~TextSink() = default;
    virtual void write(const char* bytes, uint32_t count) = 0;
};

// Collects text in collected memory; a 0 always follows it. Usually lies on the stack;
// an error that jumps over it leaves the memory to the next collection.
class StringOutputStream final : public TextSink {
public:
    explicit StringOutputStream(Collector* collector)
        : m_collector(collector)
    {
    }
    ~StringOutputStream() override { Collector::Free(m_buffer); }
    StringOutputStream(const StringOutputStream&) = delete;
    StringOutputStream& operator=(const StringOutputStream&) = delete;

    void write(const char* bytes, uint32_t count) override;
    const char* text() const { return m_buffer ? m_buffer : ""; }
    uint32_t length() const { return m_length; }

private:
    Collector* m_collector;
    char* m_buffer = nullptr;
    uint32_t m_length = 0;
};

// Formatted output as UTF-8.
class TextWriter {
public:
    explicit TextWriter(TextSink* stream = nullptr) // without one nothing is written
        : m_stream(stream)
    {
    }

    void setStream(TextSink* stream);
    uint32_t column() const { return m_column; } // bytes since the last line feed

    TextWriter& writeText(std::string_view text);
    TextWriter& writeString(const String* text); // "(null)" for null
    TextWriter& writeChar(char character);       // a zero writes nothing
    TextWriter& writeInt(int32_t value);
    TextWriter& writeHex(uint32_t value); // without leading zeros; digits are upper case
    TextWriter& writeHexDigit(uint32_t value);
    TextWriter& writeHexByte(uint32_t value);
    TextWriter& writeHexWord(uint32_t value); // 4 digits
    TextWriter& writeMethodName(MethodInfo* method);

private:
    TextSink* m_stream;
    uint32_t m_column = 0;
};

// --- Names as text

enum class NameText {
    Full,
    NameOnly,
    NamespacesOnly,
};

void formatMultiname(TextWriter& writer, const Multiname& name, NameText parts = NameText::Full);
// publicOnly: namespaces of other kinds are not written. The types of null and undefined
// have none.
void formatTraitsName(
    TextWriter& writer, const Namespace* ns, const String* name, bool isAttribute = false, bool publicOnly = false);
