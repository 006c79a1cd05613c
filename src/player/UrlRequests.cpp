// The queue of loads, navigations and host commands that content asks for.

#include "config/LogWrite.h"
#include "config/SettingsManager.h"
#include "host/runtime/PlayerTrace.h"
#include "net/HttpHeaders.h"
#include "net/SecurityContext.h"
#include "player/AnswerStream.h"
#include "player/CorePlayer.h"
#include "player/PagePrinter.h"
#include "player/PlayerURLRequest.h"
#include "player/RequestQueue.h"
#include "player/UploadBody.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptNumbers.h"

#include "display/SObject.h"

#include <cstring>
#include <utility>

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

bool RequestQueue::Add(PlayerURLRequest* request)
{
    if (request->url.Length() > kMaxUrlLength)
        return false;
    // A later load for the same level takes the place of one that still waits.
    const int level = request->stream ? -1 : m_player.LevelFromTarget(request->target.Text());
    for (PlayerURLRequest* other = m_first; other && level >= 0; other = other->next) {
        const bool sameUrl = m_player.GetSwfVersion() < 9 || other->url.Equals(request->url);
        if (!other->stream && sameUrl && m_player.LevelFromTarget(other->target.Text()) == level) {
            Drop(other);
            break;
        }
    }
    m_player.streams.Add(request, request->movie);
    PlayerURLRequest** link = &m_first;
    while (*link)
        link = &(*link)->next;
    *link = request;
    return true;
}

void RequestQueue::Drop(PlayerURLRequest* request)
{
    for (PlayerURLRequest** link = &m_first; *link; link = &(*link)->next) {
        if (*link != request)
            continue;
        *link = request->next;
        delete request;
        return;
    }
}

void RequestQueue::DropStream(const URLStreamRequest* stream)
{
    for (PlayerURLRequest* request = m_first; request; request = request->next) {
        if (request->stream == stream) {
            Drop(request);
            return;
        }
    }
}

void RequestQueue::DropAllOf(const ScriptThread* movie)
{
    for (PlayerURLRequest* request = m_first; request;) {
        PlayerURLRequest* next = request->next;
        if (!movie || request->movie == movie)
            Drop(request);
        request = next;
    }
}

bool CorePlayer::QueueURLRequest(PlayerURLRequest* request, int registryId)
{
    request->waitsFor = registryId;
    return m_requests->Add(request);
}

bool CorePlayer::QueueURLRequest(URLStreamRequest* stream)
{
    PlayerURLRequest* request = new PlayerURLRequest(this);
    request->stream = stream;
    request->movie = stream->params.movie;
    return QueueURLRequest(request);
}

void CorePlayer::DropRequest(PlayerURLRequest* request)
{
    m_requests->Drop(request);
}

void CorePlayer::ForgetStreamRequest(const URLStreamRequest* stream)
{
    m_requests->DropStream(stream);
}

void CorePlayer::ProcessUrlRequests()
{
    m_requests->Process();
}

int CorePlayer::GetURL(PlayerURLRequest* request)
{
    m_requests->Serve(*request);
    delete request;
    return 0;
}

void RequestQueue::Process()
{
    PlayerURLRequest* due = m_first;
    m_first = nullptr;
    PlayerURLRequest** waiting = &m_first;
    while (PlayerURLRequest* request = due) {
        due = request->next;
        request->next = nullptr;
        if (request->waitsFor && m_player.streams.Find(request->waitsFor)) {
            request->next = *waiting;
            *waiting = request;
            waiting = &request->next;
            continue;
        }
        Serve(*request);
        delete request;
    }
}

// ---- Servicing one

bool RequestQueue::RunHostCommand(PlayerURLRequest& request)
{
    const char* command = SkipPrefixNoCase(request.url.Text(), "VXCommand:");
    if (!command)
        return false;
    // Other commands go to the container, which not everybody may script. What was loaded from
    // elsewhere commands nothing: it would end the program that shows it.
    static constexpr const char* kOpenCommands[] = { "allowscale", "exec", "quit", "fullscreen", "trapAllKeys" };
    bool allowed = m_player.OutboundScriptingPermitted(request.context, false);
    if (!allowed && request.context && request.context->OwnsStage()) {
        for (const char* open : kOpenCommands)
            allowed |= strcmp(open, command) == 0;
    }
    if (allowed)
        m_player.PlatformVXCommand(request.url.Text(), request.target.Text());
    return true;
}

bool RequestQueue::RunScriptCommand(PlayerURLRequest& request)
{
    if (const char* call = SkipPrefixNoCase(request.url.Text(), "asfunction:")) {
        const char* comma = strchr(call, ',');
        CharString name;
        name.Assign(call, comma ? int(comma - call) : -1);
        const EnterSecurityContext scope(&m_player, request.context);
        CallRequest function;
        function.function = m_player.MakeName(name.Text());
        function.target = request.movie;
        const ScriptValue argument = m_player.MakeString(comma ? comma + 1 : "");
        m_player.CallFunction(function, &argument, 1, nullptr);
        return true;
    }
    const char* what = SkipPrefixNoCase(request.url.Text(), "PrintAsBitmap:");
    int flags = what ? kPrintAllFrames | kPrintPixels : kPrintAllFrames;
    if (!what && !(what = SkipPrefixNoCase(request.url.Text(), "Print:")))
        return false;
    flags |= strcmp(what, "#bmax") == 0 ? kPrintOneSize : strcmp(what, "#bframe") == 0 ? kPrintOwnSizes : 0;
    ScriptThread* const clip = request.movie ? m_player.FindTarget(request.movie, request.target.Text()) : nullptr;
    const SecurityContext* const caller = request.context;
    const bool mayPrint = !caller || caller->OwnsStage()
        || (request.userInitiated && std::exchange(caller->domain->mayOpenDialog, false));
    if (clip && mayPrint)
        m_player.Print(clip, flags);
    return true;
}

void RequestQueue::FetchAnswer(PlayerURLRequest& request)
{
    ScriptObjectRef* target = request.targetRef;
    if (request.targetObject && !target)
        target = request.targetObject->GetBoundTargetRef();
    const bool isClip = !target;
    if (isClip && !request.target.IsEmpty()) {
        ScriptThread* clip = m_player.FindRequestTarget(request);
        target = clip ? clip->GetScriptObject()->GetBoundTargetRef() : nullptr;
    }
    AnswerStream* stream = new AnswerStream(&m_player, request, target, isClip);
    CrackedURL base;
    if (request.context)
        CrackURL(request.context->GetEffectiveBaseUrl().Text(), base);
    stream->params.url.SetUrlRelativeTo(request.url.Text(), request.context ? &base : nullptr, m_player.useCodePage);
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

// Each address starts a browser, or asks a question, over the user's work. But hosts send
// their attendees to a page.
bool RequestQueue::MayNavigateUnasked(const SecurityContext* caller)
{
    constexpr double kPauseMs = 10000;
    const double now = m_player.Now();
    if (now < m_nextNavigation || (caller && !caller->OwnsStage()))
        return false;
    m_nextNavigation = now + kPauseMs;
    return true;
}

// A click opens a page or two, not hundreds.
bool RequestQueue::MayNavigateOnceMore()
{
    constexpr double kClickMs = 1000;
    constexpr int kPages = 4;
    const double now = m_player.Now();
    if (now - m_clickedAt >= kClickMs) {
        m_clickedAt = now;
        m_pagesOfClick = 0;
    }
    return m_pagesOfClick++ < kPages;
}

// Who replaces the opened movie owns the stage. Loaders of SL1 and SL2 have levels of their own.
bool RequestQueue::MayLoadInto(int level, const PlayerURLRequest& request)
{
    const SecurityContext* const caller = request.context;
    return !caller || caller->OwnsStage() || (request.madeByScript && caller->CanReplaceLevel(level));
}

void RequestQueue::Serve(PlayerURLRequest& request)
{
    if (request.stream) {
        request.stream->Start();
        return;
    }
    CrashAnnotate("url_request", RedactLogLine(request.url.Text()).Text());
    CrashAnnotate("url_request_target", request.target.Text());
    if (!request.picture && (RunHostCommand(request) || RunScriptCommand(request)))
        return;

    if (request.loadFlags & kLoadSound) { // permitted before
        m_player.LoadSound(request);
        return;
    }
    const int flags = request.flags;
    const bool readsData = request.targetObject || request.targetRef || (flags & PlayerURLRequest::kVariables)
        || ((flags & PlayerURLRequest::kFromScript) && request.target.IsEmpty() && !request.picture);
    const int level = m_player.LevelFromTarget(request.target.Text());
    if (level >= 0 && !MayLoadInto(level, request))
        return;
    const bool loads = !readsData && (level >= 0 || (flags & PlayerURLRequest::kFromScript));
    if (loads && request.url.IsEmpty()) {
        UnloadTarget(request, level);
        return;
    }
    const RequestKind kind = readsData ? RequestKind::data : loads ? RequestKind::movie : RequestKind::navigation;
    const HttpHeaders headers(request.headers.Text(), HttpHeaders::kRequest);
    const bool upload = PostContainsUpload(headers.Find("Content-Type"), request.postData, request.postLength);
    if (ValidateRequestURL(&m_player, request.context, request.url.Text(), kind, upload, request.userInitiated)
        != kAccessAllowed) {
        LogInsecureRequest(&m_player, request.url.Text(), request.context);
        const ScriptValue nothing;
        if (request.targetObject)
            m_player.CallMethodByName(request.targetObject, "onData", &nothing, 1);
        return;
    }
    if (readsData) {
        FetchAnswer(request);
    } else if (loads) {
        m_player.LoadFile(request.target.Text(), request.url.Text(), &request);
    } else if (request.userInitiated ? MayNavigateOnceMore() : MayNavigateUnasked(request.context)) {
        // A relative address could pass for an option on the browser's command line.
        CrackedURL base, address;
        if (request.context)
            CrackURL(request.context->GetEffectiveBaseUrl().Text(), base);
        if (!address.SetUrlRelativeTo(request.url.Text(), request.context ? &base : nullptr, m_player.useCodePage))
            return;
        request.url = address.text;
        if (m_player.forceNewWindow)
            request.target = "_blank";
        // What such a movie has read fits into an address too.
        const bool mayTell
            = request.context && request.context->GetSandboxType() == kLocalWithFile && !address.IsLocal();
        if (mayTell)
            m_player.settings->AskForAddress(address, new AddressAnswer(request));
        else
            m_player.OpenUrlInBrowser(request);
    }
}

// An empty address empties its target. A clip stays, without content.
void RequestQueue::UnloadTarget(PlayerURLRequest& request, int level)
{
    if (level >= 0) {
        ScriptPlayer* movie = m_player.GetLevel(level);
        if (movie && !m_player.UnloadMovie(movie))
            Requeue(request);
        return;
    }
    ScriptThread* clip = m_player.FindRequestTarget(request);
    SObject* node = clip ? static_cast<SObject*>(clip->node) : nullptr;
    if (!node || !node->parent)
        return;
    if (clip->AsMovie() && clip->AsMovie()->level >= 0) {
        if (!m_player.UnloadMovie(clip))
            Requeue(request);
        return;
    }
    ScriptThread* holder = node->parent->GetDefiningMovie();
    if (holder && !m_player.ReplaceClip(clip, m_player.EmptySprite(holder)))
        Requeue(request);
}

// An Array sort runs for the movie: the request is tried again in the next frame.
void RequestQueue::Requeue(const PlayerURLRequest& request)
{
    PlayerURLRequest* again = new PlayerURLRequest(&m_player);
    again->target = request.target;
    again->flags = request.flags;
    again->movie = request.movie;
    again->context = request.context;
    again->madeByScript = request.madeByScript;
    m_player.QueueURLRequest(again);
}

// The clip that a request is about, by its whole path. The clip that asked, which may be the
// same one, may have gone meanwhile.
ScriptThread* CorePlayer::FindRequestTarget(const PlayerURLRequest& request)
{
    if (request.picture)
        return request.picture->node ? request.picture : nullptr;
    ScriptThread* base = request.movie;
    if (base && !base->node)
        base = base->rootMovie;
    if (!base || !base->node)
        base = RootMovie();
    const bool before = std::exchange(legacyPaths, true); // _lockroot doesn't shorten whole paths
    ScriptThread* clip = FindTarget(base, request.target.Text());
    legacyPaths = before;
    return clip;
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
