#pragma once

#include "vm/CompatibilitySwitches.h"
#include "vm/Ref.h"

class ScriptDomainEnv;

// The owner of running code. The player's contexts also name the movie and its security context.
class CodeContext : public CollectedObject {
public:
    CodeContext(ScriptDomainEnv* domainEnv, CompatibilitySwitches* switches)
        : m_domainEnv(domainEnv)
        , m_switches(switches)
    {
    }

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    ScriptDomainEnv* domainEnv() const { return m_domainEnv; }
    CompatibilitySwitches* switches() const { return m_switches; }

private:
    TracedRef<ScriptDomainEnv> m_domainEnv;
    TracedRef<CompatibilitySwitches> m_switches;
};
