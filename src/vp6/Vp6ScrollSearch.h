#pragma once

#include "codecs/BorderedPlane.h"

#include <cstdint>
#include <vector>

// Finds how far pages were scrolled: often farther than a search around each macroblock reaches, and lines of text
// mislead that.
//
// It compares the sums of rows, strip by strip: beside a page there may be others.
class Vp6ScrollSearch {
public:
    static constexpr int kStripWidth = 64;

    // Compares a picture with the one before.
    void Search(const BorderedPlane& picture, const BorderedPlane& before);
    void Forget() { m_distances.clear(); }

    bool HasFound() const { return m_hasFound; }
    // How many rows farther down the picture before had what a strip shows now; 0: nothing is known.
    int DistanceAt(int x) const
    {
        const size_t strip = size_t(x / kStripWidth);
        return strip < m_distances.size() ? m_distances[strip] : 0;
    }

private:
    int FindDistance(int guess) const;
    uint32_t Compare(int distance) const; // the mean difference of a row

    std::vector<int> m_distances;
    bool m_hasFound = false;
    // Of the strip at hand.
    std::vector<uint16_t> m_now;
    std::vector<uint16_t> m_before;
    int m_top = 0; // of what has changed
    int m_bottom = 0;
};
