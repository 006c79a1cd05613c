#pragma once

#include "memory/CharString.h"

#include <cstdint>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

class HttpHeaders;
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

// What the headers of an answer say of the policy file in it.
struct PolicyFileHeaders {
    PolicyFileHeaders() = default;
    explicit PolicyFileHeaders(const HttpHeaders& headers);

    bool isText = false;  // that the server shows as its own
    bool isTyped = false; // sent as a policy and nothing else
    std::optional<MetaPolicy> meta;
};

// The names of "Name: value" lines.
template <class Test> bool AllHeaders(const char* lines, Test test)
{
    while (*(lines += strspn(lines, "\r\n"))) {
        CharString name;
        name.Assign(lines, int(strcspn(lines, ":\r\n")));
        if (!test(name.Text()))
            return false;
        lines += strcspn(lines, "\r\n");
    }
    return true;
}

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
    static constexpr int kMaxBytes = 65536;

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

// Which policy files a server means to count: its main one says so, if there is one, and the headers that came in its
// place. Of two answers the stricter holds.
MetaPolicy MetaPolicyOf(const PolicyFile* mainFile, const PolicyFileHeaders& headers);
// Whether the main file counts then. The others need that, too.
bool CountsAsMain(MetaPolicy meta, const PolicyFileHeaders& headers);
