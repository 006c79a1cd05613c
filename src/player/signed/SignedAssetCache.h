#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/ZyrelFileString.h"

#include <cstdint>

class CoreGlobals;
class CorePlayer;
class PlatformFileSystem;

// Components that content has loaded, kept on the disk under their SHA-256 digest for the next
// time. What lies there is not trusted: the digest is checked whenever a file is loaded.
//
// Beside each component lies an index record, and one file holds the size of them all.
// Main thread; without a player, whose file system it uses, it is empty.
class SignedAssetCache : public FixedObject {
public:
    struct IndexRecord {
        double lastUse; // ms since 1970
        int32_t size;   // bytes
        char name[40];  // the first 32 digits of the digest
    };

    explicit SignedAssetCache(CoreGlobals& globals)
        : m_globals(globals)
    {
    }

    bool Find(const uint8_t digest[32], ZyrelFileString& path);
    // Only what the caller has checked.
    bool Store(const uint8_t digest[32], const uint8_t* bytes, uint32_t length, const char* url);
    void Purge();
    uint32_t GetDiskUsage();

    ZyrelFileString Folder();
    ZyrelFileString SizeFilePath();
    CorePlayer* Player() const; // null: none

    int ComputeSize(); // of the components, in whole blocks
    // The caller's to FixedFree; the first element is empty, and count includes it.
    IndexRecord* ReadIndex(bool includeFlagged, int& count);
    int AddToSizeFile(int delta);

private:
    PlatformFileSystem* Files() const;
    ZyrelFileString PathOf(const char* name, const char* extension);
    int ReadSizeFile(uint32_t digits);
    bool WriteIndexRecord(const char* name, uint32_t size);
    void DropOldest();
    void Remove(const char* name);

    CoreGlobals& m_globals;
};
