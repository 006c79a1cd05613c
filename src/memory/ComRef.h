#pragma once

// Owns one count of a COM object.
template <class Interface> class ComRef {
public:
    ComRef() = default;
    ~ComRef() { Reset(); }
    ComRef(const ComRef&) = delete;
    ComRef& operator=(const ComRef&) = delete;

    void Reset(Interface* object = nullptr) // takes over the caller's count
    {
        Interface* const old = m_object;
        m_object = object;
        if (old)
            old->Release();
    }
    void Share(Interface* object)
    {
        if (object)
            object->AddRef();
        Reset(object);
    }
    Interface** Receive() // for calls that hand an object out
    {
        Reset();
        return &m_object;
    }

    Interface* Detach() // the count goes to the caller
    {
        Interface* const object = m_object;
        m_object = nullptr;
        return object;
    }

    Interface* Get() const { return m_object; }
    Interface* operator->() const { return m_object; }
    explicit operator bool() const { return m_object; }

private:
    Interface* m_object = nullptr;
};
