#pragma once

#include <cstddef>
#include <cstdint>

// The numbers in messages of streams (TCMessage), as they stand in FLV files and go to servers and
// between programs.

// What a message holds.
enum TCMessageType : uint8_t {
    kSetChunkSizeMessage = 1, // the first ones are about the connection
    kAbortMessage = 2,
    kAcknowledgementMessage = 3,
    kUserControlMessage = 4,
    kAcknowledgementWindowMessage = 5,
    kPeerBandwidthMessage = 6,
    kAudioMessage = 8,
    kVideoMessage = 9,
    kData3Message = 15, // with a zero byte in front, as the next two
    kSharedObject3Message = 16,
    kCommand3Message = 17,
    kDataMessage = 18,
    kSharedObjectMessage = 19,
    kCommandMessage = 20,
    kAggregateMessage = 22,
    kOtherMessage = 23,      // waits in a queue of its own
    kStageAudioMessage = 40, // the last ones stay within the program
    kStageVideoMessage = 41,
};

// What each type is for. A new one needs its row here: the compiler asks for it.
enum class MessageKind { connection, control, audio, video, data, sharedObject, command, aggregate, other };

constexpr MessageKind KindOf(TCMessageType type)
{
    switch (type) {
    case kSetChunkSizeMessage:
    case kAbortMessage:
    case kAcknowledgementMessage:
    case kAcknowledgementWindowMessage:
    case kPeerBandwidthMessage:
        return MessageKind::connection;
    case kUserControlMessage:
        return MessageKind::control;
    case kAudioMessage:
    case kStageAudioMessage:
        return MessageKind::audio;
    case kVideoMessage:
    case kStageVideoMessage:
        return MessageKind::video;
    case kDataMessage:
    case kData3Message:
        return MessageKind::data;
    case kSharedObjectMessage:
    case kSharedObject3Message:
        return MessageKind::sharedObject;
    case kCommandMessage:
    case kCommand3Message:
        return MessageKind::command;
    case kAggregateMessage:
        return MessageKind::aggregate;
    case kOtherMessage:
        return MessageKind::other;
    }
    return MessageKind::connection; // a type that nobody knows; connections pass them over
}

// What a user control message begins with.
namespace ControlEvent {
enum Number : uint16_t {
    kStreamBegin = 0,
    kStreamEnd = 1,
    kStreamDry = 2,
    kSetBufferLength = 3,
    kStreamIsRecorded = 4,
    kStreamIsLive = 5,
    kPingRequest = 6,
    kPingResponse = 7,
    kBufferEmpty = 31,
    kBufferReady = 32,
    kSync = 34,          // what follows it waits until it has come on several flows
    kSilenceLimits = 41, // for the server, and for peers
};
}

// What a shared object's message is made of.
namespace SharedObjectEvent {
enum Number : uint8_t {
    kUse = 1,
    kRelease = 2,
    kRequestChange = 3,
    kServerChange = 4,
    kConfirm = 5,
    kCall = 6,
    kStatus = 7,
    kClear = 8,
    kDelete = 9,
    kRequestDelete = 10,
    kUseDone = 11,
};
}

// The upper half of sound's first byte; also of sounds in movies.
enum SoundCodecId : uint8_t {
    kRawSound = 0,
    kAdpcmSound = 1,
    kMp3Sound = 2,
    kRawLittleEndianSound = 3,
    kNelly16Sound = 4,
    kNelly8Sound = 5,
    kNellySound = 6, // at the rate that the byte names
    kALawSound = 7,
    kMuLawSound = 8,
    kAacSound = 10,
    kSpeexSound = 11,
};

// The lower half of a picture's first byte; also of videos in movies.
enum VideoCodecId : uint8_t {
    kSorensonVideo = 2,
    kScreenVideo = 3,
    kVp6Video = 4,
    kVp6AlphaVideo = 5,
    kScreenVideo2 = 6,
    kAvcVideo = 7,
};

// Its upper half.
enum VideoFrameType : uint8_t {
    kKeyFrame = 1,
    kInterFrame = 2,
    kDisposableFrame = 3,
    kInfoFrame = 5, // says something of the stream
};

// The second byte of H.264 and of AAC, which has no end.
enum AvcPacketType : uint8_t { kAvcHeader = 0, kAvcSample = 1, kAvcEnd = 2 };

// Whether a message holds what a decoder must hear before anything else: it is sent only once.
inline bool IsDecoderHeader(int type, const void* payload, size_t length)
{
    const auto* const bytes = static_cast<const uint8_t*>(payload);
    if (length < 2 || bytes[1] != kAvcHeader)
        return false;
    return (type == kAudioMessage && bytes[0] >> 4 == kAacSound)
        || (type == kVideoMessage && (bytes[0] & 15) == kAvcVideo && bytes[0] >> 4 != kInfoFrame);
}
