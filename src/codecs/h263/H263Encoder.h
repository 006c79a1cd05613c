#pragma once

#include "codecs/h263/BlockKernels.h"
#include "codecs/h263/H263Bits.h"
#include "codecs/h263/H263RateControl.h"
#include "codecs/h263/H263Tables.h"
#include "codecs/h263/MotionSearch.h"
#include "memory/FixedSizeHeap.h"

// A 4:2:0 picture in whole macroblocks. Chroma rows are half as long as luma rows.
struct H263InputPlanes {
    const uint8_t* y;
    const uint8_t* u;
    const uint8_t* v;
};

struct H263EncodeRequest {
    bool keyFrame;
    int bytesPerFrame; // 0: as quality says
    int quality;       // 0 to 100
    float frameRate;
};

// What an encoder keeps from picture to picture. It follows the decoder: its stores
// hold what the other side will have.
class H263EncoderState : public FixedObject {
public:
    static H263EncoderState* Create(int width, int height); // null without memory
    ~H263EncoderState();
    H263EncoderState(const H263EncoderState&) = delete;
    H263EncoderState& operator=(const H263EncoderState&) = delete;

    // size is the room in output, then what was written: 0 when the picture was
    // dropped to save bits. estimate (0 to 100, of how little moves) may be null.
    int Encode(const H263InputPlanes& input, const H263EncodeRequest& request, uint8_t* output, int32_t& size,
        int32_t* estimate, int32_t& pictureType);

    void SetCap(int quantiser) { m_rate.SetCap(quantiser); }

    bool noMotionSearch = false;
    int disposableRun = 0; // disposable pictures behind each other one
    bool mayDrop = false;
    int capQuality = 0; // what SetCap was made from
    bool useAdjustedQuantiser = true;
    bool deblocking = false; // what the headers ask for

private:
    struct Store {
        MotionReference luma;
        BorderedPlane chroma[2];
    };
    struct Place {
        int column;
        int row;
        int index;
    };
    struct Macroblock {
        int type;
        int step;              // of the quantiser
        int pattern;           // coded blocks, the first one highest
        int last[6];           // scan position of the last level
        uint8_t dc[6];         // of intra blocks
        int16_t levels[6][64]; // in scan order
    };

    H263EncoderState(int width, int height);
    bool Allocate();

    void EncodeKeyPicture();
    void EncodeInterPicture();
    void FindMotion();
    void DecideMode(const Place& place);
    void EncodeInterMacroblock(const Place& place, Macroblock& block);
    void EncodeIntraMacroblock(const Place& place, Macroblock& block);
    void EncodeIntraBlock(const Place& place, int index, Macroblock& block);
    void EncodeResidual(const Place& place, int index, Macroblock& block);
    void Predict(const Place& place);
    int Quantise(const int16_t* coefficients, int first, int16_t* levels) const;
    void Dequantise(const int16_t* levels, int first, int last, int16_t* coefficients) const;
    void WriteHeader();
    void WriteMacroblock(const Place& place, const Macroblock& block);
    void WriteVectors(const Place& place, int count);
    void WriteLevels(const int16_t* levels, int first, int last);
    void FillRefreshCounters();
    int LargestDifference(const BorderedPlane& plane) const;

    const uint8_t* InputBlock(const Place& place, int index, int& pitch) const;
    uint8_t* OutputBlock(const Place& place, int index, int& pitch) const;
    template <class Function> void ForEachMacroblock(const Function& function);

    const int m_columns;
    const int m_rows;
    const int m_count; // of macroblocks
    const H263BlockKernels& m_kernels;
    const H263RunLevelIndex m_runLevels;
    H263RateControl m_rate;
    H263BitWriter m_writer;
    H263PictureHeader m_header {};
    H263InputPlanes m_input {};
    Store m_stores[2];
    int m_current = 0;
    int m_pictures = 0;
    int m_disposables = 0; // since the last other one
    int m_intraCount = 0;
    int m_largestDifference = 0;  // from the same place in the reference
    uint8_t* m_refresh = nullptr; // pictures since a macroblock was intra
    uint8_t* m_modes = nullptr;
    MacroblockVectors* m_vectors = nullptr;
};
