#pragma once

#include "rtmp/RtmpConnectParams.h"

#include <string>

class TCMessage;

struct ServerPlace {
    std::string host;
    uint16_t port = 0;
};

// Asks the network around for a proxy that serves the zone and the address. Waits for the
// answer, or as long as the parameters say. False: there is none.
bool DiscoverProxy(const RtmpConnectParams& params, ServerPlace& proxy);

std::string MakeProxyQuestion(int zone, const std::string& uri);
// Anybody may answer, so the place must be one that content could name, too.
bool ParseProxyAnswer(const std::string& answer, ServerPlace& proxy);

// The command that connects was written before anybody had looked for one.
void TellOfProxy(TCMessage& connect);

bool IsLoopback(const std::string& host);
