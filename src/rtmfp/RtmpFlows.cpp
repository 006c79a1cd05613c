#include "rtmfp/RtmpFlows.h"

#include "rtmfp/RtmfpWire.h"

static constexpr std::string_view kMark = "TC";
static constexpr uint8_t kHasStreamId = 0x04;

std::string MakeFlowMetadata(uint32_t streamId)
{
    std::string metadata(kMark);
    metadata += char(kHasStreamId);
    AppendVlu(metadata, streamId);
    return metadata;
}

bool ReadFlowMetadata(std::string_view metadata, uint32_t& streamId)
{
    streamId = 0;
    if (!metadata.starts_with(kMark))
        return false;
    SerialStream in(metadata.data() + kMark.size(), metadata.size() - kMark.size());
    if (in.Remaining() && in.ReadByte() & kHasStreamId)
        streamId = uint32_t(ReadVlu(in));
    return !in.Failed();
}

std::string MakeFlowMessage(int type, uint32_t timestamp, std::string_view payload)
{
    std::string bytes(1, char(type));
    AppendBigEndian(bytes, timestamp, 4);
    return bytes.append(payload);
}

std::unique_ptr<TCMessage> ReadFlowMessage(std::string_view bytes, uint32_t streamId)
{
    SerialStream in(bytes.data(), bytes.size());
    const uint8_t type = in.ReadByte();
    const uint32_t timestamp = in.ReadU32();
    if (in.Failed())
        return nullptr;
    const std::string_view payload = ReadRest(in);
    std::unique_ptr<TCMessage> message(TCMessage::Create(uint32_t(payload.size())));
    if (!message || !message->Append(payload.data(), uint32_t(payload.size())))
        return nullptr;
    message->header.type = type;
    message->SetTimestamp(timestamp);
    message->SetStreamId(streamId);
    return message;
}
