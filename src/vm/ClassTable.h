#pragma once

#include "vm/ClassClosure.h"
#include "vm/Lists.h"

class AbcPool;
class ScriptEnvironment;

// The class objects of an embedded block under one toplevel, by class id: see the
// generated enumerations. Each is made when first asked for.
class ClassTable final : public CollectedObject {
public:
    static ClassTable* create(AbcPool* pool, Toplevel* toplevel);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    ClassClosure* getClass(uint32_t id);
    ClassClosure* getClass(const char* name); // without its package; for classes that have no CoreClass
    // Answers what the table then holds.
    ClassClosure* setClassIfEmpty(uint32_t id, ClassClosure* cls);

private:
    ClassTable(AbcPool* pool, Toplevel* toplevel);

    TracedRef<AbcPool> m_pool;
    TracedRef<Toplevel> m_toplevel;
    RCList<ClassClosure> m_classes;
};
