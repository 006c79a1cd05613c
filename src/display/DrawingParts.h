#pragma once

#include "display/Stroker.h"
#include "memory/FixedSizeHeap.h"
#include "raster/RArena.h"
#include "swf/Geometry.h"

// Where a replay of a drawing stands between two commands, wherever that drawing is shown. Commands are named by the
// word at which they begin.
struct DrawingMark {
    static constexpr int kNone = -1;

    struct Point {
        FloatPoint at;       // twips
        bool isWhole = true; // such points are placed in a way of their own
    };

    int next = 0; // command
    Point pen;
    Point start;            // of the sub-path
    int startedBy = kNone;  // the command that put it there
    int fill = kNone;       // command
    uint32_t fillIndex = 0; // of its record
    int pathFill = kNone;   // the first of the paths that share a record
    uint32_t pathFillIndex = 0;
    int lineStyle = kNone;  // command
    int lineSource = kNone; // command
    int line = kNone;       // the first command of the line that goes on
    uint32_t lineIndex = 0; // of its record
    Point lineStart;
    uint32_t nextIndex = 0; // of fill records
};

// Where a replay has come to the end of a drawing, and can go on when more is drawn.
struct DrawingPause : FixedObject {
    Matrix2D toDevice;
    DrawingMark end;
    Stroker line; // the one that goes on there

    IntRect covered; // if it measures: without the end of that line

    // If it builds edges
    RFillStyle* fill = nullptr;
    RFillStyle* pathFill = nullptr;
    REdge* settled = nullptr; // the first edge behind those that close areas and lines for the time being
    REdge* edges = nullptr;   // all
};

// Some dozens of commands that follow one another.
struct DrawingPart {
    DrawingMark begin;
    IntRect outline; // of areas and lines, in twips; without the width of the lines
};

// The parts of a drawing: of a long one only those are replayed that lie where something is painted or asked.
class DrawingParts : public FixedObject {
public:
    int Count() const { return m_count; }
    const DrawingPart& operator[](int i) const { return m_parts[size_t(i)]; }
    const DrawingMark& EndOf(int i) const { return i + 1 < m_count ? m_parts[size_t(i) + 1].begin : end; }

    // False without memory: the last part goes on.
    bool Begin(const DrawingMark& mark)
    {
        if (!m_parts.Reserve(size_t(m_count) + 1, size_t(m_count)))
            return false;
        m_parts[size_t(m_count++)] = { mark, {} };
        return true;
    }
    void AddToLast(const IntRect& outline)
    {
        if (m_count)
            m_parts[size_t(m_count) - 1].outline.UnionWith(outline);
    }

    DrawingMark end; // of the last part; what lies behind it hasn't been read yet
    int lengthOfLast = 0;
    DrawingMark shown; // where that stood which the picture shows

private:
    RBuffer<DrawingPart> m_parts;
    int m_count = 0;
};
