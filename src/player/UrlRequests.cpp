// The queue of loads, navigations and host commands that content asks for.

#include "config/LogWrite.h"
#include "config/SettingsManager.h"
#include "host/runtime/PlayerTrace.h"
#include "net/HttpHeaders.h"
#include "net/SecurityContext.h"
#include "player/AnswerStream.h"
#include "player/CorePlayer.h"
#include "player/PlayerURLRequest.h"
#include "player/UploadBody.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptNumbers.h"

#include "display/SObject.h"

#include <cstring>

static constexpr int kMaxUrlLength = 8191;

// ---- Requests

PlayerURLRequest::PlayerURLRequest(CorePlayer* player)
    : CollectorRoot(player->collector)
    , player(player)
{
}

PlayerURLRequest::~PlayerURLRequest()
{
    player->streams.Remove(this);
    FixedFree(postData);
}

void PlayerURLRequest::Close()
{
    player->DropRequest(this);
}

void PlayerURLRequest::SetPostData(const void* data, int length)
{
    FixedFree(postData);
    postData = nullptr;
    postLength = 0;
    if (length <= 0)
        return;
    postData = static_cast<uint8_t*>(FixedAlloc(size_t(length)));
    memcpy(postData, data, size_t(length));
    postLength = length;
}

// ---- The queue

bool CorePlayer::QueueURLRequest(PlayerURLRequest* request, int registryId)
{
    if (request->url.Length() > kMaxUrlLength)
        return false;
    request->waitsFor = registryId;
    // A later load for the same level takes the place of one that still waits.
    const int level = request->stream ? -1 : LevelFromTarget(request->target.Text());
    for (PlayerURLRequest* other = m_requests; other && level >= 0; other = other->next) {
        const bool sameUrl = GetSwfVersion() < 9 || other->url.Equals(request->url);
        if (!other->stream && sameUrl && LevelFromTarget(other->target.Text()) == level) {
            DropRequest(other);
            break;
        }
    }
    streams.Add(request, request->movie);
    PlayerURLRequest** link = &m_requests;
    while (*link)
        link = &(*link)->next;
    *link = request;
    return true;
}

bool CorePlayer::QueueURLRequest(URLStreamRequest* stream)
{
    PlayerURLRequest* request = new PlayerURLRequest(this);
    request->stream = stream;
    request->movie = stream->params.movie;
    return QueueURLRequest(request);
}

int CorePlayer::GetURL(PlayerURLRequest* request)
{
    ServiceRequest(*request);
    delete request;
    return 0;
}

void CorePlayer::DropRequest(PlayerURLRequest* request)
{
    for (PlayerURLRequest** link = &m_requests; *link; link = &(*link)->next) {
        if (*link != request)
            continue;
        *link = request->next;
        delete request;
        return;
    }
}

void CorePlayer::DropRequests()
{
    while (m_requests)
        DropRequest(m_requests);
}

void CorePlayer::DropRequestsOf(const ScriptThread* movie)
{
    for (PlayerURLRequest* request = m_requests; request;) {
        PlayerURLRequest* next = request->next;
        if (request->movie == movie)
            DropRequest(request);
        request = next;
    }
}

void CorePlayer::ForgetStreamRequest(const URLStreamRequest* stream)
{
    for (PlayerURLRequest* request = m_requests; request; request = request->next) {
        if (request->stream == stream) {
            DropRequest(request);
            return;
        }
    }
}

void CorePlayer::ProcessUrlRequests()
{
    // What is queued meanwhile waits for the next frame; what waits for permission stays.
    PlayerURLRequest* due = m_requests;
    m_requests = nullptr;
    PlayerURLRequest** waiting = &m_requests;
    while (PlayerURLRequest* request = due) {
        due = request->next;
        request->next = nullptr;
        if (request->waitsFor && streams.Find(request->waitsFor)) {
            request->next = *waiting;
            *waiting = request;
            waiting = &request->next;
            continue;
        }
        ServiceRequest(*request);
        delete request;
    }
}

// ---- Servicing one

bool CorePlayer::RunHostCommand(PlayerURLRequest& request)
{
    const char* command = SkipPrefixNoCase(request.url.Text(), "VXCommand:");
    if (!command)
        return false;
    // Other commands go to the container, which not everybody may script.
    static constexpr const char* kOpenCommands[] = { "allowscale", "exec", "quit", "fullscreen", "trapAllKeys" };
    bool allowed = OutboundScriptingPermitted(request.context, false);
    for (const char* open : kOpenCommands)
        allowed |= strcmp(open, command) == 0;
    if (allowed)
        PlatformVXCommand(request.url.Text(), request.target.Text());
    return true;
}

bool CorePlayer::RunScriptCommand(PlayerURLRequest& request)
{
    if (const char* call = SkipPrefixNoCase(request.url.Text(), "asfunction:")) {
        const char* comma = strchr(call, ',');
        CharString name;
        name.Assign(call, comma ? int(comma - call) : -1);
        const EnterSecurityContext scope(this, request.context);
        CallRequest function;
        function.function = MakeName(name.Text());
        function.target = request.movie;
        const ScriptValue argument = MakeString(comma ? comma + 1 : "");
        CallFunction(function, &argument, 1, nullptr);
        return true;
    }
    const bool asBitmap = SkipPrefixNoCase(request.url.Text(), "PrintAsBitmap:");
    if (!asBitmap && !SkipPrefixNoCase(request.url.Text(), "Print:"))
        return false;
    if (ScriptThread* clip = request.movie ? FindTarget(request.movie, request.target.Text()) : nullptr)
        Print(clip, asBitmap);
    return true;
}

void CorePlayer::FetchAnswer(PlayerURLRequest& request)
{
    ScriptObjectRef* target = request.targetRef;
    if (request.targetObject && !target)
        target = request.targetObject->GetBoundTargetRef();
    const bool isClip = !target;
    if (isClip && !request.target.IsEmpty()) {
        ScriptThread* clip = FindTarget(request.movie ? request.movie : RootMovie(), request.target.Text());
        target = clip ? clip->GetScriptObject()->GetBoundTargetRef() : nullptr;
    }
    AnswerStream* stream = new AnswerStream(this, request, target, isClip);
    CrackedURL base;
    if (request.context)
        CrackURL(request.context->GetEffectiveBaseUrl().Text(), base);
    stream->params.url.SetUrlRelativeTo(request.url.Text(), request.context ? &base : nullptr, useCodePage);
    stream->Start();
}

namespace {

// Opens an address once the user has agreed.
class AddressAnswer : public SettingsAnswer {
public:
    explicit AddressAnswer(const PlayerURLRequest& request)
        : m_request(request.player)
    {
        m_request.url = request.url;
        m_request.target = request.target;
        m_request.SetPostData(request.postData, request.postLength);
    }
    void OnAnswer(bool allowed) override
    {
        if (allowed)
            m_request.player->OpenUrlInBrowser(m_request);
    }

private:
    PlayerURLRequest m_request;
};

} // namespace

// Once a second: each address starts a browser, or asks a question, over the user's work.
bool CorePlayer::MayNavigateUnasked()
{
    constexpr double kPauseMs = 1000;
    const double now = Now();
    if (now < m_nextNavigation)
        return false;
    m_nextNavigation = now + kPauseMs;
    return true;
}

void CorePlayer::ServiceRequest(PlayerURLRequest& request)
{
    if (request.stream) {
        request.stream->Start();
        return;
    }
    CrashAnnotate("url_request", RedactLogLine(request.url.Text()).Text());
    CrashAnnotate("url_request_target", request.target.Text());
    if (RunHostCommand(request) || RunScriptCommand(request))
        return;

    if (request.loadFlags & kLoadSound) { // permitted before
        LoadSound(request);
        return;
    }
    const int flags = request.flags;
    const bool readsData = request.targetObject || request.targetRef || (flags & PlayerURLRequest::kVariables)
        || ((flags & PlayerURLRequest::kFromScript) && request.target.IsEmpty());
    const int level = LevelFromTarget(request.target.Text());
    const bool loads = !readsData && (level >= 0 || (flags & PlayerURLRequest::kFromScript));
    if (loads && request.url.IsEmpty()) {
        UnloadTarget(request, level);
        return;
    }
    const RequestKind kind = readsData ? RequestKind::data : loads ? RequestKind::movie : RequestKind::navigation;
    const HttpHeaders headers(request.headers.Text(), HttpHeaders::kRequest);
    const bool upload = PostContainsUpload(headers.Find("Content-Type"), request.postData, request.postLength);
    if (ValidateRequestURL(this, request.context, request.url.Text(), kind, upload, request.userInitiated)
        != kAccessAllowed) {
        LogInsecureRequest(this, request.url.Text(), request.context);
        const ScriptValue nothing;
        if (request.targetObject)
            CallMethodByName(request.targetObject, "onData", &nothing, 1);
        return;
    }
    if (readsData) {
        FetchAnswer(request);
    } else if (loads) {
        LoadFile(request.target.Text(), request.url.Text(), &request);
    } else if (request.userInitiated || MayNavigateUnasked()) {
        // A relative address could pass for an option on the browser's command line.
        CrackedURL base, address;
        if (request.context)
            CrackURL(request.context->GetEffectiveBaseUrl().Text(), base);
        if (!address.SetUrlRelativeTo(request.url.Text(), request.context ? &base : nullptr, useCodePage))
            return;
        request.url = address.text;
        if (forceNewWindow)
            request.target = "_blank";
        // What such a movie has read fits into an address too.
        const bool mayTell
            = request.context && request.context->GetSandboxType() == kLocalWithFile && !address.IsLocal();
        if (mayTell)
            settings->AskForAddress(address, new AddressAnswer(request));
        else
            OpenUrlInBrowser(request);
    }
}

// An empty address empties its target. A clip stays, without content.
void CorePlayer::UnloadTarget(PlayerURLRequest& request, int level)
{
    if (level >= 0) {
        ScriptPlayer* movie = GetLevel(level);
        if (movie && !UnloadMovie(movie))
            RequeueRequest(request);
        return;
    }
    ScriptThread* clip = FindTarget(request.movie ? request.movie : RootMovie(), request.target.Text());
    SObject* node = clip ? static_cast<SObject*>(clip->node) : nullptr;
    if (!node || !node->parent)
        return;
    if (clip->AsMovie() && clip->AsMovie()->level >= 0) {
        if (!UnloadMovie(clip))
            RequeueRequest(request);
        return;
    }
    ScriptThread* holder = node->parent->GetDefiningMovie();
    if (holder && !ReplaceClip(clip, EmptySprite(holder)))
        RequeueRequest(request);
}

// An Array sort runs for the movie: the request is tried again in the next frame.
void CorePlayer::RequeueRequest(const PlayerURLRequest& request)
{
    PlayerURLRequest* again = new PlayerURLRequest(this);
    again->target = request.target;
    again->flags = request.flags;
    again->movie = request.movie;
    again->context = request.context;
    QueueURLRequest(again);
}

CharacterDef* CorePlayer::EmptySprite(ScriptThread* movie)
{
    CharacterDef* character = movie->FindCharacter(kIdEmptySprite);
    if (character)
        return character;
    character = movie->CreateCharacter(kIdEmptySprite);
    character->kind = kKindSprite;
    character->tagCode = kTagPlayerMade;
    return character;
}

void CorePlayer::OpenLink(SObject* object, const char* url, const char* target)
{
    PlayerURLRequest* request = new PlayerURLRequest(this);
    request->url = url;
    request->target = target;
    request->fromLink = true;
    request->userInitiated = true;
    request->movie = object ? static_cast<ScriptThread*>(object->GetRootMovie()) : RootMovie();
    if (request->movie)
        request->context = request->movie->rootMovie->context;
    if (!QueueURLRequest(request))
        delete request;
}

// ---- Texts that travel with requests

void CorePlayer::DecodeUrlVariables(ScriptObject* object, const char* text, int swfVersion, int flags)
{
    bool codePage = useCodePage;
    while (*text) {
        CharString name, value;
        while (*text && *text != '&' && *text != '=')
            UrlDecodeStep(text, name, swfVersion);
        if (*text == '=') {
            text++;
            while (*text && *text != '&')
                UrlDecodeStep(text, value, swfVersion);
        }
        if (*text == '&')
            text++;
        if (name.IsEmpty())
            continue;
        if (name.Equals("useCodepage") && SkipPrefixNoCase(value.Text(), "true"))
            codePage = true;
        const int encoding = codePage ? 5 : swfVersion;
        const ScriptValue key = ToName(MakeStringForVersion(name.Text(), encoding));
        SetMember(object, key, MakeStringForVersion(value.Text(), encoding));
    }
}

void CorePlayer::GetCustomHeaders(CharString& out)
{
    out = "";
    ScriptObject* global = GetGlobalObject(false);
    const ScriptValue* value = global ? global->FindMemberByName("_customHeaders") : nullptr;
    if (!value)
        return;
    CharString text;
    ToStringInto(*value, text);
    for (const char* start = text.Text(); *start;) {
        const int length = int(strcspn(start, "\r\n"));
        CharString line, name;
        line.Assign(start, length);
        start += length;
        start += strspn(start, "\r\n");
        const int colon = int(strcspn(line.Text(), ":"));
        name.Assign(line.Text(), colon);
        const char* content = line.Text()[colon] ? line.Text() + colon + 1 : nullptr;
        if (content && HttpHeaders::IsAllowed(name.Text(), content + strspn(content, " \t")))
            out.AppendFormat("%s\r\n", line.Text());
    }
}

void CorePlayer::GetCustomCookies(CharString& out)
{
    out = "";
    ScriptObject* global = GetGlobalObject(false);
    const ScriptValue* value = global ? global->FindMemberByName("_customCookies") : nullptr;
    ScriptObject* list = value && value->IsObject() ? value->GetObject() : nullptr;
    // A name that comes again replaces its value: the last one is looked for first.
    const int count = list ? std::min(list->GetLength(), 1000) & ~1 : 0;
    for (int i = count - 2; i >= 0; i -= 2) {
        ScriptValue nameValue, contentValue;
        list->GetElement(i, nameValue);
        list->GetElement(i + 1, contentValue);
        if (!nameValue.IsString() || !contentValue.IsString())
            continue;
        CharString name, content, pair;
        ToStringInto(nameValue, name);
        ToStringInto(contentValue, content);
        pair.Format("%s=", name.Text());
        const bool isClean = HttpHeaders::IsAllowed(name.Text(), content.Text()) && !strchr(content.Text(), ';');
        if (!isClean || strstr(out.Text(), pair.Text()))
            continue;
        if (!out.IsEmpty())
            out.Append("; ");
        out.Append(pair);
        out.Append(content);
    }
}

bool PostContainsUpload(const char* contentType, const void* body, int length)
{
    if (!contentType || !body || !SkipPrefixNoCase(contentType, "multipart/form-data"))
        return false;
    // A part with a file names it in its header.
    constexpr char kMark[] = "filename=";
    constexpr int kMarkLength = sizeof kMark - 1;
    const char* text = static_cast<const char*>(body);
    for (int i = 0; i + kMarkLength <= length; i++) {
        if (StrNCmpNoCase(text + i, kMark, kMarkLength) == 0)
            return true;
    }
    return false;
}
