#include "media/PlayerMedia.h"

#include "media/video/VideoDisplay.h"

VideoHooks* PlayerMedia::CreateVideoDisplay(SObject* node)
{
    return VideoDisplay::Create(node);
}
