#pragma once

#include "memory/ZyrelFileString.h"

#include <string>

// A file that a recording writes. The next one into the same file begins when this has let go:
// else each would destroy what the other writes. Any thread.
class RecordedFile {
public:
    explicit RecordedFile(const ZyrelFileString& path)
        : m_path(path.GetUTF8())
    {
    }
    ~RecordedFile() { LetGo(); }
    RecordedFile(const RecordedFile&) = delete;
    RecordedFile& operator=(const RecordedFile&) = delete;

    bool Take(); // false: another one still writes it
    void LetGo();

private:
    const std::string m_path;
    bool m_isTaken = false;
};
