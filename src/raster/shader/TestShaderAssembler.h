#pragma once

#include "raster/shader/ShaderByteCodeParser.h"

#include <bit>
#include <cstring>
#include <deque>
#include <initializer_list>
#include <string>
#include <vector>

// Writes shader bytecode. Masks have bit 3 for component 0; swizzles are like "xyzw".
class ShaderAssembler {
public:
    static constexpr int kInteger = 0x8000; // added to a register's number

    std::vector<uint8_t> bytes;

    ShaderAssembler& Parameter(const std::string& name, int qualifier, int type, int reg, int mask)
    {
        Put({ 0xa1, qualifier, type, reg & 0xff, reg >> 8, mask });
        return Text(name);
    }
    ShaderAssembler& Output(int reg, int mask = 15, int type = 4) { return Parameter("dst", 2, type, reg, mask); }
    ShaderAssembler& OutCoord(int reg, int mask = 12) { return Parameter("_OutCoord", 1, 2, reg, mask); }
    ShaderAssembler& Op(int opcode, int dst, int mask, int src, const char* swizzle, int kind = 0, int texture = 0)
    {
        const int size = int(strlen(swizzle));
        Put({ opcode, dst & 0xff, dst >> 8, mask << 4 | kind << 2 | (size - 1), src & 0xff, src >> 8, Swizzle(swizzle),
            texture });
        return *this;
    }
    ShaderAssembler& Constant(int dst, int mask, float value)
    {
        const uint32_t bits = std::bit_cast<uint32_t>(value);
        Put({ 0x32, dst & 0xff, dst >> 8, mask << 4, int(bits >> 24), int(bits >> 16 & 255), int(bits >> 8 & 255),
            int(bits & 255) });
        return *this;
    }
    ShaderAssembler& IntConstant(int reg, int mask, int value)
    {
        Put({ 0x32, reg & 0xff, reg >> 8 | 0x80, mask << 4, value & 255, value >> 8, 0, 0 });
        return *this;
    }
    ShaderAssembler& Select(int dst, int mask, int condition, const char* component, int whenTrue, const char* first,
        int whenFalse, const char* second)
    {
        Op(0x33, dst, mask, condition, component);
        Put({ whenTrue & 0xff, whenTrue >> 8, Swizzle(first), int(strlen(first) - 1) << 6, whenFalse & 0xff,
            whenFalse >> 8, Swizzle(second), int(strlen(second) - 1) << 6 });
        return *this;
    }
    ShaderAssembler& If(int reg, const char* component) { return Op(0x34, 0, 0, reg, component); }
    ShaderAssembler& Else() { return Op(0x35, 0, 0, 0, "x"); }
    ShaderAssembler& EndIf() { return Op(0x36, 0, 0, 0, "x"); }
    ShaderAssembler& Put(std::initializer_list<int> values)
    {
        for (int value : values)
            bytes.push_back(uint8_t(value));
        return *this;
    }
    ShaderAssembler& Text(const std::string& text)
    {
        bytes.insert(bytes.end(), text.c_str(), text.c_str() + text.size() + 1);
        return *this;
    }

private:
    static int Swizzle(const char* names)
    {
        int bits = 0;
        for (int k = 0; names[k]; k++)
            bits |= int(strchr("xyzw", names[k]) - "xyzw") << (6 - 2 * k);
        return bits;
    }
};

// Loads bytecode from memory and notes what it declares, a line each.
class TestShaderParser : public ShaderByteCodeParser {
public:
    explicit TestShaderParser(std::vector<uint8_t> bytes)
        : m_bytes(std::move(bytes))
    {
    }

    std::vector<std::string> declared;

protected:
    // Beyond the end everything is 0.
    uint8_t ReadUInt8() override { return m_pos < m_bytes.size() ? m_bytes[m_pos++] : uint8_t(m_pos++ & 0); }
    uint16_t ReadUInt16() override
    {
        const int high = ReadUInt8();
        return uint16_t(high << 8 | ReadUInt8());
    }
    uint32_t ReadUInt32() override
    {
        const uint32_t high = ReadUInt16();
        return high << 16 | ReadUInt16();
    }
    float ReadFloat() override { return std::bit_cast<float>(ReadUInt32()); }
    const char* ReadText(int length) override
    {
        std::string text;
        for (int i = 0; i < length && HasMore(); i++)
            text.push_back(char(ReadUInt8()));
        return m_texts.emplace_back(text).c_str();
    }
    const char* ReadCText() override
    {
        std::string text;
        while (HasMore()) {
            const char c = char(ReadUInt8());
            if (!c)
                return m_texts.emplace_back(text).c_str();
            text.push_back(c);
        }
        return nullptr;
    }
    void Skip(int bytes) override { m_pos += size_t(int64_t(bytes)); }
    bool HasMore() override { return m_pos < m_bytes.size(); }
    void SetName(const char* name) override { Note({ "name", name }); }
    void AddKernelMetadata(const char* key, int value, const char* text) override
    {
        Note({ "kernel", key, text ? text : std::to_string(value) });
    }
    void AddParameterMetadataText(const char* parameter, const char* key, const char* text) override
    {
        Note({ "text", parameter ? parameter : "-", key, text });
    }
    void AddInput(const char* name, int input, int channels) override
    {
        Note({ "input", name, std::to_string(input), std::to_string(channels) });
    }
    void AddParameter(const char* name, int mask, int type, int, int ordinal) override
    {
        Note({ "parameter", name, std::to_string(mask), std::to_string(type), std::to_string(ordinal) });
    }
    void AddParameterMetadataValues(
        const char* parameter, int, const float* floats, const int* integers, const char* key) override
    {
        Note(
            { "values", parameter, key ? key : "-", floats ? std::to_string(floats[0]) : std::to_string(integers[0]) });
    }

private:
    void Note(std::initializer_list<std::string> words)
    {
        std::string& line = declared.emplace_back();
        for (const std::string& word : words)
            line += line.empty() ? word : " " + word;
    }

    std::vector<uint8_t> m_bytes;
    size_t m_pos = 0;
    std::deque<std::string> m_texts;
};
