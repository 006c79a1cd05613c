#pragma once

#include "vm/Ref.h"

class Traits;

// One catch clause of a method. Offsets count from the start of its code.
struct ExceptionHandlerRecord {
    Traits* type;  // null: catches everything
    Traits* scope; // of the scope object with the caught value
    uint32_t target;
    uint32_t from; // what it protects: from ≤ offset < to
    uint32_t to;
    bool isReached; // the verifier saw a way into it; others are never entered
};

class ExceptionTable final : public CollectedObject {
public:
    static ExceptionTable* create(Collector* collector, uint32_t count); // zeroed records, filled by the caller
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    uint32_t count() const { return m_count; }
    ExceptionHandlerRecord& at(uint32_t index) { return m_records[index]; }

private:
    explicit ExceptionTable(uint32_t count)
        : m_count(count)
    {
    }

    uint32_t m_count;
    ExceptionHandlerRecord m_records[];
};
