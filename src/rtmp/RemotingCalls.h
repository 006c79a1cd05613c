#pragma once

#include "slvm1/ScriptValue.h"

#include <cstdint>
#include <map>
#include <string>
#include <vector>

class NetConnectionCore;
class RemotingRequest;

// The calls that a connection makes at a web server. Those of one frame travel together, in
// a request whose answer has one for each.
//
// Main thread only.
class RemotingCalls {
public:
    RemotingCalls(NetConnectionCore& connection, const std::string& url);
    ~RemotingCalls(); // what is under way ends unheard
    RemotingCalls(const RemotingCalls&) = delete;
    RemotingCalls& operator=(const RemotingCalls&) = delete;

    bool Call(const char* name, uint32_t id, const ScriptValue* arguments, int count); // 0: nobody waits for it
    // Goes with all later requests; undefined takes it back.
    bool SetHeader(const std::string& name, bool mustUnderstand, const ScriptValue& value);
    void Service(); // each tick
    bool IsBusy() const { return !m_waiting.empty() || !m_requests.empty(); }

private:
    friend class RemotingRequest;

    struct Waiting {
        uint32_t id;
        std::string bytes;
    };

    std::string TakeBody(std::vector<uint32_t>& ids);
    void OnAnswer(RemotingRequest* request, const char* failure); // a status code; null: none
    void ReadHeader(const std::string& name, const ScriptValue& value);

    NetConnectionCore& m_connection;
    std::string m_url;
    std::map<std::string, std::string> m_headers;
    std::vector<Waiting> m_waiting;
    std::vector<RemotingRequest*> m_requests;
};
