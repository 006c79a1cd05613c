/*
 * Reads the bytes of a block into an AbcFile and checks the indexes that link its records. ReadAbc
 * runs one BlockReader, whose Read goes through the sections in the order WriteAbc writes them.
 * Each section checks its indexes against the tables read before it; links to methods and classes
 * wait for CheckMembers at the end. No step returns a status: Fail keeps the first message and
 * moves to the end of the block, so the remaining steps run out quickly, and Read reports success
 * if no message was kept.
 */
#include "tools/scriptc/AbcReader.h"

#include <bit>

namespace scriptc {
namespace {

// Remembers its first failure; from then on every number read is 0.
class BlockReader {
public:
    BlockReader(std::span<const uint8_t> block, AbcFile& file)
        : m_block(block)
        , m_file(file)
    {
    }

    bool Read()
    {
        // Drops what the caller's file held before, including the result of an earlier read.
        m_file = {};
        m_file.minorVersion = U16();
        m_file.majorVersion = U16();
        if (m_file.majorVersion != 46 && m_file.majorVersion != 47)
            Fail("unknown version");
        ReadConstants();
        ReadMethods();
        ReadMetadata();
        ReadClasses();
        ReadScripts();
        ReadBodies();
        // Has to come last, when the method and class tables have their final size.
        CheckMembers();
        return m_error.empty();
    }

    std::string Error() const { return m_error; }

private:
    void Fail(const char* what)
    {
        // The message is made before the position moves, so it names the byte where reading
        // stopped. Later failures follow from the first and don't replace it.
        if (m_error.empty())
            m_error = std::string(what) + " at byte " + std::to_string(m_pos);
        // With nothing left, U8 fails again at each call and counts become 0, so callers needn't
        // test for an error after each read.
        m_pos = m_block.size();
    }

    uint8_t U8()
    {
        if (m_pos >= m_block.size()) {
            Fail("the block ends too early");
            return 0;
        }
        return m_block[m_pos++];
    }
    uint16_t U16()
    {
        // The low byte is read in a statement of its own, which fixes the order of the two reads:
        // 2e 00 gives 46.
        const uint16_t low = U8();
        return uint16_t(low | U8() << 8);
    }
    uint32_t U32()
    {
        uint32_t value = 0;
        // Seven bits a byte, lowest group first, at most five bytes. Four bytes fill 28 bits, so
        // only the low four bits of a fifth have room: ff ff ff ff 0f gives 0xffffffff.
        for (int shift = 0; shift < 35; shift += 7) {
            const uint8_t byte = U8();
            value |= uint32_t(shift < 28 ? byte & 0x7f : byte) << shift;
            if (byte < 0x80)
                break;
        }
        return value;
    }
    // Gives an index below the limit. The constant tables have at least entry 0, so the 0 given
    // after a failure fits them too; with an empty table even 0 is refused.
    uint32_t Index(size_t limit)
    {
        const uint32_t index = U32();
        if (index < limit)
            return index;
        Fail("an index beyond its table");
        return 0;
    }
    // Every entry takes at least a byte, so a forged count can't demand much memory.
    uint32_t Count()
    {
        const uint32_t count = U32();
        // The position never passes the end, so the subtraction can't wrap. A count equal to the
        // bytes left is still accepted.
        if (count <= m_block.size() - m_pos)
            return count;
        Fail("a count beyond the end of the block");
        return 0;
    }
    std::vector<uint32_t> Indexes(size_t limit)
    {
        std::vector<uint32_t> list(Count());
        for (uint32_t& index : list)
            index = Index(limit);
        return list;
    }

    template <class T, class F> void ReadTable(std::vector<T>& table, F readEntry)
    {
        const uint32_t count = Count();
        // Counts 0 and 1 both mean a table with entry 0 alone, which is value-initialized here and
        // never read from the block.
        table.resize(count > 1 ? count : 1);
        for (size_t i = 1; i < table.size(); i++)
            table[i] = readEntry();
    }

    // The order matters: namespaces refer to strings, sets to namespaces, and names to all three,
    // and each index is checked against the size its table has by then.
    void ReadConstants()
    {
        ReadTable(m_file.ints, [&] { return int32_t(U32()); });
        ReadTable(m_file.uints, [&] { return U32(); });
        ReadTable(m_file.doubles, [&] {
            uint64_t bits = 0;
            // The lowest byte comes first; the bits are gathered as an integer, so the result
            // doesn't depend on the byte order of the machine.
            for (int i = 0; i < 8; i++)
                bits |= uint64_t(U8()) << (8 * i);
            return std::bit_cast<double>(bits);
        });
        ReadTable(m_file.strings, [&] {
            // Count serves as the length because its limit is the number of bytes left, which
            // keeps the copy within the block.
            const uint32_t length = Count();
            std::string text(reinterpret_cast<const char*>(m_block.data()) + m_pos, length);
            m_pos += length;
            return text;
        });
        ReadTable(m_file.namespaces, [&] {
            const NamespaceKind kind = NamespaceKind(U8());
            return AbcNamespace { kind, Index(m_file.strings.size()) };
        });
        ReadTable(m_file.namespaceSets, [&] { return Indexes(m_file.namespaces.size()); });
        ReadTable(m_file.multinames, [&] { return ReadMultiname(); });
        // Waits for the whole table, since a type name may refer to an entry behind it.
        CheckTypeNames();
    }

    // A parameter may be a type name in turn, but no chain of them may be endless.
    void CheckTypeNames()
    {
        const std::vector<AbcMultiname>& names = m_file.multinames;
        for (const AbcMultiname& name : names) {
            // Both indexes were read without a check, so their range is tested before
            // names[name.ns] is used. The base must not be a type name itself; only the parameter
            // may nest.
            if (name.kind == MultinameKind::TypeName
                && (name.ns >= names.size() || name.name >= names.size()
                    || names[name.ns].kind == MultinameKind::TypeName)) {
                Fail("a wrong type name");
                return;
            }
        }
        // Holds for each entry the start whose walk came to it first; 0 means not visited, which
        // is why starts begin at 1. No entry is walked twice, so long chains shared by many names
        // cost little.
        std::vector<size_t> seenFrom(names.size());
        for (size_t start = 1; start < names.size(); start++) {
            for (size_t i = start; names[i].kind == MultinameKind::TypeName && seenFrom[i] == 0; i = names[i].name) {
                seenFrom[i] = start;
                // Only an entry seen in this same walk closes a circle. If 3 has the parameter 5
                // and 5 the parameter 3, the walk from 3 marks both and finds 3 marked with 3. An
                // entry marked by an earlier start was already followed to its end, so the walk
                // just stops there.
                if (seenFrom[names[i].name] == start) {
                    Fail("a type name within itself");
                    return;
                }
            }
        }
    }

    AbcMultiname ReadMultiname()
    {
        AbcMultiname name { MultinameKind(U8()) };
        // The order of the fields changes with the kind and must match WriteMultiname.
        switch (name.kind) {
        case MultinameKind::Qualified:
        case MultinameKind::QualifiedAttribute:
            name.ns = Index(m_file.namespaces.size());
            name.name = Index(m_file.strings.size());
            break;
        case MultinameKind::Multiname:
        case MultinameKind::MultinameAttribute:
            name.name = Index(m_file.strings.size());
            name.ns = Index(m_file.namespaceSets.size());
            break;
        case MultinameKind::RuntimeQualified:
        case MultinameKind::RuntimeQualifiedAttribute:
            name.name = Index(m_file.strings.size());
            break;
        case MultinameKind::RuntimeQualifiedLate:
        case MultinameKind::RuntimeQualifiedLateAttribute:
            break;
        case MultinameKind::Late:
        case MultinameKind::LateAttribute:
            name.ns = Index(m_file.namespaceSets.size());
            break;
        case MultinameKind::TypeName:
            // Base and parameter may stand later in the table, where their kinds aren't known yet,
            // so CheckTypeNames judges them afterwards.
            name.ns = U32();
            if (U32() != 1)
                Fail("a type name without its one parameter");
            name.name = U32();
            break;
        // Also reached when the block has ended, since U8 then gives 0, which is no kind; the
        // first message stays.
        default:
            Fail("an unknown kind of name");
        }
        return name;
    }

    void ReadMethods()
    {
        m_file.methods.resize(Count());
        for (AbcMethod& method : m_file.methods) {
            // The count comes before the return type and the types behind it, so the list gets its
            // size first and is filled later.
            method.parameters.resize(Count());
            method.returnType = Index(m_file.multinames.size());
            for (uint32_t& type : method.parameters)
                type = Index(m_file.multinames.size());
            method.name = Index(m_file.strings.size());
            method.flags = U8();
            if (method.flags & kHasOptional) {
                method.defaults.resize(Count());
                for (AbcValue& value : method.defaults) {
                    // Which table the index belongs to is told by the kind behind it, so Index
                    // can't be used here; Lister::Value makes its own range test.
                    value.index = U32();
                    value.kind = U8();
                }
                // Lister::Signature subtracts the two sizes and relies on this.
                if (method.defaults.size() > method.parameters.size())
                    Fail("more default values than parameters");
            }
            if (method.flags & 0x80) { // names of the parameters
                // The names are read only to get past them. The flag is cleared with them, because
                // WriteMethods writes no names and a reader would otherwise look for them. A block
                // that has them therefore comes out shorter when written again.
                for (size_t i = 0; i < method.parameters.size(); i++)
                    U32();
                method.flags &= 0x7f;
            }
        }
    }

    void ReadMetadata()
    {
        m_file.metadata.resize(Count());
        for (AbcMetadata& entry : m_file.metadata) {
            entry.name = Index(m_file.strings.size());
            entry.items.resize(Count());
            for (auto& [key, value] : entry.items) {
                key = Index(m_file.strings.size());
                value = Index(m_file.strings.size());
            }
        }
    }

    void ReadClasses()
    {
        m_file.classes.resize(Count());
        for (AbcClass& c : m_file.classes) {
            c.name = Index(m_file.multinames.size());
            c.base = Index(m_file.multinames.size());
            c.flags = U8();
            if (c.flags & kHasProtected)
                c.protectedNamespace = Index(m_file.namespaces.size());
            c.interfaces = Indexes(m_file.multinames.size());
            c.constructor = U32();
            c.instanceTraits = ReadTraits();
        }
        // The static halves follow the instance halves of all classes, in the same order and
        // without a second count.
        for (AbcClass& c : m_file.classes) {
            c.initializer = U32();
            c.staticTraits = ReadTraits();
        }
    }

    std::vector<AbcTrait> ReadTraits()
    {
        std::vector<AbcTrait> traits(Count());
        for (AbcTrait& trait : traits) {
            trait.name = Index(m_file.multinames.size());
            const uint8_t kind = U8();
            // The low four bits are the kind, the rest flags: 0x51 is a final method with a
            // metadata list.
            trait.kind = TraitKind(kind & 0x0f);
            // The metadata bit isn't kept, as WriteTraits derives it from the list.
            trait.attributes = kind & (kFinal | kOverride);
            trait.id = U32();
            switch (trait.kind) {
            case TraitKind::Slot:
            case TraitKind::Const:
                trait.index = Index(m_file.multinames.size());
                trait.value.index = U32();
                // The kind byte is there only for an index other than 0; reading it regardless
                // would shift everything behind it.
                if (trait.value.index)
                    trait.value.kind = U8();
                break;
            case TraitKind::Method:
            case TraitKind::Getter:
            case TraitKind::Setter:
            case TraitKind::Class:
                trait.index = U32(); // checked when its table has been read
                break;
            default:
                Fail("an unknown kind of member");
            }
            // The list stands behind the fields of the kind, so it can't be read before the
            // switch.
            if (kind & kHasMetadata)
                trait.metadata = Indexes(m_file.metadata.size());
        }
        return traits;
    }

    void ReadScripts()
    {
        m_file.scripts.resize(Count());
        for (AbcScript& script : m_file.scripts) {
            script.initializer = U32();
            script.traits = ReadTraits();
        }
    }

    void ReadBodies()
    {
        m_file.bodies.resize(Count());
        for (AbcBody& body : m_file.bodies) {
            body.method = U32();
            body.maxStack = U32();
            body.localCount = U32();
            body.initialScopeDepth = U32();
            body.maxScopeDepth = U32();
            // Count makes sure that the code lies within the block, which the iterators below
            // depend on.
            const uint32_t length = Count();
            body.code.assign(m_block.begin() + m_pos, m_block.begin() + m_pos + length);
            m_pos += length;
            body.handlers.resize(Count());
            for (AbcHandler& handler : body.handlers) {
                handler.from = U32();
                handler.to = U32();
                handler.target = U32();
                handler.type = Index(m_file.multinames.size());
                handler.variable = Index(m_file.multinames.size());
            }
            body.activation = ReadTraits();
        }
    }

    void CheckMethod(uint32_t method)
    {
        if (method >= m_file.methods.size())
            Fail("a method beyond its table");
    }

    // The index of a variable is its type and was checked in ReadTraits, so only classes and
    // methods are left to test here.
    void CheckTraits(const std::vector<AbcTrait>& traits)
    {
        for (const AbcTrait& trait : traits) {
            if (trait.kind == TraitKind::Class) {
                if (trait.index >= m_file.classes.size())
                    Fail("a class beyond its table");
            } else if (trait.kind != TraitKind::Slot && trait.kind != TraitKind::Const) {
                CheckMethod(trait.index);
            }
        }
    }

    void CheckMembers()
    {
        for (const AbcClass& c : m_file.classes) {
            CheckMethod(c.constructor);
            CheckMethod(c.initializer);
            CheckTraits(c.instanceTraits);
            CheckTraits(c.staticTraits);
        }
        for (const AbcScript& script : m_file.scripts) {
            CheckMethod(script.initializer);
            CheckTraits(script.traits);
        }
        for (const AbcBody& body : m_file.bodies) {
            CheckMethod(body.method);
            CheckTraits(body.activation);
        }
    }

    std::span<const uint8_t> m_block;
    // Filled in place, so after a failure the caller's file holds whatever was read until then.
    AbcFile& m_file;
    std::string m_error;
    size_t m_pos = 0;
};

} // namespace

// Both outputs are overwritten in either case, the error with an empty string on success. Strings
// and code are copied, so the block is needed only during the call.
bool ReadAbc(std::span<const uint8_t> block, AbcFile& file, std::string& error)
{
    BlockReader reader(block, file);
    const bool good = reader.Read();
    error = reader.Error();
    return good;
}

} // namespace scriptc
