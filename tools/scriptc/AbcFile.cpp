/*
 * Turns the records of an AbcFile into the bytes of a block in one forward pass. WriteAbc makes a
 * BlockWriter for a single use; its Write sends each section in turn to one ByteSink and takes the
 * finished bytes from it at the end. Records refer to each other by index and go out as they
 * stand, so nothing has to be patched afterwards. The order of sections and fields is the format
 * itself: BlockReader in AbcReader.cpp reads the same sequence, and a change here needs the same
 * change there.
 */
#include "tools/scriptc/AbcFile.h"

#include "tools/scriptc/ByteSink.h"

#include <bit>

namespace scriptc {
namespace {

class BlockWriter {
public:
    explicit BlockWriter(const AbcFile& file)
        : m_file(file)
    {
    }

    // Versions come first, then constants, methods, metadata, classes, scripts and bodies. Works
    // once per object, since Take hands the collected bytes over.
    std::vector<uint8_t> Write()
    {
        m_out.U16(m_file.minorVersion);
        m_out.U16(m_file.majorVersion);
        WriteConstants();
        WriteMethods();
        WriteMetadata();
        WriteClasses();
        m_out.U30(m_file.scripts.size());
        for (const AbcScript& script : m_file.scripts) {
            m_out.U30(script.initializer);
            WriteTraits(script.traits);
        }
        WriteBodies();
        return m_out.Take();
    }

private:
    // Counts of constant tables include entry 0, which isn't stored.
    template <class T, class F> void WriteTable(const std::vector<T>& table, F writeEntry)
    {
        // The table { 0, 5 } gives the count 2 and then only the value 5. A table with nothing but
        // entry 0 gives the count 1 and no values.
        m_out.U30(table.size());
        for (size_t i = 1; i < table.size(); i++)
            writeEntry(table[i]);
    }

    void WriteList(const std::vector<uint32_t>& list)
    {
        m_out.U30(list.size());
        for (uint32_t index : list)
            m_out.U30(index);
    }

    void WriteConstants()
    {
        // A negative value goes out as its 32 bits, -1 as 0xffffffff; the reader casts them back
        // to int32_t.
        WriteTable(m_file.ints, [&](int32_t value) { m_out.U30(uint32_t(value)); });
        WriteTable(m_file.uints, [&](uint32_t value) { m_out.U30(value); });
        // Copying the bits keeps negative zero and the payload of a NaN, which a conversion by
        // value could lose.
        WriteTable(m_file.doubles, [&](double value) { m_out.U64(std::bit_cast<uint64_t>(value)); });
        WriteTable(m_file.strings, [&](const std::string& text) {
            // The length counts bytes, not characters, so a string may hold zero bytes.
            m_out.U30(text.size());
            m_out.Bytes(text);
        });
        WriteTable(m_file.namespaces, [&](const AbcNamespace& ns) {
            m_out.U8(uint8_t(ns.kind));
            m_out.U30(ns.name);
        });
        WriteTable(m_file.namespaceSets, [&](const std::vector<uint32_t>& set) { WriteList(set); });
        WriteTable(m_file.multinames, [&](const AbcMultiname& name) { WriteMultiname(name); });
    }

    // The kind decides which fields follow and in what order: a Qualified name has its namespace
    // first, a Multiname its string first. Swapped fields would still be read, but as indexes into
    // the wrong tables.
    void WriteMultiname(const AbcMultiname& name)
    {
        m_out.U8(uint8_t(name.kind));
        switch (name.kind) {
        case MultinameKind::Qualified:
        case MultinameKind::QualifiedAttribute:
            m_out.U30(name.ns);
            m_out.U30(name.name);
            break;
        case MultinameKind::Multiname:
        case MultinameKind::MultinameAttribute:
            m_out.U30(name.name);
            m_out.U30(name.ns);
            break;
        case MultinameKind::RuntimeQualified:
        case MultinameKind::RuntimeQualifiedAttribute:
            m_out.U30(name.name);
            break;
        // Namespace and name both come from the stack when the code runs, so the kind byte is the
        // whole entry.
        case MultinameKind::RuntimeQualifiedLate:
        case MultinameKind::RuntimeQualifiedLateAttribute:
            break;
        case MultinameKind::Late:
        case MultinameKind::LateAttribute:
            m_out.U30(name.ns);
            break;
        case MultinameKind::TypeName:
            // The 1 is the count of parameters. Base 3 with parameter 5 gives 3, 1, 5 behind the
            // kind.
            m_out.U30(name.ns);
            m_out.U30(1);
            m_out.U30(name.name);
            break;
        }
    }

    void WriteMethods()
    {
        m_out.U30(m_file.methods.size());
        for (const AbcMethod& method : m_file.methods) {
            // The count of parameters stands before the return type, but their types stand behind
            // it.
            m_out.U30(method.parameters.size());
            m_out.U30(method.returnType);
            for (uint32_t type : method.parameters)
                m_out.U30(type);
            m_out.U30(method.name);
            m_out.U8(method.flags);
            if (method.flags & kHasOptional) {
                m_out.U30(method.defaults.size());
                for (const AbcValue& value : method.defaults) {
                    m_out.U30(value.index);
                    // Unlike in a trait, the kind byte follows here even when the index is 0.
                    m_out.U8(value.kind);
                }
            }
        }
    }

    void WriteMetadata()
    {
        m_out.U30(m_file.metadata.size());
        for (const AbcMetadata& entry : m_file.metadata) {
            m_out.U30(entry.name);
            m_out.U30(entry.items.size());
            for (const auto& [key, value] : entry.items) {
                m_out.U30(key);
                m_out.U30(value);
            }
        }
    }

    void WriteClasses()
    {
        m_out.U30(m_file.classes.size());
        for (const AbcClass& c : m_file.classes) {
            m_out.U30(c.name);
            m_out.U30(c.base);
            m_out.U8(c.flags);
            if (c.flags & kHasProtected)
                m_out.U30(c.protectedNamespace);
            WriteList(c.interfaces);
            m_out.U30(c.constructor);
            WriteTraits(c.instanceTraits);
        }
        // The static halves follow only after the instance halves of all classes. They have no
        // count of their own, so both loops must run over the same list in the same order.
        for (const AbcClass& c : m_file.classes) {
            m_out.U30(c.initializer);
            WriteTraits(c.staticTraits);
        }
    }

    void WriteTraits(const std::vector<AbcTrait>& traits)
    {
        m_out.U30(traits.size());
        for (const AbcTrait& trait : traits) {
            m_out.U30(trait.name);
            // The low four bits hold the kind, the high ones the attributes. A final method with
            // metadata gives 0x01 | 0x10 | 0x40 = 0x51. The metadata bit is taken from the list
            // itself, so the flag and the list written below agree.
            m_out.U8(uint8_t(trait.kind) | trait.attributes | (trait.metadata.empty() ? 0 : kHasMetadata));
            m_out.U30(trait.id);
            m_out.U30(trait.index);
            if (trait.kind == TraitKind::Slot || trait.kind == TraitKind::Const) {
                m_out.U30(trait.value.index);
                // Index 0 means no value, and the reader then expects no kind byte.
                if (trait.value.index)
                    m_out.U8(trait.value.kind);
            }
            if (!trait.metadata.empty())
                WriteList(trait.metadata);
        }
    }

    void WriteBodies()
    {
        m_out.U30(m_file.bodies.size());
        for (const AbcBody& body : m_file.bodies) {
            // A body names its method by index, so bodies may stand in another order than methods,
            // and methods without a body need no entry.
            m_out.U30(body.method);
            m_out.U30(body.maxStack);
            m_out.U30(body.localCount);
            m_out.U30(body.initialScopeDepth);
            m_out.U30(body.maxScopeDepth);
            m_out.U30(body.code.size());
            m_out.Bytes(body.code);
            m_out.U30(body.handlers.size());
            for (const AbcHandler& handler : body.handlers) {
                for (uint32_t field : { handler.from, handler.to, handler.target, handler.type, handler.variable })
                    m_out.U30(field);
            }
            WriteTraits(body.activation);
        }
    }

    // Only a reference, so the file must outlive the writer.
    const AbcFile& m_file;
    ByteSink m_out;
};

} // namespace

// A RuntimeQualified name takes its namespace from the stack and a Late one its name, which makes
// one value each; RuntimeQualifiedLate takes both. The remaining kinds are complete in the table
// and take none.
int AbcMultiname::RuntimeParts() const
{
    switch (kind) {
    case MultinameKind::RuntimeQualified:
    case MultinameKind::RuntimeQualifiedAttribute:
    case MultinameKind::Late:
    case MultinameKind::LateAttribute:
        return 1;
    case MultinameKind::RuntimeQualifiedLate:
    case MultinameKind::RuntimeQualifiedLateAttribute:
        return 2;
    default:
        return 0;
    }
}

std::vector<uint8_t> WriteAbc(const AbcFile& file)
{
    return BlockWriter(file).Write();
}

} // namespace scriptc
