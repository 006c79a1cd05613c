// Clips, members and variables by name, as SL1 and SL2 scripts name them.

#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/PlayerURLRequest.h"
#include "player/movie/ScriptPlayer.h"
#include "player/script/ScriptNumbers.h"

#include "display/SObject.h"

#include <algorithm>
#include <cstring>

// ---- Between sites

static bool CanAccess(const CorePlayer& player, const SecurityContext* accessed)
{
    const SecurityContext* current = player.CurrentContext();
    return !current || !accessed || current->domain == accessed->domain
        || SecurityContext::CanAccess(current, accessed, player.securityWarnings != 0);
}

bool CorePlayer::MayScript(const ScriptThread* clip)
{
    return !clip || CanAccess(*this, clip->GetScriptContext());
}

bool CorePlayer::MayPlace(const ScriptThread* clip)
{
    const ScriptPlayer* movie = clip && clip->rootMovie == clip ? static_cast<ScriptPlayer*>(clip->rootMovie) : nullptr;
    return (movie && movie->loaderContext && CanAccess(*this, movie->loaderContext)) || MayScript(clip);
}

// A clip that the running code may place but not script looks to it like any clip of its
// own site, without members.
static ScriptObject* PlainClipPrototype(CorePlayer& player)
{
    ScriptObject* global = player.GetGlobalObject();
    ScriptValue found;
    if (!global || !player.GetMemberByName(global, "MovieClip", found) || !found.IsObject())
        return nullptr;
    const ScriptValue* prototype = found.GetObject()->FindMember(player.known.prototype);
    return prototype && prototype->IsObject() ? prototype->GetObject() : nullptr;
}

// ---- Levels and clips

int CorePlayer::LevelFromTarget(const char* text)
{
    for (const char* prefix : { "_level", "_zyrel" }) {
        const size_t length = strlen(prefix);
        const bool matches
            = swf7Rules ? strncmp(text, prefix, length) == 0 : StrNCmpNoCase(text, prefix, int(length)) == 0;
        if (!matches || !text[length])
            continue;
        int level = 0;
        const char* digit = text + length;
        for (; *digit >= '0' && *digit <= '9' && level < 100000000; digit++)
            level = level * 10 + (*digit - '0');
        return *digit ? -1 : level;
    }
    return -1;
}

// Null above a root. The stage is nobody's clip, and no SL3 object is one.
static ScriptThread* ParentOf(const ScriptThread* clip)
{
    const SObject* parent = clip->node ? static_cast<SObject*>(clip->node->parent) : nullptr;
    const bool isClip = parent && parent->kind != kKindStage && !(parent->flags & SObject::kSl3Movie);
    return isClip ? static_cast<ScriptThread*>(parent->scriptThread) : nullptr;
}

// The timeline that "_root" means from here.
static ScriptThread* RootOf(CorePlayer& player, ScriptThread* clip)
{
    while (ScriptThread* parent = ParentOf(clip)) {
        if ((clip->node->flags & SObject::kLockRoot) && !player.legacyPaths)
            break;
        clip = parent;
    }
    return clip;
}

static ScriptThread* ChildOf(CorePlayer& player, const ScriptThread* clip, const ScriptValue& name)
{
    SObject* child = clip->node ? clip->node->FindClipByName(name, player.swf7Rules) : nullptr;
    return child ? static_cast<ScriptThread*>(child->scriptThread) : nullptr;
}

// One part of a path; null when it names nothing.
static ScriptThread* StepTo(CorePlayer& player, ScriptThread* from, const char* part, int length, bool isChecked)
{
    const auto is = [&](const char* word) {
        const int wordLength = int(strlen(word));
        return length == wordLength
            && (player.swf7Rules ? memcmp(part, word, size_t(length)) == 0 : StrNCmpNoCase(part, word, length) == 0);
    };
    if (length == 0 || is("this"))
        return from;
    if (is("_parent") || (length == 2 && part[0] == '.' && part[1] == '.'))
        return ParentOf(from);
    if (is("_root"))
        return RootOf(player, from);
    CharString name;
    name.Assign(part, length);
    const int level = part[0] == '_' ? player.LevelFromTarget(name.Text()) : -1;
    if (level >= 0)
        return player.GetLevel(level);
    return isChecked && !player.MayScript(from) ? nullptr : ChildOf(player, from, player.MakeName(name.Text()));
}

ScriptThread* CorePlayer::FindTarget(ScriptThread* base, const char* path, int mode)
{
    ScriptThread* clip = base;
    if (!clip)
        return nullptr;
    if (*path == '/') {
        clip = RootOf(*this, clip);
        path++;
    }
    const bool isChecked = !(mode & kUncheckedTarget);
    while (clip && *path) {
        int length = int(strcspn(path, "/.:"));
        const bool isParent = length == 0 && path[0] == '.' && path[1] == '.';
        if (isParent)
            length = 2;
        clip = StepTo(*this, clip, path, length, isChecked);
        path += length;
        if (*path)
            path++;
    }
    const bool isAllowed
        = !isChecked || (mode & kNamedTarget) || (mode & kPlacedTarget ? MayPlace(clip) : MayScript(clip));
    return isAllowed ? clip : nullptr;
}

ScriptThread* CorePlayer::FindTarget(ScriptThread* base, const ScriptValue& path, int mode)
{
    if (path.IsClipRef())
        return path.GetClipRef()->GetClip();
    CharString text;
    ToStringInto(path, text);
    return FindTarget(base, text.Text(), mode);
}

void CorePlayer::GetTargetPath(CharString& out, ScriptThread* clip, char separator)
{
    const auto cacheOf = [separator](ScriptThread* thread) -> ScriptValue& {
        return separator == '/' ? thread->pathSlash : thread->pathDot;
    };
    const auto append = [&out](const ScriptValue& value) {
        char* text = value.CopyStringUtf8();
        out.Append(text);
        FixedFree(text);
    };
    // Up to the first whose path is known, and down again with the names.
    TracedList<ScriptThread> way;
    ScriptThread* start = clip;
    ScriptThread* parent = nullptr;
    for (; !cacheOf(start).IsString() && (parent = ParentOf(start)); start = parent)
        way.Add(collector, start);
    out = "";
    if (cacheOf(start).IsString()) {
        append(cacheOf(start));
    } else {
        const int level = start->rootMovie ? start->rootMovie->level : 0;
        if (separator == '/' && level <= 0)
            out = "/";
        else
            out.Format("_level%d", level < 0 ? 0 : level);
    }
    for (int i = way.Count() - 1; i >= 0; i--) {
        if (!out.Equals("/"))
            out.AppendChar(separator);
        if (way.At(i)->node->name.IsString())
            append(way.At(i)->node->name);
    }
    if (!cacheOf(clip).IsString())
        cacheOf(clip).SetCString(this, out.Text(), 6);
}

bool CorePlayer::ResolveTargetPath(const char* path, PlayerURLRequest& request)
{
    if (LevelFromTarget(path) >= 0) {
        request.target = path;
        return true;
    }
    ScriptThread* clip = FindTarget(TargetOfObject(ScriptValue()), path, kPlacedTarget);
    if (!clip)
        return false;
    GetTargetPath(request.target, clip, '/');
    request.flags |= PlayerURLRequest::kFromScript;
    return true;
}

FrameTarget CorePlayer::ResolveFrame(const char* text, ScriptThread* base)
{
    FrameTarget result;
    CharString path;
    if (const char* colon = strrchr(text, ':')) {
        path.Assign(text, int(colon - text));
        text = colon + 1;
    }
    ScriptThread* clip = FindTarget(base, path.Text());
    if (!clip)
        return result;
    double number;
    const int frame = ParseDecimalNumber(text, false, number)
        ? std::max(int(TruncateToInt(number)), 0) - 1
        : clip->FindFrameLabel(text, 0, clip->GetSwfVersion() >= 7);
    if (frame >= 0)
        result = { clip, frame };
    return result;
}

// ---- Members

bool CorePlayer::GetMember(ScriptObject* object, const ScriptValue& name, ScriptValue& out, int flags)
{
    out = ScriptValue();
    if (!object || !name.IsName())
        return false;
    ScriptThread* clip = flags & kNoClipMembers ? nullptr : object->GetClip();
    const bool mayScript = MayScript(clip);
    const bool isUnderscored = clip && name.GetString()->Length() > 0 && name.GetString()->GetBuffer(nullptr)[0] == '_';
    if (isUnderscored) {
        const int number = GetDisplayPropertyIndex(name);
        if (number >= 0)
            return (mayScript || MayPlace(clip)) && GetProperty(clip, number, out);
    }
    if (const ScriptValue* value = object->FindMember(name)) {
        out = *value;
        return true;
    }
    if (isUnderscored) {
        char* text = name.CopyStringUtf8();
        const bool isGlobal = SameNames(name, known.global);
        const bool isClip = SameNames(name, known.root) || SameNames(name, known.parent) || LevelFromTarget(text) >= 0;
        ScriptThread* found = isClip ? FindTarget(clip, text, kNamedTarget) : nullptr;
        FixedFree(text);
        if (isGlobal)
            out.InitObject(GetGlobalObject());
        else if (found)
            out.InitMovieClipRef(found);
        if (isGlobal || isClip)
            return !out.IsUndefined();
    }
    if (!mayScript) {
        ScriptObject* look = MayPlace(clip) ? PlainClipPrototype(*this) : nullptr;
        ScriptProperty* property = look ? look->FindProperty(name, false) : nullptr;
        if (property)
            out = *object->ReadProperty(property);
        return property != nullptr;
    }
    if (ScriptThread* child = clip ? ChildOf(*this, clip, name) : nullptr) {
        out.InitMovieClipRef(child);
        return true;
    }
    if (flags & kNoResolve)
        return false;
    const ScriptValue* resolve = object->FindMember(known.resolve);
    if (!resolve || !resolve->IsObject() || !resolve->GetObject()->IsFunction())
        return false;
    CallRequest request;
    request.thisValue.InitObject(object);
    request.function = *resolve;
    const ScriptValue argument = ScriptValue().InitStringHandle(name.GetString());
    return CallFunction(request, &argument, 1, &out);
}

bool CorePlayer::GetMemberByName(ScriptObject* object, const char* name, ScriptValue& out)
{
    return GetMember(object, MakeName(name), out, kNoResolve | kNoClipMembers);
}

void CorePlayer::SetMember(ScriptObject* object, const ScriptValue& name, const ScriptValue& value)
{
    if (!object || !name.IsName())
        return;
    ScriptThread* clip = object->GetClip();
    const bool mayScript = MayScript(clip);
    if (!mayScript && !MayPlace(clip))
        return;
    const int number = clip ? GetDisplayPropertyIndex(name) : -1;
    if (number >= 0) {
        SetProperty(clip, number, value);
        return;
    }
    if (!mayScript) {
        if (ScriptObject* look = PlainClipPrototype(*this))
            object->SetThrough(look, name, value);
        return;
    }
    object->SetMember(name, value);
    if (clip)
        SyncVariableOf(clip, name);
}

bool CorePlayer::SameNames(const ScriptValue& a, const ScriptValue& b) const
{
    return a.Word() == b.Word() || (!swf7Rules && ScriptName::Of(a)->Folded() == ScriptName::Of(b)->Folded());
}

// ---- Variables

namespace {

// "path:name" or "a.b.name" taken apart.
struct VariablePath {
    explicit VariablePath(const char* text)
    {
        const char* cut = strrchr(text, ':');
        if (!cut)
            cut = strrchr(text, '.');
        if (!cut || cut == text)
            return;
        owner.Assign(text, int(cut - text));
        name = cut + 1;
    }
    bool HasOwner() const { return name != nullptr; }

    CharString owner;
    const char* name = nullptr; // in the text given
};

} // namespace

// The object that the left side of a path names: a clip, or what a variable holds, with
// members of members.
ScriptObject* CorePlayer::FindOwner(ScriptThread* target, const char* path)
{
    if (ScriptThread* clip = target ? FindTarget(target, path, kNamedTarget) : nullptr)
        return clip->GetScriptObject();
    if (strchr(path, '/'))
        return nullptr;
    ScriptObject* owner = nullptr;
    for (const char* part = path;; part++) {
        const int length = int(strcspn(part, ".:"));
        CharString name;
        name.Assign(part, length);
        ScriptThread* clip = part == path && target ? FindTarget(target, name.Text(), kNamedTarget) : nullptr;
        ScriptValue value;
        if (clip)
            owner = clip->GetScriptObject();
        else if (owner ? GetMember(owner, MakeName(name.Text()), value)
                       : FindVariable(target, MakeName(name.Text()), value, nullptr))
            owner = value.IsObject() || value.IsClipRef() ? ToObject(value) : nullptr;
        else
            owner = nullptr;
        part += length;
        if (!owner || !*part)
            return owner;
    }
}

bool CorePlayer::FindVariable(ScriptThread* target, const ScriptValue& name, ScriptValue& out, ScriptValue* scope)
{
    out = ScriptValue();
    if (!name.IsName())
        return false;
    if (ScriptName::Of(name)->IsPath()) {
        char* text = name.CopyStringUtf8();
        const VariablePath path(text);
        bool found = false;
        if (path.HasOwner()) {
            ScriptObject* owner = FindOwner(target, path.owner.Text());
            found = owner && GetMember(owner, MakeName(path.name), out);
            if (found && scope)
                scope->InitObject(owner);
        } else if (ScriptThread* clip = target ? FindTarget(target, text, kNamedTarget) : nullptr) {
            out.InitMovieClipRef(clip);
            found = true;
        }
        FixedFree(text);
        return found;
    }
    if (SameNames(name, known.this_)) {
        if (actionFrame && actionFrame->isFunctionFrame && !actionFrame->thisValue.IsUndefined())
            out = actionFrame->thisValue;
        else
            out.InitMovieClipRef(target);
        return !out.IsUndefined();
    }
    // Code of functions and of the setup movie may have no clip to ask.
    if (SameNames(name, known.global)) {
        out.InitObject(GetGlobalObject());
        return !out.IsUndefined();
    }
    const ScriptObject* activation = actionFrame ? actionFrame->GetActivation() : nullptr;
    for (ScopeNode* node = actionFrame ? static_cast<ScopeNode*>(actionFrame->scopeChain) : nullptr; node;
         node = node->next) {
        ScriptObject* object = actionFrame->GetScopeObject(*node);
        if (!object || !GetMember(object, name, out, kNoResolve))
            continue;
        if (scope && object != activation)
            scope->InitObject(object);
        return true;
    }
    // Outside running code, and past a chain that ends without them.
    ScriptObject* clip = target ? target->GetScriptObject() : nullptr;
    ScriptObject* const global = GetGlobalObject(false);
    for (ScriptObject* object : { clip, global }) {
        if (!object || !GetMember(object, name, out, object == clip ? 0 : int(kNoResolve)))
            continue;
        if (scope && object == global)
            scope->InitObject(object);
        return true;
    }
    // A function that was written on a main timeline means the parent of its object.
    ScriptThread* own = actionFrame && actionFrame->thisValue.IsClipRef() && SameNames(name, known.parent)
        ? actionFrame->thisValue.GetClipRef()->GetClip()
        : nullptr;
    if (ScriptThread* parent = own ? ParentOf(own) : nullptr)
        out.InitMovieClipRef(parent);
    return !out.IsUndefined();
}

bool CorePlayer::GetVariable(ScriptThread* target, const ScriptValue& name, ScriptValue& out, int flags)
{
    return FindVariable(target, name, out, nullptr);
}

// Whether an assignment to a plain name belongs to this scope.
static bool HasMember(CorePlayer& player, ScriptObject* object, const ScriptValue& name)
{
    if (object->FindProperty(name, false))
        return true;
    return object->GetClip() && player.GetDisplayPropertyIndex(name) >= 0;
}

void CorePlayer::SetVariable(ScriptThread* target, const ScriptValue& name, const ScriptValue& value)
{
    if (!name.IsName())
        return;
    if (ScriptName::Of(name)->IsPath()) {
        char* text = name.CopyStringUtf8();
        const VariablePath path(text);
        if (path.HasOwner())
            SetMember(FindOwner(target, path.owner.Text()), MakeName(path.name), value);
        FixedFree(text);
        return;
    }
    for (ScopeNode* node = actionFrame ? static_cast<ScopeNode*>(actionFrame->scopeChain) : nullptr; node;
         node = node->next) {
        ScriptObject* object = actionFrame->GetScopeObject(*node);
        if (object && HasMember(*this, object, name)) {
            SetMember(object, name, value);
            return;
        }
    }
    if (target)
        SetMember(target->GetScriptObject(), name, value);
}

bool CorePlayer::DeleteVariable(ScriptThread* target, const ScriptValue& name)
{
    if (!name.IsName())
        return false;
    if (ScriptName::Of(name)->IsPath()) {
        char* text = name.CopyStringUtf8();
        const VariablePath path(text);
        ScriptObject* owner = path.HasOwner() ? FindOwner(target, path.owner.Text()) : nullptr;
        const bool deleted = owner && owner->DeleteMember(MakeName(path.name));
        FixedFree(text);
        return deleted;
    }
    for (ScopeNode* node = actionFrame ? static_cast<ScopeNode*>(actionFrame->scopeChain) : nullptr; node;
         node = node->next) {
        ScriptObject* object = actionFrame->GetScopeObject(*node);
        if (object && object->FindProperty(name, true))
            return object->DeleteMember(name);
    }
    ScriptObject* clip = target ? target->GetScriptObject() : nullptr;
    return clip && clip->DeleteMember(name);
}
