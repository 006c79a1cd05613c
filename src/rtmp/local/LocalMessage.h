#pragma once

#include <cstdint>
#include <functional>
#include <string>

class SecurityContext;
class SerialStream;

// What stands before the arguments of a call between programs. Older senders tell less.
struct LocalMessageHeader {
    enum Form { kDomain = 6, kFlags = 7, kSandbox = 8 };

    std::string connection;
    std::string domain;
    Form form = kDomain;
    bool isModern = false;
    bool isHttps = false; // the sender's movie
    int sandboxType = 0;
    int swfVersion = 0;
    std::string path; // of a local sender that reads files
    int encoding = 0; // of the arguments; in AMF 0 the last one comes first
    std::string method;
    uint32_t length = 0; // where the arguments begin
};

// False for what isn't one.
bool ParseLocalHeader(const uint8_t* bytes, uint32_t size, LocalMessageHeader& header);

// For a receiver that understands this version; encoding is that of the arguments.
void WriteLocalHeader(SerialStream& out, const SecurityContext& sender, const std::string& connection,
    const std::string& method, int version, int encoding);

// The domain that names and messages belong to: "localhost" for local files, else the host, without
// its first label unless the whole one is asked for.
std::string LocalConnectionDomain(const SecurityContext& context, bool fullHost);
std::string LocalConnectionDomain(std::string host, bool fullHost);

// The name that the others know: a movie's names are those of its domain, but for those
// that begin with "_".
std::string LocalConnectionName(const SecurityContext& context, const std::string& name);
bool IsAllowedLocalName(const std::string& name); // no bytes that would forge the list of names
bool IsReservedMethod(const std::string& name);

// Whether the sender may call a connection of this movie. isListed: the content has let the
// domain in, also from plain http when the answer is asked for with that.
bool MayCallLocally(const LocalMessageHeader& message, const SecurityContext& receiver,
    const std::function<bool(const std::string& domain, bool fromInsecure)>& isListed);
