#pragma once

#include "memory/CharString.h"

#include <cstdint>

// Reads the texts of the ID3 version 2 tag that an MP3 file may begin with. The buffer stays
// the caller's.
class Id3Reader {
public:
    enum : int { kNoTag = -1, kIncomplete = 0 };

    // The tag's size in bytes, or one of the above.
    int Open(const uint8_t* data, int length);
    int GetVersion() const { return m_version; }
    int GetTagSize() const { return m_tagSize; } // also while the tag is incomplete

    // The next text, link or comment; false without any. The value is that behind the
    // description of frames that have one.
    bool NextFrame(CharString& id, CharString& text, CharString& value);

private:
    struct Bytes {
        const uint8_t* next;
        const uint8_t* end;

        int Left() const { return int(end - next); }
        uint32_t Take(int count, int bits = 8); // 0 past the end
    };

    bool ReadFrame(Bytes frame, uint32_t flags, const CharString& id, CharString& text, CharString& value);

    Bytes m_tag = {};
    int m_version = 0;
    int m_tagSize = kNoTag;
    bool m_unsynchronised = false;
    uint8_t* m_copy = nullptr; // of a version 3 tag without its extra zeros

public:
    Id3Reader() = default;
    ~Id3Reader() { FixedFree(m_copy); }
    Id3Reader(const Id3Reader&) = delete;
    Id3Reader& operator=(const Id3Reader&) = delete;
};
