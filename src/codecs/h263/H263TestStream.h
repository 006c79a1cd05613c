#pragma once

#include "codecs/TestBits.h"
#include "codecs/h263/H263Bits.h"
#include "codecs/h263/H263Tables.h"

// Writes H.263 pictures element by element, without the encoder.
class H263TestStream {
public:
    H263TestStream(int type, int width, int height, int quantiser = 5, int version = 1, int deblocking = 0)
    {
        bits.Add(1, 17).Add(uint32_t(version), 5).Add(0, 8).Add(0, 3);
        bits.Add(uint32_t(width), 8).Add(uint32_t(height), 8);
        bits.Add(uint32_t(type), 2).Add(uint32_t(deblocking), 1).Add(uint32_t(quantiser), 5).Add(0, 1);
    }

    // An intra macroblock of flat blocks.
    H263TestStream& Flat(const uint8_t (&dc)[6])
    {
        bits.AddCode(kH263IntraTypeCodes[0]).AddCode(kH263LumaPatternCodes[0]);
        for (uint8_t value : dc)
            bits.Add(value, 8);
        return *this;
    }
    H263TestStream& Skip()
    {
        bits.Add(1, 1);
        return *this;
    }
    // Opens an inter macroblock; pattern has the six blocks, the first one highest.
    H263TestStream& Inter(int type, int pattern)
    {
        bits.Add(0, 1).AddCode(kH263InterTypeCodes[type * 4 + (pattern & 3)]);
        bits.AddCode(kH263LumaPatternCodes[(pattern >> 2) ^ 15]);
        return *this;
    }
    H263TestStream& Vector(int x, int y) // differences
    {
        bits.AddCode(kH263VectorCodes[x + 32]).AddCode(kH263VectorCodes[y + 32]);
        return *this;
    }

    const std::vector<uint8_t>& Bytes() { return bits.PadToByte().Bytes(); }

    TestBits bits;
};
