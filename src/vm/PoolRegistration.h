#pragma once

#include "memory/Collector.h"

class AbcPool;

// One for each block of code that lives: how the core finds them without keeping them.
class PoolRegistration final : public CollectorRoot {
public:
    PoolRegistration(Collector* collector, WeakHandle* pool);

    AbcPool* pool() const; // null once it was collected

    PoolRegistration* next = nullptr;

private:
    WeakHandle* m_pool;
};
