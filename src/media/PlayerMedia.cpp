#include "media/PlayerMedia.h"

#include "media/stream/NetStream.h"
#include "media/video/VideoDisplay.h"

VideoHooks* PlayerMedia::CreateVideoDisplay(SObject* node)
{
    return VideoDisplay::Create(node);
}

SecurityContext* PlayerMedia::GetStreamContext(NetStream* stream, bool& isLoading)
{
    return stream->GetMediaContext(isLoading);
}
