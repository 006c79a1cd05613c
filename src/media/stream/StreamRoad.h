#pragma once

#include "memory/TracedPointer.h"
#include "player/script/ScriptValue.h"

#include <memory>
#include <vector>

class CorePlayer;
class NetConnectionCore;
class NetStream;
class StreamPlayback;
struct StreamStatus;

// The way that a stream's sound and pictures take: from or to another program (PeerRoad), or a server (ServerRoad).
//
// A NetStream has all of them, since its connection may end and lead elsewhere afterwards. Each keeps what it alone
// needs; whatever came, the stream shows it and tells scripts.
class StreamRoad {
public:
    enum class Mode { idle, publishing, playing };

    explicit StreamRoad(NetStream& stream);
    StreamRoad(const StreamRoad&) = delete;
    StreamRoad& operator=(const StreamRoad&) = delete;

protected:
    static ScriptValue ArgumentAt(const ScriptValue* arguments, int count, int index);

    NetStream& m_stream;
    // The stream's own
    CorePlayer* const m_player;
    const CountedPointer<ScriptObject>& m_object;
    const TracedPointer<NetConnectionCore>& m_connection; // null once it was disposed of
    const std::shared_ptr<StreamPlayback>& m_playback;
    std::vector<StreamStatus>& m_statuses;
    Mode& m_mode;
};
