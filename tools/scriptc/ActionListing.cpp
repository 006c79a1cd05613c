#include "tools/scriptc/ActionListing.h"

#include "tools/scriptc/ActionNames.h"
#include "tools/scriptc/Text.h"

#include <bit>
#include <vector>

namespace scriptc {
namespace {

class Lister {
public:
    explicit Lister(std::span<const uint8_t> code)
        : m_code(code)
    {
    }

    std::string List()
    {
        while (m_pos < m_code.size()) {
            while (!m_ends.empty() && m_pos >= m_ends.back())
                m_ends.pop_back();
            ListRecord();
        }
        return std::move(m_text);
    }

private:
    uint32_t U8() { return m_pos < m_code.size() ? m_code[m_pos++] : 0; }
    uint32_t U16()
    {
        const uint32_t low = U8();
        return low | U8() << 8;
    }
    uint32_t U32()
    {
        const uint32_t low = U16();
        return low | U16() << 16;
    }
    std::string Text()
    {
        std::string text;
        for (uint32_t c = U8(); c; c = U8())
            text += char(c);
        return text;
    }

    static std::string NameOf(uint32_t code)
    {
        for (const NamedAction& action : kNamedActions) {
            if (action.code == int(code))
                return std::string(action.name);
        }
        return "?" + std::to_string(code);
    }

    void ListRecord()
    {
        std::string number = std::to_string(m_pos);
        m_text += std::string(number.size() < 5 ? 5 - number.size() : 0, ' ') + number + "  "
            + std::string(2 * m_ends.size(), ' ');
        const uint32_t code = U8();
        m_text += NameOf(code);
        if (code >= 0x80) {
            const size_t length = U16();
            const size_t end = m_pos + length;
            ListOperands(code, end);
            m_pos = end;
        }
        m_text += "\n";
    }

    void ListOperands(uint32_t code, size_t end)
    {
        switch (code) {
        case kActionConstantPool:
            m_pool.clear();
            for (uint32_t count = U16(); count && m_pos < end; count--) {
                m_pool.push_back(Text());
                m_text += " " + Quote(m_pool.back());
            }
            break;
        case kActionPush:
            while (m_pos < end)
                m_text += " " + Value();
            break;
        case kActionJump:
        case kActionIf:
            m_text += " " + std::to_string(int64_t(end) + int16_t(U16()));
            break;
        case kActionWith:
            m_text += " to " + std::to_string(end + U16());
            break;
        case kActionTry: {
            const uint32_t flags = U8();
            const uint32_t body = U16();
            const uint32_t caught = U16();
            const uint32_t last = U16();
            m_text += " to " + std::to_string(end + body) + ", catch to " + std::to_string(end + body + caught)
                + ", finally to " + std::to_string(end + body + caught + last);
            if (flags & 1)
                m_text += flags & 4 ? " register " + std::to_string(U8()) : " " + Text();
            break;
        }
        case kActionDefineFunction:
        case kActionDefineFunction2:
            ListFunction(code == kActionDefineFunction2, end);
            break;
        default:
            while (m_pos < end)
                m_text += " " + std::to_string(U8());
        }
    }

    void ListFunction(bool hasRegisters, size_t end)
    {
        m_text += " " + Quote(Text()) + "(";
        const uint32_t parameters = U16();
        const uint32_t registers = hasRegisters ? U8() : 0;
        const uint32_t flags = hasRegisters ? U16() : 0;
        for (uint32_t i = 0; i < parameters && m_pos < end; i++) {
            const uint32_t index = hasRegisters ? U8() : 0;
            m_text += (i ? ", " : "") + Text() + (index ? " " + std::to_string(index) : "");
        }
        m_text += ")";
        if (hasRegisters)
            m_text += " registers " + std::to_string(registers) + ", flags " + std::to_string(flags);
        m_ends.push_back(end + U16());
    }

    std::string Value()
    {
        const auto constant
            = [&](uint32_t index) { return index < m_pool.size() ? Quote(m_pool[index]) : std::string("?"); };
        switch (U8()) {
        case 0:
            return Quote(Text());
        case 1:
            return FormatNumber(std::bit_cast<float>(U32()));
        case 2:
            return "null";
        case 3:
            return "undefined";
        case 4:
            return "register" + std::to_string(U8());
        case 5:
            return U8() ? "true" : "false";
        case 6: {
            const uint64_t high = U32();
            return FormatNumber(std::bit_cast<double>(high << 32 | U32()));
        }
        case 7:
            return std::to_string(int32_t(U32()));
        case 8:
            return constant(U8());
        case 9:
            return constant(U16());
        default:
            return "?";
        }
    }

    std::span<const uint8_t> m_code;
    size_t m_pos = 0;
    std::vector<size_t> m_ends; // of the functions around this place
    std::vector<std::string> m_pool;
    std::string m_text;
};

} // namespace

std::string ListActions(std::span<const uint8_t> code)
{
    return Lister(code).List();
}

} // namespace scriptc
