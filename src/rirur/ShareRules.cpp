#include "rirur/ShareRules.h"

#include "rirur/ProcessApi.h"
#include "rirur/ShareTargets.h"

#include <algorithm>

void ShareRules::SetWhitelist(std::vector<std::string> names)
{
    const LockGuard guard(m_lock);
    m_whitelist = std::move(names);
}

void ShareRules::SetBlacklist(std::vector<std::string> names)
{
    const LockGuard guard(m_lock);
    m_blacklist = std::move(names);
}

void ShareRules::SetUserBlacklist(std::vector<std::u16string> names)
{
    std::vector<std::string> converted;
    for (const std::u16string& name : names)
        converted.push_back(ToLowerText(ToUtf8Text(name)));
    const LockGuard guard(m_lock);
    m_userBlacklist = std::move(converted);
}

std::vector<std::string> ShareRules::Whitelist() const
{
    const LockGuard guard(m_lock);
    return m_whitelist;
}

std::vector<std::string> ShareRules::Blacklist() const
{
    const LockGuard guard(m_lock);
    return m_blacklist;
}

bool ShareRules::HasUserBlacklist() const
{
    const LockGuard guard(m_lock);
    return !m_userBlacklist.empty();
}

bool ShareRules::HasAdministratorLists() const
{
    const LockGuard guard(m_lock);
    return !m_whitelist.empty() || !m_blacklist.empty();
}

static bool Holds(const std::vector<std::string>& names, std::string_view name)
{
    return std::find(names.begin(), names.end(), name) != names.end();
}

bool ShareRules::IsAppShareable(std::string_view name, bool& isDecidedByList) const
{
    const LockGuard guard(m_lock);
    const bool isBlocked = Holds(m_blacklist, name) || Holds(m_userBlacklist, name);
    const bool hasLists = !m_whitelist.empty() || !m_blacklist.empty() || !m_userBlacklist.empty();
    if (isBlocked || !m_whitelist.empty() || (name.empty() && hasLists))
        isDecidedByList = true;
    if (isBlocked || (name.empty() && hasLists))
        return false;
    return m_whitelist.empty() || Holds(m_whitelist, name);
}

void ShareRules::Guard(ShareSelection& selection, bool isSecure) const
{
    if (!isSecure && !HasUserBlacklist())
        return;
    if (selection.mode == kShareDesktop)
        selection.mode = kShareSecureDesktop;
    selection.isGuarded = selection.mode == kShareArea;
}
