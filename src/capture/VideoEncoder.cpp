#include "capture/VideoEncoder.h"
#include "runtime/PlayerTrace.h"

VideoEncoder::~VideoEncoder()
{
    if (m_refCount != 0)
        TraceAssert();
}

void VideoEncoder::Release()
{
    if (--m_refCount == 0)
        delete this;
}
