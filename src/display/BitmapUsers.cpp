// BitmapData and display objects: who shows one, and what is drawn into it.

#include "display/SObject.h"
#include "display/node/SubtreeWalk.h"
#include "host/runtime/PlayerTrace.h"
#include "memory/Address.h"
#include "memory/Collector.h"
#include "raster/BitmapDataLink.h"
#include "raster/PlayerBitmapData.h"

#include <utility>

// Forgets display objects that die before what they show the bitmap with.
struct PlayerBitmapData::UserWatch : FixedObject, CollectorCallback {
    UserWatch(Collector* collector, PlayerBitmapData& bitmap)
        : CollectorCallback(collector)
        , bitmap(bitmap)
    {
    }
    void presweep() override { bitmap.DropDeadUsers(); }

    PlayerBitmapData& bitmap;
};

// ---- Users

void PlayerBitmapData::AddUser(SObject* user)
{
    m_references++;
    if (!user)
        return;
    uint32_t times = 0;
    if (!m_users.get(user, &times))
        m_userCount++;
    m_users.put(user, times + 1);
    if (!m_userWatch)
        m_userWatch = new UserWatch(m_collector, *this);
}

void PlayerBitmapData::Release(SObject* user)
{
    uint32_t times = 0;
    if (user && m_users.get(user, &times)) {
        if (times > 1)
            m_users.put(user, times - 1);
        else
            ForgetUser(user);
    }
    if (m_references <= 0)
        PlayerTrace("Assert\n");
    if (--m_references == 0)
        delete this;
}

void PlayerBitmapData::ForgetUser(SObject* user)
{
    m_users.remove(user);
    if (--m_userCount == 0)
        delete std::exchange(m_userWatch, nullptr);
}

template <class Visit> void PlayerBitmapData::ForEachUser(Visit visit)
{
    for (uint32_t i = 0; i < m_users.capacity; i++) {
        constexpr uint32_t kDeleted = 1;
        if (m_users.table[i].key > kDeleted)
            visit(FromWord<SObject>(m_users.table[i].key));
    }
}

void PlayerBitmapData::DropDeadUsers()
{
    ForEachUser([this](SObject* user) {
        if (!m_collector->IsMarked(user))
            ForgetUser(user);
    });
}

// Where the content itself changed, what was built to show it names the old pixels.
void PlayerBitmapData::NotifyUsers(const IntRect& rect, bool contentChanged)
{
    ForEachUser([&](SObject* user) {
        if (user->kind == kKindNone) // it has been taken apart
            return;
        BitmapDataLink* link = user->kind == kKindScriptBitmap ? user->character->bitmapLink : nullptr;
        if (contentChanged)
            user->FreeCachedEdges();
        if (link && link->bitmap == this && !contentChanged) {
            link->AddChangedRect(rect);
            user->SetDirty(SObject::kPixelsChanged);
        } else {
            user->SetDirty(SObject::kChanged);
        }
    });
}

void PlayerBitmapData::DropUsers()
{
    delete std::exchange(m_userWatch, nullptr);
    m_users.destroy();
}

// ---- Drawing

void PlayerBitmapData::PrepareForText(SObject& source)
{
    const auto isText = [](const SObject* node) {
        return node->kind == kKindStaticText || node->kind == kKindEditText || node->kind == kKindTextLine;
    };
    SObject* node = &source;
    while (node && !isText(node))
        node = NextInSubtree(node, &source);
    if (node)
        LeaveHeap();
}

bool PlayerBitmapData::DrawDisplayObject(
    SecurityContext* caller, SObject* source, const DrawTransform& transform, const IntRect& clip, DrawError& error)
{
    const int nodes = source->CheckDrawPermission(caller, error);
    if (nodes < 0)
        return false;
    if (!HasSurface())
        return true;
    PrepareForText(*source);
    const IntRect changed = source->DrawIntoSurface(m_surface, transform, clip, nodes);
    if (!changed.IsEmpty())
        InvalidateRect(changed);
    return true;
}
