#include "platform/kernel/Wildcards.h"

bool HasWildcards(std::u16string_view pattern)
{
    return pattern.find_first_of(u"*?") != pattern.npos;
}

bool MatchesWildcards(std::u16string_view name, std::u16string_view pattern)
{
    if (pattern == u"*.*")
        return true;
    // Only the last '*' can ever have to take more: what came before it has matched.
    size_t star = pattern.npos;
    size_t starName = 0;
    size_t n = 0;
    size_t p = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == u'*') {
            star = p++;
            starName = n;
        } else if (p < pattern.size() && (pattern[p] == u'?' || pattern[p] == name[n])) {
            p++;
            n++;
        } else if (star != pattern.npos) {
            p = star + 1;
            n = ++starName;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of(u'*', p) == pattern.npos;
}
