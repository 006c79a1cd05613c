#include "player/NodeDrawing.h"

#include "display/SObject.h"
#include "display/VideoHooks.h"
#include "display/node/SubtreeWalk.h"
#include "host/runtime/PlayerTrace.h"
#include "net/SecurityContext.h"
#include "player/CoreHooks.h"
#include "player/CorePlayer.h"
#include "player/movie/ScriptPlayer.h"
#include "raster/PlayerBitmapData.h"

// Content belongs to the movie whose script made it, else to the one that it comes from.
static SecurityContext* ContextOf(const SObject& node)
{
    VmHostHooks* host = CorePlayer::Of(&node)->vmHost;
    if (VMObject* object = host ? node.GetScriptObject() : nullptr) {
        if (SecurityContext* context = host->getSecurityContext(object))
            return context;
    }
    const ScriptThread* owner = ScriptThread::Of(&node);
    if (!owner)
        owner = ScriptThread::Of(node.character);
    if (!owner || !owner->rootMovie)
        return nullptr;
    if (!owner->rootMovie->context)
        PlayerTrace("Assert: %s\n", "SecurityContext is NULL");
    return owner->rootMovie->context;
}

static bool MayDraw(SecurityContext* caller, SObject& source, DrawError& error)
{
    error.caller = caller;
    for (SObject* node = &source; node; node = NextInSubtree(node, &source)) {
        SecurityContext* context = nullptr;
        if (node->kind == kKindVideo && node->props->videoStream) {
            bool isLoading = false;
            context = node->props->videoStream->GetPictureContext(isLoading);
            if (isLoading) {
                error.code = kAccessPolicyRefuses;
                error.url = context ? context->GetUrl() : CharString("unknown URL");
                return false;
            }
        } else {
            context = ContextOf(*node);
        }
        if (!context || context == caller)
            continue;
        const int answer = SecurityContext::CheckAccessTo(caller, context);
        if (answer != kAccessAllowed) {
            error.code = answer;
            error.url = context->GetUrl();
            return false;
        }
    }
    return true;
}

static bool HasText(SObject& source)
{
    const auto isText = [](const SObject* node) {
        return node->kind == kKindStaticText || node->kind == kKindEditText || node->kind == kKindTextLine;
    };
    SObject* node = &source;
    while (node && !isText(node))
        node = NextInSubtree(node, &source);
    return node;
}

bool DrawDisplayObject(PlayerBitmapData& bitmap, SecurityContext* caller, SObject* source,
    const DrawTransform& transform, const IntRect& clip, DrawError& error)
{
    if (!MayDraw(caller, *source, error))
        return false;
    if (!bitmap.HasSurface())
        return true;
    if (HasText(*source))
        bitmap.LeaveHeap();
    const IntRect changed = source->DrawIntoSurface(bitmap.GetSurface(), transform, clip);
    if (!changed.IsEmpty())
        bitmap.InvalidateRect(changed);
    return true;
}
