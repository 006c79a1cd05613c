#include "platform/net/HttpAnswer.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <cstring>

namespace {

struct MemorySource : ByteSource {
    int Read(char* buffer, int length) override
    {
        const size_t count = std::min({ size, size_t(length), piece });
        memcpy(buffer, data, count);
        data += count;
        size -= count;
        return int(count);
    }
    const uint8_t* data;
    size_t size;
    size_t piece;
};

} // namespace

// The first byte says in how large pieces the answer arrives.
FUZZ_TARGET(HttpAnswer)
{
    if (size < 1)
        return;
    MemorySource source;
    source.data = data + 1;
    source.size = size - 1;
    source.piece = size_t(data[0]) + 1;
    HttpAnswer answer(source);
    if (!answer.ReadHead(true))
        return;
    char buffer[100];
    size_t total = 0;
    for (int count; (count = answer.ReadBody(buffer, sizeof buffer)) > 0;)
        total += size_t(count);
    if (total > size)
        __builtin_trap();
}
