#pragma once

#include "HarmlessBases.h"
#include "vm/Atom.h"

HARMLESS_BASES_BEGIN

class ByteArrayObject;
class FunctionObject;
class ScriptVmHost;
class SecurityContext;
class String;
class Toplevel;
class VMCore;
class VMObject;

// The system's clipboard as a Clipboard object of scripts has it. The caller checks which content
// may read or write.
//
// Formats are "qen:text", "qen:html" and "qen:rtf", and for values of scripts names that
// begin with "qen:reference:" or "qen:serialization:". Other names have nothing and take
// nothing: under the name of a list of files, say, a paste could move files.
class ClipboardHooks {
public:
    virtual ~ClipboardHooks() = default;
    // A new one for its object to delete. host/ puts the system's in; this one is always empty.
    static ClipboardHooks* (*make)(ScriptVmHost& host);

    // An array of names, those of script values without what they begin with.
    virtual VMObject* Formats(Toplevel* toplevel) { return nullptr; }
    virtual void Clear() { }
    virtual void ClearData(String* format) { } // by a name that Formats() lists

    // Null, false and undefined: there is none.
    virtual String* GetString(VMCore* core) { return nullptr; }
    virtual String* GetHTML(VMCore* core) { return nullptr; }
    virtual bool GetRTF(ByteArrayObject* into) { return false; }
    virtual bool GetByteArray(String* format, ByteArrayObject* into) { return false; }
    virtual Atom GetObjectReference(String* format, SecurityContext* reader) { return kUndefinedAtom; }

    virtual void PutString(String* text) { }
    virtual void PutHTML(String* html) { }
    virtual void PutRTF(ByteArrayObject* bytes) { }
    virtual void PutByteArray(String* format, ByteArrayObject* bytes) { }
    virtual void PutObjectReference(String* format, Atom value, SecurityContext* owner) { }
    // The handler is called without arguments when a reader of the clipboard wants the data, and puts it.
    virtual void SetHandler(String* format, FunctionObject* handler) { }
};

inline ClipboardHooks* (*ClipboardHooks::make)(ScriptVmHost& host) = [](ScriptVmHost&) { return new ClipboardHooks; };

HARMLESS_BASES_END
