#pragma once

#include "codecs/jxr/JxrCodes.h"
#include "codecs/jxr/JxrPlane.h"

// Decodes the coefficients of macroblocks, band by band, with all that adapts on the
// way. The bands may come one macroblock or one tile after the other.
class JxrBandDecoder {
public:
    explicit JxrBandDecoder(JxrPlane& plane);

    struct Place {
        int column;
        int row;
        int tileColumn; // the first ones of the tile
        int tileRow;
        int tileEnd; // behind its last column
    };

    void StartTile();

    void DecodeDc(BitReader& reader, const Place& place);
    JxrStatus DecodeLp(BitReader& reader, const Place& place);
    void PredictLp(const Place& place); // DC and low-pass coefficients
    // Flexible bits follow each block, less the trimmed ones, or not at all (-1).
    JxrStatus DecodeHp(BitReader& reader, const Place& place, int trim);
    void RefineHp(BitReader& reader, const Place& place, int trim); // where the bits have a place of their own
    void PredictHp(const Place& place);

private:
    // The codes of a band's blocks.
    struct BlockCodes {
        JxrAdaptiveCode first[2] = { { JxrTables12(), 5 }, { JxrTables12(), 5 } }; // luma, chroma
        JxrAdaptiveCode next[2][2]
            = { { { JxrTables6(), 4 }, { JxrTables6(), 4 } }, { { JxrTables6(), 4 }, { JxrTables6(), 4 } } };
        JxrAdaptiveCode level[2] = { { JxrTables7(), 2 }, { JxrTables7(), 2 } };

        template <class Function> void ForEach(const Function& function);
    };
    struct RunLevel {
        int run;
        int level;
    };
    struct PatternModel {
        int zeros;
        int ones;
        int state; // 0: like the neighbours, 1: as coded, 2: inverted
    };

    bool IsAdaptationDue(const Place& place) const;
    // The number of coefficients, or -1. position is that of the first possible one.
    int DecodeBlock(BitReader& reader, BlockCodes& codes, bool chroma, int position, RunLevel* coefficients);
    bool DecodeLpBlock(BitReader& reader, int column, int row, int channel, int& count);
    void RefineLp(BitReader& reader, int column, int row, int channel);
    int DecodePresence(BitReader& reader);
    void DecodePatterns(BitReader& reader, const Place& place);
    void DecodePattern(BitReader& reader, int (&patterns)[3]);
    int PredictPattern(const Place& place, int channel, int pattern);
    template <class Function> void ForEachHpBlock(const Place& place, const Function& function);
    int DcPrediction(const Place& place) const;
    int HpPrediction(const Place& place) const;

    JxrPlane& m_plane;
    JxrAdaptiveCode m_dcLevel[2] = { { JxrTables7(), 2 }, { JxrTables7(), 2 } };
    BlockCodes m_lpCodes;
    BlockCodes m_hpCodes;
    JxrAdaptiveCode m_patternCount { JxrTables5(), 2 };
    JxrAdaptiveCode m_patternBlocks;
    JxrAdaptiveScan m_lpScan { kJxrScanHorizontal };
    JxrAdaptiveScan m_horizontalScan { kJxrScanHorizontal };
    JxrAdaptiveScan m_verticalScan { kJxrScanVertical };
    JxrModelBits m_dcBits { JxrModelBits::kDc };
    JxrModelBits m_lpBits { JxrModelBits::kLp };
    JxrModelBits m_hpBits { JxrModelBits::kHp };
    int m_presenceFull; // balances of how the low-pass bands of macroblocks begin
    int m_presenceEmpty;
    PatternModel m_patternModels[2]; // luma, chroma
};

// Where the transform wants the coefficient 4 * vertical + horizontal frequency.
extern const uint8_t kJxrCoefficientPlace[16];
