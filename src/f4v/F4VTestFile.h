/*
 * Keeps a file's bytes in a vector, so that tests can look at them, limit the room and act after
 * each write. Reads stop at the end of the bytes. Seeking beyond it is allowed, and a write there
 * fills the gap with zeros.
 */
#pragma once

#include "f4v/F4VWriter.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <stdexcept>
#include <vector>

// A file in memory.
class F4VTestFile : public OrvxF4VIOHandler {
public:
    void Open() override { isOpen = true; }
    void Close() override { isOpen = false; }
    size_t Read(void* buffer, size_t count) override
    {
        const size_t left = m_position < bytes.size() ? bytes.size() - m_position : 0;
        count = std::min(count, left);
        if (count)
            memcpy(buffer, bytes.data() + m_position, count);
        m_position += count;
        return count;
    }
    void Seek(int64_t offset, int origin) override
    {
        m_position = offset + (origin == 1 ? m_position : origin == 2 ? bytes.size() : 0);
    }
    int64_t Tell() override { return int64_t(m_position); }
    size_t Write(const void* buffer, size_t count) override
    {
        // Writing over existing bytes works even on a full disk. With 90 bytes, room for 100 and
        // 20 to append, the file grows to 100 with zeros, and the position does not move.
        if (m_position + count > std::max(room, bytes.size())) {
            bytes.resize(room); // a piece of it fits
            throw std::runtime_error("full");
        }
        if (bytes.size() < m_position + count)
            bytes.resize(m_position + count);
        if (count)
            memcpy(bytes.data() + m_position, buffer, count);
        m_position += count;
        if (afterWrite)
            afterWrite();
        return count;
    }
    void SetSize(uint64_t size) override { bytes.resize(size); }

    std::vector<uint8_t> bytes;
    size_t room = SIZE_MAX; // the disk is full behind it
    bool isOpen = false;
    std::function<void()> afterWrite;

private:
    size_t m_position = 0;
};
