#pragma once

#include "memory/Locks.h"

#include <string>
#include <string_view>
#include <vector>

struct ShareSelection;

// Which programs may be shared, by the names of their files. Any thread.
class ShareRules {
public:
    void SetWhitelist(std::vector<std::string> names); // in lower case; empty: no such list
    void SetBlacklist(std::vector<std::string> names); // in lower case
    void SetUserBlacklist(std::vector<std::u16string> names);
    std::vector<std::string> Whitelist() const;
    std::vector<std::string> Blacklist() const;
    bool HasUserBlacklist() const;
    bool HasAdministratorLists() const;

    // A program that can't be told may be any: it is shared only while there are no lists.
    // isDecidedByList is set when one of them had the say, and else left alone.
    bool IsAppShareable(std::string_view name, bool& isDecidedByList) const;
    bool IsAppShareable(std::string_view name) const
    {
        bool ignored = false;
        return IsAppShareable(name, ignored);
    }

    // Leaves out of a desktop, or a part of it, what may not be shared: always what the user has forbidden, the
    // rest when scripts want it.
    void Guard(ShareSelection& selection, bool isSecure) const;

private:
    mutable CriticalSectionLock m_lock;
    std::vector<std::string> m_whitelist;
    std::vector<std::string> m_blacklist;
    std::vector<std::string> m_userBlacklist;
};
