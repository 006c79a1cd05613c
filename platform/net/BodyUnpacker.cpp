#include "platform/net/BodyUnpacker.h"

#include "platform/kernel/Text.h"

#include <zlib.h>

bool BodyUnpacker::Knows(const std::string& coding)
{
    for (const char* known : { "gzip", "x-gzip", "deflate" }) {
        if (EqualIgnoringCase(coding, known))
            return true;
    }
    return false;
}

BodyUnpacker::BodyUnpacker(HttpAnswer& answer)
    : m_answer(answer)
    , m_stream(new z_stream_s {})
    , m_packed()
{
}

BodyUnpacker::~BodyUnpacker()
{
    inflateEnd(m_stream.get());
}

// Whether packed bytes are there. False at the end and after a failure.
bool BodyUnpacker::Fill()
{
    if (m_stream->avail_in)
        return true;
    const int count = m_answer.ReadBody(m_packed, sizeof m_packed);
    m_failed |= count < 0;
    m_stream->next_in = reinterpret_cast<Bytef*>(m_packed);
    m_stream->avail_in = count > 0 ? uInt(count) : 0;
    return count > 0;
}

// Some servers send "deflate" without the two bytes that should stand in front.
bool BodyUnpacker::Begin()
{
    constexpr int kGzipOrZlib = 32 + 15, kPlain = -15;
    const uint8_t first = uint8_t(m_packed[0]), second = uint8_t(m_packed[1]);
    const bool isZlib = (first & 0x0f) == Z_DEFLATED && (m_stream->avail_in < 2 || (first << 8 | second) % 31 == 0);
    const bool isWrapped = first == 0x1f || isZlib;
    m_isReady = inflateInit2(m_stream.get(), isWrapped ? kGzipOrZlib : kPlain) == Z_OK;
    return m_isReady;
}

// Unpacked text may still wait when all packed bytes are used, so that comes first.
int BodyUnpacker::Read(char* buffer, int length)
{
    m_stream->next_out = reinterpret_cast<Bytef*>(buffer);
    m_stream->avail_out = uInt(length);
    while (!m_failed && length > 0) {
        if (m_isReady && !m_hasEnded) {
            const int result = inflate(m_stream.get(), Z_NO_FLUSH);
            m_hasEnded = result == Z_STREAM_END;
            m_failed = result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR;
            if (int(m_stream->avail_out) < length)
                return length - int(m_stream->avail_out);
            if (m_hasEnded || m_failed)
                continue;
        }
        if (!Fill()) {
            // An empty body is whole; any other ends where its packing says.
            m_failed |= m_isReady && !m_hasEnded;
            break;
        }
        if (!m_isReady)
            m_failed = !Begin();
        else if (m_hasEnded)
            SkipToNextMember();
    }
    return m_failed ? -1 : 0;
}

// Packed text may come in several members; whatever else follows is padding.
void BodyUnpacker::SkipToNextMember()
{
    if (*m_stream->next_in != 0x1f) {
        m_stream->avail_in = 0;
        return;
    }
    m_hasEnded = false;
    inflateReset(m_stream.get());
}
