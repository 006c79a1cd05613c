#pragma once

#include <cstdint>

// On AMD processors of family 15, whose cores tell different times: while it lives, the thread runs
// only on those of the mask. Others are left alone.
class AffinityGuard {
public:
    explicit AffinityGuard(uintptr_t mask);
    ~AffinityGuard();
    AffinityGuard(const AffinityGuard&) = delete;
    AffinityGuard& operator=(const AffinityGuard&) = delete;

private:
    uintptr_t m_before = 0; // nothing to bring back
};
