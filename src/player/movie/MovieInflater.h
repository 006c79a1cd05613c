#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Unpacks the body of a compressed movie piece by piece.
class MovieInflater : public FixedObject {
public:
    virtual ~MovieInflater() = default;

    // Null when there is no memory, or the properties are not ones of this format.
    static MovieInflater* CreateZlib();
    static MovieInflater* CreateLzma(const uint8_t properties[5]);

    // Reads packed bytes and writes unpacked ones, at most room. Both counts say how many.
    // False once the stream is broken or has ended; what was written counts all the same.
    virtual bool Inflate(const uint8_t* packed, int& packedLength, uint8_t* out, int& room) = 0;
};
