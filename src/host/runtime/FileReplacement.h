#pragma once

#include "memory/ZyrelFileString.h"

#include <cstdint>
#include <span>

class PlatformFileSystem;

// New content for a file that must survive a crash. It lies beside the old one until all of it is on the disk, so one
// of them is always there, whole. Many files wait for the disk together, which takes little longer than one.
//
//   FileReplacement file(files, path);
//   const bool isDone = file.Write(bytes, count) && file.WaitForDisk() && file.TakePlace();
class FileReplacement : public FixedObject {
public:
    FileReplacement(PlatformFileSystem& files, const ZyrelFileString& path); // inside the sandbox only
    ~FileReplacement();                                                      // what hasn't taken its place goes
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;

    bool Write(const void* bytes, uint32_t count);
    bool WaitForDisk(); // any thread
    static void WaitForDisk(std::span<FileReplacement* const> all);
    bool TakePlace(); // false unless it is on the disk
    uint32_t Size() const { return m_size; }

    // What a program that has crashed left beside a file. Others may be writing theirs.
    static bool IsLeftover(const ZyrelFileString& path);

private:
    PlatformFileSystem& m_files;
    const ZyrelFileString m_path;
    ZyrelFileString m_beside;
    void* m_file = nullptr; // while it is being written
    uint32_t m_size = 0;
    bool m_isBeside = false;
    bool m_isOnDisk = false;
};
