#include "player/movie/MovieInflater.h"

#include <cstring>
#include <lzma.h>
#include <zlib.h>

namespace {

class ZlibInflater : public MovieInflater {
public:
    ~ZlibInflater() override { inflateEnd(&m_stream); }

    bool Start() { return inflateInit(&m_stream) == Z_OK; }

    bool Inflate(const uint8_t* packed, int& packedLength, uint8_t* out, int& room) override
    {
        m_stream.next_in = const_cast<uint8_t*>(packed);
        m_stream.avail_in = uInt(packedLength);
        m_stream.next_out = out;
        m_stream.avail_out = uInt(room);
        const int result = inflate(&m_stream, Z_NO_FLUSH);
        packedLength -= int(m_stream.avail_in);
        room -= int(m_stream.avail_out);
        return result == Z_OK || result == Z_BUF_ERROR;
    }

private:
    z_stream m_stream = {};
};

class LzmaInflater : public MovieInflater {
public:
    ~LzmaInflater() override { lzma_end(&m_stream); }

    // Movies hold the properties of the format's own header without the length, which
    // the decoder wants to see: -1 for not known.
    bool Start(const uint8_t properties[5])
    {
        constexpr uint64_t kMemoryLimit = 256 << 20;
        if (lzma_alone_decoder(&m_stream, kMemoryLimit) != LZMA_OK)
            return false;
        uint8_t header[13];
        memcpy(header, properties, 5);
        memset(header + 5, 0xff, 8);
        int length = sizeof header;
        uint8_t unused; // the decoder reads nothing while it has no room
        int room = 1;
        return Inflate(header, length, &unused, room) && length == sizeof header;
    }

    bool Inflate(const uint8_t* packed, int& packedLength, uint8_t* out, int& room) override
    {
        m_stream.next_in = packed;
        m_stream.avail_in = size_t(packedLength);
        m_stream.next_out = out;
        m_stream.avail_out = size_t(room);
        const lzma_ret result = lzma_code(&m_stream, LZMA_RUN);
        packedLength -= int(m_stream.avail_in);
        room -= int(m_stream.avail_out);
        return result == LZMA_OK || result == LZMA_BUF_ERROR;
    }

private:
    lzma_stream m_stream = LZMA_STREAM_INIT;
};

} // namespace

MovieInflater* MovieInflater::CreateZlib()
{
    ZlibInflater* inflater = new ZlibInflater;
    if (inflater->Start())
        return inflater;
    delete inflater;
    return nullptr;
}

MovieInflater* MovieInflater::CreateLzma(const uint8_t properties[5])
{
    LzmaInflater* inflater = new LzmaInflater;
    if (inflater->Start(properties))
        return inflater;
    delete inflater;
    return nullptr;
}
