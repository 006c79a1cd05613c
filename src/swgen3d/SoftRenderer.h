#pragma once

#include "swgen3d/PixelProcessor.h"
#include "swgen3d/SetupProcessor.h"
#include "swgen3d/TaskSteps.h"
#include "swgen3d/VertexProcessor.h"

#include <atomic>

class WorkerPool;

// Holds the state before the processors that work on it.
struct SoftRendererState {
    RenderState state;
};

// Draws triangles, lines and points without a graphics card, by routines that are made for each state.
//
// Triangles are set up in batches, and a group of these is drawn at once: each thread draws some of
// the rows, and in them one triangle after the other. Small draws wait until there is such a group, or
// until something changes that their pixels are made of.
class SoftRenderer final : public FixedObject,
                           private SoftRendererState,
                           public VertexProcessor,
                           public PixelProcessor,
                           public SetupProcessor,
                           private TaskSteps {
public:
    explicit SoftRenderer(WorkerPool* pool); // null: one thread draws all
    ~SoftRenderer();

    struct Viewport {
        float x, y, width, height, minZ, maxZ;
    };
    void SetViewport(const Viewport& viewport) { m_viewport = viewport; } // lies inside the target

    // While it is set, draws end early: for content that asks for too much.
    void SetStopFlag(const std::atomic<bool>* isStopped) { m_isStopped = isStopped; }

    // Of indexed types the data begins with the first index to use. Vertices behind the last one that
    // exists count as that. Vertices and indexes are no longer needed afterwards.
    void Draw(const void* indexes, DrawType type, int primitives, uint32_t vertexCount);

    // Until all is in the targets. Comes before anybody else reads or writes these or the textures.
    void Finish();

private:
    static constexpr int kGroupSize = 128; // batches
    // More than one, so that nobody waits long for a thread that began late.
    static constexpr int kClustersOfThread = 4;

    bool BeginDraw(DrawType type);
    bool IsViewportInside() const;
    void UpdateViewport();
    int TrianglesOfPrimitive() const;
    void DrawLater(int primitives);
    void EndDraws();
    void ForgetVertices(int thread);
    void SetupPrimitives(int first, int count, int thread, TriangleBatch& batch);
    int ProcessVertices(int first, int count, int thread); // the number of triangles
    void FinishDraws() override { Finish(); }

    // Even steps set up a group of batches, odd ones draw it.
    int TaskCount(int step) const override { return step & 1 ? state.clusters : BatchesOf(step / 2); }
    int BatchesOf(int group) const;
    void RunTask(int step, int task, int thread) override;
    void DrawCluster(int group, int cluster);
    bool IsStopped() const { return m_isStopped && *m_isStopped; }

    WorkerPool* const m_pool;
    const int m_threads;
    Viewport m_viewport {};
    const std::atomic<bool>* m_isStopped = nullptr;

    // The current draw.
    const void* m_indexes = nullptr;
    int m_primitives = 0;
    int m_batchSize = 0; // in primitives
    int m_batchCount = 0;
    uint32_t m_lastVertex = 0;

    // For each thread: vertices that may be used again, and the corners of a batch.
    VertexCache* m_caches;
    ProcessedVertex* m_corners;
    ProcessedVertex* CornersOf(int thread) const { return m_corners + thread * TriangleBatch::kMaxTriangles * 3; }

    TriangleBatch m_batches[kGroupSize];
    int m_waiting = 0; // batches that hold triangles of finished draws
};
