#pragma once

#include "runtime/WideText.h"

#include <cstdint>

// Another current directory until the end of the scope. The whole process has one, so
// this is for the main thread.
class DirectoryScope {
public:
    explicit DirectoryScope(const char16_t* path);
    ~DirectoryScope();
    DirectoryScope(const DirectoryScope&) = delete;
    DirectoryScope& operator=(const DirectoryScope&) = delete;

    uint32_t Error() const { return m_error; } // 0: it was changed

protected:
    DirectoryScope() = default;
    void Enter(const char16_t* path);

    uint32_t m_error = 0;

private:
    WideText m_previous; // null: nothing to go back to
};

// The system's folder: where its libraries are loaded from.
class SystemDirectoryScope : public DirectoryScope {
public:
    SystemDirectoryScope();
};
