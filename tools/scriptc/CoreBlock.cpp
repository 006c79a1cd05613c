#include "tools/scriptc/CoreBlock.h"

#include "tools/scriptc/AbcAssembler.h"
#include "tools/scriptc/AbcWriter.h"

namespace scriptc {
namespace {

struct CoreClass {
    const char* name;
    int base;      // -1: none
    uint8_t flags; // ClassFlag
    const char* package = "";
    NamespaceKind kind = NamespaceKind::Package;
};

constexpr const char* kVisibleToAll = "\xee\x8a\x94"; // the mark U+E294 behind a package

constexpr uint8_t kSealedFinal = kSealed | kFinalClass;

// By class id.
constexpr CoreClass kCoreClasses[] = {
    { "Object", -1, 0 },
    { "Class", 0, 0 },
    { "Function", 0, 0 },
    { "Namespace", 0, kSealedFinal },
    { "Boolean", 0, kSealedFinal },
    { "Number", 0, kSealedFinal },
    { "int", 0, kSealedFinal },
    { "uint", 0, kSealedFinal },
    { "String", 0, kSealedFinal },
    { "Array", 0, 0 },
    { "Vector", 0, kFinalClass, "__SL3__.vec" },
    { "Vector$object", 0, kFinalClass, "__SL3__.vec", NamespaceKind::Internal },
    { "Vector$int", 0, kFinalClass, "__SL3__.vec", NamespaceKind::Internal },
    { "Vector$uint", 0, kFinalClass, "__SL3__.vec", NamespaceKind::Internal },
    { "Vector$double", 0, kFinalClass, "__SL3__.vec", NamespaceKind::Internal },
    { "MethodClosure", 2, kSealedFinal, "", NamespaceKind::Private },
    { "Math", 0, kSealedFinal },
    { "Error", 0, 0 },
    { "DefinitionError", 17, 0 },
    { "EvalError", 17, 0 },
    { "RangeError", 17, 0 },
    { "ReferenceError", 17, 0 },
    { "SecurityError", 17, 0 },
    { "SyntaxError", 17, 0 },
    { "TypeError", 17, 0 },
    { "URIError", 17, 0 },
    { "VerifyError", 17, 0 },
    { "UninitializedError", 17, 0 },
    { "ArgumentError", 17, 0 },
    { "IOError", 17, 0, "zyrel.errors" },
    { "MemoryError", 17, 0, "zyrel.errors" },
    { "IllegalOperationError", 17, 0, "zyrel.errors" },
    { "EOFError", 29, 0, "zyrel.errors" },
    { "RegExp", 0, 0 },
    { "Date", 0, 0 },
    { "XML", 0, kFinalClass },
    { "XMLList", 0, kFinalClass },
    { "QName", 0, kSealedFinal },
};

class CoreBlock {
public:
    std::vector<uint8_t> Assemble()
    {
        for (const CoreClass& c : kCoreClasses)
            AddClass(c);
        AddScript();
        return WriteAbc(m_abc.file);
    }

private:
    uint32_t AddMethod(AbcAssembler& code, uint32_t outerScopes)
    {
        m_abc.file.methods.emplace_back();
        const uint32_t method = uint32_t(m_abc.file.methods.size() - 1);
        m_abc.file.bodies.push_back(code.Finish(method, 1, outerScopes));
        return method;
    }

    void AddClass(const CoreClass& c)
    {
        const uint32_t ns
            = m_abc.Namespace(c.kind, c.package + std::string(c.kind == NamespaceKind::Package ? kVisibleToAll : ""));
        m_names.push_back(m_abc.QualifiedName(ns, c.name));
        const uint32_t depth = c.base < 0 ? 0 : m_depths[c.base] + 1;
        m_depths.push_back(depth);

        AbcAssembler initializer(m_abc.file);
        initializer.Op(OP_getlocal0).Op(OP_pushscope).Op(OP_returnvoid);
        AbcAssembler constructor(m_abc.file);
        constructor.Op(OP_getlocal0).Op(OP_pushscope);
        if (c.base >= 0)
            constructor.Op(OP_getlocal0).Op(OP_constructsuper, 0);
        constructor.Op(OP_returnvoid);

        AbcClass record;
        record.name = m_names.back();
        record.base = c.base < 0 ? 0 : m_names[c.base];
        record.flags = c.flags;
        record.initializer = AddMethod(initializer, 1 + depth);
        record.constructor = AddMethod(constructor, 2 + depth);
        m_abc.file.classes.push_back(record);
    }

    void PushBaseScopes(AbcAssembler& code, int base)
    {
        if (kCoreClasses[base].base >= 0)
            PushBaseScopes(code, kCoreClasses[base].base);
        code.Op(OP_getscopeobject, 0).Op(OP_getproperty, m_names[base]).Op(OP_pushscope);
    }

    // Makes the classes in order, each with its bases on the scope stack.
    void AddScript()
    {
        AbcScript script;
        AbcAssembler code(m_abc.file);
        code.Op(OP_getlocal0).Op(OP_pushscope);
        for (uint32_t i = 0; i < m_names.size(); i++) {
            script.traits.push_back({ .name = m_names[i], .kind = TraitKind::Class, .index = i });
            const int base = kCoreClasses[i].base;
            code.Op(OP_getscopeobject, 0);
            if (base < 0) {
                code.Op(OP_pushnull);
            } else {
                PushBaseScopes(code, base);
                code.Op(OP_getscopeobject, 0).Op(OP_getproperty, m_names[base]);
            }
            code.Op(OP_newclass, i);
            while (code.ScopeDepth() > 1)
                code.Op(OP_popscope);
            code.Op(OP_initproperty, m_names[i]);
        }
        code.Op(OP_returnvoid);
        script.initializer = AddMethod(code, 0);
        m_abc.file.scripts.push_back(script);
    }

    AbcWriter m_abc;
    std::vector<uint32_t> m_names;
    std::vector<uint32_t> m_depths;
};

} // namespace

std::vector<uint8_t> AssembleCoreBlock()
{
    return CoreBlock().Assemble();
}

} // namespace scriptc
