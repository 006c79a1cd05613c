#pragma once

#include "scriptapi/desktop/ClipboardHooks.h"
#include "scriptapi/events/EventDispatcher.h"

// Reading is for the time of a "paste" event: then the user wants it.
class ClipboardObject final : public EventDispatcherObject {
public:
    ClipboardObject(ScriptVTable* vtable, VMObject* prototype);
    static void checkConstruct(ClassClosure* cls); // ClipboardNotConstructible except for the general clipboard

    // --- Natives

    VMObject* get_formats();
    void clear() { m_system.Clear(); }
    void clearData(String* format);
    int32_t get_swfVersion();
    void nativeSetHandler(String* format, FunctionObject* handler);
    Atom getObjectReference(String* format);
    void putObjectReference(String* format, Atom value);
    String* getString();
    void putString(String* text);
    String* getHTML();
    void putHTML(String* html);
    ByteArrayObject* getRTF();
    void putRTF(ByteArrayObject* bytes);
    ByteArrayObject* getByteArray(String* format);
    void putByteArray(String* format, ByteArrayObject* bytes);

private:
    void requirePaste(); // MayNotPaste
    ByteArrayObject* makeBytes();

    ClipboardHooks& m_system; // of the whole player
};

class ClipboardClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    bool mayConstruct() const { return m_isConstructing; }

    VMObject* get_generalClipboard(); // native

private:
    CountedRef<VMObject> m_general;
    bool m_isConstructing = false;
};
