#include "tools/scriptc/ActionCode.h"

#include "swf/ActionCodes.h"

#include <bit>
#include <cmath>

namespace scriptc {
namespace {

constexpr size_t kLargestRecord = 0xffff;

} // namespace

int ActionPool::Add(std::string_view text)
{
    const auto found = m_indexes.find(std::string(text));
    if (found != m_indexes.end())
        return found->second;
    if (m_size + text.size() + 1 > kLargestRecord || m_texts.size() >= kLargestRecord)
        return -1;
    m_size += text.size() + 1;
    m_texts.emplace_back(text);
    m_indexes.emplace(text, int(m_texts.size() - 1));
    return int(m_texts.size() - 1);
}

void ActionPool::Write(ByteSink& out) const
{
    if (m_texts.empty())
        return;
    out.U8(kActionConstantPool);
    out.U16(uint32_t(m_size));
    out.U16(uint32_t(m_texts.size()));
    for (const std::string& text : m_texts) {
        out.Bytes(text);
        out.U8(0);
    }
}

// --- records

ActionCode& ActionCode::Op(int code)
{
    EndPush();
    m_code.U8(uint32_t(code));
    return *this;
}

ActionCode& ActionCode::Op(int code, const ByteSink& operands)
{
    EndPush();
    if (operands.Size() > kLargestRecord)
        m_fault = "a record is longer than 65535 bytes";
    m_code.U8(uint32_t(code));
    m_code.U16(uint32_t(operands.Size()));
    m_code.Bytes(operands.Data());
    return *this;
}

ByteSink& ActionCode::BeginPush(size_t size)
{
    if (m_pushStart && m_code.Size() - m_pushStart + size > kLargestRecord)
        EndPush();
    if (!m_pushStart) {
        m_code.U8(kActionPush);
        m_code.U16(0);
        m_pushStart = m_code.Size();
    }
    return m_code;
}

void ActionCode::EndPush()
{
    if (m_pushStart)
        SetU16(m_pushStart - 2, m_code.Size() - m_pushStart);
    m_pushStart = 0;
}

ActionCode& ActionCode::PushString(std::string_view text)
{
    const int index = m_pool.Add(text);
    if (index < 0) {
        BeginPush(text.size() + 2).U8(0);
        m_code.Bytes(text);
        m_code.U8(0);
        if (text.size() + 2 > kLargestRecord)
            m_fault = "a string is longer than 65533 bytes";
    } else if (index < 256) {
        BeginPush(2).U8(8);
        m_code.U8(uint32_t(index));
    } else {
        BeginPush(3).U8(9);
        m_code.U16(uint32_t(index));
    }
    return *this;
}

ActionCode& ActionCode::PushNumber(double value)
{
    const bool isInteger
        = value == std::trunc(value) && std::fabs(value) <= 0x7fffffff && !(value == 0 && std::signbit(value));
    if (isInteger) {
        BeginPush(5).U8(7);
        m_code.U32(uint32_t(int32_t(value)));
    } else {
        const uint64_t bits = std::bit_cast<uint64_t>(value);
        BeginPush(9).U8(6);
        m_code.U32(uint32_t(bits >> 32)); // the high half comes first
        m_code.U32(uint32_t(bits));
    }
    return *this;
}

ActionCode& ActionCode::PushBoolean(bool value)
{
    BeginPush(2).U8(5);
    m_code.U8(value);
    return *this;
}

ActionCode& ActionCode::PushNull()
{
    BeginPush(1).U8(2);
    return *this;
}

ActionCode& ActionCode::PushUndefined()
{
    BeginPush(1).U8(3);
    return *this;
}

ActionCode& ActionCode::PushRegister(int index)
{
    BeginPush(2).U8(4);
    m_code.U8(uint32_t(index));
    return *this;
}

ActionCode& ActionCode::StoreRegister(int index)
{
    ByteSink operands;
    operands.U8(uint32_t(index));
    return Op(kActionStoreRegister, operands);
}

// --- branches

ActionCode::Label ActionCode::NewLabel()
{
    m_labels.push_back(-1);
    return Label(m_labels.size() - 1);
}

ActionCode& ActionCode::Branch(int code, Label target)
{
    ByteSink operands;
    operands.U16(0);
    Op(code, operands);
    m_references.push_back({ m_code.Size() - 2, target });
    return *this;
}

ActionCode& ActionCode::Place(Label label)
{
    EndPush();
    m_labels[size_t(label)] = int64_t(m_code.Size());
    return *this;
}

ActionCode& ActionCode::Append(const std::vector<uint8_t>& code)
{
    EndPush();
    m_code.Bytes(code);
    return *this;
}

size_t ActionCode::Position()
{
    EndPush();
    return m_code.Size();
}

void ActionCode::SetU16(size_t at, size_t value)
{
    if (value > 0xffff && m_fault.empty())
        m_fault = "a block of code is longer than 65535 bytes";
    m_code.Data()[at] = uint8_t(value);
    m_code.Data()[at + 1] = uint8_t(value >> 8);
}

std::vector<uint8_t> ActionCode::Finish()
{
    EndPush();
    for (const Reference& reference : m_references) {
        const int64_t offset = m_labels[size_t(reference.label)] - int64_t(reference.at + 2);
        if (offset < -0x8000 || offset > 0x7fff)
            m_fault = "a jump is longer than 32767 bytes";
        SetU16(reference.at, size_t(offset & 0xffff));
    }
    return m_code.Take();
}

} // namespace scriptc
