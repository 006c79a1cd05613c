#pragma once

#include "net/SecurityContext.h"
#include "player/movie/ScriptPlayer.h"

class MovieToplevel;
class ScriptDomainEnv;

// What movies and security domains keep for SL3 content. Their headers know no more of it
// than that it is collected.

inline ScriptDomainEnv* DomainEnvOf(const ScriptPlayer* movie)
{
    return reinterpret_cast<ScriptDomainEnv*>(movie->domainEnvironment);
}
inline void SetDomainEnv(ScriptPlayer* movie, ScriptDomainEnv* domainEnv)
{
    WriteBarrierSlot(&movie->domainEnvironment, reinterpret_cast<VMObject*>(domainEnv));
}

inline ScriptDomainEnv* DomainEnvOf(const SecurityDomain* domain)
{
    return reinterpret_cast<ScriptDomainEnv*>(domain->domainEnvironment);
}
inline void SetToplevel(SecurityDomain* domain, MovieToplevel* toplevel, ScriptDomainEnv* domainEnv)
{
    WriteBarrierSlot(&domain->toplevel, toplevel);
    WriteBarrierSlot(&domain->domainEnvironment, reinterpret_cast<VMObject*>(domainEnv));
}
