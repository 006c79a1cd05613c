#pragma once

#include "memory/FixedSizeHeap.h"

#include "display/CharacterDef.h"

// The definitions of one movie by their ids: chains in buckets, of which there are
// more as the movie defines more.
class CharacterTable {
public:
    CharacterTable() = default;
    ~CharacterTable() { FixedFree(m_buckets); } // the definitions are the movie's
    CharacterTable(const CharacterTable&) = delete;
    CharacterTable& operator=(const CharacterTable&) = delete;

    CharacterDef* Find(uint16_t id) const
    {
        CharacterDef* character = m_buckets ? m_buckets[id & m_mask] : nullptr;
        while (character && character->characterId != id)
            character = character->nextInBucket;
        return character;
    }
    void Add(CharacterDef* character); // whose id is not there yet
    bool Remove(const CharacterDef* character);

    template <class Use> void ForEach(Use use) const // which may delete the definition
    {
        for (int i = 0; m_buckets && i <= m_mask; i++) {
            for (CharacterDef* next = m_buckets[i]; next;) {
                CharacterDef* character = next;
                next = character->nextInBucket;
                use(character);
            }
        }
    }

private:
    void Grow();
    void Link(CharacterDef* character);

    CharacterDef** m_buckets = nullptr;
    int m_mask = 0;
    int m_count = 0;
};
