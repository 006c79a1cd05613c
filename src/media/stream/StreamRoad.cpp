#include "media/stream/StreamRoad.h"

#include "media/stream/NetStream.h"

StreamRoad::StreamRoad(NetStream& stream)
    : m_stream(stream)
    , m_player(stream.m_player)
    , m_object(stream.m_object)
    , m_connection(stream.m_connection)
    , m_playback(stream.m_playback)
    , m_statuses(stream.m_statuses)
    , m_mode(stream.m_mode)
{
}

ScriptValue StreamRoad::ArgumentAt(const ScriptValue* arguments, int count, int index)
{
    return index < count ? arguments[index] : ScriptValue();
}
