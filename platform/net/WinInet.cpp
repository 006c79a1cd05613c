#include "wininet.h"

#include "platform/net/NetTransport.h"
#include "winbase.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>

namespace {

struct InternetObject {
    virtual ~InternetObject() = default;
    virtual void Abort() { }

    int connectMs = 60000;
    int waitMs = 360000;
};

struct InternetSession : InternetObject {
    std::string agent;
};

struct ServerConnection : InternetObject {
    std::string agent;
    std::string host;
    INTERNET_PORT port = 0;
};

struct HttpRequest : InternetObject {
    void Abort() override { transport.Abort(); }

    bool Send(size_t bodyLength);
    bool ReadHead();

    ServerConnection server;
    std::string method;
    std::string path;
    std::string headers; // whole lines
    bool secure = false;
    bool started = false;
    bool answered = false;
    NetTransport transport;
    HttpAnswer answer { transport };
};

// The open handles. Whoever works with one keeps its object alive, so another thread
// may close it meanwhile.
class HandleTable {
public:
    HINTERNET Add(std::shared_ptr<InternetObject> object)
    {
        const std::lock_guard lock(m_mutex);
        while (m_objects.count(++m_last) || m_last <= 0) {
            if (m_last <= 0)
                m_last = 0;
        }
        m_objects[m_last] = std::move(object);
        return reinterpret_cast<HINTERNET>(intptr_t(m_last));
    }
    template <class Object> std::shared_ptr<Object> Find(HINTERNET handle)
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_objects.find(int(reinterpret_cast<intptr_t>(handle)));
        auto object = found == m_objects.end() ? nullptr : std::dynamic_pointer_cast<Object>(found->second);
        if (!object)
            SetLastError(ERROR_INVALID_HANDLE);
        return object;
    }
    void Remove(HINTERNET handle)
    {
        const std::lock_guard lock(m_mutex);
        m_objects.erase(int(reinterpret_cast<intptr_t>(handle)));
    }

private:
    std::mutex m_mutex;
    std::map<int, std::shared_ptr<InternetObject>> m_objects;
    int m_last = 0;
};

HandleTable& Handles()
{
    static HandleTable& table = *new HandleTable; // threads may outlive the program's statics
    return table;
}

BOOL Refuse(DWORD error)
{
    SetLastError(error);
    return FALSE;
}

BOOL RefuseFor(const NetTransport& transport)
{
    switch (transport.LastError()) {
    case NetTransport::Error::aborted:
        return Refuse(ERROR_INTERNET_OPERATION_CANCELLED);
    case NetTransport::Error::timeout:
        return Refuse(ERROR_INTERNET_TIMEOUT);
    case NetTransport::Error::unknownHost:
        return Refuse(ERROR_INTERNET_NAME_NOT_RESOLVED);
    case NetTransport::Error::notConnected:
        return Refuse(ERROR_INTERNET_CANNOT_CONNECT);
    case NetTransport::Error::badCertificate:
        return Refuse(ERROR_INTERNET_SECURITY_CHANNEL_ERROR);
    case NetTransport::Error::broken:
        return Refuse(ERROR_INTERNET_CONNECTION_ABORTED);
    case NetTransport::Error::none:
        break;
    }
    return Refuse(ERROR_HTTP_INVALID_SERVER_RESPONSE);
}

// Bytes that would end a line or a word of the request.
bool IsOneWord(const std::string& text)
{
    for (const char c : text) {
        if (c <= 32 || c >= 127)
            return false;
    }
    return !text.empty();
}

// Keeps whole lines only; an empty one would end the head.
bool AppendHeaders(std::string& headers, LPCSTR text, DWORD length)
{
    if (!text)
        return true;
    const std::string all(text, length == DWORD(-1) ? strlen(text) : length);
    for (size_t start = 0; start < all.size();) {
        const size_t end = std::min(all.find("\r\n", start), all.size());
        const std::string line = all.substr(start, end - start);
        if (line.find_first_of(std::string("\r\n\0", 3)) != std::string::npos)
            return false;
        if (!line.empty())
            headers += line + "\r\n";
        start = end + 2;
    }
    return true;
}

bool HttpRequest::Send(size_t bodyLength)
{
    started = true;
    transport.waitMs = waitMs;
    if (!transport.Connect(server.host, server.port, secure, connectMs))
        return false;
    std::string head = method + " " + path + " HTTP/1.1\r\nHost: " + server.host;
    if (server.port != (secure ? 443 : 80))
        head += ":" + std::to_string(server.port);
    head += "\r\n";
    if (!server.agent.empty())
        head += "User-Agent: " + server.agent + "\r\n";
    if (bodyLength || method == "POST" || method == "PUT")
        head += "Content-Length: " + std::to_string(bodyLength) + "\r\n";
    head += headers + "Connection: close\r\n\r\n";
    return transport.Write(head.data(), head.size());
}

bool HttpRequest::ReadHead()
{
    answered = answer.ReadHead(method != "HEAD");
    return answered;
}

} // namespace

HINTERNET WINAPI InternetOpenA(LPCSTR agent, DWORD, LPCSTR, LPCSTR, DWORD)
{
    auto session = std::make_shared<InternetSession>();
    session->agent = agent ? agent : "";
    if (session->agent.find_first_of("\r\n") != std::string::npos)
        return Refuse(ERROR_INVALID_PARAMETER), nullptr;
    return Handles().Add(session);
}

HINTERNET WINAPI InternetConnectA(
    HINTERNET handle, LPCSTR host, INTERNET_PORT port, LPCSTR, LPCSTR, DWORD service, DWORD, DWORD_PTR)
{
    const auto session = Handles().Find<InternetSession>(handle);
    if (!session)
        return nullptr;
    auto server = std::make_shared<ServerConnection>();
    server->agent = session->agent;
    server->connectMs = session->connectMs;
    server->waitMs = session->waitMs;
    server->host = host ? host : "";
    server->port = port;
    if (!IsOneWord(server->host) || !port || service != INTERNET_SERVICE_HTTP)
        return Refuse(ERROR_INVALID_PARAMETER), nullptr;
    return Handles().Add(server);
}

HINTERNET WINAPI HttpOpenRequestA(
    HINTERNET handle, LPCSTR method, LPCSTR path, LPCSTR, LPCSTR referrer, LPCSTR* acceptTypes, DWORD flags, DWORD_PTR)
{
    const auto server = Handles().Find<ServerConnection>(handle);
    if (!server)
        return nullptr;
    auto request = std::make_shared<HttpRequest>();
    request->server = *server;
    request->connectMs = server->connectMs;
    request->waitMs = server->waitMs;
    request->method = method ? method : "GET";
    request->path = path && *path ? path : "/";
    request->secure = flags & INTERNET_FLAG_SECURE;
    bool usable = IsOneWord(request->method) && IsOneWord(request->path);
    if (referrer)
        usable &= AppendHeaders(request->headers, (std::string("Referer: ") + referrer).c_str(), DWORD(-1));
    for (; acceptTypes && *acceptTypes; acceptTypes++)
        usable &= AppendHeaders(request->headers, (std::string("Accept: ") + *acceptTypes).c_str(), DWORD(-1));
    if (!usable)
        return Refuse(ERROR_INVALID_PARAMETER), nullptr;
    return Handles().Add(request);
}

BOOL WINAPI HttpAddRequestHeadersA(HINTERNET handle, LPCSTR headers, DWORD length, DWORD)
{
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    return AppendHeaders(request->headers, headers, length) || Refuse(ERROR_INVALID_PARAMETER);
}

BOOL WINAPI HttpSendRequestA(HINTERNET handle, LPCSTR headers, DWORD length, LPVOID body, DWORD bodyLength)
{
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    if (request->started || !AppendHeaders(request->headers, headers, length))
        return Refuse(ERROR_INVALID_PARAMETER);
    const bool done = request->Send(bodyLength) && request->transport.Write(static_cast<const char*>(body), bodyLength)
        && request->ReadHead();
    return done || RefuseFor(request->transport);
}

BOOL WINAPI HttpSendRequestExA(HINTERNET handle, INTERNET_BUFFERSA* in, INTERNET_BUFFERSA*, DWORD, DWORD_PTR)
{
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    if (request->started || (in && !AppendHeaders(request->headers, in->lpcszHeader, in->dwHeadersLength)))
        return Refuse(ERROR_INVALID_PARAMETER);
    return request->Send(in ? in->dwBufferTotal : 0) || RefuseFor(request->transport);
}

BOOL WINAPI InternetWriteFile(HINTERNET handle, LPCVOID bytes, DWORD length, LPDWORD written)
{
    *written = 0;
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    if (!request->started || request->answered)
        return Refuse(ERROR_INVALID_PARAMETER);
    if (!request->transport.Write(static_cast<const char*>(bytes), length))
        return RefuseFor(request->transport);
    *written = length;
    return TRUE;
}

BOOL WINAPI HttpEndRequestA(HINTERNET handle, INTERNET_BUFFERSA*, DWORD, DWORD_PTR)
{
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    if (!request->started || request->answered)
        return Refuse(ERROR_INVALID_PARAMETER);
    return request->ReadHead() || RefuseFor(request->transport);
}

BOOL WINAPI HttpQueryInfoA(HINTERNET handle, DWORD what, LPVOID buffer, LPDWORD length, LPDWORD)
{
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    const std::string status = std::to_string(request->answer.Status());
    const std::string* value = nullptr;
    switch (request->answered ? what & 0xffff : 0) {
    case HTTP_QUERY_STATUS_CODE:
        value = &status;
        break;
    case HTTP_QUERY_RAW_HEADERS_CRLF:
        value = &request->answer.Head();
        break;
    case HTTP_QUERY_CONTENT_LENGTH:
        value = request->answer.Find("Content-Length");
        break;
    case HTTP_QUERY_LOCATION:
        value = request->answer.Find("Location");
        break;
    case HTTP_QUERY_CUSTOM:
        value = request->answer.Find(static_cast<const char*>(buffer));
        break;
    }
    if (!value)
        return Refuse(ERROR_HTTP_HEADER_NOT_FOUND);
    const bool asNumber = what & HTTP_QUERY_FLAG_NUMBER;
    const DWORD needed = asNumber ? sizeof(DWORD) : DWORD(value->size()) + 1;
    const DWORD given = *length;
    *length = needed;
    if (!buffer || given < needed)
        return Refuse(ERROR_INSUFFICIENT_BUFFER);
    if (asNumber) {
        const DWORD number = DWORD(strtoul(value->c_str(), nullptr, 10));
        memcpy(buffer, &number, sizeof number);
    } else {
        memcpy(buffer, value->c_str(), needed);
        *length = needed - 1;
    }
    return TRUE;
}

BOOL WINAPI InternetReadFile(HINTERNET handle, LPVOID buffer, DWORD length, LPDWORD read)
{
    *read = 0;
    const auto request = Handles().Find<HttpRequest>(handle);
    if (!request)
        return FALSE;
    if (!request->answered)
        return Refuse(ERROR_INVALID_PARAMETER);
    const int count = request->answer.ReadBody(static_cast<char*>(buffer), int(std::min<DWORD>(length, 1 << 30)));
    if (count < 0)
        return RefuseFor(request->transport);
    *read = DWORD(count);
    return TRUE;
}

BOOL WINAPI InternetSetOptionA(HINTERNET handle, DWORD option, LPVOID value, DWORD length)
{
    const auto object = Handles().Find<InternetObject>(handle);
    if (!object)
        return FALSE;
    DWORD number = 0;
    if (!value || length != sizeof number)
        return Refuse(ERROR_INVALID_PARAMETER);
    memcpy(&number, value, sizeof number);
    const int waitMs = int(std::min<DWORD>(number, INT32_MAX));
    switch (option) {
    case INTERNET_OPTION_CONNECT_TIMEOUT:
        object->connectMs = waitMs;
        return TRUE;
    case INTERNET_OPTION_SEND_TIMEOUT:
    case INTERNET_OPTION_RECEIVE_TIMEOUT:
        object->waitMs = waitMs;
        return TRUE;
    }
    return Refuse(ERROR_INVALID_PARAMETER);
}

BOOL WINAPI InternetCloseHandle(HINTERNET handle)
{
    const auto object = Handles().Find<InternetObject>(handle);
    if (!object)
        return FALSE;
    object->Abort();
    Handles().Remove(handle);
    return TRUE;
}
