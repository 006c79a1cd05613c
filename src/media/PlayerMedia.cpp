#include "media/PlayerMedia.h"

#include "media/stream/NetStream.h"
#include "media/stream/NetStreams.h"
#include "media/video/VideoDisplay.h"

VideoHooks* PlayerMedia::CreateVideoDisplay(SObject* node)
{
    return VideoDisplay::Create(node);
}

void PlayerMedia::ResetVideoDecoders()
{
    NetStreams* const streams = NetStreams::Of(m_player);
    if (!streams)
        return;
    streams->ForEach([](NetStream* stream) {
        if (AsyncAVDecoder* const decoder = stream->Playback().Decoder())
            decoder->RestartVideo();
    });
}
