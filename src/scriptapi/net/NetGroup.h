#pragma once

#include "scriptapi/net/PeerDispatcher.h"

class NetConnectionObject;
class NetGroupCore;

// Programs that talk to each other over a connection. Its peer's native side is a
// ScriptNetGroupCore.
class NetGroupObject final : public PeerDispatcherObject {
public:
    using PeerDispatcherObject::PeerDispatcherObject;

    // --- Natives

    void ctor(NetConnectionObject* connection, String* groupspec);
    bool hasGroup();
    double rate(int kind);
    String* convertPeerIDToGroupAddress(String* peerID);
    String* get_localCoverageFrom();
    String* get_localCoverageTo();

private:
    NetGroupCore& requireGroup();     // GroupOrStreamNotReady
    NetGroupCore& requireConnected(); // ConnectionNotOpen
    String* text(const std::string& latin1);
};
