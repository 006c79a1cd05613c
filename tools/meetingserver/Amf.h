#pragma once

#include <cstdint>
#include <string>
#include <string_view>

void AppendBig(std::string& bytes, uint64_t value, int byteCount);

// Enough of AMF0 for a server: it writes a few values of its own, and hands the clients'
// on as they came.
class AmfWriter {
public:
    AmfWriter& Number(double value);
    AmfWriter& Text(std::string_view value);
    AmfWriter& Null();
    AmfWriter& BeginObject();
    AmfWriter& Name(std::string_view name); // of the member whose value follows
    AmfWriter& EndObject();
    AmfWriter& BeginArray(size_t count); // of the values that follow
    AmfWriter& Raw(std::string_view bytes);

    std::string bytes;
};

// What is missing or of another kind reads as nothing.
class AmfReader {
public:
    explicit AmfReader(std::string_view bytes)
        : rest(bytes)
    {
    }

    std::string Text();
    double Number();
    bool Flag(bool usual);                         // usual: what a missing one means
    std::string_view Value();                      // any, as it came; empty at the end and for damage
    std::string TextMember(std::string_view name); // of the object that comes next; passes it
    double NumberMember(std::string_view name);    // likewise
    std::string ShortText();                       // without a marker: a 16-bit length
    uint64_t Big(int byteCount);
    std::string_view Bytes(size_t count);
    uint32_t Amf3Number(); // without a marker

    std::string_view rest;

private:
    bool SkipValue(int depth);
    bool SkipMembers(int depth);
    bool SkipAmf3();
    std::string_view Member(std::string_view name);
};
