// What shows a PlayerBitmapData.

#include "raster/PlayerBitmapData.h"

#include "memory/Address.h"
#include "raster/BitmapUserHooks.h"
#include "runtime/PlayerTrace.h"

#include <utility>

// Forgets users that die before what they show the bitmap with.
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

void PlayerBitmapData::AddUser(BitmapUserHooks* user)
{
    m_references++;
    if (!user)
        return;
    if (!m_userWatch) // before there is one: memory may run out
        m_userWatch = new UserWatch(m_collector, *this);
    uint32_t times = 0;
    if (!m_users.get(user, &times))
        m_userCount++;
    m_users.put(user, times + 1);
}

void PlayerBitmapData::Release(BitmapUserHooks* user)
{
    uint32_t times = 0;
    if (user && m_users.get(user, &times)) {
        if (times > 1)
            m_users.put(user, times - 1);
        else
            ForgetUser(user);
    }
    if (m_references <= 0)
        TraceAssert();
    if (--m_references == 0)
        delete this;
}

bool PlayerBitmapData::IsShownBy(const BitmapUserHooks* user) const
{
    uint32_t times;
    return m_users.get(user, &times);
}

void PlayerBitmapData::ForgetUser(BitmapUserHooks* user)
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
            visit(FromWord<BitmapUserHooks>(m_users.table[i].key));
    }
}

void PlayerBitmapData::DropDeadUsers()
{
    ForEachUser([this](BitmapUserHooks* user) {
        if (!m_collector->IsMarked(user))
            ForgetUser(user);
    });
}

void PlayerBitmapData::NotifyUsers(const IntRect& rect, bool isReplaced)
{
    ForEachUser([&](BitmapUserHooks* user) { user->OnPixelsChanged(*this, rect, isReplaced); });
}

void PlayerBitmapData::DropUsers()
{
    delete std::exchange(m_userWatch, nullptr);
    m_users.destroy();
}
