/*
 * Tests the assembler, the listing, the writer and the reader together: small code is assembled
 * and compared as text, and the core block is read and written back to the same bytes.
 */
#include "tools/scriptc/AbcAssembler.h"
#include "tools/scriptc/AbcListing.h"
#include "tools/scriptc/AbcReader.h"
#include "tools/scriptc/AbcWriter.h"
#include "tools/scriptc/CoreBlock.h"

#include <gtest/gtest.h>

using namespace scriptc;

TEST(AbcAssembler, CountsStacksAndFillsBranches)
{
    AbcWriter abc;
    // The name itself comes from the stack at run time, so the listing shows it as [].
    const uint32_t late
        = abc.Multiname({ MultinameKind::Late, abc.NamespaceSet({ abc.Namespace(NamespaceKind::Package, "") }) });
    AbcAssembler code(abc.file);
    const auto test = code.NewLabel();
    const auto body = code.NewLabel();
    code.Op(OP_getlocal0).Op(OP_pushscope).Branch(OP_jump, test);
    code.PlaceLoop(body, true);
    // The cast wraps -3 to a large unsigned operand; the listing must show the signed byte again.
    code.Op(OP_getlocal1).Op(OP_pushbyte, uint32_t(-3)).Op(OP_getproperty, late).Op(OP_pop);
    code.Place(test);
    code.Op(OP_getlocal1).Branch(OP_iftrue, body);
    // Nothing reaches the pushnull, so it must not appear in the listing below.
    code.Op(OP_returnvoid).Op(OP_pushnull);
    EXPECT_EQ(code.Fault(), "");
    const AbcBody result = code.Finish(0, 2, 1);
    // The deepest point is the object and the name waiting for getproperty.
    EXPECT_EQ(result.maxStack, 2u);
    EXPECT_EQ(result.maxScopeDepth, 2u);
    EXPECT_EQ(ListCode(abc.file, result),
        "    0  getlocal0\n"
        "    1  pushscope\n"
        "    2  jump 13\n"
        "    6: label\n"
        "    7  getlocal1\n"
        "    8  pushbyte -3\n"
        "   10  getproperty {public}::[]\n"
        "   12  pop\n"
        "   13: getlocal1\n"
        "   14  iftrue 6\n"
        "   18  returnvoid\n");
}

TEST(AbcAssembler, ReportsStacksThatDiffer)
{
    AbcFile file;
    AbcAssembler code(file);
    const auto end = code.NewLabel();
    // The branch arrives at the label with an empty stack, the straight path with a null on it.
    code.Op(OP_pushtrue).Branch(OP_iftrue, end);
    code.Op(OP_pushnull).Place(end);
    EXPECT_NE(code.Fault(), "");
}

TEST(AbcReader, ReadsWhatIsWritten)
{
    const std::vector<uint8_t> block = AssembleCoreBlock();
    AbcFile file;
    std::string error;
    ASSERT_TRUE(ReadAbc(block, file, error)) << error;
    EXPECT_EQ(file.classes.size(), 38u);
    EXPECT_EQ(WriteAbc(file), block);
    // Cuts the block at 0, 7, 14 bytes and so on; each beginning must be refused.
    for (size_t length = 0; length < block.size(); length += 7)
        EXPECT_FALSE(ReadAbc(std::span(block).first(length), file, error)) << length;
}
