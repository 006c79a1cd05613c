// Every method of the built-in classes, called or not: what the verifier has to say
// about them is a fault of theirs or of the compiler.

#include "tools/scriptc/AbcReader.h"
#include "tools/scriptc/ScriptList.h"
#include "tools/testkit/HeapTest.h"
#include "vm/AbcEnvironment.h"
#include "vm/TestCore.h"
#include "vm/abc/AbcPool.h"
#include "vm/exec/CodeWriter.h"
#include "vmlib/NativeBinding.h"

namespace {

uint32_t Uncalled(MethodEnvironment*, uint32_t, const uint32_t*)
{
    ADD_FAILURE() << "Nothing runs here";
    return 0;
}

// The block as it is compiled into the program, with natives that are never called.
class BuiltinBlock {
public:
    BuiltinBlock()
    {
        std::string missing;
        EXPECT_TRUE(ReadScriptList("scripts/builtin/sources.txt", m_files, missing)) << missing;
        CompileOptions options;
        options.embeddedName = "Builtin";
        options.nativeFolder = "vmlib";
        options.sourceRoot = "scripts/builtin";
        const CompileResult result = CompileSL3(m_files, options);
        EXPECT_TRUE(result.ok) << result.messages;
        EXPECT_LE(result.code.size(), sizeof(s_bytes));
        memcpy(s_bytes, result.code.data(), std::min(result.code.size(), sizeof(s_bytes)));

        scriptc::AbcFile file;
        std::string fault;
        EXPECT_TRUE(scriptc::ReadAbc(result.code, file, fault)) << fault;
        for (size_t i = 0; i < file.methods.size(); i++) {
            if (file.methods[i].flags & scriptc::kNative)
                m_methods.push_back({ NativeWordThunk(Uncalled), int32_t(i) });
        }
        m_methods.push_back({ NativeWordThunk(nullptr), -1 });
        m_block = { s_bytes, uint32_t(result.code.size()), uint32_t(file.methods.size()), uint32_t(file.classes.size()),
            s_packages, m_methods.data(), s_classes };
    }

    const EmbeddedAbc& block() const { return m_block; }

private:
    // Words point into blocks, so the bytes lie where words can reach them.
    static inline uint8_t s_bytes[1 << 20];
    static constexpr const char* s_packages[]
        = { "__SL3__.vec", "tessvm", "zyrel.errors", "zyrel.net", "zyrel.utils", nullptr };
    static constexpr NativeClassRecord s_classes[] = { { nullptr, -1 } };

    std::vector<ScriptFile> m_files;
    std::vector<NativeMethodRecord> m_methods;
    EmbeddedAbc m_block {};
};

} // namespace

TEST(BuiltinBlock, AllMethodsAreValid)
{
    const BuiltinBlock block;
    PageHeap::Create();
    {
        Collector collector;
        CollectorEntryScope scope(&collector);
        TestCore* const core = new TestCore(&collector);
        core->initBuiltins(block.block());
        MakeBareToplevel(core);
        AbcPool* const pool = core->builtinPool;
        // Scripts first: they give classes their scopes, as do functions to the closures
        // that follow them.
        const auto verify = [&](MethodInfo* method) {
            if (!method->body)
                return;
            ASSERT_TRUE(method->declaringScope()) << TextOf(method->getName());
            const int error = ErrorOf(core, [&] {
                method->resolveSignature(core->toplevel);
                CodeWriter listener;
                core->execution->verifyWithWriter(
                    method, method->getSignature(), core->toplevel, core->toplevel->abcEnvironment(), &listener);
            });
            EXPECT_EQ(error, 0) << TextOf(method->getName());
        };
        for (uint32_t i = 0; i < pool->scriptCount(); i++) {
            Traits* const script = pool->scriptTraits(i);
            EXPECT_EQ(ErrorOf(core, [&] { script->resolve(core->toplevel); }), 0);
            script->declaringScope = ScopeTypeChain::create(&collector, script, nullptr, {}, nullptr, script);
            verify(script->init);
        }
        for (uint32_t i = 0; i < pool->methodCount(); i++)
            verify(pool->method(i));
        delete core;
    }
    PageHeap::Destroy();
}
