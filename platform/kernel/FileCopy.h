#pragma once

#include <string>

enum class CopyFlags {
    None = 0,
    New = 1,   // the target must not exist
    Flush = 2, // everything is on the disk when it returns
};
constexpr CopyFlags operator|(CopyFlags a, CopyFlags b)
{
    return CopyFlags(int(a) | int(b));
}
constexpr bool operator&(CopyFlags a, CopyFlags b)
{
    return int(a) & int(b);
}

// Copies a regular file with its mode and time. Answers 0 or an error number of
// the system; a target that could not be filled is removed.
int CopyFileContent(const std::string& from, const std::string& to, CopyFlags flags);
