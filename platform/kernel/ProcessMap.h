#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Reads the memory map of this process line by line. It allocates nothing, so it
// also works after a crash.
class ProcessMap {
public:
    struct Mapping {
        uintptr_t start = 0;
        uintptr_t end = 0;
        bool isReadable = false;
        bool isWritable = false;
        bool isExecutable = false;
        uint64_t inode = 0;    // 0: not of a file
        std::string_view path; // until the next call; cut when it is very long
    };

    ProcessMap();
    ~ProcessMap();
    ProcessMap(const ProcessMap&) = delete;
    ProcessMap& operator=(const ProcessMap&) = delete;

    bool Next(Mapping& mapping);

private:
    bool NextLine(std::string_view& line);

    int m_file;
    size_t m_start = 0; // of the unread part of the buffer
    size_t m_end = 0;
    char m_buffer[4096];
};
