#include "net/PlatformURLStream.h"

#include "host/runtime/FileStream.h"
#include "net/URLStream.h"
#include "player/CorePlayer.h"

#include <utility>

constexpr int kMaxUnread = 4;
constexpr int kMaxRedirects = 20;
constexpr uint32_t kPieceBytes = 65536;

class PlatformURLStream::Message : public MainThreadMessage {
public:
    void Run() override
    {
        {
            const LockGuard guard(stream->m_lock);
            stream->m_unread--;
            stream->m_changed.NotifyAll(stream->m_lock);
        }
        stream->Tell(event, number, bytes);
    }

    std::shared_ptr<PlatformURLStream> stream;
    Event event;
    int64_t number;
    std::string bytes;
};

PlatformURLStream::PlatformURLStream(CorePlayer* player, URLStreamRequest* owner)
    : m_owner(owner)
    , m_player(player)
{
}

PlatformURLStream::~PlatformURLStream()
{
    delete m_file;
}

void PlatformURLStream::Tell(Event event, int64_t number, const std::string& bytes)
{
    if (m_owner)
        m_owner->OnStreamEvent(event, number, bytes);
}

bool PlatformURLStream::Start(const URLStreamHop& hop)
{
    Redirect(hop);
    return StartThread();
}

bool PlatformURLStream::StartThread()
{
    auto* self = new std::shared_ptr<PlatformURLStream>(shared_from_this());
    if (StartRawThread(ThreadEntry, self))
        return true;
    delete self;
    return false;
}

bool PlatformURLStream::StartFile(FileStream* file)
{
    m_file = file;
    int64_t length;
    if (!file->GetSize(length))
        return false;
    if (length > int64_t(kPieceBytes))
        return StartThread();
    ReadShortFile(uint32_t(length));
    return true;
}

// Each call may end the request, and with it what else keeps this stream.
void PlatformURLStream::ReadShortFile(uint32_t length)
{
    const std::shared_ptr<PlatformURLStream> self = shared_from_this();
    std::string bytes(length, 0);
    uint32_t count = 0;
    const bool isWhole = m_file->Read(bytes.data(), length, count) && count == length;
    Tell(Event::opened);
    Tell(Event::length, length);
    if (isWhole && length)
        Tell(Event::data, 0, bytes);
    Tell(isWhole ? Event::complete : Event::failed);
}

void PlatformURLStream::Redirect(const URLStreamHop& hop)
{
    const LockGuard guard(m_lock);
    m_hop = hop;
    m_hasHop = true;
    m_changed.NotifyAll(m_lock);
}

void PlatformURLStream::Detach()
{
    m_owner = nullptr;
    connection.Abort();
    const LockGuard guard(m_lock);
    m_player = nullptr;
    m_changed.NotifyAll(m_lock);
}

// ---- On the worker thread

void PlatformURLStream::ThreadEntry(void* stream)
{
    const std::unique_ptr<std::shared_ptr<PlatformURLStream>> self(
        static_cast<std::shared_ptr<PlatformURLStream>*>(stream));
    (*self)->Run();
}

void PlatformURLStream::Run()
{
    if (m_file) {
        ReadFile();
        return;
    }
    URLStreamHop hop;
    for (int i = 0; i <= kMaxRedirects; i++) {
        if (!TakeNextHop(hop) || Fetch(hop) == Outcome::ended)
            return;
    }
    Post(Event::failed);
}

bool PlatformURLStream::TakeNextHop(URLStreamHop& hop)
{
    const LockGuard guard(m_lock);
    while (m_player && !m_hasHop)
        m_changed.Wait(m_lock, PlatformCondition::kForever);
    m_hasHop = false;
    hop = std::move(m_hop);
    return m_player;
}

// False when nobody listens any more.
bool PlatformURLStream::Post(Event event, int64_t number, std::string bytes)
{
    const LockGuard guard(m_lock);
    while (m_player && m_unread >= kMaxUnread)
        m_changed.Wait(m_lock, PlatformCondition::kForever);
    if (!m_player)
        return false;
    Message* message = new Message;
    message->stream = shared_from_this();
    message->event = event;
    message->number = number;
    message->bytes = std::move(bytes);
    m_unread++;
    m_player->PostToMainThread(message);
    return true;
}

void PlatformURLStream::ReadFile()
{
    int64_t left = 0;
    m_file->GetSize(left);
    Post(Event::opened);
    Post(Event::length, left);
    while (left > 0) {
        std::string piece(size_t(std::min<int64_t>(left, kPieceBytes)), 0);
        uint32_t count = 0;
        if (!m_file->Read(piece.data(), uint32_t(piece.size()), count) || count != piece.size()) {
            Post(Event::failed);
            return;
        }
        left -= count;
        if (!Post(Event::data, 0, std::move(piece)))
            return;
    }
    Post(Event::complete);
}

PlatformURLStream::Outcome PlatformURLStream::Fetch(const URLStreamHop& hop)
{
    connection.user = hop.user;
    connection.password = hop.password;
    const uint32_t length = uint32_t(hop.body.size());
    int result = connection.Open(hop.host.c_str(), hop.port, hop.secure, true) ? HttpConnection::kSendAgain
                                                                               : HttpConnection::kFailed;
    while (result == HttpConnection::kSendAgain) {
        const bool sent = connection.SendRequestHead(hop.method.c_str(), hop.path.c_str(), length, hop.headers.c_str())
            && (!length || connection.Write(hop.body.data(), length));
        result = sent ? connection.EndRequest() : HttpConnection::kFailed;
    }
    if (result == HttpConnection::kDone)
        return ReadAnswer();
    Post(Event::failed);
    return Outcome::ended;
}

PlatformURLStream::Outcome PlatformURLStream::ReadAnswer()
{
    const int status = connection.Status();
    const std::string headers = connection.HeaderText().Text();
    const std::string location = connection.Location().Text();
    const bool redirects = status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
    if (redirects && followRedirects && !location.empty()) {
        Post(Event::status, status);
        Post(Event::headers, 0, headers);
        Post(Event::redirect, status, location);
        return Outcome::redirected;
    }
    const bool opens = status < 400 || readsErrors;
    if (opens)
        Post(Event::opened);
    Post(Event::status, status);
    Post(Event::headers, 0, headers);
    if (opens)
        ReadBody();
    else
        Post(Event::failed);
    return Outcome::ended;
}

void PlatformURLStream::ReadBody()
{
    const int64_t length = connection.ContentLength();
    Post(Event::length, length);
    int64_t total = 0;
    for (;;) {
        std::string piece(kPieceBytes, 0);
        const int count = connection.Read(piece.data(), kPieceBytes);
        if (count < 0) {
            Post(Event::failed);
            return;
        }
        if (count == 0)
            break;
        piece.resize(size_t(count));
        total += count;
        if (!Post(Event::data, 0, std::move(piece)))
            return;
    }
    if (length < 0)
        Post(Event::length, total);
    Post(connection.Status() >= 400 ? Event::failed : Event::complete);
}
