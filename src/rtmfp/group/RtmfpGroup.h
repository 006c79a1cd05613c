#pragma once

#include "memory/Locks.h"
#include "rtmfp/group/GroupSpecifier.h"
#include "rtmfp/group/GroupStreams.h"
#include "rtmfp/group/NumberRanges.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// Something that a member of a group hears of.
struct GroupEvent {
    enum Kind {
        neighborCame,
        neighborWent,
        posting,     // id, value
        sentTo,      // id: the address of the neighbour it came from; value; isOwn
        coverage,    // this member answers for other addresses than before
        wanted,      // index, requestId: somebody wants an object
        askedFor,    // index: a neighbour is asked for an object
        received,    // index, value
        notReceived, // index
        published,   // id: a stream's name
        unpublished, // likewise
    } kind;
    std::string id;    // a peer's, a message's or an address, as text
    std::string value; // as it came: AMF 0
    double index = 0;
    uint32_t requestId = 0;
    bool isOwn = false;
};

// A group in which each member talks to all others that it knows, or in a large one to some, who
// hand on what is meant for all. Messages are posted to everybody, sent to the member nearest to an
// address, or to neighbours; objects with numbers go from those who have them to those who want them.
//
// It has no thread and no network. Any thread may call it; whoever owns the sessions hands
// it what comes from neighbours, and sends them what TakeOutgoing answers.
class RtmfpGroup : public std::enable_shared_from_this<RtmfpGroup> {
public:
    enum class Sent { error, noRoute, sent };
    enum class Mode { nextIncreasing, nextDecreasing, allNeighbors };
    struct Outgoing {
        std::string peerId;
        std::string message;
    };

    static constexpr char kFirstWord[] = "\1"; // a greeting that tells nothing

    RtmfpGroup(const GroupSpecifier& specifier, std::string ownPeerId);

    const GroupSpecifier specifier;
    const std::string ownPeerId; // peer IDs are 32 bytes here

    // ---- Who is in it

    void AddMember(const std::string& peerId); // one that is worth a call
    std::vector<std::string> MembersToCall(size_t maxNeighbors);
    void OnCallFailed(const std::string& peerId);
    void PutOffCall(const std::string& peerId); // since there is no room for it yet
    bool MayAskServer() { return specifier.hasServerChannel && !m_hasAskedServer.exchange(true); } // who is in it: once
    bool Knows(const std::string& peerId);
    void AddNeighbor(const std::string& peerId);
    void RemoveNeighbor(const std::string& peerId);
    // One whom this member can do without, when somebody else needs the place; empty: none.
    std::string NeighborToSpare(size_t maxNeighbors);
    size_t NeighborCount();
    double EstimatedMemberCount();
    std::string AddressOf(std::string_view peerId) const; // in the group, 64 digits
    std::string CoverageFrom() { return Coverage(false); }
    std::string CoverageTo() { return Coverage(true); }

    // ---- Messages

    // False: damaged, and the neighbour isn't worth more words.
    bool Take(const std::string& peerId, std::string_view message, uint64_t nowMs);
    void Advance(uint64_t nowMs);
    std::vector<Outgoing> TakeOutgoing();
    int AddListener(); // its number; each hears of everything
    void RemoveListener(int listener);
    std::vector<GroupEvent> TakeEvents(int listener);
    bool HasEvents();
    bool IsFull(); // of events: then neighbours have to wait

    // ---- What scripts do; values are in AMF 0

    bool Post(const std::string& messageId, std::string_view value, uint64_t nowMs); // false: it may not
    Sent SendToNearest(const std::string& address, std::string_view value);
    Sent SendToNeighbor(Mode mode, std::string_view value);
    void SetExact(bool isExact) { m_isExact = isExact; } // takes messages to its own address only
    bool IsExact() const { return m_isExact; }
    void SetLowestFirst(bool isLowestFirst) { m_isLowestFirst = isLowestFirst; }
    bool IsLowestFirst() const { return m_isLowestFirst; }
    void ChangeHave(bool adds, uint64_t first, uint64_t last);
    void ChangeWant(bool adds, uint64_t first, uint64_t last);
    void AnswerRequest(uint32_t requestId, const std::string_view* value); // null: denied

    // ---- Streams

    bool Publish(const std::string& name, uint64_t nowMs); // false: it may not, or somebody else does
    void Unpublish(const std::string& name);
    void PutMessage(const std::string& name, GroupStreams::Message message, uint64_t nowMs);
    bool HasReceivers(const std::string& name, uint64_t nowMs);
    GroupStreams::Traffic GetStreamTraffic(const std::string& name);
    bool Subscribe(const std::string& name); // false: the group has no streams
    void Unsubscribe(const std::string& name);
    std::vector<GroupStreams::Message> TakeMessages(const std::string& name);
    void SetStreamParameter(int parameter, double value); // a GroupStreams::Parameter
    double GetStreamParameter(int parameter);

    // Control is what a posting's message holds beside its value.
    enum Rate {
        kPostOut,
        kPostControlOut,
        kPostIn,
        kPostControlIn,
        kRouteOut,
        kRouteIn,
        kObjectsOut,
        kObjectsIn,
        kRates
    };
    double BytesPerSecond(Rate rate, uint64_t nowMs); // over the last 5 s

private:
    struct Neighbor {
        std::string address; // 32 bytes
        NumberRanges has;
    };
    struct Request { // of ours
        std::string peerId;
        uint64_t endMs;
    };
    struct Asked { // by a neighbour
        std::string peerId;
        double id;
        double index;
    };

    size_t WantedNeighbors(size_t maxNeighbors) const;
    std::string Greeting() const;
    std::string Coverage(bool isUpper);
    std::string ComputeCoverage(bool isUpper) const;
    void NoteCoverage();
    void Send(const std::string& peerId, std::string message, int rate = -1);
    void SendToAll(const std::string& message, const std::string& but, int rate = -1);
    void SendPost(const std::string& message, size_t valueSize, const std::string& but);
    void Count(int rate, size_t bytes, uint64_t nowMs);
    void ForgetPost();
    bool IsNew(const std::string& messageId, uint64_t nowMs);
    Sent Route(const std::string& address, int hops, std::string_view value, const std::string& from);
    void TellHave(const std::string& peerId);
    void AskForObjects(uint64_t nowMs);
    bool ChooseObject(uint64_t& index, std::string& peerId) const;
    void OnObject(const std::string& peerId, double id, std::string_view value);
    void TellOfStreams();
    void Tell(GroupEvent event);
    void Deny(uint64_t index, const std::string& peerId);

    CriticalSectionLock m_lock;
    GroupStreams m_streams;
    std::map<std::string, Neighbor> m_neighbors;
    struct Member {
        bool isWorthACall = false;
        bool isCalled = false;
        int failedCalls = 0;
    };
    std::map<std::string, Member> m_members; // that are known
    bool m_mayCall = false;                  // somebody may have become worth a call
    uint64_t m_greetedMs = 0;                // when neighbours heard last who the others are
    size_t m_spared = 0;
    std::vector<Outgoing> m_outgoing;
    std::map<int, std::vector<GroupEvent>> m_events; // by listeners
    int m_nextListener = 1;
    std::set<std::string> m_seenPosts;
    std::deque<std::pair<uint64_t, std::string>> m_postTimes; // the same, the oldest first
    std::string m_coverage;
    std::atomic<bool> m_hasAskedServer = false;
    std::atomic<bool> m_isExact = true;
    std::atomic<bool> m_isLowestFirst = false;

    NumberRanges m_has, m_wants;
    std::map<uint64_t, Request> m_requests; // by the object's number
    std::map<uint64_t, std::vector<std::string>> m_denials;
    std::map<uint32_t, Asked> m_asked;
    uint32_t m_nextRequest = 1;
    bool m_mayAsk = false; // there may be objects to ask for that weren't there the last time

    struct Second {
        uint64_t second = 0;
        uint64_t bytes[kRates] = {};
    };
    Second m_seconds[5];
    uint64_t m_nowMs = 0;
};
