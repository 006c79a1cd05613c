#pragma once

#include "tools/scriptc/ByteSink.h"

#include <span>
#include <string>
#include <string_view>
#include <unordered_map>

namespace scriptc {

// The strings of an action block, known by number to all of its code.
class ActionPool {
public:
    // -1 when the record can't hold more; the string then stands in the code itself.
    int Add(std::string_view text);
    void Write(ByteSink& out) const; // the ConstantPool record

private:
    std::unordered_map<std::string, int> m_indexes;
    std::vector<std::string> m_texts;
    size_t m_size = 2; // of the record's operands
};

// Writes action records: of a block, or of the body of a function. Values that are
// pushed one behind the other share a record.
class ActionCode {
public:
    using Label = int;

    explicit ActionCode(ActionPool& pool)
        : m_pool(pool)
    {
    }

    ActionCode& Op(int code); // without operands
    ActionCode& Op(int code, const ByteSink& operands);

    ActionCode& PushString(std::string_view text);
    ActionCode& PushNumber(double value);
    ActionCode& PushBoolean(bool value);
    ActionCode& PushNull();
    ActionCode& PushUndefined();
    ActionCode& PushRegister(int index);
    ActionCode& StoreRegister(int index);

    Label NewLabel();
    ActionCode& Branch(int code, Label target); // Jump or If
    ActionCode& Place(Label label);

    ActionCode& Append(const std::vector<uint8_t>& code);

    // Sizes and other numbers that are known later: two bytes at a place in the code.
    size_t Position();
    void SetU16(size_t at, size_t value);

    // Fills the branches. Fault() says when something didn't fit into 16 bits.
    std::vector<uint8_t> Finish();
    const std::string& Fault() const { return m_fault; }

private:
    struct Reference {
        size_t at;
        Label label;
    };

    ByteSink& BeginPush(size_t size);
    void EndPush();

    ActionPool& m_pool;
    ByteSink m_code;
    size_t m_pushStart = 0; // of the Push record that still grows; 0: none
    std::vector<int64_t> m_labels;
    std::vector<Reference> m_references;
    std::string m_fault;
};

} // namespace scriptc
