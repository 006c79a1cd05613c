#pragma once

#include "memory/FixedSizeHeap.h"

// A list of {player, item}: the videos, clips or listeners of several movies.
//
// A player is a movie that may be destroyed while it is listed, so each node
// keeps a counted weak handle: Player has `Handle* GetHandle()`, which adds a
// count, and Handle has `Player* Get()`, null once the movie is gone, and
// `void Release()`. The owner's lock guards the list; workers walk it.
template <class Player, class Handle, class Item> class PlayerKeyedList {
public:
    struct Node : FixedObject {
        Node* next;
        Handle* player;
        Item* item;
    };

    PlayerKeyedList() = default;
    ~PlayerKeyedList() { Clear(); }
    PlayerKeyedList(const PlayerKeyedList&) = delete;
    PlayerKeyedList& operator=(const PlayerKeyedList&) = delete;

    Node* First() const { return m_first; }
    static Player* GetNodePlayer(const Node* node) { return node->player->Get(); }

    // False when this player already has this item.
    bool Add(Player* player, Item* item)
    {
        Node** link = &m_first;
        for (; *link; link = &(*link)->next) {
            if ((*link)->item == item && GetNodePlayer(*link) == player)
                return false;
        }
        Node* node = new Node;
        node->next = nullptr;
        node->player = player->GetHandle();
        node->item = item;
        *link = node;
        return true;
    }

    // Null stands for any player, or for any item.
    void Remove(const Player* player, const Item* item = nullptr)
    {
        Node** link = &m_first;
        while (Node* node = *link) {
            const bool matches = (!player || GetNodePlayer(node) == player) && (!item || node->item == item);
            if (matches)
                RemoveAt(link);
            else
                link = &node->next;
        }
    }

    void Clear()
    {
        while (m_first)
            RemoveAt(&m_first);
    }

private:
    static void RemoveAt(Node** link)
    {
        Node* node = *link;
        *link = node->next;
        node->player->Release();
        delete node;
    }

    Node* m_first = nullptr;
};
