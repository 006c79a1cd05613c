#pragma once

#include "vp6/Vp6Bits.h"
#include "vp6/Vp6Models.h"

// The codes that large frames of the simple profile use for their coefficients. They
// follow from the frame's probabilities, in the same way at both ends.

class Vp6HuffmanTree {
public:
    static constexpr int kMaxSymbols = 12;

    void Build(const uint32_t* weights, int count);

    int Read(Vp6BitReader& reader) const;

    struct Code {
        uint16_t bits;
        uint16_t length;
    };
    void AssignCodes(Code* codes, int node = 0, Code path = {}) const; // by symbol

private:
    static constexpr int kFastBits = 6;

    // Where some bits lead: a symbol, or the node that needs more of them.
    struct Branch {
        uint8_t isLeaf;
        uint8_t index;
    };
    struct Jump {
        Branch branch;
        uint8_t bits;
    };

    Branch m_nodes[kMaxSymbols - 1][2];
    Jump m_jumps[1 << kFastBits];
};

struct Vp6HuffmanTables {
    static constexpr int kRunSymbols = 9; // runs of 1 to 8, and longer ones

    Vp6HuffmanTree dc[2];
    Vp6HuffmanTree ac[3][2][kVp6LastHuffmanBand + 1];
    Vp6HuffmanTree runs[2];

    void Build(const Vp6Models& models);
};
