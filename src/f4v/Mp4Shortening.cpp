#include "f4v/Mp4Shortening.h"

#include "f4v/F4VRecords.h"
#include "host/runtime/PlatformFileSystem.h"
#include "host/runtime/SystemTables.h"

#include "windows.h"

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

// The boxes of a file up to its media, with tables that end behind their last entry.
class ShortBoxes {
public:
    explicit ShortBoxes(FileStream& file)
        : m_file(file)
    {
    }

    // Answers how long the box is in the file; 0 when it can't be read.
    uint32_t Take(int64_t at, int64_t end, size_t depth = 0);
    void MoveMedia(int64_t distance); // towards the beginning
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

void ShortBoxes::MoveMedia(int64_t distance)
{
    for (const size_t chunk : m_chunks)
        Store(chunk, 8, Load(chunk, 8) - uint64_t(distance));
}

// The film's end is known, so that a disk that stops reading isn't taken for it.
bool CopyRest(FileStream& from, int64_t at, int64_t end, OutputStream& to)
{
    constexpr uint32_t kAtOnce = 1 << 20;
    std::vector<uint8_t> bytes(kAtOnce);
    int64_t reached = 0;
    if (!from.Seek(at, SeekOrigin::start, reached))
        return false;
    for (uint32_t read = 0; at < end; at += read) {
        if (!from.Read(bytes.data(), kAtOnce, read) || read == 0 || !to.Write(bytes.data(), read))
            return false;
    }
    return true;
}

bool WriteShort(PlatformFileSystem& files, const ZyrelFileString& path, const ZyrelFileString& beside)
{
    constexpr int64_t kMostMoved = 16; // bytes for each that is given back
    const std::unique_ptr<FileStream> file(files.OpenRead(path));
    int64_t length = 0;
    if (!file || !file->GetSize(length))
        return false;
    ShortBoxes boxes(*file);
    const int64_t tables = boxes.Take(0, length); // behind what tells the file's type
    if (tables == 0 || length - tables < kHeaderBytes)
        return false;
    const int64_t media = tables + boxes.Take(tables, length);
    const int64_t won = media - int64_t(boxes.Bytes().size());
    if (media == tables || won <= 0 || (length - media) / kMostMoved > won)
        return false;
    boxes.MoveMedia(won);
    const std::unique_ptr<OutputStream> shorter(files.OpenWrite(beside, PlatformFileSystem::kCreate, true));
    return shorter && shorter->Write(boxes.Bytes().data(), uint32_t(boxes.Bytes().size()))
        && CopyRest(*file, media, length, *shorter);
}

} // namespace

bool ShortenMp4(PlatformFileSystem& files, const ZyrelFileString& path)
{
    CharString name;
    name.Format("%s.%u.tmp", path.GetUTF8(), GetCurrentProcessId());
    const ZyrelFileString beside(name.Text());
    const WideText from = LongPathForm(beside);
    if (WriteShort(files, path, beside)
        && files.paths.system->Move(from.Text(), LongPathForm(path).Text(), MOVEFILE_REPLACE_EXISTING))
        return true;
    files.DeleteFilePath(beside);
    return false;
}
