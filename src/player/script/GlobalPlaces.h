#pragma once

#include "memory/ChainHashTable.h"
#include "memory/Instead.h"
#include "memory/TracedPointer.h"
#include "slvm1/ScriptValue.h"

#include <optional>

class CorePlayer;
class ScriptObject;
class SecurityDomain;
class ScriptProperty;

// Where an object is found by names alone, beginning at _global: as site.keys, or com.site.Clock.instance.
//
// What a page puts there is for all pages of its site. Frameworks make their key managers and clocks once, behind
// "if (!_global.site)". Such an object goes on working without its page, until something else stands in its place.
class GlobalPlace : public CollectedObject {
public:
    GlobalPlace(GlobalPlace* holder, ScriptObject* object, const ScriptValue& name);

    ScriptObject* Object() const { return m_object; }
    SecurityDomain* Site() const;
    bool IsHeld() const; // the object still stands there

private:
    TracedPointer<GlobalPlace> m_holder; // null: the object is _global itself
    CountedPointer<ScriptObject> m_object;
    ScriptValue m_name;
};

// Finds such places, as long as no script runs. Lies on the stack. Those that are made while another one lives use what
// that has found: thousands of movies may end together, and each asks for all that it has.
class GlobalPlaces {
public:
    explicit GlobalPlaces(CorePlayer& player);

    // Null when the object has none. Lists aren't looked through: to listen to something global makes nobody global.
    GlobalPlace* Find(ScriptObject* object);

private:
    struct Step;

    void Search(ScriptObject* global);
    GlobalPlace* MakePlace(const Step& step);

    static inline GlobalPlaces* s_first = nullptr;

    CorePlayer& m_player;
    GlobalPlaces& m_shared; // itself, or the one that was there before
    const Instead<GlobalPlaces*> m_isFirst;
    ScriptObject* m_global = nullptr;      // whose objects are known
    std::optional<ChainHashTable> m_steps; // by their objects
    int m_found = 0;
};
