#include "config/telemetry/Amf3Scan.h"

#include "memory/AmfMarkers.h"

namespace {

// Remembers its first failure; nothing is read after it.
class ValueScanner {
public:
    ValueScanner(const uint8_t* bytes, size_t size)
        : m_position(bytes)
        , m_end(bytes + size)
    {
    }

    void SkipValue(int depth);
    ScanResult Result() const { return m_result; }
    const uint8_t* Position() const { return m_position; }

private:
    static constexpr int kDeepest = 64;
    static constexpr int kMostClasses = 256;

    // How the members of a class are written.
    struct Traits {
        uint32_t sealedCount;
        bool isDynamic;
    };

    bool Fails() const { return m_result != ScanResult::whole; }
    void Fail(ScanResult result)
    {
        if (!Fails())
            m_result = result;
    }

    void Skip(uint64_t count)
    {
        if (Fails())
            return;
        if (count > uint64_t(m_end - m_position))
            Fail(ScanResult::incomplete);
        else
            m_position += count;
    }

    uint8_t ReadByte()
    {
        Skip(1);
        return Fails() ? 0 : m_position[-1];
    }

    // 7 bits in each of the first three bytes, 8 in the fourth.
    uint32_t ReadNumber()
    {
        uint32_t value = 0;
        for (int i = 0; i < 3; i++) {
            const uint8_t byte = ReadByte();
            value = value << 7 | (byte & 0x7F);
            if (byte < 0x80)
                return value;
        }
        return value << 8 | ReadByte();
    }

    // The count of an inline value. False: a reference to an earlier one, which ends here.
    bool ReadCount(uint32_t& count)
    {
        const uint32_t header = ReadNumber();
        count = header >> 1;
        return (header & 1) && !Fails();
    }

    bool SkipString() // false for the empty one
    {
        uint32_t length;
        if (!ReadCount(length))
            return !Fails();
        Skip(length);
        return length > 0 && !Fails();
    }

    void SkipValues(uint64_t count, int depth)
    {
        for (; count > 0 && !Fails(); count--)
            SkipValue(depth + 1);
    }

    void SkipPairs(int depth)
    {
        while (SkipString())
            SkipValue(depth + 1);
    }

    void SkipItems(uint64_t itemSize, bool hasFlag)
    {
        uint32_t count;
        if (!ReadCount(count))
            return;
        Skip(hasFlag);
        Skip(count * itemSize);
    }

    void SkipArray(int depth);
    void SkipObject(int depth);
    void SkipVector(int depth);
    void SkipDictionary(int depth);
    Traits ReadTraits(uint32_t header);

    const uint8_t* m_position;
    const uint8_t* const m_end;
    ScanResult m_result = ScanResult::whole;
    Traits m_classes[kMostClasses];
    uint32_t m_classCount = 0;
};

void ValueScanner::SkipArray(int depth)
{
    uint32_t count;
    if (!ReadCount(count))
        return;
    SkipPairs(depth);
    SkipValues(count, depth);
}

ValueScanner::Traits ValueScanner::ReadTraits(uint32_t header)
{
    constexpr uint32_t kInline = 2, kReadsItself = 4, kDynamic = 8;
    Traits traits = {};
    if (!(header & kInline)) {
        const uint32_t index = header >> 2;
        if (index < m_classCount)
            return m_classes[index];
        Fail(ScanResult::broken);
        return traits;
    }
    if (header & kReadsItself || m_classCount == kMostClasses) {
        Fail(ScanResult::broken);
        return traits;
    }
    traits = { header >> 4, (header & kDynamic) != 0 };
    SkipString(); // the class
    for (uint32_t i = 0; i < traits.sealedCount && !Fails(); i++)
        SkipString();
    return m_classes[m_classCount++] = traits;
}

void ValueScanner::SkipObject(int depth)
{
    const uint32_t header = ReadNumber();
    if (Fails() || !(header & 1))
        return;
    const Traits traits = ReadTraits(header);
    SkipValues(traits.sealedCount, depth);
    if (traits.isDynamic && !Fails())
        SkipPairs(depth);
}

void ValueScanner::SkipVector(int depth)
{
    uint32_t count;
    if (!ReadCount(count))
        return;
    Skip(1);
    SkipString();
    SkipValues(count, depth);
}

void ValueScanner::SkipDictionary(int depth)
{
    uint32_t count;
    if (!ReadCount(count))
        return;
    Skip(1);
    SkipValues(uint64_t(count) * 2, depth);
}

void ValueScanner::SkipValue(int depth)
{
    if (depth > kDeepest) {
        Fail(ScanResult::broken);
        return;
    }
    uint32_t ignored;
    switch (Amf3Marker(ReadByte())) {
    case Amf3Marker::Undefined:
    case Amf3Marker::Null:
    case Amf3Marker::False:
    case Amf3Marker::True:
        return;
    case Amf3Marker::Integer:
        ReadNumber();
        return;
    case Amf3Marker::Double:
        Skip(8);
        return;
    case Amf3Marker::String:
    case Amf3Marker::XMLDocument:
    case Amf3Marker::XML:
    case Amf3Marker::ByteArray:
        return SkipItems(1, false);
    case Amf3Marker::Date:
        if (ReadCount(ignored))
            Skip(8);
        return;
    case Amf3Marker::Array:
        return SkipArray(depth);
    case Amf3Marker::Object:
        return SkipObject(depth);
    case Amf3Marker::VectorInt:
    case Amf3Marker::VectorUint:
        return SkipItems(4, true);
    case Amf3Marker::VectorDouble:
        return SkipItems(8, true);
    case Amf3Marker::VectorObject:
        return SkipVector(depth);
    case Amf3Marker::Dictionary:
        return SkipDictionary(depth);
    default:
        Fail(ScanResult::broken);
    }
}

} // namespace

ScanResult ScanAmf3Value(const uint8_t* bytes, size_t size, size_t& length)
{
    ValueScanner scanner(bytes, size);
    scanner.SkipValue(0);
    length = size_t(scanner.Position() - bytes);
    return scanner.Result();
}
