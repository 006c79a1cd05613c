#pragma once

#include "platform/kernel/Handles.h"

#include <string>

struct stat;

// An open file or folder.
class FileObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::File;

    explicit FileObject(int descriptor);
    ~FileObject() override;

    int Descriptor() const { return m_descriptor; }
    bool IsLost() const; // another program has deleted it meanwhile

private:
    const int m_descriptor;
    const bool m_hasName;
};

// What Windows calls tell of a file.
struct FileFacts {
    DWORD attributes;
    FILETIME created;
    FILETIME accessed;
    FILETIME written;
    uint64_t size;
    uint64_t index;
    DWORD device;
    DWORD links;
};

// Follows links; a link that leads nowhere is described itself. False with errno set.
bool GetFileFacts(const std::string& nativePath, FileFacts& facts);
bool GetFileFacts(int folderDescriptor, const char* name, FileFacts& facts);

FILETIME ToFileTime(int64_t seconds, uint32_t nanoseconds);

bool IsRunningProgram(const struct stat& status);
