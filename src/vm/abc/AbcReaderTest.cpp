#include "vm/abc/AbcReader.h"

#include <gtest/gtest.h>
#include <vector>

TEST(AbcReader, NumbersEndWithTheirFifthByteAtTheLatest)
{
    const struct {
        std::vector<uint8_t> bytes;
        size_t used;
        uint32_t value;
    } cases[] = {
        { { 0x7f }, 1, 127 },
        { { 0x80, 0x01 }, 2, 128 },
        { { 0xff, 0xff, 0xff, 0xff, 0x0f }, 5, 0xffffffff },
        { { 0xff, 0xff, 0xff, 0xff, 0xff, 0x01 }, 5, 0xffffffff },
        { { 0x80 }, 0, 77 },
        { {}, 0, 77 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.bytes));
        const uint8_t* position = c.bytes.data();
        uint32_t value = 77;
        EXPECT_EQ(AbcReadU32(position, c.bytes.data() + c.bytes.size(), value), c.used > 0);
        EXPECT_EQ(position, c.bytes.data() + c.used);
        EXPECT_EQ(value, c.value);
    }
}

TEST(AbcReader, InstructionsWithTheirOperands)
{
    const struct {
        std::vector<uint8_t> bytes;
        AbcInstruction expected;
        size_t used;
    } cases[] = {
        { { OP_pushbyte, 0xfe }, { OP_pushbyte, 0xfe, 7, 7, 7 }, 2 },
        { { OP_jump, 0xfe, 0xff, 0xff }, { OP_jump, 0xfe, 7, -2, 7 }, 4 },
        { { OP_callproperty, 0x81, 0x01, 3 }, { OP_callproperty, 0x81, 129, 7, 3 }, 4 },
        { { OP_lookupswitch, 5, 0, 0, 2, 9, 9, 9 }, { OP_lookupswitch, 5, 7, 5, 2 }, 5 },
        { { OP_debug, 1, 0x80, 0x01, 4, 6 }, { OP_debug, 1, 128, 7, 6 }, 6 },
        { { OP_getscopeobject, 0x80, 0x01 }, { OP_getscopeobject, 0x80, 128, 7, 7 }, 3 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(kAbcOpcodes[c.bytes[0]].name);
        AbcInstruction got { 0, 0, 7, 7, 7 };
        const uint8_t* position = c.bytes.data();
        ASSERT_TRUE(AbcReadInstruction(position, c.bytes.data() + c.bytes.size(), got));
        EXPECT_EQ(position, c.bytes.data() + c.used);
        EXPECT_EQ(got.opcode, c.expected.opcode);
        EXPECT_EQ(got.byte, c.expected.byte);
        EXPECT_EQ(got.operand, c.expected.operand);
        EXPECT_EQ(got.branch, c.expected.branch);
        EXPECT_EQ(got.operand2, c.expected.operand2);

        for (size_t length = 0; length < c.used; length++) {
            position = c.bytes.data();
            EXPECT_FALSE(AbcReadInstruction(position, c.bytes.data() + length, got));
            EXPECT_EQ(position, c.bytes.data());
        }
    }
}
