#pragma once

#include "memory/Instead.h"
#include "memory/PointerHashMap.h"
#include "memory/TracedPointer.h"

class CorePlayer;
class SObject;

// The hit areas of older clips may be what a getter answers. No script may run during a search through the nodes,
// since it could take them away. So a search notes which getters have to be asked, and begins anew with their
// answers:
//
//   HitAreaAnswers answers(player);
//   do
//       search();
//   while (answers.Ask());
class HitAreaAnswers {
public:
    explicit HitAreaAnswers(CorePlayer& player);
    ~HitAreaAnswers();

    static SObject* AreaOf(SObject& clip); // null: it has none, or hasn't been asked yet
    bool Ask();                            // runs scripts; false: nobody was left

private:
    SObject* Find(SObject& clip);

    static inline HitAreaAnswers* s_current = nullptr;

    CorePlayer& m_player;
    TracedList<SObject> m_clips;
    TracedList<SObject> m_areas;  // of those that were asked; the clip itself when it has none
    PointerHashMap m_places = {}; // in the lists
    int m_rounds = 0;
    const Instead<HitAreaAnswers*> m_isCurrent;
};
