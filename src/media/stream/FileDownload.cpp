#include "media/stream/FileDownload.h"

#include "player/CorePlayer.h"
#include "player/DeferredDeleteList.h"

void FileDownload::End(CorePlayer& player, FileDownload* download)
{
    if (!download)
        return;
    download->Cancel();
    player.deferredDeletes.Add(download, [](void* thing) { delete static_cast<FileDownload*>(thing); });
}

void FileDownload::OnData(const uint8_t* data, uint32_t length)
{
    m_hasBegun = true;
    if (m_source->OnData(data, length))
        return;
    m_hasFailed = true;
    Cancel();
}

bool FileDownload::OnRedirect(const char* url)
{
    m_lastUrl = url;
    return true;
}
