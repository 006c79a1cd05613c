#pragma once

#include "tools/scriptc/AbcFile.h"

// Changes a block where its makers would never err: it stays well-formed, and most of it still fits
// together. Members get other names, types, kinds and marks, classes other bases, interfaces and
// protected namespaces, instructions other operands.
//
// The bytes say what changes; the same ones do the same to the same block.
class BlockChanges {
public:
    BlockChanges(const uint8_t* data, const uint8_t* end)
        : m_data(data)
        , m_end(end)
    {
    }

    bool isAtEnd() const { return m_data >= m_end; }
    void apply(scriptc::AbcFile& file); // the next one

private:
    uint32_t pick(size_t count); // below it; 0 for an empty choice
    template <class T> T* pickFrom(std::vector<T>& list) { return list.empty() ? nullptr : &list[pick(list.size())]; }
    uint32_t pickName(const scriptc::AbcFile& file);
    uint32_t pickNamespace(const scriptc::AbcFile& file) { return pick(file.namespaces.size()); }
    std::vector<scriptc::AbcTrait>* pickMembers(scriptc::AbcFile& file);

    void changeMember(scriptc::AbcFile& file);
    void changeClass(scriptc::AbcFile& file);
    void changeMethod(scriptc::AbcFile& file);
    void changeName(scriptc::AbcFile& file);
    void changeBody(scriptc::AbcFile& file);
    void changeCode(const scriptc::AbcFile& file, scriptc::AbcBody& body);

    const uint8_t* m_data;
    const uint8_t* m_end;
};
