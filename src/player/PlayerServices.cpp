// Small questions that other folders ask the player.

#include "config/CoreGlobals.h"
#include "config/PlayerTelemetry.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"

#include <cstring>

int CorePlayer::GetNetworkingMode()
{
    return networkingMode;
}

const char* CorePlayer::GetNetworkingModeName()
{
    static constexpr const char* kNames[] = { "all", "internal", "none" };
    return kNames[networkingMode];
}

// This host has no page around the player: everything is allowed, nothing is named.
bool CorePlayer::LookupURLSecurityContext(const char* url, SecurityContext*& context)
{
    context = nullptr;
    return true;
}

bool CorePlayer::OutboundScriptingPermitted(SecurityContext* context, bool navigation)
{
    const SecurityContext* root = GetRootSecurityContext();
    if (!context || context->GetSandboxType() == kLocalTrusted)
        return true;
    return root && context->domain == root->domain;
}

bool CorePlayer::IsTrustedVendorHost()
{
    const char* suffix = globals->config.settingsHost.Text();
    const ScriptPlayer* root = RootMovie();
    if (trustedVendorHost)
        return true;
    CrackedURL url;
    if (!root || !*suffix || !CrackURL(root->url.Text(), url))
        return false;
    // Whole labels only: "notexample.org" does not end in "example.org".
    const int rest = url.host.Length() - int(strlen(suffix));
    return rest >= 0 && CStringsEqualNoCase(url.host.Text() + rest, suffix)
        && (rest == 0 || url.host.Text()[rest - 1] == '.');
}

void CorePlayer::ShowCaretNow()
{
    const SObject* focus = mainDisplay->focusNode;
    if (focus && focus->GetEditText())
        focus->GetEditText()->OnFocus(true);
}

bool CorePlayer::HasStageCaptureListener()
{
    return stageCaptureListener != nullptr;
}

void* CorePlayer::GetStageCaptureListener()
{
    return stageCaptureListener;
}

uint64_t CorePlayer::GetTelemetryTime()
{
    return telemetry && telemetry->IsActive() ? telemetry->GetTimestamp() : 0;
}

SurfaceHooks* CorePlayer::GetSurfaceHooks()
{
    return mainDisplay->stageHost;
}

int CorePlayer::GetPixelScale()
{
    return mainDisplay->pixelScale;
}

void CorePlayer::WriteSpan(const char* name, uint64_t start)
{
    if (telemetry)
        telemetry->WriteSpan(name, start, false, false);
}
