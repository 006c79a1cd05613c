#include "net/SecurityContext.h"

#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"
#include "player/ScriptPlayer.h"

#include <cstring>

SecurityContext::~SecurityContext()
{
    if (owner)
        owner->Release();
}

bool SecurityContext::IsHttps() const
{
    return strncmp(url.Text(), "https:", 6) == 0;
}

ScriptObject* SecurityContext::GetOwnerObject() const
{
    ScriptThread* movie = owner ? owner->Get() : nullptr;
    return movie ? movie->GetScriptObject() : nullptr;
}

CharString SecurityContext::GetEffectiveBaseUrl() const
{
    if (!baseUrl.IsEmpty())
        return baseUrl;
    const int pathLength = int(strcspn(url.Text(), "?#"));
    int end = pathLength;
    while (end > 0 && url.Text()[end - 1] != '/')
        end--;
    return end > 0 ? url.Substring(0, end - 1) : CharString();
}

int SecurityContext::CheckAccessTo(const SecurityContext* accessor, const SecurityContext* accessed)
{
    if (!accessor || !accessed)
        return kAccessOtherDomain;
    if (accessor == accessed || accessor->IsPrivileged() || accessor->GetSandboxType() == kLocalTrusted)
        return kAccessAllowed;
    if (accessed->IsPrivileged())
        return kAccessOtherDomain;
    const int from = accessor->GetSandboxType();
    const int to = accessed->GetSandboxType();
    if (from != kRemote && to != kRemote)
        return from == to ? kAccessAllowed : kAccessOtherDomain;
    if (from == kRemote && to == kRemote && SharesOrigin(accessor->domain->origin, accessed->domain->origin))
        return kAccessAllowed;
    if (!accessed->scriptable)
        return accessed->policyGranted ? kAccessAllowed : kAccessPolicyNotAsked;
    return kAccessOtherDomain;
}

bool SecurityContext::CanAccess(const SecurityContext* accessor, const SecurityContext* accessed, bool report)
{
    if (CheckAccessTo(accessor, accessed) == kAccessAllowed)
        return true;
    if (report)
        PlayerTrace("[security] %s may not access %s\n", accessor ? accessor->url.Text() : "(none)",
            accessed ? accessed->url.Text() : "(none)");
    return false;
}

bool SecurityContext::CanAccessRoot() const
{
    const SecurityContext* root = player->GetRootSecurityContext();
    return (root && root->swfVersion < 9 && swfVersion < 9) || CanAccess(this, root, false);
}

bool SecurityContext::MayLoadIntoLevels() const
{
    return CanAccess(this, player->GetRootSecurityContext(), false);
}

bool SecurityContext::CanReplaceLevel(int level) const
{
    const ScriptPlayer* movie = player->GetLevel(level);
    return !movie || CanAccess(this, movie->context, false);
}

// ---- The player's contexts

SecurityContextTable::SecurityContextTable(CorePlayer* player)
    : CollectorRoot(player->collector)
    , m_player(player)
{
}

SecurityDomain* SecurityContextTable::FindDomain(const CrackedURL& url, int sandboxType)
{
    for (SecurityDomain* domain = m_domains; domain; domain = domain->next) {
        if (domain->isPrivileged || domain->sandboxType != sandboxType)
            continue;
        if (sandboxType != kRemote
            || (domain->origin.scheme.Equals(url.scheme) && domain->origin.host.Equals(url.host)
                && domain->origin.port == url.port))
            return domain;
    }
    SecurityDomain* domain = new (m_player->collector, 7) SecurityDomain;
    domain->origin = url;
    domain->sandboxType = sandboxType;
    domain->next = m_domains;
    m_domains = domain;
    return domain;
}

SecurityContext* SecurityContextTable::GetContextForUrl(const char* url, int swfVersion, const ContentFacts& facts)
{
    CrackedURL cracked;
    CrackURL(url, cracked);
    const int local = facts.usesNetwork ? kLocalWithNetwork : kLocalWithFile;
    const int sandboxType = cracked.IsLocal() ? local : int(kRemote);
    const SecurityContext* loader = facts.loader;
    if (!facts.domain && loader && sandboxType != kRemote && loader->GetSandboxType() != kRemote
        && loader->GetSandboxType() != sandboxType && loader->GetSandboxType() != kLocalTrusted)
        return nullptr;

    SecurityDomain* domain = facts.domain ? facts.domain : FindDomain(cracked, sandboxType);
    SecurityContext* context = new (m_player->collector, 7) SecurityContext;
    context->player = m_player;
    context->url = url;
    context->swfVersion = swfVersion;
    context->scriptable = !facts.isData;
    context->domain = domain;
    return context;
}

SecurityContext* SecurityContextTable::GetPrivilegedContext()
{
    if (!m_privileged) {
        SecurityDomain* domain = new (m_player->collector, 7) SecurityDomain;
        domain->isPrivileged = true;
        domain->sandboxType = kLocalTrusted;
        domain->next = m_domains;
        m_domains = domain;
        m_privileged = new (m_player->collector, 7) SecurityContext;
        m_privileged->player = m_player;
        m_privileged->domain = domain;
        m_privileged->swfVersion = 8;
    }
    return m_privileged;
}

// ---- The running context

EnterSecurityContext::EnterSecurityContext(CorePlayer* player, SecurityContext* context)
{
    Enter(player, context);
}

EnterSecurityContext::EnterSecurityContext(ScriptObject* object)
{
    Enter(object->GetPlayer(), object->GetEffectiveSecurityContext());
}

void EnterSecurityContext::Enter(CorePlayer* player, SecurityContext* context)
{
    m_player = player;
    m_current = player->currentContext;
    m_secondary = player->secondaryContext;
    player->secondaryContext = player->currentContext;
    player->currentContext = uintptr_t(context);
}

EnterSecurityContext::~EnterSecurityContext()
{
    m_player->currentContext = m_current;
    m_player->secondaryContext = m_secondary;
}

// ---- Requests

int ValidateRequestURL(
    CorePlayer* player, const SecurityContext* context, const char* url, RequestKind kind, bool upload, int userEvent)
{
    CrackedURL base;
    if (context)
        CrackURL(context->GetEffectiveBaseUrl().Text(), base);
    CrackedURL cracked;
    const bool usable = cracked.SetUrlRelativeTo(url, context ? &base : nullptr, false);
    if (!usable || (cracked.kind == CrackedURL::kOther && kind != RequestKind::navigation)) {
        PlayerTrace("Rejecting bogus url with illegal scheme field: %s\n", url);
        return kAccessForbiddenScheme;
    }
    if (!context)
        return kAccessAllowed;
    const int type = context->GetSandboxType();
    if (cracked.IsLocal() && (type == kRemote || type == kLocalWithNetwork))
        return kAccessLocalResource;
    if (!cracked.IsLocal() && type == kLocalWithFile && kind != RequestKind::navigation)
        return kAccessNetworkResource;
    return kAccessAllowed;
}

void LogInsecureRequest(CorePlayer* player, const char* url, const SecurityContext* context)
{
    if (player->securityWarnings)
        PlayerTrace("[security] Blocking insecure request for %s requested by %s\n", url,
            context ? context->GetUrl().Text() : "");
}

bool FinalURLVisibility(
    CorePlayer* player, const SecurityContext* loader, const CrackedURL& first, const CrackedURL& last)
{
    return !loader || first.host.Equals(last.host) || SharesOrigin(loader->domain->origin, last);
}
