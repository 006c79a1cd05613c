#include "swgen3d/SoftRenderer.h"

#include "memory/WorkerPool.h"
#include "swgen3d/CpuFeatures.h"
#include "swgen3d/SoftSurface.h"
#include "swgen3d/ThinPrimitives.h"

#include <algorithm>
#include <bit>
#include <cmath>

// Rather few pixels are drawn before another thread has woken up.
static constexpr int kSmallArea = 4096;

int SoftRenderer::Clusters()
{
    static const int clusters = [] {
        CpuFeatures::Detect();
        return int(std::bit_ceil(unsigned(CpuFeatures::ProcessProcessors())));
    }();
    return clusters;
}

SoftRenderer::SoftRenderer(WorkerPool* pool)
    : VertexProcessor(state)
    , PixelProcessor(state)
    , SetupProcessor(state)
    , m_pool(pool)
{
    static const bool isRegistered = [] {
        WorkerPool::SetJobRoutine(kJobRender3D, RunWorker);
        return true;
    }();
    (void)isRegistered;

    state.clusters = pool ? Clusters() : 1;
    state.perspectiveMode = 3;
    m_slotCount = pool ? std::min(2 * Clusters(), kMaxSlots) : 1;
    m_caches = static_cast<VertexCache*>(FixedNewArray(size_t(state.clusters), sizeof(VertexCache), kZeroFill));
    for (int i = 0; i < m_slotCount; i++) {
        m_slots[i].triangles
            = static_cast<ProcessedVertex*>(FixedNewArray(kBatchSize * 3, sizeof(ProcessedVertex), kZeroFill));
        m_slots[i].records = static_cast<SetupRecord*>(FixedNewArray(kBatchSize, sizeof(SetupRecord), kZeroFill));
    }
}

SoftRenderer::~SoftRenderer()
{
    for (Slot& slot : m_slots) {
        FixedFree(slot.triangles);
        FixedFree(slot.records);
    }
    FixedFree(m_caches);
}

// ---- a draw

bool SoftRenderer::IsViewportInside() const
{
    const auto holds = [this](const SoftSurface* surface) {
        return !surface
            || (m_viewport.x + m_viewport.width <= float(surface->Internal().width)
                && m_viewport.y + m_viewport.height <= float(surface->Internal().height));
    };
    return m_viewport.x >= 0 && m_viewport.y >= 0 && m_viewport.width > 0 && m_viewport.height > 0
        && m_viewport.height <= kMaxTargetRows && std::ranges::all_of(state.targets, holds)
        && holds(state.depthStencil);
}

void SoftRenderer::UpdateViewport()
{
    const float halfWidth = m_viewport.width / 2;
    const float halfHeight = m_viewport.height / 2;
    const float centreX = m_viewport.x + halfWidth;
    const float centreY = m_viewport.y + halfHeight;
    state.scaleX = 16 * halfWidth;
    state.scaleY = -16 * halfHeight;
    state.depthScale = m_viewport.maxZ - m_viewport.minZ;
    state.depthOffset = m_viewport.minZ;
    const float centre[] = { centreX, centreY, 0, 0 };
    const float scale[] = { halfWidth, -halfHeight, 1, 1 };
    std::copy_n(centre, 4, state.centre);
    std::copy_n(scale, 4, state.pixelScale);
    SetupProcessor::SetViewport(state.scaleX, state.scaleY, int(16 * centreX), int(16 * centreY));
}

bool SoftRenderer::BeginDraw(DrawType type)
{
    const bool wasPoint = state.IsPointDraw(true);
    state.drawType = type;
    if (state.IsPointDraw(true) != wasPoint) {
        InvalidateVertexRoutine();
        InvalidatePixelRoutine();
    }
    const uint32_t outputs = state.vertexOutputs;
    if (!UpdateVertexRoutine())
        return false;
    if (state.vertexOutputs != outputs)
        InvalidatePixelRoutine();
    for (int i = 0; i < state.clusters; i++)
        std::ranges::fill(m_caches[i].tags, VertexCache::kEmpty);
    if (!state.targets[0])
        return true; // vertices are only written out
    if (!IsViewportInside())
        return false;
    UpdateViewport();
    return UpdatePixelRoutine() && UpdateSetupRoutine();
}

void SoftRenderer::Draw(const void* indexes, DrawType type, int primitives, uint32_t vertexCount)
{
    if (primitives <= 0 || !vertexCount || !BeginDraw(type))
        return;
    m_indexes = indexes;
    m_primitives = primitives;
    m_lastVertex = vertexCount - 1;
    m_batchSize = kBatchSize / TrianglesOfPrimitive();
    m_batchCount = (primitives + m_batchSize - 1) / m_batchSize;
    m_nextBatch = 0;

    Slot& first = m_slots[0];
    if (m_batchCount == 1 || !state.targets[0] || !m_pool) {
        // Without other threads there is nothing to agree on.
        for (int i = 0; i < m_batchCount && !IsStopped(); i++) {
            first.number = i;
            SetupSlot(first, m_caches);
            if (m_pool && !first.isSmall)
                break;
            for (int cluster = 0; cluster < state.clusters; cluster++)
                DrawCluster(first, cluster);
            m_nextBatch = i + 1;
        }
        if (m_nextBatch == m_batchCount || IsStopped() || !state.targets[0]) {
            UnlockTargets();
            return;
        }
        first.stage = Slot::kReady;
        first.clustersLeft = state.clusters;
        m_nextBatch = 1;
    }

    std::ranges::fill(m_nextOfCluster, 0);
    WorkerThreadSlot* workers[kMaxClusters];
    Worker records[kMaxClusters];
    const int count = state.clusters > 1 ? m_pool->Run(state.clusters - 1, workers) : 0;
    for (int i = 0; i < count; i++) {
        records[i] = { this, m_caches + i + 1 };
        workers[i]->Post(kJobRender3D, &records[i]);
    }
    RunTasks(m_caches);
    for (int i = 0; i < count; i++)
        workers[i]->WaitIdle();
    UnlockTargets();
}

// ---- the stages of a batch

template <class Index> static uint32_t IndexAt(const void* indexes, int position)
{
    return static_cast<const Index*>(indexes)[position];
}

static uint32_t Position(const void*, int position)
{
    return uint32_t(position);
}

int SoftRenderer::TrianglesOfPrimitive() const
{
    if (!state.targets[0])
        return 1; // vertices are only written out
    return !state.IsTriangleDraw() ? 2 : state.fillMode == FillMode::kPoint ? 6 : 1;
}

int SoftRenderer::ProcessVertices(const Slot& slot, int count, VertexCache* cache)
{
    const auto vertexAt = int(state.drawType) < 6 ? Position
        : int(state.drawType) < 12                ? IndexAt<uint16_t>
                                                  : IndexAt<uint32_t>;
    const auto primitive = DrawType(int(state.drawType) % 6);
    const VertexRoutine routine = CurrentVertexRoutine();
    const bool isThin = TrianglesOfPrimitive() > 1;
    ProcessedVertex ends[3] {};
    ProcessedVertex* output = slot.triangles;
    for (int i = 0; i < count; i++) {
        const int j = slot.number * m_batchSize + i;
        int corners[3];
        int cornerCount = 3;
        switch (primitive) {
        case DrawType::kPoints:
            corners[0] = j;
            cornerCount = 1;
            break;
        case DrawType::kLines:
            corners[0] = 2 * j;
            corners[1] = 2 * j + 1;
            cornerCount = 2;
            break;
        case DrawType::kLineStrip:
            corners[0] = j;
            corners[1] = j + 1;
            cornerCount = 2;
            break;
        case DrawType::kTriangleStrip:
            // Every other triangle is turned, so that all show the same face.
            corners[0] = j;
            corners[1] = j + 1 + (j & 1);
            corners[2] = j + 1 + (~j & 1);
            break;
        case DrawType::kTriangleFan:
            corners[0] = j + 1;
            corners[1] = j + 2;
            corners[2] = 0;
            break;
        default:
            for (int k = 0; k < 3; k++)
                corners[k] = 3 * j + k;
        }
        ProcessedVertex* const vertices = isThin ? ends : output;
        for (int k = 0; k < cornerCount; k++)
            routine(&state, vertices + k, std::min(vertexAt(m_indexes, corners[k]), m_lastVertex), cache);
        if (!isThin) {
            output += 3;
        } else if (cornerCount == 2) {
            output = WidenLine(state, { ends[0], ends[1] }, output);
        } else {
            for (int k = 0; k < cornerCount; k++)
                output = WidenPoint(state, ends[k], output);
        }
    }
    return int(output - slot.triangles) / 3;
}

void SoftRenderer::SetupSlot(Slot& slot, VertexCache* cache)
{
    const int count = ProcessVertices(slot, std::min(m_primitives - slot.number * m_batchSize, m_batchSize), cache);
    int area = 0;
    slot.visible = state.targets[0] ? SetupBatch(slot.triangles, count, slot.records, area) : 0;
    slot.isSmall = area <= kSmallArea;
}

void SoftRenderer::DrawCluster(const Slot& slot, int cluster)
{
    if (slot.visible)
        CurrentPixelRoutine()(&state, slot.records, slot.visible, cluster);
}

// ---- who does what

void SoftRenderer::RunWorker(void* worker)
{
    const auto& self = *static_cast<Worker*>(worker);
    self.renderer->RunTasks(self.cache);
}

void SoftRenderer::RunTasks(VertexCache* cache)
{
    for (;;) {
        Task task;
        uint32_t progress;
        {
            SpinLockGuard guard(m_lock);
            if (IsFinished())
                return;
            progress = m_progress;
            FindTask(task);
        }
        if (!task.slot) {
            m_progress.wait(progress);
            continue;
        }
        if (task.isSetup) {
            SetupSlot(*task.slot, cache);
        } else if (task.cluster != kAllClusters) {
            DrawCluster(*task.slot, task.cluster);
        } else {
            for (int cluster = 0; cluster < state.clusters; cluster++)
                DrawCluster(*task.slot, cluster);
        }
        FinishTask(task);
    }
}

bool SoftRenderer::IsFinished() const
{
    return std::all_of(
        m_nextOfCluster, m_nextOfCluster + state.clusters, [this](int next) { return next == m_batchCount; });
}

// Pixels first, so that finished batches leave their room to new ones.
bool SoftRenderer::FindTask(Task& task)
{
    if (IsStopped())
        m_batchCount = m_nextBatch;
    for (int cluster = 0; cluster < state.clusters; cluster++) {
        if (m_isBusy[cluster])
            continue;
        for (int i = 0; i < m_slotCount; i++) {
            Slot& slot = m_slots[i];
            if (slot.stage != Slot::kReady || slot.number != m_nextOfCluster[cluster])
                continue;
            if (slot.isSmall) {
                const bool areAllFree
                    = std::all_of(m_isBusy, m_isBusy + state.clusters, [](bool busy) { return !busy; })
                    && std::all_of(m_nextOfCluster, m_nextOfCluster + state.clusters,
                        [&](int next) { return next == slot.number; });
                if (!areAllFree)
                    break;
                std::fill_n(m_isBusy, state.clusters, true);
                task = { &slot, kAllClusters, false };
                return true;
            }
            m_isBusy[cluster] = true;
            task = { &slot, cluster, false };
            return true;
        }
    }
    if (m_nextBatch == m_batchCount)
        return false;
    for (int i = 0; i < m_slotCount; i++) {
        Slot& slot = m_slots[i];
        if (slot.stage != Slot::kFree)
            continue;
        slot.stage = Slot::kSetup;
        slot.number = m_nextBatch++;
        task = { &slot, 0, true };
        return true;
    }
    return false;
}

void SoftRenderer::FinishTask(const Task& task)
{
    {
        SpinLockGuard guard(m_lock);
        Slot& slot = *task.slot;
        if (task.isSetup) {
            slot.stage = Slot::kReady;
            slot.clustersLeft = state.clusters;
        } else {
            for (int cluster = 0; cluster < state.clusters; cluster++) {
                if (task.cluster != kAllClusters && task.cluster != cluster)
                    continue;
                m_isBusy[cluster] = false;
                m_nextOfCluster[cluster]++;
                slot.clustersLeft--;
            }
            if (!slot.clustersLeft)
                slot.stage = Slot::kFree;
        }
        m_progress++;
    }
    m_progress.notify_all();
}
