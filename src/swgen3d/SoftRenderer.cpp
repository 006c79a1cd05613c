/*
 * Turns draw calls into batches of triangles and runs the pixel routine over them, on the calling
 * thread or with a pool. Draw lets BeginDraw bring the routines up to date, then takes one of
 * three ways: vertices only if there is no first target, DrawLater for what fits into one batch,
 * or steps over groups of batches. The last two share m_batches, so a large draw calls Finish
 * before it fills them. RunTask alternates between set-up and drawing, and EndDraws empties the
 * batches and unlocks the targets.
 */
#include "swgen3d/SoftRenderer.h"

#include "swgen3d/CpuFeatures.h"
#include "swgen3d/SoftSurface.h"
#include "swgen3d/ThinPrimitives.h"

#include <algorithm>
#include <bit>

static int CountThreads()
{
    // Counted once, at the first call, and rounded up to a power of two: 6 processors give 8
    // threads.
    static const int threads = [] {
        CpuFeatures::Detect();
        return int(std::bit_ceil(unsigned(CpuFeatures::ProcessProcessors())));
    }();
    return threads;
}

SoftRenderer::SoftRenderer(WorkerPool* pool)
    : VertexProcessor(state)
    , PixelProcessor(state)
    , SetupProcessor(state)
    , m_pool(pool)
    , m_threads(pool ? CountThreads() : 1)
{
    state.clusters = pool ? m_threads * kClustersOfThread : 1;
    state.perspective = Perspective::kExact;
    const auto threads = size_t(m_threads);
    // Each thread has its own cache and its own run of corners, so that batches can be set up side
    // by side without locks. A run has room for the corners of one full batch.
    m_caches = static_cast<VertexCache*>(FixedNewArray(threads, sizeof(VertexCache), kZeroFill));
    m_corners = static_cast<ProcessedVertex*>(
        FixedNewArray(threads * TriangleBatch::kMaxTriangles * 3, sizeof(ProcessedVertex), kZeroFill));
}

SoftRenderer::~SoftRenderer()
{
    FixedFree(m_caches);
    FixedFree(m_corners);
}

// ---- a draw

bool SoftRenderer::IsViewportInside() const
{
    const auto holds = [this](const SoftSurface* surface) {
        return !surface
            || (m_viewport.x + m_viewport.width <= float(surface->Internal().width)
                && m_viewport.y + m_viewport.height <= float(surface->Internal().height));
    };
    // The viewport starts as zeros and fails here, so with a target nothing is drawn before
    // SetViewport was called.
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
    // Positions count in sixteenths of a pixel, and y is turned, as it grows upwards in clip space
    // but downwards in the target. For 1280 x 720 at 0, 0 the scales are 10240 and -5760, and the
    // centre passed on below is 10240, 5760.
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
    // Both are read before anything changes, to be compared with the new values.
    const bool wasPoint = state.IsPointDraw(true);
    const uint32_t outputs = state.vertexOutputs;
    state.drawType = type;
    if (state.IsPointDraw(true) != wasPoint) {
        InvalidateVertexRoutine();
        InvalidatePixelRoutine();
    }
    if (!UpdateVertexRoutine())
        return false;
    // The pixel routine depends on what the vertex routine puts out, so this has to come before
    // UpdatePixelRoutine.
    if (state.vertexOutputs != outputs)
        InvalidatePixelRoutine();
    if (!state.targets[0])
        return true; // vertices are only written out
    if (!IsViewportInside())
        return false;
    UpdateViewport();
    return UpdatePixelRoutine() && UpdateSetupRoutine();
}

void SoftRenderer::Draw(const void* indexes, DrawType type, int primitives, uint32_t vertexCount)
{
    // Without vertices the subtraction for m_lastVertex would wrap round.
    if (primitives <= 0 || !vertexCount || !BeginDraw(type))
        return;
    m_indexes = indexes;
    m_primitives = primitives;
    m_lastVertex = vertexCount - 1;
    // In primitives, so that all triangles they become fit into a batch: for lines it is half of
    // kMaxTriangles.
    m_batchSize = TriangleBatch::kMaxTriangles / TrianglesOfPrimitive();
    if (!state.targets[0]) {
        ForgetVertices(0);
        for (int first = 0; first < primitives && !IsStopped(); first += m_batchSize)
            ProcessVertices(first, std::min(primitives - first, m_batchSize), 0);
        return;
    }
    if (primitives <= m_batchSize) {
        DrawLater(primitives);
        return;
    }
    // Waiting triangles were drawn earlier and must reach the targets first. This also leaves
    // m_waiting at zero, without which BatchesOf would not count the batches of this draw.
    Finish();
    for (int thread = 0; thread < m_threads; thread++)
        ForgetVertices(thread);
    // Later groups fill the batches of the first one again, so only these are reserved. 300
    // batches make 3 groups, of 128, 128 and 44, and so the steps 0 to 5.
    m_batchCount = (primitives + m_batchSize - 1) / m_batchSize;
    for (int i = 0; i < BatchesOf(0); i++)
        m_batches[i].Reserve();
    RunSteps(m_pool, m_threads, 0, 2 * ((m_batchCount + kGroupSize - 1) / kGroupSize));
    EndDraws();
}

// ---- small draws

void SoftRenderer::DrawLater(int primitives)
{
    const int triangles = primitives * TrianglesOfPrimitive();
    if (!m_waiting || m_batches[m_waiting - 1].Count() + triangles > TriangleBatch::kMaxTriangles) {
        if (m_waiting == kGroupSize)
            Finish();
        m_batches[m_waiting].Reserve();
        m_waiting++;
    }
    // The same index may mean another vertex than in the draw before. Set-up is done at once,
    // since the caller may drop its vertices after Draw; only the pixels wait.
    ForgetVertices(0);
    SetupPrimitives(0, primitives, 0, m_batches[m_waiting - 1]);
}

void SoftRenderer::Finish()
{
    // Fewer pixels are drawn before the other threads have woken up.
    constexpr int kSmallArea = 32768;

    if (!m_waiting)
        return;
    int64_t area = 0;
    for (int i = 0; i < m_waiting; i++)
        area += m_batches[i].Area();
    // DrawLater has done the set-up, so step 1 is left, which draws group 0.
    RunSteps(m_pool, area > kSmallArea ? m_threads : 1, 1, 2);
    EndDraws();
}

void SoftRenderer::EndDraws()
{
    // BatchesOf still needs m_waiting here, so it is set to zero after the loop.
    for (int i = 0; i < BatchesOf(0); i++) {
        m_batches[i].Clear();
        m_batches[i].Shrink();
    }
    m_waiting = 0;
    UnlockTargets();
}

// ---- the tasks of a step

void SoftRenderer::RunTask(int step, int task, int thread)
{
    if (step & 1) {
        DrawCluster(step / 2, task);
        return;
    }
    TriangleBatch& batch = m_batches[task];
    // Task 3 of group 1 is batch 131 of the draw. A batch is cleared even after a stop, so that it
    // keeps no triangles of the group before.
    const int64_t first = (int64_t(step / 2) * kGroupSize + task) * m_batchSize;
    batch.Clear();
    if (!IsStopped())
        SetupPrimitives(int(first), std::min(m_primitives - int(first), m_batchSize), thread, batch);
}

int SoftRenderer::BatchesOf(int group) const
{
    return m_waiting ? m_waiting : std::min(m_batchCount - group * kGroupSize, kGroupSize);
}

void SoftRenderer::DrawCluster(int group, int cluster)
{
    for (int i = 0; i < BatchesOf(group); i++) {
        const TriangleBatch& batch = m_batches[i];
        // Each cluster takes the batches in order, so that later triangles come after earlier ones
        // in its rows. A run must have at least one triangle, or the loop would not move on.
        for (int first = 0; first < batch.Count() && !IsStopped();) {
            const int count = batch.CountToLarge(first);
            CurrentPixelRoutine()(&state, batch.Record(first), count, cluster);
            first += count;
        }
    }
}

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
    // A line or point becomes two triangles. A triangle shown as points has three corners, with
    // two triangles for each.
    return !state.IsTriangleDraw() ? 2 : state.fillMode == FillMode::kPoint ? 6 : 1;
}

void SoftRenderer::ForgetVertices(int thread)
{
    std::ranges::fill(m_caches[thread].tags, VertexCache::kEmpty);
}

void SoftRenderer::SetupPrimitives(int first, int count, int thread, TriangleBatch& batch)
{
    const int triangles = ProcessVertices(first, count, thread);
    SetupTriangles(CornersOf(thread), triangles, batch);
}

int SoftRenderer::ProcessVertices(int first, int count, int thread)
{
    VertexCache* const cache = m_caches + thread;
    // Types come in runs of six: without indexes, with 16 bits, with 32 bits. Type 8 has 16-bit
    // indexes and is primitive 8 % 6 = 2.
    const auto vertexAt = int(state.drawType) < 6 ? Position
        : int(state.drawType) < 12                ? IndexAt<uint16_t>
                                                  : IndexAt<uint32_t>;
    const auto primitive = DrawType(int(state.drawType) % 6);
    const VertexRoutine routine = CurrentVertexRoutine();
    const bool isThin = TrianglesOfPrimitive() > 1;
    ProcessedVertex ends[3] {};
    ProcessedVertex* output = CornersOf(thread);
    for (int i = 0; i < count; i++) {
        // Counted from the start of the draw and not of the batch, as strips need the parity of j.
        const int j = first + i;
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
            // Triangle 0 gets 0, 1, 2 and triangle 1 gets 1, 3, 2.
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
        // Widening makes more corners than it reads, so thin primitives go through ends first.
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
    // Taken from how far output has moved, as the widening functions have a say in that.
    return int(output - CornersOf(thread)) / 3;
}
