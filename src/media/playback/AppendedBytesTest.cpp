#include "media/playback/AppendedBytes.h"

#include "media/TestMedia.h"
#include "memory/PageHeap.h"

#include <gtest/gtest.h>

static std::string TakeAll(AppendedBytes& bytes)
{
    std::string found;
    while (const DecoderPayload message = bytes.Next())
        found += std::to_string(message->Type()) + "@" + std::to_string(message->GetTimestamp().Ms()) + ":"
            + std::to_string(message->Length()) + " ";
    return found;
}

TEST(AppendedBytes, CutsPiecesIntoMessages)
{
    PageHeap::Create(); // unless another test has
    FlvMaker film;
    film.Tag(8, 0, { 0x2f, 1 }).Tag(9, 10, { 0x12, 1, 2 }).Tag(9, 50, { 0x22, 1 }).Tag(9, 5000, { 0x12, 5 });
    AppendedBytes bytes;
    std::string found;
    for (const uint8_t byte : film.bytes) {
        bytes.Append(&byte, 1);
        found += TakeAll(bytes);
    }
    EXPECT_EQ(found, "8@0:2 9@10:3 9@50:2 9@5000:2 ");

    // Another file goes on where this one ended.
    bytes.Reset(true);
    bytes.Append(film.bytes.data(), film.bytes.size());
    EXPECT_EQ(TakeAll(bytes), "8@5000:2 9@5010:3 9@5050:2 9@10000:2 ");

    // Behind a seek nothing counts until the reset, and the time is the one asked for.
    bytes.Seek(700);
    bytes.Append(film.bytes.data(), film.bytes.size());
    EXPECT_EQ(TakeAll(bytes), "");
    bytes.Reset(false);
    const size_t second = 13 + 17;
    bytes.Append(film.bytes.data() + second, film.bytes.size() - second);
    EXPECT_EQ(TakeAll(bytes), "9@700:3 9@740:2 9@5690:2 ");

    std::string points;
    AppendedBytes::SeekPoint point;
    while (bytes.TakeSeekPoint(point))
        points += std::to_string(int(point.seconds * 1000)) + "@" + std::to_string(point.position) + " ";
    EXPECT_EQ(points, "10@30 5000@65 10@30 5000@65 10@0 5000@35 ");
}

TEST(AppendedBytes, TimesMayBeginAnew)
{
    PageHeap::Create(); // unless another test has
    const Bytes film = FlvMaker().Tag(9, -20, { 0x12, 1 }).Tag(9, 20, { 0x12, 1 }).bytes;
    AppendedBytes bytes;
    for (const char* const found : { "9@4294967276:2 9@20:2 ", "9@20:2 9@60:2 " }) {
        bytes.Append(film.data(), film.size());
        EXPECT_EQ(TakeAll(bytes), found);
        bytes.Reset(true);
    }
}

TEST(AppendedBytes, TakesNothingElse)
{
    PageHeap::Create(); // unless another test has
    const Bytes noise(100, 'x');
    AppendedBytes bytes;
    bytes.Append(noise.data(), noise.size());
    EXPECT_EQ(TakeAll(bytes), "");
    const Bytes film = FlvMaker().Tag(8, 0, { 0x2f, 1 }).bytes;
    bytes.Append(film.data(), film.size());
    EXPECT_EQ(TakeAll(bytes), "");
    bytes.Reset(true);
    bytes.Append(film.data(), film.size());
    EXPECT_EQ(TakeAll(bytes), "8@0:2 ");
}
