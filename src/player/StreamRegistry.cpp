#include "player/StreamRegistry.h"

int StreamRegistry::Add(RegisteredStream* stream, ScriptThread* movie)
{
    stream->m_movie = movie;
    stream->m_registryId = ++m_lastId;
    stream->m_next = m_first;
    m_first = stream;
    return stream->m_registryId;
}

void StreamRegistry::Remove(RegisteredStream* stream)
{
    for (RegisteredStream** link = &m_first; *link; link = &(*link)->m_next) {
        if (*link == stream) {
            *link = stream->m_next;
            return;
        }
    }
}

RegisteredStream* StreamRegistry::Find(int id) const
{
    RegisteredStream* stream = m_first;
    while (stream && stream->m_registryId != id)
        stream = stream->m_next;
    return stream;
}

RegisteredStream* StreamRegistry::FindLive(const void* wanted) const
{
    RegisteredStream* stream = m_first;
    while (stream && stream != wanted)
        stream = stream->m_next;
    return stream;
}

void StreamRegistry::CloseStreamsOf(const ScriptThread* movie)
{
    // Closing one may take others off the list, or add some: only those that were
    // there are closed, each once.
    const int last = m_lastId;
    for (int id = last + 1;;) {
        RegisteredStream* next = nullptr;
        for (RegisteredStream* stream = m_first; stream; stream = stream->m_next) {
            const bool isOlder = stream->m_registryId < id && (!next || stream->m_registryId > next->m_registryId);
            if (isOlder && (!movie || stream->m_movie == movie))
                next = stream;
        }
        if (!next)
            return;
        id = next->m_registryId;
        next->Close();
    }
}

void StreamRegistry::ForgetMovie(const ScriptThread* movie)
{
    for (RegisteredStream* stream = m_first; stream; stream = stream->m_next) {
        if (stream->m_movie == movie)
            stream->m_movie = nullptr;
    }
}
