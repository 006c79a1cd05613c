#pragma once

#include "capture/BlockedCodec.h"

class BlockGrid;
class PlatformThread;
class TCMessage;

struct ScreenVideoOptions {
    int zlibLevel = -1;
    int maxRelativeUpdates = 4; // version 2 from here on
    int colourDepth = 15;       // or 24
    bool prime = true;
    bool diffRows = true;

    bool UsesPalette() const { return colourDepth == 15; }
};

// Encodes the blocks of a grid whose pixels were refreshed, and builds messages of them.
class ScreenBlockEncoder {
public:
    explicit ScreenBlockEncoder(int codecId);
    ~ScreenBlockEncoder();
    ScreenBlockEncoder(const ScreenBlockEncoder&) = delete;
    ScreenBlockEncoder& operator=(const ScreenBlockEncoder&) = delete;

    // False when the sizes give no grid, or are none that messages can name.
    bool StartFrame(const BlockGrid& grid, int width, int height, const ScreenVideoOptions& options);

    // Encodes the changed blocks, or all; gives their number, or -1 after a failure.
    // The thread, which may be null, is asked whether to stop.
    int EncodeBlocks(const BlockGrid& grid, bool all, const PlatformThread* thread);

    // Of what EncodeBlocks left. Null without memory for it.
    TCMessage* BuildMessage(bool keyFrame, uint32_t timestamp);

    int BlockCount() const { return m_codec.Columns() * m_codec.Rows(); }

private:
    void SyncTiles(const BlockGrid& grid, bool settingsChanged);
    bool EncodeBlock(ScreenVideoTile& tile, const uint8_t* pixels, bool mayBeRelative);
    bool EncodeRelativeBlock(ScreenVideoTile& tile, const uint8_t* pixels);
    bool EncodeWholeBlock(ScreenVideoTile& tile, const uint8_t* pixels);
    bool Deflate(ScreenVideoTile& tile, const uint8_t* data, size_t length, const GrowingBuffer* primer);
    bool FitsMessage(const ScreenVideoTile& tile) const;
    static void ForbidRelative(ScreenVideoTile& tile);

    const int m_codecId;
    BlockedCodec m_codec;
    ScreenVideoOptions m_options;
    int m_blockWidth = 0;
    int m_blockHeight = 0;
    int m_width = 0;
    int m_height = 0;
    z_stream m_deflaters[2] = {}; // for zlib streams and raw ones; ready once they have a state
    int m_level = 0;              // of the first
};
