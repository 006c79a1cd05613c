#pragma once

#include "rtmfp/RtmfpCipher.h"
#include "rtmfp/RtmfpReceiveFlow.h"
#include "rtmfp/RtmfpSendFlow.h"
#include "rtmfp/RtmfpWire.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <vector>

struct RtmfpSessionKeys;
class RtmfpSession;

// Hears what comes from the other ends. It may send, open and close whatever it likes
// meanwhile; a session stays until OnSessionEnded has returned.
class RtmfpListener {
public:
    virtual void OnSessionOpened(RtmfpSession& session) = 0;
    virtual void OnSessionEnded(RtmfpSession& session) = 0;
    virtual void OnOpenFailed(const std::string& target) = 0; // a URL or a peer ID, as it was asked for
    virtual bool OnFlow(RtmfpSession& session, const RtmfpReceiveFlow& flow) = 0; // false: nobody wants it
    virtual void OnFlowEnded(RtmfpSession& session, const RtmfpReceiveFlow& flow) = 0;
    virtual void OnMessage(RtmfpSession& session, const RtmfpReceiveFlow& flow, std::string message) = 0;
    // False: the flow's next message has to wait, and all behind it. Those of others don't.
    virtual bool MayTake(const RtmfpSession&, const RtmfpReceiveFlow&, std::string_view) { return true; }
    virtual void OnPart(const RtmfpSession&, const RtmfpReceiveFlow&, std::string_view) {
    } // more of a message has come

protected:
    ~RtmfpListener() = default;
};

// What two ends share once each has the keys: flows both ways, and one measure of how much
// the network between them carries.
class RtmfpSession {
public:
    static constexpr size_t kMaxFlows = 512; // in a large meeting each stream has some

    // What is known of the other end.
    struct Far {
        uint32_t sessionId = 0;
        RtmfpAddress address;
        std::string peerId;    // of a server it proves nothing
        std::string target;    // what was asked for to reach it; empty: it asked
        bool isServer = false; // by a URL
    };

    RtmfpSession(
        uint32_t id, bool isInitiator, Far far, const RtmfpSessionKeys& keys, RtmfpListener& listener, uint64_t nowMs);

    const uint32_t id; // at this end
    const bool isInitiator;
    const uint64_t madeMs;
    Far far;
    const std::string nearNonce, farNonce;
    size_t maxMessage = RtmfpSendFlow::kMaxMessage;
    std::function<void()> whenProven;        // before it opens: the other end has the keys
    bool endsCall = false;                   // this end had called, too: if nothing comes of it, that has failed
    std::vector<RtmfpAddress> toldAddresses; // where else the other end says it can be reached
    bool mayBeIntroduced = true;             // a server tells others where the other end is

    std::shared_ptr<RtmfpSendFlow> OpenFlow(RtmfpSendFlow::Options options);
    void SendChunk(RtmfpChunkType type, std::string_view payload);
    // After so much silence the other end is asked for a word, again and again.
    void SetSilenceLimit(uint32_t ms);
    void Close(); // what waits in flows is lost
    void End();   // without a word to the other end
    bool IsOpen() const { return m_state == State::open; }
    bool HasLostTouch() const { return m_hasLostTouch; } // it ended since the other end said nothing more
    bool IsIdle() const;                                 // everything that was sent has come
    uint32_t RoundTripMs() const { return uint32_t(m_roundTripMs); }

    // ---- For the endpoint

    // Also of a session that the other end hasn't used yet.
    bool HasEnded() const { return m_state == State::ended; }
    bool WasOpened() const { return m_wasOpened; }
    bool Receive(std::string_view datagram, uint64_t nowMs); // true for the newest that the other end has sent
    std::string MakeQuestion(std::string_view text);         // a datagram of its own
    std::string lastAnswer;                                  // to such a question
    void Advance(uint64_t nowMs, bool takesMessages);
    bool MakeDatagram(uint64_t nowMs, std::string& datagram); // false when there is none to send
    uint64_t NextCallMs() const;

    // A peer that the server hands on.
    struct ForwardedHello {
        std::string discriminator;
        RtmfpAddress address;
        std::string tag;
    };
    std::vector<ForwardedHello> forwardedHellos; // for the endpoint to answer

private:
    enum class State { unproven, open, closing, ended };

    struct Sent { // a packet with user data
        uint64_t number;
        uint64_t sentMs;
        uint64_t heardMs = 0;                                 // 0: not yet
        bool isUrgent = true;                                 // nothing but sound
        bool isRepeated = false;                              // some of it was sent before
        std::vector<std::pair<uint64_t, uint64_t>> fragments; // flow and number
    };

    void ReadPacket(std::string_view packet);
    void OnChunk(uint8_t type, std::string_view payload);
    void OnStamps(const RtmfpPacketHead& head);
    void OnUserData(SerialStream& in, bool isNext);
    RtmfpReceiveFlow* AcceptFlow(uint64_t id, std::string_view options);
    void OnAcknowledgement(SerialStream& in, bool isBitmap);
    void OnForwardedHello(SerialStream& in);

    void Deliver();
    uint64_t RoomFor(const RtmfpReceiveFlow& flow) const;
    void AnswerBy(RtmfpReceiveFlow& flow, uint64_t dueMs);
    Sent* FindUnheard(uint64_t packet);
    void OnHeard(uint64_t packet);
    void MeasureWay(const Sent& sent);
    bool IsPending(const Sent& sent) const;
    void FindLosses();
    void Pace();
    void NoteGone(const Sent& sent);
    bool IsCrowded() const;
    double KeptOnLoss() const; // of the window
    double Growth() const;     // likewise, in a round trip
    void OnLoss(uint64_t packet, bool isTimeout);
    void SendProbes();
    void KeepAlive();
    void NoticePause();
    void AskWhetherItIsThere();
    uint64_t TimeoutMs() const;
    uint64_t OvertakenMs() const;
    uint64_t SilentMs() const;

    RtmfpSendFlow* FindSendFlow(uint64_t flowId) const;
    RtmfpReceiveFlow* FindReceiveFlow(uint64_t flowId);
    std::shared_ptr<RtmfpSendFlow> ChooseFlow();
    void AppendAnswers(std::string& packet);
    bool AppendUserData(std::string& packet);

    RtmfpListener& m_listener;
    RtmfpCipher m_out;
    RtmfpCipher m_in;
    State m_state = State::unproven;
    bool m_wasOpened = false;
    bool m_hasFarClosed = false; // it still gets an answer
    bool m_hasLostTouch = false;
    uint64_t m_nowMs;
    std::deque<std::string> m_chunks; // to send before all else
    size_t m_chunksBytes = 0;         // in them

    // Sending
    std::list<std::shared_ptr<RtmfpSendFlow>> m_sendFlows; // the one that sent last stands last
    uint64_t m_nextFlow = 2;
    std::deque<Sent> m_sent;
    uint64_t m_nextPacket = 1;
    uint64_t m_highestHeard = 0;
    uint64_t m_underWay = 0; // packets
    uint64_t m_urgent = 0;   // others, with nothing but sound
    double m_window = 4;     // likewise
    double m_credit = 0;     // packets that may go out now
    uint64_t m_paceMs = 0;   // when they were counted
    bool m_isPaced = false;  // more waits for the next millisecond
    int m_fullQueues = 0;    // that lost something; since the first the window grows slowly
    double m_lostShare = 0;  // of the last hundred packets or so
    uint64_t m_lossSeen = 0; // losses up to this packet have shrunk the window
    int m_timeouts = 0;      // in a row
    int m_repeats = 0;       // since something was heard
    std::string m_again;     // a packet to send once more
    uint64_t m_probeMs = 0;  // the next one; 0: none is needed
    int m_probes = 0;

    // Receiving
    std::list<RtmfpReceiveFlow> m_receiveFlows;
    size_t m_waitingBytes = 0;
    int m_unanswered = 0;                                         // packets
    uint64_t m_answerMs = 0;                                      // 0: nothing is owed
    uint64_t m_lastFlow = 0, m_lastNumber = 0, m_lastForward = 0; // of the packet's last user data

    // Time
    uint64_t m_silenceLimitMs;  // then it is asked for a word
    uint64_t m_patienceMs;      // then it has gone
    uint64_t m_askedMs = 0;     // since when; 0: it isn't
    double m_roundTripMs = 500; // until an echo tells, or for good where none comes
    double m_deviationMs = 0;
    double m_shortestMs = 0; // of packets whose answers didn't wait; 0: none has come
    double m_longestMs = 0;  // likewise
    bool m_hasRoundTrip = false;
    uint16_t m_farStamp = 0;
    uint64_t m_farStampMs = 0;
    bool m_owesEcho = false;
    uint64_t m_lastHeardMs;
    uint64_t m_backMs = 0; // when it was heard again after a silence
    uint64_t m_pingedMs;   // or closed
    int m_pings = 0;
    uint64_t m_calledMs;    // by the endpoint, which does so often
    std::string m_question; // that has to be answered after a pause; empty: none
};
