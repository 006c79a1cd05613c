#include "platform/net/BodyUnpacker.h"
#include "platform/net/CookieJar.h"
#include "platform/net/HttpAnswer.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <cstring>
#include <string>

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
    const std::string* coding = answer.Find("Content-Encoding");
    if (coding && BodyUnpacker::Knows(*coding)) {
        BodyUnpacker body(answer);
        for (int count; total < 1000000 && (count = body.Read(buffer, sizeof buffer)) > 0;)
            total += size_t(count);
        return;
    }
    for (int count; (count = answer.ReadBody(buffer, sizeof buffer)) > 0;)
        total += size_t(count);
    if (total > size)
        __builtin_trap();
}

// Whatever a server says, other servers never get it, and it stays within its line.
FUZZ_TARGET(Cookies)
{
    CookieJar jar;
    const std::string text(reinterpret_cast<const char*>(data), size);
    for (size_t start = 0; start < size;) {
        const size_t end = std::min(text.find('\n', start), size);
        jar.Set("a.b.co.uk", "/x/y", text.substr(start, end - start));
        start = end + 1;
    }
    const std::string own = jar.For("a.b.co.uk", "/x/y", true);
    if (std::any_of(own.begin(), own.end(), [](char c) { return (uint8_t(c) < 32 && c != '\t') || c == 127; }))
        __builtin_trap();
    for (const char* other : { "co.uk", "c.co.uk", "xb.co.uk", "d.org" }) {
        if (!jar.For(other, "/x/y", true).empty())
            __builtin_trap();
    }
}
