#pragma once

#include <utility>

// Owns one object and deletes it.
template <class T> class OwnedPtr {
public:
    OwnedPtr() = default;
    explicit OwnedPtr(T* object)
        : m_object(object)
    {
    }
    OwnedPtr(OwnedPtr&& other) noexcept
        : m_object(other.Release())
    {
    }
    ~OwnedPtr() { Reset(); }

    OwnedPtr& operator=(OwnedPtr&& other) noexcept
    {
        Reset(other.Release());
        return *this;
    }

    // The pointer changes first, so the old object's destructor finds it changed.
    void Reset(T* object = nullptr)
    {
        T* old = std::exchange(m_object, object);
        if (old != object)
            delete old;
    }
    T* Release() { return std::exchange(m_object, nullptr); }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    T* m_object = nullptr;
};
