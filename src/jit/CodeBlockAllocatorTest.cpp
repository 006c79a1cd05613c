#include "jit/CodeBlockAllocator.h"

#include "tools/testkit/HeapTest.h"

#include <random>

namespace {

class CodeBlocks : public HeapTest {
protected:
    // A function that returns the number, at the end of the chunk. Returns its start.
    static uint8_t* WriteFunction(const CodeChunk* chunk, uint32_t number)
    {
        uint8_t* const code = chunk->end - 6;
        code[0] = 0xb8; // mov eax, number
        memcpy(code + 1, &number, 4);
        code[5] = 0xc3;
        return code;
    }
    static uint32_t Call(const uint8_t* code) { return reinterpret_cast<uint32_t (*)()>(uintptr_t(code))(); }

    CodeBlockAllocator allocator;
};

constexpr size_t kBlock = 16 * 4096;

} // namespace

TEST_F(CodeBlocks, KeepCodeWhileMoreIsWritten)
{
    std::vector<const uint8_t*> functions;
    for (uint32_t i = 0; i < 100; i++) {
        CodeChunk* const chunk = allocator.takeChunk();
        uint8_t* const code = WriteFunction(chunk, i);
        functions.push_back(code);
        allocator.commitChunk(chunk, code);
        allocator.makeExecutable();
        ASSERT_EQ(Call(functions[i / 2]), i / 2);
    }
    EXPECT_EQ(allocator.codeBytesHeld(), kBlock);
    for (uint32_t i = 0; i < 100; i++)
        EXPECT_EQ(Call(functions[i]), i);
}

TEST_F(CodeBlocks, SplitOnlyWhatIsWorthIt)
{
    const struct {
        size_t remainder;
        bool isFreeAgain;
    } cases[] = { { 91, false }, { 92, true }, { 95, true } };
    for (const auto& c : cases) {
        CodeChunk* const chunk = allocator.takeChunk();
        uint8_t* const start = chunk->start;
        allocator.commitChunk(chunk, start + c.remainder);
        EXPECT_EQ(chunk->start != start, c.isFreeAgain) << c.remainder;
        CodeChunk* const next = allocator.takeChunk();
        EXPECT_EQ(next->start == start, c.isFreeAgain) << c.remainder;
        allocator.releaseAll();
        EXPECT_EQ(allocator.codeBytesHeld(), 0u);
    }
}

// Whatever the order, freeing everything leaves whole blocks.
TEST_F(CodeBlocks, JoinFreeNeighbours)
{
    std::mt19937 random(1);
    std::vector<CodeChunk*> chunks;
    for (int i = 0; i < 2000; i++) {
        if (random() % 3) {
            CodeChunk* const chunk = allocator.takeChunk();
            const size_t size = std::min<size_t>(chunk->end - chunk->start, 16 + random() % 9000);
            memset(chunk->end - size, 0xcc, size);
            allocator.commitChunk(chunk, chunk->end - size);
            chunks.push_back(chunk);
        } else if (!chunks.empty()) {
            std::swap(chunks[random() % chunks.size()], chunks.back());
            allocator.freeChunk(chunks.back());
            chunks.pop_back();
        }
        if (random() % 10 == 0)
            allocator.makeExecutable();
    }
    for (CodeChunk* const chunk : chunks)
        allocator.freeChunk(chunk);
    const size_t held = allocator.codeBytesHeld();
    for (size_t size = 0; size < held; size += kBlock) {
        const CodeChunk* const chunk = allocator.takeChunk();
        EXPECT_EQ(size_t(chunk->end - chunk->start), kBlock);
    }
    EXPECT_EQ(allocator.codeBytesHeld(), held);
}

// An outer entry may be running code of the block in which an inner one was writing.
TEST_F(CodeBlocks, AreExecutableAgainAfterAnAbort)
{
    CodeChunk* const chunk = allocator.takeChunk();
    uint8_t* const code = WriteFunction(chunk, 7);
    allocator.commitChunk(chunk, code);
    allocator.makeExecutable();

    for (const bool isWriting : { true, false }) {
        HeapEntryFrame frame;
        if (!vmSetJmp(frame.jumpBuffer)) {
            allocator.beginBatch();
            if (isWriting)
                allocator.takeChunk();
            PageHeap::Abort();
        }
        EXPECT_EQ(Call(code), 7u);
    }

    CodeChunk* const next = allocator.takeChunk();
    uint8_t* const more = WriteFunction(next, 8);
    allocator.commitChunk(next, more);
    allocator.makeExecutable();
    EXPECT_EQ(Call(more), 8u);
}

TEST_F(CodeBlocks, ForgetWhatCachesKnow)
{
    struct Record : CacheRecord {
        uint32_t slot = 5;
    };
    Record* const a = allocator.newCacheRecord<Record>();
    Record* const b = allocator.newCacheRecord<Record>();
    a->key = b->key = 123;
    allocator.invalidateCaches();
    EXPECT_EQ(a->key | b->key, 0u);
    EXPECT_EQ(a->slot, 5u);
}
