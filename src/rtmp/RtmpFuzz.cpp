#include "memory/PageHeap.h"
#include "rtmp/RtmpChunkReader.h"
#include "tools/testkit/Fuzz.h"

#include <cstdlib>
#include <string>

namespace {

class Digest : public RtmpMessageListener {
public:
    void OnMessage(std::unique_ptr<TCMessage> message) override
    {
        if (message->Length())
            text.append(reinterpret_cast<const char*>(message->Payload()), message->Length());
        text += char(message->Type());
        text += std::to_string(message->GetTimestamp().Ms());
    }

    std::string text;
};

} // namespace

// Where the bytes are cut changes nothing.
FUZZ_TARGET(RtmpChunks)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    Digest whole;
    Digest cut;
    RtmpChunkReader atOnce(whole);
    RtmpChunkReader byPieces(cut);
    const bool isGood = atOnce.Take(data, size);
    for (size_t pos = 0; pos < size; pos += 7)
        byPieces.Take(data + pos, size - pos < 7 ? size - pos : 7);
    if (isGood == byPieces.IsBroken() || whole.text != cut.text)
        abort();
}
