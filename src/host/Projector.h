#pragma once

#include "windows.h"

#include <cstdint>

// A projector is the program with a movie behind it, and then 8 bytes: a magic number and
// the movie's length. A signature may follow, as long as it is short.

// Finds the movie behind the program's own file and reads it.
class ProjectorReader {
public:
    ProjectorReader() = default;
    ~ProjectorReader();
    ProjectorReader(const ProjectorReader&) = delete;
    ProjectorReader& operator=(const ProjectorReader&) = delete;

    bool Open(); // false: there is none
    bool Open(const char16_t* program);
    int Length() const { return int(m_length); }
    int Read(uint8_t* out, int count); // 0 at the end, and when it fails
    bool IsComplete() const { return m_left == 0; }

private:
    HANDLE m_file = INVALID_HANDLE_VALUE;
    uint32_t m_length = 0;
    uint32_t m_left = 0;
};

// Copies the program and puts the unpacked movie behind it. A movie that the program
// carries itself is replaced.
bool WriteProjector(const char* fileName, const uint8_t* movie, int length);
bool WriteProjector(const char16_t* program, const char16_t* fileName, const uint8_t* movie, int length);
