#include "memory/SerialStream.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <cstring>

// Reads values of all kinds, as the bytes themselves ask for them, and writes each
// one again.
FUZZ_TARGET(SerialStream)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    SerialStream in(data, size);
    SerialStream out;
    while (!in.Failed()) {
        const uint64_t before = in.Position();
        const uint8_t kind = in.ReadByte();
        out.WriteByte(kind);
        switch (kind % 6) {
        case 0:
            out.WriteU16(in.ReadU16());
            break;
        case 1:
            out.WriteU32(in.ReadU32());
            break;
        case 2:
            out.WriteDouble(in.ReadDouble());
            break;
        case 3:
            out.WriteString(in.ReadString(SerialStream::kShortString).Text(), SerialStream::kShortString);
            break;
        case 4:
            out.WriteString(in.ReadString(SerialStream::kLongString).Text(), SerialStream::kLongString);
            break;
        case 5:
            if (const uint8_t* const bytes = in.ReadBytes(kind))
                out.WriteBytes(bytes, kind);
            break;
        }
        if (in.Position() <= before)
            abort();
        const bool isText = kind % 6 == 3 || kind % 6 == 4;
        if (!in.Failed() && !isText
            && memcmp(data + before, out.Data() + out.Position() - (in.Position() - before), in.Position() - before)
                != 0)
            abort();
    }
}
