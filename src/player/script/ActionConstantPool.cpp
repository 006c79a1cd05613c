#include "player/script/ActionConstantPool.h"

#include "memory/ScriptString.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptValues.h"
#include "swf/SParser.h"

#include <cstring>

ActionConstantPool* ActionConstantPool::Read(CorePlayer* player, SParserBuffer* buffer, int start, int end)
{
    const uint8_t* data = buffer->Data();
    if (end - start < 2)
        return nullptr;
    const int count = data[start] | data[start + 1] << 8;
    int position = start + 2;
    if (count > end - position) // each text has at least its end
        return nullptr;
    const size_t more = count > 1 ? size_t(count - 1) * sizeof(Entry) : 0;
    ActionConstantPool* pool
        = new (player->collector, kGCZeroFill | kGCPointers | kGCFinalize, more) ActionConstantPool;
    for (int i = 0; i < count; i++) {
        const void* terminator = position < end ? memchr(data + position, 0, size_t(end - position)) : nullptr;
        if (!terminator)
            return nullptr;
        pool->m_entries[i].value.CopyRaw(ScriptValue());
        pool->m_entries[i].offset = uint32_t(position);
        position = int(static_cast<const uint8_t*>(terminator) - data) + 1;
    }
    pool->m_count = count;
    pool->m_buffer = buffer;
    buffer->AddRef();
    return pool;
}

ActionConstantPool::~ActionConstantPool()
{
    if (m_buffer)
        m_buffer->Release();
}

ScriptValue ActionConstantPool::At(int index, int swfVersion)
{
    if (index < 0 || index >= m_count)
        return ScriptValue();
    Entry& entry = m_entries[index];
    if (entry.value.IsUndefined()) {
        const char* text = reinterpret_cast<const char*>(m_buffer->Data()) + entry.offset;
        CorePlayer* player = CorePlayer::Of(this);
        entry.value = player->values.MakeStringForVersion(text, swfVersion);
        // Most are names of variables and members: looked up once, not each time they are used.
        if (swfVersion >= 6 && entry.value.GetString()->Length() <= kLongestName)
            entry.value = player->values.ToName(entry.value);
    }
    return entry.value;
}
