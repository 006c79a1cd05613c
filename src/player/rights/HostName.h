#pragma once

#include "player/rights/SecurityContext.h"

// What stands for the content's site wherever only the host counts: in settings, saved data, policy files and lists of
// hosts. Empty for files. What lies in a server's folder for FTP isn't its web site's: anybody may have put it there.
inline CharString HostNameOf(const SecurityDomain& domain)
{
    CharString name = domain.origin.IsLocal() ? CharString() : domain.origin.host;
    if (domain.origin.kind == CrackedURL::kFtp)
        name.Append(":ftp");
    return name;
}
