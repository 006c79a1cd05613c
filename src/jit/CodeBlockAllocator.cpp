#include "jit/CodeBlockAllocator.h"

#include "vm/VMCore.h"

#include <windows.h>

struct CodeBlock : FixedObject {
    CodeBlock* next;
    CodeChunk* lowest;
    uint8_t* start;
    size_t size;
    bool isExecutable = false;
};

static constexpr uint32_t kPagesInBlock = 16;
static constexpr ptrdiff_t kLeastRemainder = 92; // a smaller one stays with the code behind it
static constexpr ptrdiff_t kLeastChunk = 32;     // a smaller one waits for a free neighbour

CodeBlockAllocator* getCodeBlockAllocator(AbcPool* pool)
{
    if (!pool->compiledCode)
        pool->compiledCode = new CodeBlockAllocator;
    return static_cast<CodeBlockAllocator*>(pool->compiledCode);
}

CodeBlockAllocator::CodeBlockAllocator()
{
    PageHeap::Get()->AddStatusListener(this);
}

CodeBlockAllocator::~CodeBlockAllocator()
{
    while (m_compilations)
        delete m_compilations;
    if (PageHeap* const heap = PageHeap::Get())
        heap->RemoveStatusListener(this);
    releaseAll();
}

// ---- Chunks

void CodeBlockAllocator::addBlock()
{
    const size_t size = size_t(kPagesInBlock) * PageHeap::Get()->pageSize;
    // Each of these may leave by an abort; what was made before then is lost until the heap ends.
    // So the large one comes last.
    CodeBlock* const block = new CodeBlock;
    CodeChunk* const chunk = new CodeChunk;
    uint8_t* const start = static_cast<uint8_t*>(AllocCodeMemory(size));
    block->next = m_blocks;
    block->lowest = chunk;
    block->start = start;
    block->size = size;
    m_blocks = block;
    m_bytesHeld += size;
    chunk->block = block;
    chunk->start = start;
    chunk->end = start + size;
    chunk->lower = chunk->upper = nullptr;
    chunk->isFree = true;
    addFree(chunk);
}

void CodeBlockAllocator::addFree(CodeChunk* chunk)
{
    if (chunk->isListed || chunk->end - chunk->start < kLeastChunk)
        return;
    chunk->isListed = true;
    chunk->previous = nullptr;
    chunk->next = m_free;
    if (m_free)
        m_free->previous = chunk;
    m_free = chunk;
}

void CodeBlockAllocator::removeFree(CodeChunk* chunk)
{
    if (!chunk->isListed)
        return;
    chunk->isListed = false;
    (chunk->previous ? chunk->previous->next : m_free) = chunk->next;
    if (chunk->next)
        chunk->next->previous = chunk->previous;
}

CodeChunk* CodeBlockAllocator::takeChunk()
{
    if (!m_free)
        addBlock();
    CodeChunk* const chunk = m_free;
    CodeBlock* const block = chunk->block;
    m_writingThread = GetCurrentThreadId();
    if (block->isExecutable) {
        if (!SetCodeMemoryExecutable(block->start, block->size, false))
            PageHeap::Abort();
        block->isExecutable = false;
    }
    removeFree(chunk);
    chunk->isFree = false;
    chunk->next = nullptr;
    return chunk;
}

// The upper one must be free and in no list.
void CodeBlockAllocator::joinWithUpper(CodeChunk* chunk)
{
    CodeChunk* const upper = chunk->upper;
    if (upper->lower != chunk || upper->start != chunk->end || upper->block != chunk->block)
        HeapCheckFailed("Code chunks disagree");
    chunk->end = upper->end;
    chunk->upper = upper->upper;
    if (chunk->upper)
        chunk->upper->lower = chunk;
    delete upper;
}

void CodeBlockAllocator::freeChunk(CodeChunk* chunk)
{
    if (chunk->isFree)
        HeapCheckFailed("Code chunk freed twice");
    chunk->isFree = true;
    if (chunk->upper && chunk->upper->isFree) {
        removeFree(chunk->upper);
        joinWithUpper(chunk);
    }
    if (chunk->lower && chunk->lower->isFree) {
        chunk = chunk->lower;
        joinWithUpper(chunk);
    }
    addFree(chunk);
}

void CodeBlockAllocator::freeChunkList(CodeChunk* first)
{
    while (CodeChunk* const chunk = first) {
        first = chunk->next;
        freeChunk(chunk);
    }
}

void CodeBlockAllocator::commitChunk(CodeChunk* chunk, uint8_t* codeStart)
{
    codeStart -= reinterpret_cast<uintptr_t>(codeStart) % 4;
    if (codeStart - chunk->start < kLeastRemainder)
        return;
    CodeChunk* const front = new CodeChunk;
    front->block = chunk->block;
    front->start = chunk->start;
    front->end = codeStart;
    front->lower = chunk->lower;
    front->upper = chunk;
    (front->lower ? front->lower->upper : chunk->block->lowest) = front;
    chunk->lower = front;
    chunk->start = codeStart;
    freeChunk(front);
}

// ---- Blocks

void CodeBlockAllocator::beginBatch()
{
    m_isInBatch = true;
    m_writingThread = GetCurrentThreadId(); // an abort ends it, too
}

void CodeBlockAllocator::endBatch()
{
    m_isInBatch = false;
    makeExecutable();
}

void CodeBlockAllocator::makeExecutable()
{
    if (m_isInBatch)
        return;
    for (CodeBlock* block = m_blocks; block; block = block->next) {
        if (block->isExecutable)
            continue;
        if (!SetCodeMemoryExecutable(block->start, block->size, true))
            HeapCheckFailed("Code memory can't be made executable");
        block->isExecutable = true;
    }
    m_writingThread = 0;
}

void CodeBlockAllocator::OnMemoryStatus(int status)
{
    if (status == kMemoryAbort && m_writingThread == GetCurrentThreadId())
        endBatch();
}

void CodeBlockAllocator::releaseAll()
{
    while (CodeBlock* const block = m_blocks) {
        m_blocks = block->next;
        while (CodeChunk* const chunk = block->lowest) {
            block->lowest = chunk->upper;
            delete chunk;
        }
        FreeCodeMemory(block->start, block->size);
        m_bytesHeld -= block->size;
        delete block;
    }
    m_free = nullptr;
    m_writingThread = 0;
}

void CodeBlockAllocator::invalidateCaches()
{
    for (CacheRecord* record = m_records; record; record = record->next)
        record->key = 0;
}

void CodeBlockAllocator::forgetUnmarked(Collector* collector)
{
    for (CacheRecord* record = m_records; record; record = record->next) {
        if (record->key && !collector->IsMarked(FromWord<void>(record->key)))
            record->key = 0;
    }
}

// ---- Compilations

Compilation::Compilation(AbcPool* pool)
    : CollectorRoot(pool->core()->collector, &m_references, sizeof(m_references))
    , m_allocator(getCodeBlockAllocator(pool))
    , m_next(m_allocator->m_compilations)
{
    m_allocator->m_compilations = this;
    if (m_next)
        m_next->m_previous = this;
}

Compilation::~Compilation()
{
    (m_previous ? m_previous->m_next : m_allocator->m_compilations) = m_next;
    if (m_next)
        m_next->m_previous = m_previous;
}

void Compilation::keep(CollectedObject* object)
{
    if (object && m_references.indexOf(object) < 0)
        m_references.add(object);
}

ListData<PlainItems>* Compilation::takeReferences()
{
    ListData<PlainItems>* const references = m_references.data();
    m_references.forget();
    return references;
}
