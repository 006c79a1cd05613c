#pragma once

#include "memory/ChainHashTable.h"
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

// Finds such places, as long as no script runs. Lies on the stack.
class GlobalPlaces {
public:
    explicit GlobalPlaces(CorePlayer& player);

    // Null when the object has none. Lists aren't looked through: to listen to something global makes nobody global.
    GlobalPlace* Find(ScriptObject* object);

private:
    struct Step;

    void Search(ScriptObject* global);
    GlobalPlace* MakePlace(const Step& step);

    CorePlayer& m_player;
    ScriptObject* m_global = nullptr;      // whose objects are known
    std::optional<ChainHashTable> m_steps; // by their objects
    int m_found = 0;
};
