#include "vp6/Vp6Huffman.h"

#include <algorithm>

void Vp6HuffmanTree::Build(const uint32_t* weights, int count)
{
    struct Entry {
        uint32_t weight;
        Branch branch;
    };
    Entry list[kMaxSymbols]; // by weight; the newer of two equal ones comes first
    int length = 0;
    const auto insert = [&](Entry entry) {
        Entry* place = std::find_if(list, list + length, [&](const Entry& e) { return e.weight >= entry.weight; });
        std::move_backward(place, list + length, list + length + 1);
        *place = entry;
        length++;
    };
    for (int i = 0; i < count; i++)
        insert({ std::max(weights[i], 1u), { true, uint8_t(i) } });
    for (int node = count - 2; node >= 0; node--) {
        const uint32_t sum = list[0].weight + list[1].weight;
        m_nodes[node][0] = list[0].branch;
        m_nodes[node][1] = list[1].branch;
        length -= 2;
        std::move(list + 2, list + 2 + length, list);
        insert({ sum, { false, uint8_t(node) } });
    }

    for (int i = 0; i < 1 << kFastBits; i++) {
        Jump& jump = m_jumps[i];
        jump = { { false, 0 }, 0 };
        while (!jump.branch.isLeaf && jump.bits < kFastBits)
            jump.branch = m_nodes[jump.branch.index][i >> (kFastBits - ++jump.bits) & 1];
    }
}

int Vp6HuffmanTree::Read(Vp6BitReader& reader) const
{
    const Jump& jump = m_jumps[reader.Peek(kFastBits)];
    reader.Skip(jump.bits);
    Branch branch = jump.branch;
    while (!branch.isLeaf)
        branch = m_nodes[branch.index][reader.Read(1)];
    return branch.index;
}

void Vp6HuffmanTree::AssignCodes(Code* codes, int node, Code path) const
{
    for (int side = 0; side < 2; side++) {
        const Branch branch = m_nodes[node][side];
        const Code code = { uint16_t(path.bits * 2 + side), uint16_t(path.length + 1) };
        if (branch.isLeaf)
            codes[branch.index] = code;
        else
            AssignCodes(codes, branch.index, code);
    }
}

// Splits a weight between the two sides of a node.
static void Split(uint32_t weight, int probability, uint32_t& zero, uint32_t& one)
{
    zero = weight * uint32_t(probability) >> 8;
    one = weight * uint32_t(255 - probability) >> 8;
}

static void BuildTokenTree(Vp6HuffmanTree& tree, const uint8_t (&p)[11])
{
    uint32_t weights[kVp6TokenCount];
    uint32_t larger, upToFour, twoOrMore, threeOrFour, categories, firstTwo, lastFour, middle, last;
    const uint32_t coded = 255u - p[0];
    weights[kVp6EndOfBlock] = uint32_t(p[0]) * p[1] >> 8;
    weights[kVp6Zero] = uint32_t(p[0]) * (255u - p[1]) >> 8;
    Split(coded, p[2], weights[kVp6One], larger);
    twoOrMore = larger;
    Split(twoOrMore, p[3], upToFour, categories);
    Split(upToFour, p[4], weights[kVp6Two], threeOrFour);
    Split(threeOrFour, p[5], weights[kVp6Three], weights[kVp6Four]);
    Split(categories, p[6], firstTwo, lastFour);
    Split(firstTwo, p[7], weights[kVp6Category1], weights[kVp6Category1 + 1]);
    Split(lastFour, p[8], middle, last);
    Split(middle, p[9], weights[kVp6Category1 + 2], weights[kVp6Category1 + 3]);
    Split(last, p[10], weights[kVp6Category1 + 4], weights[kVp6Category6]);
    tree.Build(weights, kVp6TokenCount);
}

static void BuildRunTree(Vp6HuffmanTree& tree, const uint8_t (&p)[14])
{
    uint32_t weights[Vp6HuffmanTables::kRunSymbols];
    uint32_t upToFour, longer, pairs[2];
    upToFour = p[0];
    longer = 255u - p[0];
    Split(upToFour, p[1], pairs[0], pairs[1]);
    Split(pairs[0], p[2], weights[0], weights[1]);
    Split(pairs[1], p[3], weights[2], weights[3]);
    uint32_t upToEight;
    Split(longer, p[4], upToEight, weights[8]);
    Split(upToEight, p[5], pairs[0], pairs[1]);
    Split(pairs[0], p[6], weights[4], weights[5]);
    Split(pairs[1], p[7], weights[6], weights[7]);
    tree.Build(weights, Vp6HuffmanTables::kRunSymbols);
}

void Vp6HuffmanTables::Build(const Vp6Models& models)
{
    for (int plane = 0; plane < 2; plane++) {
        BuildTokenTree(dc[plane], models.dc[plane]);
        BuildRunTree(runs[plane], models.runs[plane]);
        for (int type = 0; type < 3; type++) {
            for (int band = 0; band <= kVp6LastHuffmanBand; band++)
                BuildTokenTree(ac[type][plane][band], models.ac[type][plane][band]);
        }
    }
}
