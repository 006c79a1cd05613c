#include "tools/meetingserver/Amf.h"

#include "memory/AmfMarkers.h"
#include "tools/meetingserver/Amf3.h"

#include <bit>

namespace {

using enum AmfMarker::Number;

constexpr int kMaxDepth = 64;

} // namespace

// --- Writing

void AppendBig(std::string& bytes, uint64_t value, int byteCount)
{
    while (byteCount--)
        bytes += char(value >> byteCount * 8);
}

AmfWriter& AmfWriter::Number(double value)
{
    bytes += char(kNumber);
    AppendBig(bytes, std::bit_cast<uint64_t>(value), 8);
    return *this;
}

AmfWriter& AmfWriter::Text(std::string_view value)
{
    bytes += char(kString);
    return Name(value);
}

AmfWriter& AmfWriter::Null()
{
    bytes += char(kNull);
    return *this;
}

AmfWriter& AmfWriter::BeginObject()
{
    bytes += char(kObject);
    return *this;
}

AmfWriter& AmfWriter::Name(std::string_view name)
{
    name = name.substr(0, 0xFFFF);
    AppendBig(bytes, name.size(), 2);
    bytes += name;
    return *this;
}

AmfWriter& AmfWriter::EndObject()
{
    Name("");
    bytes += char(kObjectEnd);
    return *this;
}

AmfWriter& AmfWriter::BeginArray(size_t count)
{
    bytes += char(10);
    AppendBig(bytes, count, 4);
    return *this;
}

AmfWriter& AmfWriter::Raw(std::string_view more)
{
    bytes += more;
    return *this;
}

// --- Reading

std::string_view AmfReader::Bytes(size_t count)
{
    if (count > rest.size()) {
        rest = {};
        return {};
    }
    const std::string_view bytes = rest.substr(0, count);
    rest.remove_prefix(count);
    return bytes;
}

uint64_t AmfReader::Big(int byteCount)
{
    uint64_t value = 0;
    for (const char byte : Bytes(size_t(byteCount)))
        value = value << 8 | uint8_t(byte);
    return value;
}

std::string AmfReader::ShortText()
{
    return std::string(Bytes(Big(2)));
}

// A number of up to 29 bits, seven to a byte.
uint32_t AmfReader::Amf3Number()
{
    uint32_t value = 0;
    for (int i = 0; i < 4; i++) {
        const uint32_t byte = uint32_t(Big(1));
        if (i == 3)
            return value << 8 | byte;
        value = value << 7 | (byte & 127);
        if (byte < 128)
            break;
    }
    return value;
}

bool AmfReader::SkipAmf3()
{
    if (rest.empty())
        return false;
    const size_t size = SizeOfAmf3(rest);
    Bytes(size ? size : rest.size()); // of unknown length: it takes all that follows
    return true;
}

// As all programs read it: behind a byte order mark, and up to the first zero.
std::string AmfReader::Text()
{
    constexpr std::string_view kByteOrderMark = "\xef\xbb\xbf";
    const std::string_view value = Value();
    AmfReader text({});
    if (value.size() > 3 && value[0] == kAmf3 && value[1] == 6) {
        text.rest = value.substr(2);
        text.Amf3Number();
    } else if (value.size() >= 3 && value[0] == kString) {
        text.rest = value.substr(3);
    }
    if (text.rest.starts_with(kByteOrderMark))
        text.rest.remove_prefix(kByteOrderMark.size());
    return std::string(text.rest.substr(0, text.rest.find('\0')));
}

double AmfReader::Number()
{
    AmfReader value(Value());
    return value.Big(1) == kNumber && value.rest.size() == 8 ? std::bit_cast<double>(value.Big(8)) : 0;
}

bool AmfReader::Flag(bool usual)
{
    const std::string_view value = Value();
    return value.size() == 2 && value[0] == kBoolean ? value[1] != 0 : usual;
}

std::string_view AmfReader::Member(std::string_view name)
{
    AmfReader object(Value());
    std::string_view found;
    if (object.Big(1) != kObject)
        return found;
    while (object.rest.size() > 3) {
        const bool isMeant = object.ShortText() == name;
        const std::string_view value = object.Value();
        if (isMeant)
            found = value;
    }
    return found;
}

std::string AmfReader::TextMember(std::string_view name)
{
    return AmfReader(Member(name)).Text();
}

double AmfReader::NumberMember(std::string_view name)
{
    return AmfReader(Member(name)).Number();
}

std::string_view AmfReader::Value()
{
    const std::string_view before = rest;
    if (!SkipValue(0)) {
        rest = {};
        return {};
    }
    return before.substr(0, before.size() - rest.size());
}

bool AmfReader::SkipValue(int depth)
{
    if (rest.empty() || depth > kMaxDepth)
        return false;
    const auto skip = [this](uint64_t count) { return count <= rest.size() && (Bytes(count), true); };
    switch (Big(1)) {
    case kNumber:
        return skip(8);
    case kBoolean:
        return skip(1);
    case kString:
        return rest.size() >= 2 && skip(Big(2));
    case kLongString:
    case kXml:
        return rest.size() >= 4 && skip(Big(4));
    case kNull:
    case kUndefined:
        return true;
    case kReference:
        return skip(2);
    case kDate:
        return skip(10);
    case kObject:
        return SkipMembers(depth);
    case kTypedObject:
        return rest.size() >= 2 && skip(Big(2)) && SkipMembers(depth);
    case kEcmaArray:
        return skip(4) && SkipMembers(depth);
    case kStrictArray: {
        if (rest.size() < 4)
            return false;
        for (uint64_t count = Big(4); count; count--) {
            if (!SkipValue(depth + 1))
                return false;
        }
        return true;
    }
    case kAmf3:
        return SkipAmf3();
    default:
        return false;
    }
}

bool AmfReader::SkipMembers(int depth)
{
    while (rest.size() >= 3) {
        const uint64_t nameLength = Big(2);
        if (nameLength == 0 && rest[0] == kObjectEnd) {
            Bytes(1);
            return true;
        }
        if (nameLength > rest.size())
            return false;
        Bytes(nameLength);
        if (!SkipValue(depth + 1))
            return false;
    }
    return false;
}
