#pragma once

#include "memory/FixedSizeHeap.h"

#include <cmath>
#include <cstdint>
#include <utility>

// Towards zero; what no int32 can hold becomes the nearest one, and NaN 0.
inline int32_t AaToInt(float value)
{
    constexpr float kLimit = 2147483648.0f;
    if (!(value > -kLimit)) // NaN too
        return value <= -kLimit ? INT32_MIN : 0;
    return value < kLimit ? int32_t(value) : INT32_MAX;
}

inline int32_t AaFloor(float value)
{
    return AaToInt(std::floor(value));
}

// Memory of one call; null when there is none.
template <typename T> class AaWork {
public:
    explicit AaWork(size_t count)
        : m_data(count <= kMost / sizeof(T) ? static_cast<T*>(FixedNewArray(count, sizeof(T), kMayFail)) : nullptr)
    {
    }
    ~AaWork() { FixedFree(m_data); }
    AaWork(const AaWork&) = delete;
    AaWork& operator=(const AaWork&) = delete;

    explicit operator bool() const { return m_data != nullptr; }
    T* Data() const { return m_data; }
    T& operator[](size_t i) const { return m_data[i]; }
    T* Take() { return std::exchange(m_data, nullptr); }

private:
    static constexpr size_t kMost = 0x7fffffff;

    T* m_data;
};
