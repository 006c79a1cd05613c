#pragma once

#include "vm/CodeContext.h"
#include "vm/MethodEnvironment.h"

class ScriptDomainEnv;

// A block of code as it runs for one code context: an environment for each method, by
// index, as soon as there is one.
class AbcEnvironment final : public CollectedObject {
public:
    static AbcEnvironment* create(AbcPool* pool, CodeContext* context);

    ~AbcEnvironment() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    AbcPool* pool() const { return m_pool; }
    CodeContext* codeContext() const { return m_context; }
    ScriptDomainEnv* domainEnv() const { return m_domainEnv; }
    VMCore* core() const { return m_core; }
    static constexpr size_t domainEnvOffset(); // for compiled code

    uint32_t methodCount() const { return m_methodCount; }
    MethodEnvironment* method(uint32_t index) const { return m_methods[index]; }
    void setMethod(uint32_t index, MethodEnvironment* env) { m_methods[index] = env; }

    // Methods that run often, by index. They are compiled together with the next one that must be.
    static constexpr uint32_t kMostWaiting = 16;
    uint32_t waiting[kMostWaiting];
    uint32_t waitingCount = 0;

private:
    AbcEnvironment(AbcPool* pool, CodeContext* context);

    TracedRef<AbcPool> m_pool;
    TracedRef<ScriptDomainEnv> m_domainEnv;
    TracedRef<CodeContext> m_context;
    VMCore* m_core;
    uint32_t m_methodCount;
    TracedRef<MethodEnvironment> m_methods[];
};

constexpr size_t AbcEnvironment::domainEnvOffset()
{
    return offsetof(AbcEnvironment, m_domainEnv);
}
