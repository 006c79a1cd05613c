#pragma once

#include "memory/CharString.h"

#include <cstdint>
#include <utility>
#include <vector>

class SecurityContext;
class XMLToken;

// Which policy files of a server count; the stricter come first.
enum class MetaPolicy : int {
    none,
    masterOnly,
    byContentType,
    byFtpFilename,
    all,
};

// Unknown texts mean none.
MetaPolicy ParseMetaPolicy(const char* text);

// The content that wants something of another server.
struct PolicyAsker {
    PolicyAsker() = default;
    explicit PolicyAsker(const SecurityContext& context);

    CharString host;       // lower case; empty for local content
    bool isSecure = false; // came by https, or from this machine
};

// What a server lets the content of others do.
class PolicyFile {
public:
    enum class Source { http, https, socket };

    // False for anything but a whole policy.
    bool Parse(const char* text, int length, Source source);

    bool AllowsAccess(const PolicyAsker& asker) const;
    bool AllowsPort(const PolicyAsker& asker, uint16_t port) const;
    bool AllowsHeader(const PolicyAsker& asker, const char* name) const;

    bool hasMetaPolicy = false;
    MetaPolicy metaPolicy = MetaPolicy::none;

private:
    struct Grant {
        CharString domain; // lower case
        bool secureOnly;
        std::vector<std::pair<uint16_t, uint16_t>> ports; // both ends belong to a range
        std::vector<CharString> headers;

        bool Matches(const PolicyAsker& asker) const;
    };

    void ReadElement(const XMLToken& token, Source source);

    std::vector<Grant> m_access;
    std::vector<Grant> m_headers;
};
