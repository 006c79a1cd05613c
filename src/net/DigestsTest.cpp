#include "net/Digests.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

std::string Hex(const uint8_t (&digest)[32])
{
    std::string text;
    for (const uint8_t byte : digest) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

TEST(Digests, OfKnownTexts)
{
    uint8_t digest[32];
    Sha256Digest("abc", 3, digest);
    EXPECT_EQ(Hex(digest), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    Sha256Context context;
    context.Update("dropped", 7);
    for (const size_t piece : { 1, 63, 64, 65 }) {
        context.Init();
        const std::string part(piece, 'a');
        for (size_t left = 1000000; left;) {
            const size_t count = std::min(left, piece);
            context.Update(part.data(), count);
            left -= count;
        }
        context.Finish(digest);
        EXPECT_EQ(Hex(digest), "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0") << piece;
    }
}

TEST(PlatformRandomSource, FillsBuffers)
{
    PlatformRandomSource source;
    uint64_t a[64] = {}, b[64] = {};
    EXPECT_EQ(source.Fill(nullptr, 1), PlatformRandomSource::kNoBuffer);
    EXPECT_EQ(source.Fill(a, sizeof a), PlatformRandomSource::kOk);
    EXPECT_EQ(source.Fill(b, sizeof b), PlatformRandomSource::kOk);
    EXPECT_NE(memcmp(a, b, sizeof a), 0);
}

} // namespace
