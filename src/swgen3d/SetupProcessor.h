#pragma once

#include "swgen3d/Clipper.h"
#include "swgen3d/RoutineCache.h"
#include "swgen3d/SetupRoutineBuilder.h"
#include "swgen3d/TriangleBatch.h"

// Decides which pixels a triangle covers.
//
// Pixel (x, y) is sampled at its upper left corner of the picture's grid. Samples on left and top
// edges belong to the triangle, those on right and bottom edges don't, so neighbours never draw a
// pixel twice and leave none out.
class SetupProcessor {
public:
    explicit SetupProcessor(RenderState& state)
        : m_setupState(state)
    {
    }
    SetupProcessor(const SetupProcessor&) = delete;
    SetupProcessor& operator=(const SetupProcessor&) = delete;

    void SetClipPlaneMask(uint32_t mask) { m_clipper.SetClipPlaneMask(mask); }

protected:
    // From the picture's middle to its edges, in 1/16 pixels.
    void SetViewport(float scaleX, float scaleY, int offsetX, int offsetY);

    bool UpdateSetupRoutine();

    // Adds what can be seen of the triangles to the batch, which has room for all.
    void SetupTriangles(const ProcessedVertex* vertices, int count, TriangleBatch& batch) const;

private:
    using Key = RoutineKey<8>;

    struct Point {
        int x, y;
    };

    Key MakeKey() const;
    void SetupTriangle(const ProcessedVertex* triangle, TriangleBatch& batch) const;
    int FindCorners(const ProcessedVertex* triangle, Point* corners) const; // how many there are
    Point Project(const Clipper::Position& position) const;
    static void WalkEdge(SetupRecord& record, Point from, Point to);

    RenderState& m_setupState;
    Clipper m_clipper;
    RoutineCache<Key> m_setupRoutines;
    SetupRoutine m_setupRoutine = nullptr;
    int32_t m_recordSize = 0;
    float m_scaleX = 0;
    float m_scaleY = 0;
    int m_offsetX = 0;
    int m_offsetY = 0;
};
