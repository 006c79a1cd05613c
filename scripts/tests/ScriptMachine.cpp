#include "scripts/tests/ScriptMachine.h"

#include "scripts/tests/TestHost.h"
#include "tools/scriptc/Compiler.h"
#include "vm/AbcEnvironment.h"
#include "vm/abc/AbcPool.h"
#include "vmlib/NativeBinding.h"

#include <cstdio>
#include <cstdlib>

// Lies in the fixed-size heap, where the collector finds what it refers to.
class ScriptMachine::Core final : public TestCore {
public:
    using TestCore::TestCore;

    CodeContext* programs = nullptr;
};

static CodeContext* NewContext(VMCore* core, ScriptDomainEnv* domainEnv, CompatibilitySwitches* switches)
{
    return new (core->collector, kGCRecord) CodeContext(domainEnv, switches);
}

ScriptMachine::ScriptMachine(Collector* collector, const EmbeddedAbc& builtins, int level)
    : m_core(new Core(collector))
{
    const int error = ErrorOf(m_core, [&] {
        m_core->initBuiltins(builtins);
        m_core->defaultSwitches->initCoreFlags(level);
        m_core->toplevel = m_core->initToplevel(NewContext);
        ScriptDomainEnv* const base = m_core->toplevel->domainEnv();
        ScriptDomain* const domain = ScriptDomain::create(m_core, m_core->builtinDomain);
        ScriptDomainEnv* const domainEnv = ScriptDomainEnv::create(m_core, domain, base);
        domainEnv->setToplevel(m_core->toplevel);
        m_core->programs = NewContext(m_core, domainEnv, m_core->defaultSwitches);
    });
    if (error) {
        fprintf(stderr, "The built-in classes don't start: error %d\n", error);
        abort();
    }
}

ScriptMachine::~ScriptMachine()
{
    delete m_core;
}

TestCore* ScriptMachine::core()
{
    return m_core;
}

ScriptEnvironment* ScriptMachine::load(const uint8_t* bytes, size_t size)
{
    AbcBuffer* const buffer = AbcBuffer::createCopy(m_core->collector, bytes, uint32_t(size));
    return m_core->handleActionBlock(
        buffer, toplevel(), m_core->programs->domainEnv()->domain(), m_core->programs, m_core->contentVersion);
}

std::string ScriptMachine::run(const std::vector<uint8_t>& block)
{
    TestHost::output.clear();
    m_hasFailed = true; // what was thrown may have no number
    ErrorOf(m_core, [&] {
        load(block.data(), block.size())->startedGlobal();
        m_hasFailed = false;
    });
    if (m_hasFailed) {
        const Atom thrown = m_core->exception->value();
        const int second = ErrorOf(m_core, [&] { TestHost::output += TextOf(m_core->toStringValue(thrown)); });
        TestHost::output += second ? "Error without text\n" : "\n";
    }
    return std::move(TestHost::output);
}

std::vector<uint8_t> CompileForMachine(const EmbeddedAbc& builtins, const std::string& name, const std::string& text)
{
    CompileOptions options;
    options.imports.emplace_back(builtins.bytes, builtins.bytes + builtins.length);
    const ScriptFile files[] = { { name, text } };
    CompileResult result = CompileSL3(files, options);
    if (!result.ok) {
        fprintf(stderr, "%s", result.messages.c_str());
        abort();
    }
    return std::move(result.code);
}
