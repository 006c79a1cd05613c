#pragma once

#include "memory/Locks.h"
#include "swgen3d/PixelProcessor.h"
#include "swgen3d/SetupProcessor.h"
#include "swgen3d/VertexProcessor.h"

#include <atomic>

class WorkerPool;

// Holds the state before the processors that work on it.
struct SoftRendererState {
    RenderState state;
};

// Draws triangles, lines and points without a graphics card, by routines that are made for each state.
//
// A draw is cut into batches of triangles. Batches are transformed and set up on several threads;
// their pixels are drawn in clusters of rows, in each of them strictly in order. So the picture
// is that of one triangle after the other.
class SoftRenderer : public FixedObject,
                     private SoftRendererState,
                     public VertexProcessor,
                     public PixelProcessor,
                     public SetupProcessor {
public:
    explicit SoftRenderer(WorkerPool* pool); // null: one thread draws all
    ~SoftRenderer();

    struct Viewport {
        float x, y, width, height, minZ, maxZ;
    };
    void SetViewport(const Viewport& viewport) { m_viewport = viewport; } // lies inside the target

    // While it is set, draws end early: for content that asks for too much.
    void SetStopFlag(const std::atomic<bool>* isStopped) { m_isStopped = isStopped; }

    // Returns when all is drawn. Of indexed types the data begins with the first index to use. Vertices
    // behind the last one that exists count as that.
    void Draw(const void* indexes, DrawType type, int primitives, uint32_t vertexCount);

    static int Clusters();

private:
    static constexpr int kBatchSize = 64; // in triangles
    static constexpr int kMaxSlots = 8;
    static constexpr int kMaxClusters = 4;
    static constexpr int kAllClusters = -1;

    // A batch on its way.
    struct Slot {
        enum Stage { kFree, kSetup, kReady };

        ProcessedVertex* triangles;
        SetupRecord* records;
        Stage stage;
        int number; // of the batch
        int visible;
        bool isSmall; // not worth several threads
        int clustersLeft;
    };

    struct Task {
        Slot* slot = nullptr;
        int cluster = 0; // of a batch that is ready
        bool isSetup = false;
    };

    bool BeginDraw(DrawType type);
    bool IsViewportInside() const;
    void UpdateViewport();
    void SetupSlot(Slot& slot, VertexCache* cache);
    int TrianglesOfPrimitive() const;
    int ProcessVertices(const Slot& slot, int count, VertexCache* cache); // the number of triangles
    void DrawCluster(const Slot& slot, int cluster);

    struct Worker {
        SoftRenderer* renderer;
        VertexCache* cache;
    };
    static void RunWorker(void* worker);
    void RunTasks(VertexCache* cache);
    bool FindTask(Task& task); // with the lock held
    void FinishTask(const Task& task);
    bool IsFinished() const;
    bool IsStopped() const { return m_isStopped && *m_isStopped; }

    WorkerPool* const m_pool;
    Viewport m_viewport {};
    const std::atomic<bool>* m_isStopped = nullptr;

    const void* m_indexes = nullptr;
    int m_primitives = 0;
    int m_batchSize = kBatchSize; // in primitives
    uint32_t m_lastVertex = 0;

    VertexCache* m_caches; // one for each thread
    Slot m_slots[kMaxSlots] {};
    int m_slotCount;

    // Guarded by the lock while several threads draw.
    SpinLockWord m_lock;
    int m_nextBatch = 0;
    int m_batchCount = 0;
    int m_nextOfCluster[kMaxClusters] {};
    bool m_isBusy[kMaxClusters] {};
    std::atomic<uint32_t> m_progress { 0 }; // counts finished tasks, for threads without one
};
