#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>
#include <span>

class WorkerPool;

// A texture in the container that content uploads, unpacked to pixels of 32 bits.
//
// The container: "ZQX", the length of what follows, the kind, width and height as powers of 2, the
// number of levels; then the levels, one side after the other. Their pixels are JPEG XR images, or
// blocks of 4 x 4 for graphics cards. Those lie in it in three forms, some of which may be missing:
// DXT1 is read, else ETC1.
class CompressedTexture : public FixedObject {
public:
    static constexpr uint32_t kPrefixSize = 6;
    static bool HasMagic(const uint8_t* prefix);
    static uint32_t SizeOf(const uint8_t* prefix); // of the whole container

    // The bytes stay until Decode is through. With a pool several threads decode large images.
    explicit CompressedTexture(std::span<const uint8_t> container, WorkerPool* pool = nullptr);
    ~CompressedTexture() { FixedFree(m_pixels); }
    CompressedTexture(const CompressedTexture&) = delete;
    CompressedTexture& operator=(const CompressedTexture&) = delete;

    bool Decode(); // once, on any thread

    bool IsCube() const { return m_isCube; }
    bool HasBlocks() const { return m_kind >= kPackedBlocks; }
    int Levels() const { return m_levels; }
    uint32_t Width(int level = 0) const { return SideOf(m_widthLog, level); }
    uint32_t Height(int level = 0) const { return SideOf(m_heightLog, level); }
    const uint8_t* Level(int side, int level) const; // rows without gaps; blue first

private:
    enum Kind { kRgb, kRgba, kPackedBlocks, kBlocks };

    static uint32_t SideOf(int log, int level) { return level < log ? 1u << (log - level) : 1; }

    bool ReadHeader();
    uint32_t PixelsBefore(int side, int level) const;
    bool DecodeLevel(int side, int level);
    bool ReadBlocks(std::span<uint32_t> blocks, bool& isDxt);
    bool UnpackBlocks(std::span<uint32_t> blocks, uint32_t across, uint32_t down, bool& isDxt);
    std::span<const uint8_t> TakePart(); // with its length in front; empty when it isn't there

    std::span<const uint8_t> m_rest;
    WorkerPool* const m_pool;
    uint32_t* m_pixels = nullptr;
    int m_kind = kRgb;
    int m_widthLog = 0;
    int m_heightLog = 0;
    int m_levels = 0;
    bool m_isCube = false;
};
