#pragma once

#include "memory/TracedPointer.h"
#include "vm/CodeContext.h"

class ScriptThread;
class SecurityContext;

// The content that a piece of running SL3 code belongs to: also its movie, and with it what the
// code may touch. All code contexts of the player are of this class.
class PlayerCodeContext final : public CodeContext {
public:
    // Of the movie, with its rules.
    static PlayerCodeContext* create(ScriptThread* movie, ScriptDomainEnv* domainEnv);
    static PlayerCodeContext* create(ScriptThread* movie, ScriptDomainEnv* domainEnv, CompatibilitySwitches* switches);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    ScriptThread* movie() const { return m_movie; }
    WeakHandle* movieHandle() const { return m_movieHandle; }
    SecurityContext* security() const { return m_security; }

private:
    PlayerCodeContext(ScriptThread* movie, ScriptDomainEnv* domainEnv, CompatibilitySwitches* switches);

    TracedPointer<ScriptThread> m_movie;
    TracedRef<WeakHandle> m_movieHandle;
    TracedPointer<SecurityContext> m_security;
};
