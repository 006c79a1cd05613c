#pragma once

#include "vm/ClassClosure.h"

// Holds the object that chooses which added properties are written with an object.
class ObjectEncodingClass final : public ClassClosure {
public:
    explicit ObjectEncodingClass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override
    {
        collector->TraceObject(m_writer);
        return ClassClosure::gcTrace(collector, cursor);
    }

    VMObject* get_dynamicPropertyWriter() { return m_writer; } // null: all are written
    void set_dynamicPropertyWriter(VMObject* writer) { m_writer = writer; }

private:
    CountedRef<VMObject> m_writer;
};
