#pragma once

#include "platform/kernel/Handles.h"

// What the desktop keeps behind handles. Each class names its type: T::kType.

enum class DesktopType {
    Window,
    Menu,
    Accelerators,
    Icon, // cursors, too
    Context,
    Bitmap,
    Brush,
    Font,
    Palette,
    Touch,
    ImageList,
};

class DesktopObject : public HandleObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Desktop;

    explicit DesktopObject(DesktopType type)
        : HandleObject(kKind)
        , m_type(type)
    {
    }
    DesktopType Type() const { return m_type; }

private:
    const DesktopType m_type;
};

// Null, with ERROR_INVALID_HANDLE, for a bad handle and one of another type. Like
// every ObjectRef, the answer must not live while a callback runs.
template <class T> ObjectRef<T> FindDesktopObject(const void* handle)
{
    const ObjectRef<DesktopObject> object = FindObject<DesktopObject>(const_cast<void*>(handle));
    if (!object)
        return {};
    if (object->Type() != T::kType) {
        SetLastError(ERROR_INVALID_HANDLE);
        return {};
    }
    object->AddRef();
    return ObjectRef<T>(static_cast<T*>(object.Get()));
}
