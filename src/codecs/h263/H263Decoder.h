#pragma once

#include "codecs/h263/BlockKernels.h"
#include "codecs/BorderedPlane.h"
#include "codecs/h263/H263Bits.h"
#include "codecs/h263/H263Tables.h"
#include "codecs/h263/MotionVectors.h"
#include "memory/FixedSizeHeap.h"

enum H263DeblockingMode : int32_t { kDeblockAsHeaderSays, kDeblockNever, kDeblockAlways };

// What a decoder keeps from picture to picture.
class H263DecoderState : public FixedObject {
public:
    // Null without memory for it: any stream can name a huge size.
    static H263DecoderState* Create(int width, int height);
    ~H263DecoderState();
    H263DecoderState(const H263DecoderState&) = delete;
    H263DecoderState& operator=(const H263DecoderState&) = delete;

    // On success planes is the picture, until the next call.
    int Decode(const uint8_t* data, size_t size, const BorderedPlane*& planes);

    H263DeblockingMode deblocking = kDeblockAsHeaderSays;

private:
    static constexpr int kBorder = 16;

    using Store = BorderedPlane[3]; // y, u, v

    struct Place {
        int column;
        int row;
        int index;
    };

    H263DecoderState(int width, int height);
    bool Allocate();

    int DecodeMacroblocks(H263BitReader& reader, const H263PictureHeader& header);
    void DecodeInterPictureMacroblock(H263BitReader& reader, const Place& place);
    void DecodeIntraPictureMacroblock(H263BitReader& reader, const Place& place);
    void DecodeIntraBlocks(H263BitReader& reader, const Place& place, int pattern);
    void DecodeIntraBlock(H263BitReader& reader, bool coded, uint8_t* target, int pitch);
    void DecodeInterBlocks(H263BitReader& reader, const Place& place, int pattern);
    void DecodeResidual(H263BitReader& reader, uint8_t* target, int pitch);
    int ReadCoefficients(H263BitReader& reader, int position);
    void ReadVectors(H263BitReader& reader, const Place& place, int count);
    void ReadQuantiserStep(H263BitReader& reader);
    void CopyMacroblock(const Place& place);
    void Predict(const Place& place);
    void Deblock(Store& store);
    void DeblockEdges(Store& store, bool vertical);

    uint8_t* BlockTarget(const Place& place, int block, int& pitch);

    const int m_width;
    const int m_height;
    const int m_columns; // of macroblocks
    const int m_rows;
    const H263BlockKernels& m_kernels;
    const H263Codes* m_codes = nullptr;
    Store m_stores[2];
    int m_current = 0; // the next picture's store; the other one holds its reference
    uint8_t* m_quantisers = nullptr;
    MacroblockVectors* m_vectors = nullptr;

    // Of the picture in work.
    int m_version = 0;
    int m_quantiser = 1;
    const int16_t* m_dequant = nullptr;
    alignas(16) int16_t m_coefficients[64] = {}; // all 0 between blocks
    alignas(16) int16_t m_values[64];
};
