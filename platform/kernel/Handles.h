#pragma once

#include "winbase.h"

#include <atomic>
#include <utility>

// The table behind every HANDLE: files, threads, events, searches, keys.
//
// A handle is a number below 2^31 that holds an index and a generation, so a
// closed or made-up one is found out. Other parts of the platform derive their
// objects from HandleObject too, with a kind of their own.

enum class ObjectKind {
    Event,
    Semaphore,
    Mutex,
    Thread,
    Process,
    File,
    Mapping,
    Search,
    RegistryKey,
    PowerRequest,
    TypeLibrary,
    Desktop, // whatever the desktop part keeps behind handles
    Net,
};

class HandleObject {
public:
    explicit HandleObject(ObjectKind kind)
        : m_kind(kind)
    {
    }
    HandleObject(const HandleObject&) = delete;
    HandleObject& operator=(const HandleObject&) = delete;
    virtual ~HandleObject() = default;

    ObjectKind Kind() const { return m_kind; }

    void AddRef() { m_references.fetch_add(1, std::memory_order_relaxed); }
    // For code that knows the object without holding it: false when it is on its way out.
    bool TryAddRef()
    {
        int references = m_references.load(std::memory_order_relaxed);
        while (references > 0 && !m_references.compare_exchange_weak(references, references + 1)) { }
        return references > 0;
    }
    void Release()
    {
        if (m_references.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

private:
    const ObjectKind m_kind;
    std::atomic<int> m_references { 1 };
};

// Holds a reference.
template <class T> class ObjectRef {
public:
    ObjectRef() = default;
    explicit ObjectRef(T* object) // takes the caller's reference over
        : m_object(object)
    {
    }
    ObjectRef(const ObjectRef& other)
        : m_object(other.m_object)
    {
        if (m_object)
            m_object->AddRef();
    }
    ObjectRef(ObjectRef&& other) noexcept
        : m_object(std::exchange(other.m_object, nullptr))
    {
    }
    ObjectRef& operator=(ObjectRef other) noexcept
    {
        std::swap(m_object, other.m_object);
        return *this;
    }
    ~ObjectRef()
    {
        if (m_object)
            m_object->Release();
    }

    T* Get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object != nullptr; }

private:
    T* m_object = nullptr;
};

// Makes a handle for a new object and takes its reference over. When the table
// is full the object is released, and the answer is null.
HANDLE AddHandle(HandleObject* object);

// The object behind a handle; null, with ERROR_INVALID_HANDLE, for a bad one.
ObjectRef<HandleObject> FindObject(HANDLE handle);

// The same for one kind of object. T names its kind: T::kKind.
template <class T> ObjectRef<T> FindObject(HANDLE handle)
{
    ObjectRef<HandleObject> object = FindObject(handle);
    if (!object)
        return {};
    if (object->Kind() != T::kKind) {
        SetLastError(ERROR_INVALID_HANDLE);
        return {};
    }
    object->AddRef();
    return ObjectRef<T>(static_cast<T*>(object.Get()));
}

// Frees a handle that CloseHandle() does not accept. False, with
// ERROR_INVALID_HANDLE, for a bad one and one of another kind.
bool RemoveHandle(HANDLE handle, ObjectKind kind);
