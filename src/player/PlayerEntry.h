#pragma once

class CorePlayer;

// By which the one object of a class that serves a player is found. It is a member of that object, on the main thread.
template <class Object> class PlayerEntry {
public:
    PlayerEntry(const CorePlayer& player, Object* object)
        : m_player(player)
        , m_object(object)
        , m_next(s_first)
    {
        s_first = this;
    }
    ~PlayerEntry() { Remove(); }
    PlayerEntry(const PlayerEntry&) = delete;
    PlayerEntry& operator=(const PlayerEntry&) = delete;

    static Object* Find(const CorePlayer& player) // null: none
    {
        for (const PlayerEntry* entry = s_first; entry; entry = entry->m_next) {
            if (&entry->m_player == &player)
                return entry->m_object;
        }
        return nullptr;
    }
    void Remove() // nobody finds the object any more
    {
        for (PlayerEntry** link = &s_first; *link; link = &(*link)->m_next) {
            if (*link == this) {
                *link = m_next;
                return;
            }
        }
    }

private:
    static inline PlayerEntry* s_first = nullptr;

    const CorePlayer& m_player;
    Object* const m_object;
    PlayerEntry* m_next;
};
