#include "tools/scriptc/AbcWriter.h"

#include <bit>

namespace scriptc {

template <class Map, class Key, class Table, class Value>
uint32_t AbcWriter::Enter(Map& map, const Key& key, Table& table, const Value& value)
{
    const auto [entry, isNew] = map.try_emplace(key, uint32_t(table.size()));
    if (isNew)
        table.emplace_back(value);
    return entry->second;
}

uint32_t AbcWriter::Int(int32_t value)
{
    return Enter(m_ints, value, file.ints, value);
}

uint32_t AbcWriter::Uint(uint32_t value)
{
    return Enter(m_uints, value, file.uints, value);
}

uint32_t AbcWriter::Double(double value)
{
    return Enter(m_doubles, std::bit_cast<uint64_t>(value), file.doubles, value);
}

uint32_t AbcWriter::String(std::string_view text)
{
    if (const auto found = m_strings.find(text); found != m_strings.end())
        return found->second;
    return Enter(m_strings, std::string(text), file.strings, text);
}

uint32_t AbcWriter::Namespace(NamespaceKind kind, std::string_view uri)
{
    const AbcNamespace ns { kind, String(uri) };
    if (kind == NamespaceKind::Private) {
        file.namespaces.push_back(ns);
        return uint32_t(file.namespaces.size() - 1);
    }
    return Enter(m_namespaces, uint64_t(kind) << 32 | ns.name, file.namespaces, ns);
}

uint32_t AbcWriter::NamespaceSet(std::vector<uint32_t> namespaces)
{
    return Enter(m_namespaceSets, namespaces, file.namespaceSets, namespaces);
}

uint32_t AbcWriter::Multiname(const AbcMultiname& name)
{
    return Enter(m_multinames[int(name.kind) & 31], uint64_t(name.ns) << 32 | name.name, file.multinames, name);
}

uint32_t AbcWriter::QualifiedName(uint32_t ns, std::string_view name)
{
    return Multiname({ MultinameKind::Qualified, ns, String(name) });
}

uint32_t AbcWriter::PublicName(std::string_view name)
{
    return QualifiedName(Namespace(NamespaceKind::Package, ""), name);
}

size_t AbcWriter::ListHash::operator()(const std::vector<uint32_t>& list) const
{
    size_t hash = list.size();
    for (uint32_t entry : list)
        hash = hash * 1000003 + entry;
    return hash;
}

} // namespace scriptc
