#pragma once

#include "scriptapi/desktop/ClipboardHooks.h"

#include "host/ClipboardDataObject.h"

class ScriptVmHost;

// The clipboard of one player's scripts. Main thread.
class PlatformClipboard final : public ClipboardHooks, public CollectorRoot {
public:
    explicit PlatformClipboard(ScriptVmHost& host);
    ~PlatformClipboard() override;

    // Of a paste that happens now. It changes when the user turns to another program.
    static uintptr_t PasteNumber();

    VMObject* Formats(Toplevel* toplevel) override;
    void Clear() override;
    void ClearData(String* format) override;

    String* GetString(VMCore* core) override;
    String* GetHTML(VMCore* core) override;
    bool GetRTF(ByteArrayObject* into) override;
    bool GetByteArray(String* format, ByteArrayObject* into) override;
    Atom GetObjectReference(String* format, SecurityContext* reader) override;

    void PutString(String* text) override;
    void PutHTML(String* html) override;
    void PutRTF(ByteArrayObject* bytes) override;
    void PutByteArray(String* format, ByteArrayObject* bytes) override;
    void PutObjectReference(String* format, Atom value, SecurityContext* owner) override;
    void SetHandler(String* format, FunctionObject* handler) override;

private:
    bool IsOnClipboard() const { return OleIsCurrentClipboard(m_data) == S_OK; }
    void StartAnew();
    void Prepare(); // before something is put: what another program has replaced doesn't come back
    void Offer();

    ScriptVmHost& m_host;
    ClipboardDataObject* m_data; // what this clipboard has put, or will
    // What the references mean that lie there, and which content put them there: other programs see
    // keys only.
    AtomList m_references;
    PointerList<SecurityContext, PlainItems> m_owners;
};
