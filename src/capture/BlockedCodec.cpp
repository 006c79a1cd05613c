#include "capture/BlockedCodec.h"
#include "raster/BitmapImage.h"
#include "raster/pixels/ArgbSpans.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cstring>

static constexpr int kHeaderBytes = 5;

static int ReadU16(const uint8_t* data)
{
    return data[0] << 8 | data[1];
}

void GrowingBuffer::Reserve(size_t size)
{
    if (capacity >= size)
        return;
    FixedFree(data);
    data = nullptr;
    capacity = length = 0;
    data = static_cast<uint8_t*>(FixedAlloc(size, kZeroFill));
    capacity = size;
}

void GrowingBuffer::Assign(const uint8_t* from, size_t size)
{
    Reserve(size);
    memcpy(data, from, size);
    length = size;
}

BlockedCodec::BlockedCodec() = default;

BlockedCodec::~BlockedCodec()
{
    FreeTiles();
    delete m_palette;
    for (z_stream& stream : m_inflaters)
        inflateEnd(&stream);
}

bool BlockedCodec::SetFormat(int imageWidth, int imageHeight, int blockWidth, int blockHeight)
{
    if (m_tiles && imageWidth == m_imageWidth && imageHeight == m_imageHeight && blockWidth == m_blockWidth
        && blockHeight == m_blockHeight)
        return true;
    FreeTiles();
    m_imageWidth = imageWidth;
    m_imageHeight = imageHeight;
    m_blockWidth = blockWidth;
    m_blockHeight = blockHeight;
    if (imageWidth <= 0 || imageHeight <= 0 || blockWidth <= 0 || blockHeight <= 0)
        return false;
    ResizeGrid();
    return true;
}

// There is none until all of it is there: memory may run out.
void BlockedCodec::ResizeGrid()
{
    const int columns = (m_imageWidth + m_blockWidth - 1) / m_blockWidth;
    const int rows = (m_imageHeight + m_blockHeight - 1) / m_blockHeight;
    auto** const tiles
        = static_cast<ScreenVideoTile**>(FixedNewArray(size_t(columns) * size_t(rows), sizeof(ScreenVideoTile*)));
    for (int i = 0; i < columns * rows; i++) {
        ScreenVideoTile* tile = new ScreenVideoTile;
        tile->width = std::min(m_blockWidth, m_imageWidth - i % columns * m_blockWidth);
        tile->rows = std::min(m_blockHeight, m_imageHeight - i / columns * m_blockHeight);
        tiles[i] = tile;
    }
    m_tiles = tiles;
    m_columns = columns;
    m_rows = rows;
}

void BlockedCodec::FreeTiles()
{
    for (int i = 0; i < m_columns * m_rows; i++)
        delete m_tiles[i];
    FixedFree(m_tiles);
    m_tiles = nullptr;
    m_columns = m_rows = 0;
}

size_t BlockedCodec::BlockCapacity(size_t atLeast) const
{
    return std::max(atLeast, (size_t(m_blockWidth) * size_t(m_blockHeight) * 312 / 100 + 64) & ~size_t(15));
}

const ScreenVideoPalette& BlockedCodec::Palette()
{
    if (!m_palette)
        m_palette = new ScreenVideoPalette;
    return *m_palette;
}

uint8_t* BlockedCodec::Scratch()
{
    m_scratch.Reserve(BlockCapacity(1024));
    return m_scratch.data;
}

int BlockedCodec::DecodeMessage(const uint8_t* message, int length, int codecId)
{
    if (codecId != kScreenVideo2)
        return length < kHeaderBytes ? -1 : UnpackBlocks(message + kHeaderBytes, length - kHeaderBytes, codecId);

    static constexpr int kHasPalette = 1, kHasKeyBlocks = 2;
    const uint8_t* data = message + kHeaderBytes + 1;
    int left = length - kHeaderBytes - 1;
    if (left < 0)
        return -1;
    const int flags = message[kHeaderBytes];
    int total = 0;
    const auto pass = [&](int used) {
        data += used;
        left -= used;
        total += used;
    };
    if (flags & kHasPalette)
        pass(ReadPalette(data, left));
    const int used = UnpackBlocks(data, left, codecId);
    if (used <= 0)
        return -1;
    pass(used);
    if (left > 0 && flags & kHasKeyBlocks) {
        const int keyBytes = UnpackBlocks(data, left, codecId);
        PlayerTrace("Unpacked %d bytes from iframes in compound msg\n", keyBytes);
        if (keyBytes < 0)
            return -1;
        pass(keyBytes);
    }
    if (left > 0)
        TraceAssert();
    return total;
}

int BlockedCodec::ReadPalette(const uint8_t* data, int length)
{
    if (length < 2)
        return length;
    const int size = ReadU16(data);
    if (size == 0 || size > length - 2)
        return 2;
    size_t produced = BlockCapacity(1024);
    if (Decompress(Scratch(), produced, data + 2, size_t(size)) && produced == ScreenVideoPalette::kBytes) {
        Palette();
        m_palette->Load(m_scratch.data);
    }
    return size + 2;
}

int BlockedCodec::UnpackBlocks(const uint8_t* data, int length, int codecId)
{
    int at = 0;
    for (int i = 0; i < m_columns * m_rows; i++) {
        const int size = length - at >= 2 ? ReadU16(data + at) : length;
        if (size > length - at - 2) {
            PlayerTrace("*** BlockedCodec::UnpackBlock error exit due to bad data size\n");
            return -1;
        }
        if (size && !UnpackBlock(*m_tiles[i], data + at + 2, size, codecId))
            return -1;
        at += size + 2;
    }
    return at;
}

bool BlockedCodec::UnpackBlock(ScreenVideoTile& tile, const uint8_t* data, int length, int codecId)
{
    tile.pixels.Reserve(BlockCapacity(256));
    tile.isDrawn = false;
    if (codecId != kScreenVideo2) {
        tile.format = 0;
        return DecodePlainBlock(tile, data, size_t(length));
    }
    tile.format = *data++;
    length--;
    if (tile.format & kBlockDiffRows) {
        if (length < 2)
            return false;
        tile.firstRow = data[0];
        tile.rowCount = data[1];
        data += 2;
        length -= 2;
    }
    if (tile.format & kBlockRelative)
        return DecodeRelativeBlock(tile, data, size_t(length));
    if (!length)
        return true;
    if (!DecodePlainBlock(tile, data, size_t(length)))
        return false;
    if (tile.pixels.length)
        tile.reference.Assign(tile.pixels.data, tile.Bytes());
    return true;
}

// A block that says all about itself. Rows that are missing at its end become black.
bool BlockedCodec::DecodePlainBlock(ScreenVideoTile& tile, const uint8_t* data, size_t length)
{
    size_t produced = BlockCapacity(256);
    if ((tile.format & kBlockDepthMask) == 0) {
        if (!Decompress(tile.pixels.data, produced, data, length))
            return false;
    } else {
        if (!Decompress(Scratch(), produced, data, length))
            return false;
        tile.referenceCodes.Assign(m_scratch.data, produced);
        if ((tile.format & kBlockDepthMask) != kBlockPalette)
            return true; // of no known depth: the pixels stay
        produced = Palette().DecodePaletteCodes(m_scratch.data, produced, tile.pixels.data, tile.Bytes());
    }
    if (!produced)
        return true;
    if (produced < tile.Bytes())
        memset(tile.pixels.data + produced, 0, tile.Bytes() - produced);
    tile.pixels.length = tile.Bytes();
    return true;
}

bool BlockedCodec::DecodeRelativeBlock(ScreenVideoTile& tile, const uint8_t* data, size_t length)
{
    if (!tile.reference.length)
        return false;
    const size_t rowBytes = tile.RowBytes();
    size_t head = 0;
    size_t middle = tile.Bytes();
    if (tile.format & kBlockDiffRows) {
        if (tile.firstRow + tile.rowCount > tile.rows)
            return false;
        head = tile.firstRow * rowBytes;
        middle = tile.rowCount * rowBytes;
        const size_t behind = head + middle;
        memcpy(tile.pixels.data, tile.reference.data, head);
        memcpy(tile.pixels.data + behind, tile.reference.data + behind, tile.Bytes() - behind);
        tile.pixels.length = tile.Bytes();
    }
    if (!length || !middle)
        return true;
    if (!InflateRows(tile, data, length, tile.pixels.data + head, middle))
        return false;
    tile.pixels.length = tile.Bytes();
    return true;
}

// Rows that are damaged or missing become black.
bool BlockedCodec::InflateRows(ScreenVideoTile& tile, const uint8_t* data, size_t length, uint8_t* target, size_t room)
{
    const bool primed = tile.format & kBlockPrimed;
    const bool palette = (tile.format & kBlockDepthMask) == kBlockPalette;
    z_stream& stream = m_inflaters[primed];
    if ((stream.state ? inflateReset(&stream) : inflateInit2(&stream, primed ? -15 : 15)) != Z_OK)
        return false;
    if (primed) {
        // What lies further back than the window can't be referred to.
        const GrowingBuffer& primer = palette && tile.referenceCodes.length ? tile.referenceCodes : tile.reference;
        const size_t size = std::min<size_t>(primer.length, 32768);
        if (inflateSetDictionary(&stream, primer.data + primer.length - size, uInt(size)) != Z_OK)
            return false;
    }
    stream.next_in = const_cast<Bytef*>(data);
    stream.avail_in = uInt(length);
    stream.next_out = palette ? Scratch() : target;
    const size_t outputRoom = palette ? m_scratch.capacity : room;
    stream.avail_out = uInt(outputRoom);
    const int result = inflate(&stream, Z_SYNC_FLUSH);
    size_t produced = outputRoom - stream.avail_out;
    if (palette)
        produced = Palette().DecodePaletteCodes(m_scratch.data, produced, target, room);
    else if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
        produced = 0;
    memset(target + produced, 0, room - produced);
    return true;
}

bool BlockedCodec::Decompress(uint8_t* destination, size_t& length, const uint8_t* source, size_t sourceLength)
{
    if (!sourceLength) {
        length = 0;
        return true;
    }
    z_stream& stream = m_inflaters[0];
    if ((stream.state ? inflateReset(&stream) : inflateInit(&stream)) != Z_OK)
        return false;
    stream.next_in = const_cast<Bytef*>(source);
    stream.avail_in = uInt(sourceLength);
    stream.next_out = destination;
    stream.avail_out = uInt(length);
    const int result = inflate(&stream, Z_FINISH);
    length -= stream.avail_out;
    return result == Z_STREAM_END;
}

void BlockedCodec::DrawToBitmap(BitmapImage& bitmap, bool onlyNewBlocks)
{
    if (bitmap.surfaceBacked || bitmap.width < m_imageWidth || bitmap.height < m_imageHeight)
        return;
    uint8_t* bits = bitmap.AcquireBits();
    if (!bits)
        return;
    Draw(bits, bitmap.rowBytes, onlyNewBlocks);
    bitmap.InvalidateMipLevels();
    bitmap.ReleaseBits();
}

void BlockedCodec::Draw(uint8_t* pixels, ptrdiff_t rowBytes, bool onlyNewBlocks)
{
    for (int i = 0; i < m_columns * m_rows; i++) {
        ScreenVideoTile& tile = *m_tiles[i];
        if (onlyNewBlocks && tile.isDrawn)
            continue;
        tile.isDrawn = true;
        const int bottom = m_imageHeight - 1 - i / m_columns * m_blockHeight;
        const int left = i % m_columns * m_blockWidth;
        for (int row = 0; row < tile.rows; row++) {
            uint32_t* target = reinterpret_cast<uint32_t*>(pixels + ptrdiff_t(bottom - row) * rowBytes) + left;
            if (tile.pixels.length)
                ReadSpan24(tile.pixels.data + size_t(row) * tile.RowBytes(), target, tile.width);
            else
                std::fill_n(target, tile.width, 0xFF000000);
        }
    }
}
