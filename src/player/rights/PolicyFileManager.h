#pragma once

#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"

#include <cstdint>
#include <memory>
#include <vector>

class CorePlayer;
class SecurityContext;
class SocketPolicies;
class URLAccessCheck;
struct CrackedURL;

// The policy files of other servers, by which these open themselves to content that
// isn't theirs. What was read stays for the player's life, a failure for half a minute.
class PolicyFileManager : public FixedObject {
public:
    explicit PolicyFileManager(CorePlayer* player);
    ~PolicyFileManager();
    PolicyFileManager(const PolicyFileManager&) = delete;
    PolicyFileManager& operator=(const PolicyFileManager&) = delete;

    // Another file than the server's main one; "xmlsocket://host:port" for sockets.
    void LoadPolicyFile(const char* url, SecurityContext* context);
    // Takes the record and answers it when the files that it depends on are there.
    void CheckPolicy(URLAccessCheck* check);
    // From the files read so far: 1 the reader may have the data, 0 it may not, -1 no
    // file of that server was asked for.
    int KnownAnswer(const char* url, const SecurityContext* reader);
    // The host whose content asks that server for something, for the cookies that are for its own site alone. Empty:
    // it may use them.
    CharString AskerFor(const CrackedURL& server, const SecurityContext* content);
    // A connection to where the policy came from has failed: the next one asks again.
    void ForgetSocket(const char* host, uint16_t port);

private:
    struct File;
    struct Server;
    class Fetch;

    static bool ServiceAll(CorePlayer& player);
    Server* FindServer(const CrackedURL& url);
    Server& EnsureServer(const CrackedURL& url);
    void DropOldServers();
    void Advance(Server& server);
    void OnFetched(Server& server, File& file);

    CorePlayer* const m_player;
    std::vector<std::unique_ptr<Server>> m_servers; // the oldest first
    std::unique_ptr<SocketPolicies> m_sockets;
};
