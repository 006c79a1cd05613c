#pragma once

#include "codecs/jxr/JxrHeaders.h"
#include "codecs/jxr/JxrTransform.h"

// Turns rows of decoded macroblocks into samples. Blocks overlap with their
// neighbours, so a row passes three stages, each of which needs the row below to have
// passed the one before.
class JxrRowPipeline {
public:
    static constexpr int kRowsInWork = 5;

    // The rows from first to end are decoded; their outer edges are like the image's.
    JxrRowPipeline(const JxrImageHeader& header, JxrPlane& plane, int first, int end)
        : m_header(header)
        , m_plane(plane)
        , m_first(first)
        , m_end(end)
    {
    }

    // A row was decoded, or would be if there were more of them. Behind the last one come
    // as many steps as it takes. Gives the row that is ready now, or -1.
    int Step(int row);

    int First() const { return m_first; }
    int End() const { return m_end; }

private:
    bool IsHardAcross(int row) const; // the edge above a row of macroblocks
    bool IsHardDown(int column) const;

    void TransformLowPass(int row);
    void OverlapLowPass(int row); // at the edge above
    void OverlapSmallLowPass(int channel, int row);
    void TransformHighPass(int row);
    void OverlapSamples(int row);
    void OverlapSampleEdge(int channel, int blockRow);
    JxrBlockOf4 Block(int channel, int blockColumn, int blockRow) const;

    const JxrImageHeader& m_header;
    JxrPlane& m_plane;
    const int m_first;
    const int m_end;
};

int JxrStepSize(int quantiser, bool isScaled, int shift);
