// The system's note about where a file came from.

#include "runtime/PlatformFileSystem.h"
#include "runtime/PlayerTrace.h"
#include "runtime/ThreadCom.h"

#include "windows.h"

namespace {

constexpr CLSID kAttachmentServices { 0x4125DD96, 0xE03A, 0x4103, { 0x8F, 0x70, 0xE0, 0x59, 0x7D, 0x80, 0x3B, 0x9C } };
constexpr IID kAttachmentExecute { 0x73DB1241, 0x1E85, 0x4581, { 0x8E, 0x4F, 0xA8, 0x1E, 0x1D, 0x0F, 0x8C, 0x57 } };
constexpr CLSID kPersistentZoneIdentifier { 0x0968E258, 0x16C7, 0x4DBA,
    { 0xAA, 0x86, 0x46, 0x2D, 0xD6, 0x1E, 0x31, 0xA3 } };
constexpr IID kPersistFile { 0x0000010B, 0x0000, 0x0000, { 0xC0, 0, 0, 0, 0, 0, 0, 0x46 } };
constexpr IID kZoneIdentifier { 0xCD45F185, 0x1B21, 0x48E2, { 0x96, 0x7B, 0xEA, 0xD7, 0x43, 0xA8, 0x91, 0x4E } };

// The operations stand in the order that the system's objects have.
struct AttachmentExecute : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE SetClientTitle(LPCWSTR title) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetClientGuid(const GUID& guid) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetLocalPath(LPCWSTR path) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetFileName(LPCWSTR name) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetSource(LPCWSTR source) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetReferrer(LPCWSTR referrer) = 0;
    virtual HRESULT STDMETHODCALLTYPE CheckPolicy() = 0;
    virtual HRESULT STDMETHODCALLTYPE Prompt(HWND owner, int prompt, int* action) = 0;
    virtual HRESULT STDMETHODCALLTYPE Save() = 0;
};

struct PersistFile : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetClassID(CLSID* classId) = 0;
    virtual HRESULT STDMETHODCALLTYPE IsDirty() = 0;
    virtual HRESULT STDMETHODCALLTYPE Load(LPCWSTR path, DWORD mode) = 0;
    virtual HRESULT STDMETHODCALLTYPE Save(LPCWSTR path, BOOL remember) = 0;
};

struct ZoneIdentifier : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetId(DWORD* zone) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetId(DWORD zone) = 0;
    virtual HRESULT STDMETHODCALLTYPE Remove() = 0;
};

// A reference that is given back at the end.
template <class Interface> class ComPointer {
public:
    ComPointer() = default;
    ~ComPointer()
    {
        if (m_object)
            m_object->Release();
    }
    ComPointer(const ComPointer&) = delete;
    ComPointer& operator=(const ComPointer&) = delete;

    void** Out() { return reinterpret_cast<void**>(&m_object); }
    Interface* operator->() const { return m_object; }

private:
    Interface* m_object = nullptr;
};

// The zone of one file.
class FileZone {
public:
    explicit FileZone(const char16_t* path)
    {
        m_isLoaded = SUCCEEDED(CoCreateInstance(
                         kPersistentZoneIdentifier, nullptr, CLSCTX_INPROC_SERVER, kPersistFile, m_file.Out()))
            && SUCCEEDED(m_file->QueryInterface(kZoneIdentifier, m_zone.Out())) && SUCCEEDED(m_file->Load(path, 0));
    }

    bool Get(DWORD& zone) { return m_isLoaded && SUCCEEDED(m_zone->GetId(&zone)); }
    bool Remove(const char16_t* path)
    {
        DWORD zone;
        return Get(zone) && SUCCEEDED(m_zone->Remove()) && SUCCEEDED(m_file->Save(path, TRUE));
    }

private:
    ComPointer<PersistFile> m_file;
    ComPointer<ZoneIdentifier> m_zone;
    bool m_isLoaded;
};

void Check(HRESULT result)
{
    if (FAILED(result))
        TraceAssert();
}

bool MarkAsDownloaded(const ZyrelFileString& path, const ZyrelFileString& source, const ZyrelFileString& referrer)
{
    ComPointer<AttachmentExecute> attachment;
    if (FAILED(
            CoCreateInstance(kAttachmentServices, nullptr, CLSCTX_INPROC_SERVER, kAttachmentExecute, attachment.Out())))
        return false;
    Check(attachment->SetLocalPath(LongPathForm(path).Text()));
    ZyrelFileString folder = path, name;
    if (folder.SplitPath(&name))
        Check(attachment->SetFileName(name.GetUTF16()));
    if (!referrer.IsEmpty())
        Check(attachment->SetReferrer(referrer.GetUTF16()));
    if (!source.IsEmpty())
        Check(attachment->SetSource(source.GetUTF16()));
    Check(attachment->Save());
    return true;
}

} // namespace

bool PlatformFileSystem::SetZoneMark(
    const ZyrelFileString& path, const ZyrelFileString& source, const ZyrelFileString& referrer, bool mark)
{
    const ThreadComScope com;
    const bool done
        = com && (mark ? MarkAsDownloaded(path, source, referrer) : FileZone(path.GetUTF16()).Remove(path.GetUTF16()));
    if (!done)
        PlayerTrace("Assert: %s\n", path.GetUTF8());
    return done;
}

bool PlatformFileSystem::IsFromInternet(const ZyrelFileString& path)
{
    constexpr DWORD kTrustedZone = 2;
    const ThreadComScope com;
    if (!com) {
        TraceAssert();
        return false;
    }
    DWORD zone;
    if (!FileZone(path.GetUTF16()).Get(zone)) {
        PlayerTrace("Assert: %s\n", path.GetUTF8());
        return false;
    }
    return zone > kTrustedZone;
}
