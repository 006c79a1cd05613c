#include "player/StageOutput.h"

#include "display/StageHostHooks.h"
#include "memory/Locks.h"
#include "player/CorePlayer.h"
#include "player/PlayerView.h"
#include "raster/BitmapSurface.h"
#include "runtime/PlayerTrace.h"

// ---- The list of resources

OwnedListNode::OwnedListNode(OwnedList* list)
{
    if (list)
        list->Add(this);
}

OwnedListNode::~OwnedListNode()
{
    Detach();
}

void OwnedListNode::Detach()
{
    if (m_owner)
        m_owner->Remove(this);
}

OwnedList::~OwnedList()
{
    Clear();
}

void OwnedList::Add(OwnedListNode* node)
{
    if (!node) {
        TraceAssert();
        return;
    }
    if (node->m_owner == this)
        return;
    if (node->m_owner) {
        TraceAssert();
        node->Detach();
    }
    node->m_prev = m_last;
    node->m_next = nullptr;
    node->m_owner = this;
    (m_last ? m_last->m_next : m_first) = node;
    m_last = node;
}

void OwnedList::Remove(OwnedListNode* node)
{
    if (!node || node->m_owner != this)
        return;
    (node->m_prev ? node->m_prev->m_next : m_first) = node->m_next;
    (node->m_next ? node->m_next->m_prev : m_last) = node->m_prev;
    node->m_prev = node->m_next = nullptr;
    node->m_owner = nullptr;
}

void OwnedList::Clear()
{
    while (m_first)
        Remove(m_first);
}

void OwnedList::ReleaseAll()
{
    for (OwnedListNode* node = m_first; node;) {
        OwnedListNode* next = node->m_next;
        node->Release();
        node = next;
    }
}

bool OwnedList::CheckAll()
{
    for (OwnedListNode* node = m_first; node; node = node->m_next) {
        if (!node->Check())
            return false;
    }
    return true;
}

int OwnedList::SumSizes() const
{
    int sum = 0;
    for (const OwnedListNode* node = m_first; node; node = node->m_next)
        sum += node->GetSize();
    return sum;
}

// ---- Outputs

StageOutput::StageOutput(CorePlayer* player, StageHostHooks* host)
    : m_player(player)
    , m_host(host)
    , m_lock(new CriticalSectionLock)
{
}

StageOutput::~StageOutput()
{
    delete m_lock;
}

bool StageOutput::FitsSurface(int width, int height)
{
    const BitmapSurface* surface = GetStageSurface();
    return surface && surface->GetWidth() == width && surface->GetHeight() == height;
}

bool StageOutput::NeedsResize(int viewWidth, int viewHeight, int, int)
{
    return m_needsResize || !FitsSurface(viewWidth, viewHeight);
}

void StageOutput::GetBackBufferSize(int& width, int& height)
{
    const BitmapSurface* surface = GetStageSurface();
    width = surface ? surface->GetWidth() : 0;
    height = surface ? surface->GetHeight() : 0;
}

int StageOutput::ComputePresentRects(IntRect& source, IntRect& destination, IntRect bars[2], IntPoint* screenSize)
{
    int width = 0;
    int height = 0;
    const bool fullScreen = m_host->IsFullScreen();
    if (fullScreen)
        m_host->GetStageScreenSize(width, height);
    else
        GetBackBufferSize(width, height);
    if (screenSize)
        *screenSize = { width, height };
    source = destination = { 0, width, 0, height };

    const IntRect& stage = m_player->wishes.fullScreenRect;
    const int stageWidth = stage.Width();
    const int stageHeight = stage.Height();
    if (!fullScreen || stage.IsEmpty() || stageWidth <= 0 || stageHeight <= 0)
        return 0;
    source = { 0, stageWidth, 0, stageHeight };

    const float sx = float(width) / float(stageWidth);
    const float sy = float(height) / float(stageHeight);
    IntRect before, after;
    if (sy > sx) {
        const int shownHeight = RoundToInt(float(stageHeight) * sx);
        const int top = (height - shownHeight) / 2;
        destination = { 0, width, top, top + shownHeight };
        before = { 0, width, 0, top };
        after = { 0, width, destination.ymax, height };
    } else {
        const int shownWidth = RoundToInt(float(stageWidth) * sy);
        const int left = (width - shownWidth) / 2;
        destination = { left, left + shownWidth, 0, height };
        before = { 0, left, 0, height };
        after = { destination.xmax, width, 0, height };
    }
    int count = 0;
    for (const IntRect& bar : { before, after }) {
        if (bars && bar.xmax > bar.xmin && bar.ymax > bar.ymin)
            bars[count++] = bar;
    }
    return count;
}
