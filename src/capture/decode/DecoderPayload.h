#pragma once

#include "memory/TCMessage.h"

#include <cstdint>
#include <memory>

constexpr int kNoCodec = 2048;

inline bool IsAudio(const TCMessage& message)
{
    return message.GetMediaKind() == 0;
}
inline bool IsVideo(const TCMessage& message)
{
    return message.GetMediaKind() == 1;
}

// What the first bytes say; -1 where they are missing.
inline int FirstByte(const TCMessage& message)
{
    return message.Length() > 0 ? message.Payload()[0] : -1;
}
inline int SecondByte(const TCMessage& message)
{
    return message.Length() > 1 ? message.Payload()[1] : -1;
}
inline int FrameTypeOf(const TCMessage& message)
{
    return FirstByte(message) >> 4;
}
inline int VideoCodecOf(const TCMessage& message)
{
    return FirstByte(message) < 0 ? -1 : FirstByte(message) & 0xf;
}
inline bool IsAvcPacket(const TCMessage& message, AvcPacketType type)
{
    return IsVideo(message) && VideoCodecOf(message) == kAvcVideo && FrameTypeOf(message) != kInfoFrame
        && SecondByte(message) == type;
}
inline bool IsDecoderHeader(const TCMessage& message)
{
    return IsDecoderHeader(message.Type(), message.Payload(), message.Length());
}
// A picture that needs no other. Headers and end marks of H.264 look like one.
inline bool IsKeyFrame(const TCMessage& message)
{
    return IsVideo(message) && FrameTypeOf(message) == kKeyFrame
        && (VideoCodecOf(message) != kAvcVideo || SecondByte(message) == kAvcSample);
}

// Whether a film says that of itself, which it does once. All else in it is heard and seen each time it plays.
bool IsAboutFilm(const TCMessage& message);

// When a message is to be shown: H.264 pictures come in another order than they are seen in.
StreamTime PresentationTime(const TCMessage& message);

// A message on its way through a decoder.
using DecoderPayload = std::shared_ptr<const TCMessage>;

// What it takes of memory: somebody may send countless empty ones.
inline size_t SizeOf(const DecoderPayload& message)
{
    return message->Length() + sizeof(TCMessage);
}
