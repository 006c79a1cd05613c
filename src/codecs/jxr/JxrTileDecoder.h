#pragma once

#include "codecs/jxr/JxrBandDecoder.h"
#include "codecs/jxr/JxrHeaders.h"
#include "codecs/jxr/JxrOutput.h"
#include "codecs/jxr/JxrRowPipeline.h"

#include <functional>
#include <memory>

// Reads the tiles of a codestream, in either of its two orders: whole macroblocks tile
// by tile, or one band of all tiles after the other.
class JxrTileDecoder {
public:
    // Gets each row of macroblocks as it is finished.
    using RowDone = std::function<void(int row, JxrOutput* const (&outputs)[2])>;

    // The second plane is alpha, or null. One tile row, or -1 for all.
    JxrTileDecoder(BitReader& reader, const JxrImageHeader& header, JxrPlane* const (&planes)[2],
        const std::vector<uint64_t>& indexTable, int selectedRow, RowDone rowDone);
    ~JxrTileDecoder();

    JxrStatus Decode();

    // Damage inside a macroblock.
    JxrStatus MacroblockError() const { return m_macroblockError; }

private:
    struct PlaneState;
    using Place = JxrBandDecoder::Place;
    struct Tile {
        int column;
        int row;
    };

    JxrStatus DecodeSpatial();
    JxrStatus DecodeSpatialTile(const Tile& tile);
    void DecodeMacroblock(PlaneState& state, const Place& place);
    JxrStatus DecodeByFrequency();
    JxrStatus DecodePacket(const Tile& tile, int band);
    JxrStatus SeekTo(size_t entry);
    void DecodeBand(PlaneState& state, const Place& place, int band);
    template <class Function> void ForEachMacroblock(const Tile& tile, int row, const Function& function);
    template <class Function> void ForEachPlane(const Function& function);

    void ReadDcHeader(PlaneState& state);
    void ReadLpHeader(PlaneState& state);
    void ReadHpHeader(PlaneState& state);
    void ChooseDcQuantisers(PlaneState& state, const Place& place);
    void ChooseLpQuantisers(PlaneState& state, const Place& place);
    void ChooseHpQuantisers(PlaneState& state, const Place& place);

    bool Run(int row); // the pipelines
    JxrStatus AllocateRows(int count);
    int FirstRow() const;
    int EndRow() const;

    BitReader& m_reader;
    const JxrImageHeader& m_header;
    const std::vector<uint64_t>& m_indexTable;
    const int m_selectedRow;
    const RowDone m_rowDone;
    const size_t m_origin; // of the index table's offsets, in bits
    std::unique_ptr<PlaneState> m_states[2];
    int m_trim = 0;
    JxrStatus m_macroblockError = kJxrOk;
};
