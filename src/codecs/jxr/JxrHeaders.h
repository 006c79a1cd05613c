#pragma once

#include "codecs/BitReader.h"
#include "codecs/jxr/JxrPlane.h"

#include <vector>

// What a codestream says before its tiles.

// From the container around it.
struct JxrExpectations {
    uint32_t width = 0;
    uint32_t height = 0;
    const JxrPixelFormat* format = nullptr;
    bool hasAlphaImage = false; // alpha has a codestream of its own
    bool isAlphaImage = false;  // this is it
};

struct JxrTileEdges {
    std::vector<int> starts; // in macroblocks; one more than there are tiles

    int Count() const { return int(starts.size()) - 1; }
    int Largest() const;
};

struct JxrImageHeader {
    bool hasHardTiles;
    bool isTiled;
    bool isByFrequency; // the bands of all tiles one after the other
    bool hasIndexTable;
    int overlap; // 0: none, 1: of pixels, 2: of blocks, too
    bool isShort;
    bool hasLongWords;
    bool trimsFlexBits;
    bool hasAlphaPlane;
    JxrColourFormat colour;
    JxrBitDepth depth;
    uint32_t width;
    uint32_t height;
    uint32_t extendedWidth; // with margins, in whole macroblocks
    uint32_t extendedHeight;
    JxrTileEdges columns;
    JxrTileEdges rows;

    int MacroblockColumns() const { return int(extendedWidth / 16); }
    int MacroblockRows() const { return int(extendedHeight / 16); }
};

JxrStatus JxrReadImageHeader(BitReader& reader, const JxrExpectations& expected, JxrImageHeader& header);
JxrStatus JxrReadPlaneHeader(BitReader& reader, const JxrImageHeader& header, bool isAlpha, JxrPlane& plane);

// All quantisers of so many sets.
void JxrReadQuantisers(BitReader& reader, int channels, int count, JxrQuantiserSets& sets);
int JxrReadSetIndex(BitReader& reader, int sets); // of a macroblock, with 2 sets or more

uint64_t JxrReadEscapedNumber(BitReader& reader);
JxrStatus JxrReadIndexTable(
    BitReader& reader, const JxrImageHeader& header, const JxrPlane& plane, std::vector<uint64_t>& table);
int JxrBandCount(int bands); // packets a tile has when they go by frequency

// Profile and level follow, and are checked against the headers.
JxrStatus JxrCheckProfile(BitReader& reader, const JxrImageHeader& header, const JxrPlane& plane);
