#include "net/PlatformURLStream.h"

#include "net/URLStream.h"
#include "player/CorePlayer.h"

#include <utility>
#include <windows.h>
#include <wininet.h>

constexpr int kMaxUnread = 4;
constexpr int kMaxRedirects = 20;
constexpr DWORD kPieceBytes = 65536;

class PlatformURLStream::Message : public MainThreadMessage {
public:
    void Run() override
    {
        {
            const LockGuard guard(stream->m_lock);
            stream->m_unread--;
            stream->m_changed.NotifyAll(stream->m_lock);
        }
        if (stream->m_owner)
            stream->m_owner->OnStreamEvent(event, number, bytes);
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

bool PlatformURLStream::Start(const URLStreamHop& hop, bool followRedirects, bool readsErrors)
{
    m_followRedirects = followRedirects;
    m_readsErrors = readsErrors;
    Redirect(hop);
    auto* self = new std::shared_ptr<PlatformURLStream>(shared_from_this());
    if (StartRawThread(ThreadEntry, self))
        return true;
    delete self;
    return false;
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
    const LockGuard guard(m_lock);
    m_player = nullptr;
    if (m_openRequest)
        InternetCloseHandle(std::exchange(m_openRequest, nullptr));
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

// Closes the one before.
bool PlatformURLStream::SetOpenRequest(void* request)
{
    const LockGuard guard(m_lock);
    if (m_openRequest)
        InternetCloseHandle(m_openRequest);
    m_openRequest = m_player ? request : nullptr;
    if (!m_player && request)
        InternetCloseHandle(request);
    return m_player;
}

PlatformURLStream::Outcome PlatformURLStream::Fetch(const URLStreamHop& hop)
{
    const HINTERNET session = InternetOpenA("Rumblevox Zyrel", INTERNET_OPEN_TYPE_DIRECT, nullptr, nullptr, 0);
    const HINTERNET server
        = InternetConnectA(session, hop.host.c_str(), hop.port, nullptr, nullptr, INTERNET_SERVICE_HTTP, 0, 0);
    const HINTERNET request = HttpOpenRequestA(server, hop.method.c_str(), hop.path.c_str(), "HTTP/1.1", nullptr,
        nullptr, hop.secure ? INTERNET_FLAG_SECURE : 0, 0);
    Outcome outcome = Outcome::ended;
    if (SetOpenRequest(request)) {
        const bool answered = HttpSendRequestA(request, hop.headers.c_str(), DWORD(hop.headers.size()),
            const_cast<char*>(hop.body.data()), DWORD(hop.body.size()));
        if (answered)
            outcome = ReadAnswer(request);
        else
            Post(Event::failed);
    }
    SetOpenRequest(nullptr);
    InternetCloseHandle(server);
    InternetCloseHandle(session);
    return outcome;
}

static std::string QueryText(HINTERNET request, DWORD what)
{
    DWORD length = 0;
    HttpQueryInfoA(request, what, nullptr, &length, nullptr);
    std::string text(length, 0);
    if (!length || !HttpQueryInfoA(request, what, text.data(), &length, nullptr))
        return {};
    text.resize(length);
    return text;
}

PlatformURLStream::Outcome PlatformURLStream::ReadAnswer(void* request)
{
    const int status = atoi(QueryText(request, HTTP_QUERY_STATUS_CODE).c_str());
    const std::string headers = QueryText(request, HTTP_QUERY_RAW_HEADERS_CRLF);
    const std::string location = QueryText(request, HTTP_QUERY_LOCATION);
    const bool redirects = status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
    if (redirects && m_followRedirects && !location.empty()) {
        Post(Event::status, status);
        Post(Event::headers, 0, headers);
        Post(Event::redirect, status, location);
        return Outcome::redirected;
    }
    const bool hasFailed = status >= 400;
    const bool opens = !hasFailed || m_readsErrors;
    if (opens)
        Post(Event::opened);
    Post(Event::status, status);
    Post(Event::headers, 0, headers);
    if (opens)
        ReadBody(request, status);
    else
        Post(Event::failed);
    return Outcome::ended;
}

void PlatformURLStream::ReadBody(void* request, int status)
{
    const std::string lengthText = QueryText(request, HTTP_QUERY_CONTENT_LENGTH);
    const bool isKnown = !lengthText.empty();
    Post(Event::length, isKnown ? int64_t(strtoull(lengthText.c_str(), nullptr, 10)) : -1);
    int64_t total = 0;
    for (;;) {
        std::string piece(kPieceBytes, 0);
        DWORD count = 0;
        if (!InternetReadFile(request, piece.data(), kPieceBytes, &count)) {
            Post(Event::failed);
            return;
        }
        if (count == 0)
            break;
        piece.resize(count);
        total += count;
        if (!Post(Event::data, 0, std::move(piece)))
            return;
    }
    if (!isKnown)
        Post(Event::length, total);
    Post(status >= 400 ? Event::failed : Event::complete);
}
