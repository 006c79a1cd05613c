// Levels, and movies that are loaded into them or into clips.

#include "config/CoreGlobals.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/PlayerURLRequest.h"
#include "player/RequestQueue.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"
#include "display/node/SubtreeWalk.h"

#include <algorithm>
#include <cstring>

ScriptPlayer* CorePlayer::GetLevel(int level) const
{
    // Level 0 stands first.
    for (int i = 0; i < levels.Count(); i++) {
        if (levels.At(i)->level == level)
            return levels.At(i);
    }
    return nullptr;
}

ScriptPlayer* CorePlayer::OpenLayer(int level)
{
    if (ScriptPlayer* movie = GetLevel(level))
        return movie;
    ScriptPlayer* movie = ScriptPlayer::Create(this);
    movie->level = level;
    levels.Add(collector, movie);
    for (int i = levels.Count() - 1; i > 0 && levels.At(i - 1)->level > level; i--) {
        levels.Set(i, levels.At(i - 1));
        levels.Set(i - 1, movie);
    }
    return movie;
}

SObject* CorePlayer::GetStageNode() const
{
    return mainDisplay->stage;
}

bool CorePlayer::IsSwf8OrLater()
{
    return GetSwfVersion() >= 8;
}

int CorePlayer::GetSwfVersion()
{
    if (actionFrame && actionFrame->swfVersion)
        return actionFrame->swfVersion;
    const ScriptPlayer* root = RootMovie();
    return root && root->swfVersion ? root->swfVersion : 15;
}

SecurityContext* CorePlayer::GetRootSecurityContext()
{
    const ScriptPlayer* root = RootMovie();
    return root ? static_cast<SecurityContext*>(root->context) : nullptr;
}

void CorePlayer::GotoFrame(int frame)
{
    if (ScriptPlayer* root = RootMovie())
        root->GotoFrame(frame);
}

void CorePlayer::SetWindowMode(int mode)
{
    windowMode = mode;
    SafeList::Iterator walk;
    walk.Begin(displays);
    while (auto* display = walk.Next<DisplayContext>()) {
        if (display->stageHost->GetWindowMode() == mode)
            continue;
        display->stageHost->SetWindowMode(mode);
        display->stageHost->DestroyPresenter();
    }
}

// ---- Loading

void CorePlayer::LoadMovie(const char* url, bool utf8)
{
    ResetPlayer(true);
    CharString address;
    if (utf8) {
        address = url;
    } else {
        ScriptStringRef text;
        text.InitFromChars(collector, url, 5);
        char* converted = text.Get()->DupUTF8();
        address = converted;
        FixedFree(converted);
    }
    LoadFile("_level0", address.Text(), nullptr);
}

void CorePlayer::LoadFile(const char* target, const char* url, PlayerURLRequest* request)
{
    const int level = LevelFromTarget(target);
    SecurityContext* loader = request ? request->context : nullptr;
    CrackedURL base, address;
    if (loader)
        CrackURL(loader->GetEffectiveBaseUrl().Text(), base);
    const bool usable = address.SetUrlRelativeTo(url, loader ? &base : nullptr, useCodePage);

    ScriptPlayer* movie = ScriptPlayer::Create(this);
    movie->level = level >= 0 ? level : int(ScriptPlayer::kNoLevel);
    movie->loaderContext = loader;
    movie->owner = request ? request->listener : nullptr;
    if (loader)
        movie->loaderUrl = loader->GetUrl();
    if (level < 0) {
        ScriptThread* clip = request ? FindRequestTarget(*request) : FindTarget(RootMovie(), target);
        if (!clip)
            return;
        // The root of a level stands for the level.
        if (clip->AsMovie() && clip->AsMovie()->level >= 0)
            movie->level = clip->AsMovie()->level;
        else
            movie->targetObject = clip->GetScriptObject();
    } else if (level == 0 && !RootMovie()) {
        levels.Add(collector, movie);
    }
    if (!address.query.IsEmpty()) {
        movie->parameters = ScriptObject::Create(this);
        DecodeUrlVariables(movie->parameters, address.query.Text(), 6, 0);
    }
    if (usable)
        movie->Open(address, request);
    else
        movie->SetDataComplete(false, 0);
}

// New content takes over where the clip stood. False when the clip has gone, or must stay
// for now.
bool CorePlayer::ReplaceClip(ScriptThread* clip, CharacterDef* content)
{
    SObject* old = clip ? static_cast<SObject*>(clip->node) : nullptr;
    if (!old || !old->parent)
        return false;
    SObject* parent = old->parent;
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript | PlaceInfo::kHasMatrix | PlaceInfo::kHasColorTransform | PlaceInfo::kHasName
        | PlaceInfo::kHasClipDepth | PlaceInfo::kHasBlendMode;
    place.definition = content;
    place.depth = old->depth;
    place.matrix = old->matrix;
    place.scaledLike = old;
    place.colorTransform = old->props->colorTransform;
    place.clipDepth = old->props->clipDepth;
    place.blendMode = old->props->blendMode;
    place.name = old->name;
    place.placeFrame = old->placeFrame;
    place.clipActions = clip->clipActions;
    place.clipActionsLength = clip->clipActionsLength;
    place.clipActionsMovie = clip->clipActionsMovie;
    if (clip->clipActions)
        place.flags |= PlaceInfo::kHasClipActions;
    if (old->flags & SObject::kLockRoot)
        place.flags |= PlaceInfo::kLockRoot;
    const uint32_t changed = old->flags & SObject::kScriptChanged;
    const uint16_t placeId = old->placeId;
    if (!clip->AsMovie())
        old->RemoveFromParent(true);
    else if (!UnloadMovie(clip))
        return false;
    if (SObject* node = CreateDisplayObject(*this, parent, place)) {
        node->placeId = placeId;
        node->flags |= changed;
    }
    return true;
}

void CorePlayer::PlaceMovie(ScriptPlayer* movie)
{
    if (movie->owner && !movie->IsSl3())
        hasUntoldMovies = true;
    if (movie->node)
        return; // a Loader's content has its place already
    if (movie->level < 0) {
        ScriptObject* target = movie->targetObject;
        if (!ReplaceClip(target ? target->GetBoundTargetRef()->GetClip() : nullptr, movie->character))
            movie->Close();
        movie->targetObject = nullptr; // it would keep the movie that stood there
        return;
    }
    ScriptPlayer* present = GetLevel(movie->level);
    if (present && present != movie) {
        UnloadMovie(present);
        present = nullptr;
    }
    if (!present) {
        levels.Add(collector, movie);
        for (int i = levels.Count() - 1; i > 0 && levels.At(i - 1)->level > movie->level; i--) {
            levels.Set(i, levels.At(i - 1));
            levels.Set(i - 1, movie);
        }
    }
    if (movie->level == 0)
        SetUpRootMovie(movie);
    PlaceInfo place;
    place.flags = PlaceInfo::kByScript;
    place.definition = movie->character;
    place.depth = movie->level;
    CreateDisplayObject(*this, GetStageNode(), place);
}

void CorePlayer::SetRunningMovie(ScriptThread* movie)
{
    runningMovie = movie;
    if (movie)
        swf7Rules = movie->GetSwfVersion() >= 7;
}

// Stage size, rate and rules are the root movie's.
void CorePlayer::SetUpRootMovie(ScriptPlayer* movie)
{
    sl3Movie = movie->isSl3;
    SetRunningMovie(movie);
    mainDisplay->stageRect = movie->frameSize;
    mainDisplay->backgroundSet = false;
    SetFrameRate(movie->frameRate);
    SetWindowMode(3);
    mainDisplay->RecalcStageLayout(DisplayContext::kLayoutSize);
    if (!m_windowSized) {
        m_windowSized = true;
        SetWindowClientSize(movie->frameSize.Width() / 20, movie->frameSize.Height() / 20);
    }
}

void CorePlayer::StartRootMovie(ScriptPlayer* movie)
{
    rootMovieStarted = true;
    nextFrameTime = Now();
    StartFrameTimer();
    RequestImmediateTick();
}

void CorePlayer::SetScriptLimits(int recursionDepth, int seconds)
{
    if (m_limitsSet)
        return;
    m_limitsSet = true;
    if (recursionDepth > 0)
        maxRecursionDepth = uint16_t(recursionDepth);
    if (seconds > 0)
        SetScriptStuckTimeout(std::min(seconds, 60) * 1000);
}

// ---- Unloading

bool CorePlayer::UnloadMovie(ScriptThread* clip)
{
    ScriptPlayer* movie = clip ? static_cast<ScriptPlayer*>(clip->rootMovie) : nullptr;
    if (!movie)
        return true;
    if (movie->HasFlag(ScriptThread::kSorting))
        return false;
    CloseLoads(movie);
    if (movie->node && movie->IsSl3())
        movie->node->RemoveFromParent(true); // the last that its listeners hear
    if (movie->node)
        StopMoviesIn(movie->node);
    else
        ReleaseMovie(movie);
    levels.Remove(movie);
    sounds.Remove(movie);
    if (movie->node && !movie->IsSl3())
        movie->node->RemoveFromParent(true);
    if (vmHost)
        vmHost->flushCaches();
    return true;
}

// The classes that the movie's own code has registered.
static void DropClassesOf(const ScriptPlayer& movie)
{
    if (!movie.context || !movie.context->domain->registeredClasses)
        return;
    ScriptObject* classes = movie.context->domain->registeredClasses;
    ScriptPropertyIterator entries(classes);
    while (const ScriptProperty* entry = entries.Next()) {
        ScriptFunction* constructor = entry->value.IsObject() ? entry->value.GetObject()->AsScriptFunction() : nullptr;
        const ScriptThread* clip = constructor && constructor->movie ? constructor->movie->Get() : nullptr;
        if (clip && clip->rootMovie == &movie)
            classes->DeleteMember(ScriptValue(entry->name));
    }
}

// Whether a listener of keys, the mouse and the like hears them with functions of the movie.
static bool HearsFor(const ScriptValue& listener, const ScriptPlayer& movie)
{
    const ScriptThread* clip = listener.IsClipRef() ? listener.GetClipRef()->GetClip() : nullptr;
    if (clip)
        return clip->rootMovie == &movie;
    ScriptObject* object = listener.IsObject() ? listener.GetObject() : nullptr;
    for (int depth = 0; object && depth < ScriptObject::kMaxProtoDepth; depth++, object = object->ProtoObject()) {
        ScriptPropertyIterator members(object);
        while (const ScriptProperty* member = members.Next()) {
            const ScriptFunction* function
                = member->value.IsObject() ? member->value.GetObject()->AsScriptFunction() : nullptr;
            const ScriptThread* writer = function && function->movie ? function->movie->Get() : nullptr;
            if (writer && writer->rootMovie == &movie)
                return true;
        }
    }
    return false;
}

// The objects that broadcast what the user does belong to the site, not to the movie.
static void DropListenersOf(const ScriptPlayer& movie)
{
    ScriptObject* global = movie.context ? static_cast<ScriptObject*>(movie.context->domain->globalObject) : nullptr;
    if (!global)
        return;
    const EnterSecurityContext own(global);
    for (const char* name : { "Key", "Mouse", "Stage", "Selection" }) {
        const ScriptValue* broadcaster = global->FindMemberByName(name);
        ScriptObject* object = broadcaster && broadcaster->IsObject() ? broadcaster->GetObject() : nullptr;
        const ScriptValue* list = object ? object->FindMemberByName("_listeners") : nullptr;
        ScriptObject* listeners = list && list->IsObject() ? list->GetObject() : nullptr;
        if (!listeners || listeners->GetKind() != ScriptObject::kArray)
            continue;
        int kept = 0;
        const int count = listeners->GetLength();
        for (int i = 0; i < count; i++) {
            ScriptValue listener;
            listeners->GetElement(i, listener);
            if (!HearsFor(listener, movie))
                listeners->SetElement(kept++, listener);
        }
        if (kept < count)
            listeners->SetLength(kept, false);
    }
}

void CorePlayer::ReleaseMovie(ScriptThread* movie)
{
    media->StopChannelsOfObject(movie);
    if (const ScriptPlayer* root = movie->AsMovie()) {
        DropClassesOf(*root);
        DropListenersOf(*root);
    }
    streams.CloseStreamsOf(movie);
    streams.ForgetMovie(movie);
    slvmOne->CancelTimersOfClip(movie);
    if (drag.node && drag.node->scriptThread && drag.node->scriptThread->rootMovie == movie)
        StopDrag();
    m_requests->DropAllOf(movie);
    for (int i = 0; i < m_unloadServiceCount; i++)
        m_unloadServices[i](*this, movie);
    for (int i = 0; i < clipCount; i++) {
        if (clips[i] && clips[i]->rootMovie == movie)
            clips[i]->StopPlaying();
    }
}

void CorePlayer::StopMoviesIn(SObject* root)
{
    TracedList<ScriptThread> movies; // ends tell scripts, which may change the tree
    for (SObject* node = root; node; node = NextInSubtree(node, root)) {
        if (node->kind == kKindRootMovie && node->scriptThread)
            movies.Add(collector, node->scriptThread->rootMovie);
    }
    for (int i = 0; i < movies.Count(); i++)
        ReleaseMovie(movies.At(i));
}

// ---- Loaded sounds

void CorePlayer::LoadSound(const PlayerURLRequest& request)
{
    CrackedURL base, address;
    SecurityContext* loader = request.context;
    if (loader)
        CrackURL(loader->GetEffectiveBaseUrl().Text(), base);
    ScriptPlayer* movie = ScriptPlayer::Create(this);
    movie->loadKind = request.loadFlags & (kLoadSound | kLoadStreaming);
    movie->movieId = request.movieId;
    movie->owner = request.listener;
    movie->loaderContext = loader;
    sounds.Add(collector, movie);
    if (address.SetUrlRelativeTo(request.url.Text(), loader ? &base : nullptr, useCodePage))
        movie->Open(address, &request);
    else
        movie->SetDataComplete(false, 0);
}

ScriptPlayer* CorePlayer::FindMovieById(int id)
{
    for (int i = 0; i < sounds.Count(); i++) {
        if (sounds.At(i)->movieId == id)
            return sounds.At(i);
    }
    return nullptr;
}

// ---- Nodes that waited for their handlers

void CorePlayer::DropLeavingNodes()
{
    while (SObject* node = leavingNodes.Last()) {
        leavingNodes.RemoveAt(leavingNodes.Count() - 1);
        DestroyNode(node);
    }
}
