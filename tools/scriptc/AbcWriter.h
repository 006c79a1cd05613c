#pragma once

#include "tools/scriptc/AbcFile.h"

#include <functional>
#include <span>
#include <string_view>
#include <unordered_map>

// Fills a block: constants enter their tables once and are known by index from
// then on; the user of the writer appends records to `file`.
//
//   AbcWriter abc;
//   uint32_t name = abc.PublicName("trace");
//   abc.file.methods.push_back({ .returnType = 0 });
//   std::vector<uint8_t> block = WriteAbc(abc.file);

namespace scriptc {

class AbcWriter {
public:
    AbcFile file;

    uint32_t Int(int32_t value);
    uint32_t Uint(uint32_t value);
    uint32_t Double(double value); // by its bits, so 0 and -0 differ
    uint32_t String(std::string_view text);
    // Private namespaces get an entry of their own each time.
    uint32_t Namespace(NamespaceKind kind, std::string_view uri);
    uint32_t NamespaceSet(std::vector<uint32_t> namespaces);
    uint32_t Multiname(const AbcMultiname& name);
    uint32_t QualifiedName(uint32_t ns, std::string_view name);
    uint32_t PublicName(std::string_view name); // in the package ""

private:
    struct StringHash {
        using is_transparent = void;
        size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
    };
    struct ListHash {
        size_t operator()(const std::vector<uint32_t>& list) const;
    };

    template <class Map, class Key, class Table, class Value>
    uint32_t Enter(Map& map, const Key& key, Table& table, const Value& value);

    std::unordered_map<int32_t, uint32_t> m_ints;
    std::unordered_map<uint32_t, uint32_t> m_uints;
    std::unordered_map<uint64_t, uint32_t> m_doubles;
    std::unordered_map<std::string, uint32_t, StringHash, std::equal_to<>> m_strings;
    std::unordered_map<uint64_t, uint32_t> m_namespaces;
    std::unordered_map<std::vector<uint32_t>, uint32_t, ListHash> m_namespaceSets;
    std::unordered_map<uint64_t, uint32_t> m_multinames[32]; // by kind
};

} // namespace scriptc
