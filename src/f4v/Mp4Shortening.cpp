#include "f4v/Mp4Shortening.h"

#include "f4v/F4VRecords.h"
#include "runtime/DownloadFileSink.h"
#include "runtime/PlatformFileSystem.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <vector>

namespace {

constexpr uint32_t kHeaderBytes = 8;

// Where the tables lie, from the outside to the inside.
constexpr uint32_t kWay[] = { FourCC("moov"), FourCC("trak"), FourCC("mdia"), FourCC("minf"), FourCC("stbl") };

struct Table {
    uint32_t type;
    uint32_t countAt; // the entries follow it
    uint32_t entryBytes;
};
constexpr Table kTables[] = {
    { FourCC("stts"), 12, 8 },
    { FourCC("ctts"), 12, 8 },
    { FourCC("stsc"), 12, 12 },
    { FourCC("stsz"), 16, 4 },
    { FourCC("stss"), 12, 4 },
    { FourCC("co64"), 12, 8 },
};

// A box at the top of the file.
struct TopBox {
    uint32_t type;
    int64_t at;
    int64_t size; // 0: it can't be read
    int64_t End() const { return at + size; }
};

// The boxes of a file without its media, with tables that end behind their last entry.
class ShortBoxes {
public:
    explicit ShortBoxes(FileStream& file)
        : m_file(file)
    {
    }

    // Answers how long the box is in the file; 0 when it can't be read.
    uint32_t Take(int64_t at, int64_t end, size_t depth = 0);
    bool PlaceMedia(const std::vector<TopBox>& media); // behind the boxes, one behind the other
    const std::vector<uint8_t>& Bytes() const { return m_bytes; }

private:
    bool Append(int64_t at, size_t count);
    uint64_t Load(size_t at, int count) const;
    void Store(size_t at, int count, uint64_t value);

    FileStream& m_file;
    std::vector<uint8_t> m_bytes;
    std::vector<size_t> m_chunks; // where the places of chunks stand
};

bool ShortBoxes::Append(int64_t at, size_t count)
{
    const size_t before = m_bytes.size();
    m_bytes.resize(before + count);
    int64_t reached = 0;
    uint32_t read = 0;
    return count == 0
        || (m_file.Seek(at, SeekOrigin::start, reached) && m_file.Read(&m_bytes[before], uint32_t(count), read)
            && read == count);
}

uint64_t ShortBoxes::Load(size_t at, int count) const
{
    uint64_t value = 0;
    for (int i = 0; i < count; i++)
        value = value << 8 | m_bytes[at + size_t(i)];
    return value;
}

void ShortBoxes::Store(size_t at, int count, uint64_t value)
{
    for (int i = count - 1; i >= 0; i--, value >>= 8)
        m_bytes[at + size_t(i)] = uint8_t(value);
}

uint32_t ShortBoxes::Take(int64_t at, int64_t end, size_t depth)
{
    const size_t begin = m_bytes.size();
    if (end - at < kHeaderBytes || !Append(at, kHeaderBytes))
        return 0;
    const auto size = uint32_t(Load(begin, 4)), type = uint32_t(Load(begin + 4, 4));
    if (size < kHeaderBytes || size > end - at)
        return 0;
    const Table* const table
        = std::find_if(std::begin(kTables), std::end(kTables), [&](const Table& each) { return each.type == type; });
    const bool isDescriptions = depth == std::size(kWay) && type == FourCC("stsd");
    if (type == FourCC("skip")) {
        m_bytes.resize(begin);
        return size;
    }
    if (isDescriptions || (depth < std::size(kWay) && type == kWay[depth])) {
        const uint32_t fixed = isDescriptions ? 16 : kHeaderBytes;
        if (size < fixed || !Append(at + kHeaderBytes, fixed - kHeaderBytes))
            return 0;
        // Less than a header may be left of the descriptions' room.
        for (int64_t child = at + fixed; at + size - child >= kHeaderBytes;) {
            const uint32_t taken = Take(child, at + size, depth + 1);
            if (taken == 0)
                return 0;
            child += taken;
        }
    } else if (depth == std::size(kWay) && table != std::end(kTables)) {
        const uint32_t fixed = table->countAt + 4;
        if (size < fixed || !Append(at + kHeaderBytes, fixed - kHeaderBytes))
            return 0;
        const uint64_t used = Load(begin + table->countAt, 4) * table->entryBytes;
        if (used > size - fixed || !Append(at + fixed, size_t(used)))
            return 0;
        for (size_t entry = begin + fixed; type == FourCC("co64") && entry < m_bytes.size(); entry += 8)
            m_chunks.push_back(entry);
    } else if (!Append(at + kHeaderBytes, size - kHeaderBytes)) {
        return 0;
    }
    Store(begin, 4, m_bytes.size() - begin);
    return size;
}

bool ShortBoxes::PlaceMedia(const std::vector<TopBox>& media)
{
    for (const size_t chunk : m_chunks) {
        const auto from = int64_t(Load(chunk, 8));
        auto to = int64_t(m_bytes.size());
        auto box = media.begin();
        for (; box != media.end() && from >= box->End(); box++)
            to += box->size;
        if (box == media.end() || from < box->at)
            return false;
        Store(chunk, 8, uint64_t(to + from - box->at));
    }
    return true;
}

TopBox ReadTopBox(FileStream& file, int64_t at, int64_t length)
{
    uint8_t bytes[16] = {};
    int64_t reached = 0;
    uint32_t read = 0;
    if (!file.Seek(at, SeekOrigin::start, reached) || !file.Read(bytes, sizeof(bytes), read) || read < kHeaderBytes)
        return {};
    const auto load = [&](int begin, int end) {
        int64_t value = 0;
        for (int i = begin; i < end; i++)
            value = value << 8 | bytes[i];
        return value;
    };
    int64_t size = load(0, 4);
    if (size == 0) // it reaches to the end of the file
        size = length - at;
    else if (size == 1)
        size = load(8, 16);
    return { uint32_t(load(4, 8)), at, size < kHeaderBytes || size > length - at ? 0 : size };
}

// The end is known, so that a disk that stops reading isn't taken for it.
bool Copy(FileStream& from, const TopBox& box, FileAppendWriter& to)
{
    constexpr int64_t kAtOnce = 1 << 20;
    std::vector<uint8_t> bytes(kAtOnce);
    int64_t reached = 0;
    if (!from.Seek(box.at, SeekOrigin::start, reached))
        return false;
    uint32_t read = 0;
    for (int64_t left = box.size; left > 0; left -= read) {
        if (!from.Read(bytes.data(), uint32_t(std::min(kAtOnce, left)), read) || read == 0
            || !to.Append(bytes.data(), read))
            return false;
    }
    return true;
}

bool WriteShort(PlatformFileSystem& files, DownloadFileSink& sink)
{
    constexpr int64_t kMostMoved = 16; // bytes for each that is given back
    const std::unique_ptr<FileStream> file(files.OpenRead(sink.FinalPath()));
    int64_t length = 0;
    if (!file || !file->GetSize(length))
        return false;
    ShortBoxes boxes(*file);
    std::vector<TopBox> media;
    int64_t mediaBytes = 0;
    for (TopBox box {}; box.End() < length;) {
        box = ReadTopBox(*file, box.End(), length);
        if (box.type == FourCC("mdat")) {
            media.push_back(box);
            mediaBytes += box.size;
        } else if (box.type != FourCC("skip") && boxes.Take(box.at, length) == 0) {
            return false;
        }
        if (box.size == 0)
            return false;
    }
    const int64_t won = length - mediaBytes - int64_t(boxes.Bytes().size());
    if (won <= 0 || mediaBytes / kMostMoved > won || !boxes.PlaceMedia(media))
        return false;
    const std::unique_ptr<FileAppendWriter> shorter(sink.Open(files));
    return shorter && shorter->Append(boxes.Bytes().data(), uint32_t(boxes.Bytes().size()))
        && std::ranges::all_of(media, [&](const TopBox& box) { return Copy(*file, box, *shorter); });
}

} // namespace

bool ShortenMp4(PlatformFileSystem& files, const ZyrelFileString& path)
{
    DownloadFileSink sink(path);
    if (WriteShort(files, sink))
        return sink.Commit(nullptr, nullptr, nullptr);
    sink.Abort();
    return false;
}
