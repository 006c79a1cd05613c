#include "tools/meetingserver/Client.h"

#include "rtmp/StreamInbox.h"
#include "runtime/Clock.h"
#include "tools/meetingserver/Amf.h"

#include <algorithm>
#include <cerrno>
#include <functional>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>
#include <vector>

static constexpr size_t kHelloBytes = 1536;
static constexpr uint32_t kChunkSize = 4096;
static constexpr size_t kMaxOutput = 64u << 20;

void Client::SendStreamBegin(uint32_t streamId)
{
    std::string event;
    AppendBig(event, ControlEvent::kStreamBegin, 2);
    AppendBig(event, streamId, 4);
    Send(kControl, kUserControlMessage, 0, 0, event);
}

bool Client::LetsCameraRest(Stream& stream, int64_t now)
{
    stream.showsCamera = true;
    if (now >= stream.restEndMs && IsFull())
        LetCamerasRest(now);
    return now < stream.restEndMs;
}

// First all rest, since much is still on its way. They return one after the other, and the one that fills the line
// again rests longer: a person with a narrow line sees some of them as a row of single pictures, and hears
// everybody.
void Client::LetCamerasRest(int64_t now)
{
    constexpr int64_t kApartMs = 500, kLongestMs = 32000, kLonger = 4;
    std::vector<std::pair<uint32_t, Stream*>> shown;
    for (auto& [id, stream] : streams) {
        if (stream.showsCamera && stream.restEndMs <= now)
            shown.emplace_back(id, &stream);
    }
    std::ranges::sort(shown, std::greater(), [](const auto& each) { return each.second->restEndMs; });
    Stream& last = *shown.front().second;
    const bool isSoonAgain = now < last.restEndMs + kLongestMs;
    m_cameraRestMs = isSoonAgain ? std::min(kLonger * m_cameraRestMs, kLongestMs) : kApartMs;
    last.restEndMs = now + m_cameraRestMs;
    for (size_t i = 0; i < shown.size(); i++) {
        if (i > 0)
            shown[i].second->restEndMs = now + int64_t(i + 1) * kApartMs;
        shown[i].second->waitsForKeyFrame = true;
        DropPictures(shown[i].first);
    }
}

Client::Client(int id, Hear hear)
    : id(id)
    , m_hear(std::move(hear))
    , m_lastHeardMs(int64_t(GetClockMs()))
{
}

bool Pay(int64_t& paidMs, int64_t costMs, int64_t burstMs)
{
    const auto now = int64_t(GetClockMs());
    const int64_t paid = std::max(paidMs, now) + costMs;
    if (paid > now + burstMs && paidMs > now)
        return false;
    paidMs = paid;
    return true;
}

bool Client::MayCall(size_t bytes)
{
    constexpr int64_t kBurstMs = 4000, kMsPerCall = 2, kBytesPerMs = 512;
    return Pay(m_callsPaidMs, kMsPerCall + int64_t(bytes) / kBytesPerMs, kBurstMs);
}

bool Client::MayWrite()
{
    constexpr int64_t kMsPerLine = 2000, kMostAtOnce = 10;
    return Pay(m_linesPaidMs, kMsPerLine, kMostAtOnce * kMsPerLine);
}

// Pictures of a large screen may come at once, and then much less.
void Client::NoteHeard(size_t bytes, int messages)
{
    constexpr int64_t kBytesPerUs = 4, kUsPerMessage = 250;
    m_lastHeardMs = int64_t(GetClockMs());
    m_heardPaidUs
        = std::max(m_heardPaidUs, m_lastHeardMs * 1000) + int64_t(bytes) / kBytesPerUs + messages * kUsPerMessage;
}

bool Client::MayBeHeard() const
{
    constexpr int64_t kAheadUs = 4000000;
    return m_heardPaidUs < int64_t(GetClockMs()) * 1000 + kAheadUs;
}

bool Client::HasMuchToTake() const
{
    constexpr size_t kMuch = 16 << 20;
    return WaitingBytes() >= kMuch;
}

bool Client::MaySeeAll() const
{
    constexpr int64_t kAheadUs = 4000000;
    return m_seenPaidUs < int64_t(GetClockMs()) * 1000 + kAheadUs && !HasMuchToTake();
}

void Client::NoteSeen(size_t bytes)
{
    constexpr int64_t kBytesPerUs = 4, kUsPerMessage = 250;
    m_seenPaidUs = std::max(m_seenPaidUs, int64_t(GetClockMs()) * 1000) + int64_t(bytes) / kBytesPerUs + kUsPerMessage;
}

bool Client::IsQuiet() const
{
    constexpr int64_t kQuietMs = 5000; // people's programs say every second that they are here
    return SilentMs() > kQuietMs;
}

int64_t Client::SilentMs() const
{
    return int64_t(GetClockMs()) - m_lastHeardMs;
}

int64_t Client::StayMs() const
{
    return int64_t(GetClockMs()) - cameMs;
}

void Client::Postpone(std::string_view message, bool isCall)
{
    constexpr size_t kMostBytes = 8 << 20, kMostWithCalls = kMostBytes / 4;
    const size_t bytes = sizeof(std::string) + message.size();
    if (message.empty() || m_postponedBytes + bytes > (isCall ? kMostWithCalls : kMostBytes))
        return;
    m_postponed.emplace_back(message);
    m_postponedBytes += bytes;
}

std::string Client::NextPostponed()
{
    if (m_postponed.empty() || HasMuchToTake() || !MayCall(m_postponed.front().size()))
        return {};
    std::string message = std::move(m_postponed.front());
    m_postponed.pop_front();
    m_postponedBytes -= sizeof(std::string) + message.size();
    return message;
}

SocketClient::SocketClient(int id, int socket, Hear hear)
    : Client(id, std::move(hear))
    , socket(socket)
{
}

SocketClient::~SocketClient()
{
    close(socket);
}

// --- Reading

bool SocketClient::Read()
{
    char buffer[65536];
    const ssize_t count = recv(socket, buffer, sizeof buffer, MSG_DONTWAIT);
    if (count < 0)
        return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
    if (count == 0)
        return false;
    NoteHeard(size_t(count), 0);
    if (m_isOpen)
        return m_reader.Take(reinterpret_cast<const uint8_t*>(buffer), size_t(count));
    m_in.append(buffer, size_t(count));
    return ShakeHands();
}

bool SocketClient::ShakeHands()
{
    if (!m_hasGreeted && m_in.size() > kHelloBytes) {
        if (m_in[0] != 3)
            return false;
        m_wire += '\3' + std::string(kHelloBytes, 's') + m_in.substr(1, kHelloBytes);
        m_in.erase(0, 1 + kHelloBytes);
        m_hasGreeted = true;
    }
    if (!m_hasGreeted || m_in.size() < kHelloBytes)
        return true;
    m_isOpen = true;
    std::string size;
    AppendBig(size, kChunkSize, 4);
    RtmpChunkWriter& writer = m_writers.try_emplace(kControl, kControl).first->second;
    std::unique_ptr<TCMessage> message(TCMessage::Create(0));
    message->header.type = kSetChunkSizeMessage;
    message->Append(size.data(), 4);
    writer.Start(std::move(message));
    writer.AppendChunk(kChunkSize, m_wire);
    return m_reader.Take(reinterpret_cast<const uint8_t*>(m_in.data()) + kHelloBytes, m_in.size() - kHelloBytes);
}

void SocketClient::OnMessage(std::unique_ptr<TCMessage> message)
{
    NoteHeard(0, 1);
    m_hear(*this, std::move(message));
}

// --- Writing

void SocketClient::Send(
    ChunkStream chunkStream, int type, uint32_t streamId, uint32_t timestamp, std::string_view payload)
{
    std::unique_ptr<TCMessage> message(TCMessage::Create(uint32_t(payload.size())));
    m_hasMissedSome |= !message || WaitingBytes() > kMaxOutput;
    if (m_hasMissedSome)
        return;
    message->header.type = uint8_t(type);
    message->Append(payload.data(), uint32_t(payload.size()));
    message->SetStreamId(streamId);
    message->SetTimestamp(timestamp);
    const Lane lane = chunkStream == kAudio ? kVoices : chunkStream == kVideo ? kPictures : kWords;
    const size_t bytes = payload.size() + sizeof(TCMessage);
    m_waitingBytes += bytes;
    m_lanes[lane].push_back(
        { chunkStream, ConcernedStream(*message), m_nextNumber++, bytes, int64_t(GetClockMs()), std::move(message) });
    if (lane == kVoices)
        DropOldVoices();
}

template <class Test> void SocketClient::Drop(Lane lane, const Test& isUnwanted)
{
    std::erase_if(m_lanes[lane], [&](const Waiting& waiting) {
        const bool goes = waiting.message && isUnwanted(waiting);
        m_waitingBytes -= goes ? waiting.bytes : 0;
        return goes;
    });
}

// When the line stood still, what was said meanwhile would hold up all that is said now.
void SocketClient::DropOldVoices()
{
    constexpr int64_t kLongestMs = 1000, kKeptMs = 500;
    const auto now = int64_t(GetClockMs());
    if (now - m_lanes[kVoices].front().sinceMs <= kLongestMs)
        return;
    Drop(kVoices, [&](const Waiting& waiting) {
        const TCMessage& message = *waiting.message;
        return now - waiting.sinceMs > kKeptMs && !IsDecoderHeader(message.Type(), message.Payload(), message.Length());
    });
}

int64_t SocketClient::PicturesWaitMs() const
{
    const auto& pictures = m_lanes[kPictures];
    return pictures.empty() ? 0 : int64_t(GetClockMs()) - pictures.front().sinceMs;
}

// One picture alone may be a large one that a participant shows.
bool SocketClient::IsFull()
{
    constexpr size_t kSeveral = 3;
    constexpr int64_t kLateMs = 400;
    return m_lanes[kPictures].size() >= kSeveral && PicturesWaitMs() > kLateMs;
}

void SocketClient::DropPictures(uint32_t streamId)
{
    Drop(kPictures, [&](const Waiting& waiting) {
        const TCMessage& message = *waiting.message;
        return waiting.streamId == streamId && !IsDecoderHeader(message.Type(), message.Payload(), message.Length());
    });
}

// The player has no use for it any more.
void SocketClient::OnStreamEnded(uint32_t streamId)
{
    for (const Lane lane : { kVoices, kPictures })
        Drop(lane, [&](const Waiting& waiting) { return waiting.streamId == streamId; });
}

// What is said about a stream keeps its place among its sound and pictures: where those of another publisher begin, for
// one.
bool SocketClient::MustWait(const Waiting& next, int lane) const
{
    const auto isBefore
        = [&](const Waiting& other) { return other.number < next.number && other.streamId == next.streamId; };
    for (int other = 0; other < kLanes; other++) {
        const bool isOvertaken = other == lane || (lane == kVoices && other == kPictures);
        if (!isOvertaken && std::ranges::any_of(m_lanes[other], isBefore))
            return true;
    }
    return false;
}

bool SocketClient::AppendChunk()
{
    for (int lane = 0; lane < kLanes; lane++) {
        const auto next = std::ranges::find_if(
            m_lanes[lane], [&](const Waiting& one) { return m_isHalfOut[lane] ? !one.message : !MustWait(one, lane); });
        if (next == m_lanes[lane].end())
            continue;
        RtmpChunkWriter& writer = m_writers.try_emplace(next->chunkStream, next->chunkStream).first->second;
        if (next->message)
            writer.Start(std::move(next->message));
        writer.AppendChunk(kChunkSize, m_wire);
        m_isHalfOut[lane] = writer.HasMore();
        if (!m_isHalfOut[lane]) {
            m_waitingBytes -= next->bytes;
            m_lanes[lane].erase(next);
        }
        return true;
    }
    return false;
}

bool SocketClient::Write()
{
    constexpr size_t kTogether = kChunkSize; // what comes next may be more urgent
    while (m_wire.size() < kTogether && AppendChunk()) { }
    const ssize_t count = send(socket, m_wire.data(), m_wire.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count < 0)
        return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
    m_wire.erase(0, size_t(count));
    return true;
}
