/*
 * Turns numbered fragments, which may come late, twice or never, into whole messages in order.
 * Take stores a fragment, Assemble moves on through all that is now in sequence or given up, and
 * Join builds the message that PopMessage hands out. Early fragments, the begun message and whole
 * messages share one count of bytes, m_waitingBytes, so each move between them has to adjust it.
 */
#include "rtmfp/RtmfpReceiveFlow.h"

#include "rtmfp/RtmfpUserData.h"
#include "rtmfp/RtmfpWire.h"

#include <algorithm>

static constexpr size_t kPieceCost = 100; // beside its data
static constexpr size_t kMaxRanges = 60;
static constexpr uint64_t kBlock = 1024; // in which room is counted

RtmfpReceiveFlow::RtmfpReceiveFlow(uint64_t id, std::string metadata, uint64_t answers, size_t maxMessage)
    : id(id)
    , metadata(std::move(metadata))
    , answers(answers)
    , maxMessage(maxMessage)
{
}

bool RtmfpReceiveFlow::Take(uint64_t number, uint64_t forward, uint8_t flags, std::string_view data)
{
    // Raised even if the fragment is then refused; the next Take that succeeds acts on it.
    // Duplicates fall through and count as taken.
    m_forward = std::max(m_forward, forward);
    if (number >= m_next && !m_pieces.contains(number)) {
        // The next one is what all others wait for: it gets in as long as whole messages don't fill the room.
        const size_t limit = MaxWaiting() + (number == m_next ? maxMessage : 0);
        if (m_waitingBytes + data.size() + kPieceCost > limit)
            return false;
        if (flags & kFinalFragment)
            m_finalNumber = number;
        m_waitingBytes += data.size() + kPieceCost;
        m_pieces[number] = { std::string(data), flags };
    }
    Assemble();
    return true;
}

void RtmfpReceiveFlow::Assemble()
{
    for (;;) {
        const auto piece = m_pieces.begin();
        if (piece != m_pieces.end() && piece->first == m_next) {
            m_waitingBytes -= piece->second.data.size() + kPieceCost;
            Join(piece->second);
            m_pieces.erase(piece);
            m_next++;
            continue;
        }
        // With m_next 4, m_forward 6 and 9 as the first stored piece, numbers 4 to 6 are skipped
        // and 7 is next. Stored pieces are all at or above m_next, so the subtraction can't wrap.
        const uint64_t given = piece == m_pieces.end() ? m_forward : std::min(m_forward, piece->first - 1);
        if (given < m_next)
            return;
        m_next = given + 1;
        // One abandoned piece stands for the whole gap, since it drops the begun message and there
        // is nothing more to drop.
        Join({ {}, kAbandonedFragment });
    }
}

void RtmfpReceiveFlow::Join(const Piece& piece)
{
    const int part = piece.flags & kMessagePart;
    if (part == kWholeMessage || part == kMessageBegin || (piece.flags & kAbandonedFragment)) {
        m_waitingBytes -= m_message.size();
        m_message.clear();
        m_hasBegun = !(piece.flags & kAbandonedFragment);
    }
    // A message that grows too long is dropped, not cut: its remaining fragments are ignored until
    // another one begins.
    if (m_message.size() + piece.data.size() > maxMessage)
        m_hasBegun = false;
    if (!m_hasBegun)
        return;
    m_message += piece.data;
    m_waitingBytes += piece.data.size();
    if (part != kWholeMessage && part != kMessageEnd)
        return;
    // Each whole message carries this cost, so that even empty ones use up room.
    m_waitingBytes += kPieceCost;
    m_messages.push_back(std::move(m_message));
    m_message.clear();
    m_hasBegun = false;
}

bool RtmfpReceiveFlow::PopMessage(std::string& message)
{
    if (m_messages.empty())
        return false;
    message = std::move(m_messages.front());
    m_messages.pop_front();
    m_waitingBytes -= message.size() + kPieceCost;
    return true;
}

void RtmfpReceiveFlow::AppendAcknowledgement(std::string& packet, uint64_t room) const
{
    std::string chunk;
    AppendVlu(chunk, id);
    AppendVlu(chunk, room / kBlock);
    AppendVlu(chunk, m_next - 1);
    uint64_t last = m_next - 1; // that was told of
    size_t ranges = 0;
    for (auto piece = m_pieces.begin(); piece != m_pieces.end() && ranges < kMaxRanges; ranges++) {
        const uint64_t first = piece->first;
        uint64_t end = first;
        while (piece != m_pieces.end() && piece->first == end) {
            ++piece;
            end++;
        }
        // With 3 as the last in sequence and 6, 7 and 10 stored, the pairs are 1, 1 (4 and 5
        // missing, 6 and 7 here) and 1, 0 (8 and 9 missing, 10 here). At least one is missing
        // before each range, so this stays at zero or above.
        AppendVlu(chunk, first - last - 2); // missing, less one
        AppendVlu(chunk, end - first - 1);
        last = end - 1;
    }
    AppendChunk(packet, kAcknowledgeRanges, chunk);
}
