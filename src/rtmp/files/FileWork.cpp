#include "rtmp/files/FileWork.h"

#include "runtime/DownloadFileSink.h"
#include "runtime/PlatformFileSystem.h"
#include "runtime/PlatformThread.h"
#include "runtime/WorkForUser.h"

#include <algorithm>
#include <optional>

static constexpr uint32_t kPiece = 1 << 16;

void FileThreadWork::Start(const std::shared_ptr<FileThreadWork>& work)
{
    auto* const held = new std::shared_ptr<FileThreadWork>(work);
    const auto run = [](void* data) {
        const std::unique_ptr<std::shared_ptr<FileThreadWork>> held(
            static_cast<std::shared_ptr<FileThreadWork>*>(data));
        FileThreadWork& work = **held;
        std::optional<WorkForUser> kept;
        if (work.outlastsMovie)
            kept.emplace(WorkForUser::kDiskMs);
        work.hasSucceeded = work.Run();
        work.m_hasEnded = true;
    };
    if (StartRawThread(run, held))
        return;
    delete held;
    work->m_hasEnded = true;
}

bool FileLoad::Run()
{
    constexpr int64_t kLargest = 1 << 30; // scripts get a copy
    PlatformFileSystem files;
    const std::unique_ptr<FileStream> file(files.OpenRead(m_path));
    int64_t size = 0;
    if (!file || !file->GetSize(size) || size > kLargest)
        return false;
    if (size > 0) {
        auto* const buffer = static_cast<uint8_t*>(FixedAlloc(size_t(size), kMayFail));
        if (!buffer)
            return false;
        bytes.Adopt(buffer, uint32_t(size));
    }
    m_total = size;
    m_hasBegun = true;
    for (uint32_t done = 0; done < bytes.Size(); m_done = done) {
        uint32_t count = 0;
        if (m_isCancelled || !file->Read(bytes.Data() + done, std::min(kPiece, bytes.Size() - done), count)
            || count == 0)
            return false;
        done += count;
    }
    return true;
}

bool FileSave::Run()
{
    PlatformFileSystem files;
    DownloadFileSink sink(m_path);
    std::unique_ptr<FileAppendWriter> writer(sink.Open(files));
    if (!writer)
        return false;
    m_total = bytes.Size();
    m_hasBegun = true;
    bool isWhole = true;
    for (uint32_t done = 0; isWhole && done < bytes.Size(); m_done = done) {
        const uint32_t count = std::min(kPiece, bytes.Size() - done);
        isWhole = !m_isCancelled && writer->Append(bytes.Data() + done, count);
        WorkForUser::GoesOn(WorkForUser::kDiskMs);
        done += count;
    }
    writer.reset();
    if (isWhole && !m_isCancelled)
        return sink.Commit(nullptr, nullptr, nullptr);
    sink.Abort();
    return false;
}
