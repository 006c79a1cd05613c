#include "platform/kernel/SharedFile.h"
#include "platform/kernel/Text.h"
#include "platform/kernel/Waitable.h"

#include <map>
#include <unistd.h>

namespace {

// A mutex that other processes of the user know by its name. The owner leaves a mark in the file
// and takes it away when it leaves: the next owner that finds one knows that the last one was
// killed.
class NamedMutex : public MutexObject {
public:
    explicit NamedMutex(const std::string& name)
        : m_name(name)
        , m_file("mutex-", name)
    {
    }
    ~NamedMutex() override;

    SharedFile& File() { return m_file; }

    bool MustBePolled() const override { return true; }

    bool Reserve(ThreadState& thread) override
    {
        if (m_owner)
            return m_owner == &thread;
        return m_isReserved = m_isReserved || m_file.TryOwn();
    }

    void Unreserve(ThreadState&) override
    {
        if (!m_owner && m_isReserved)
            Free();
    }

protected:
    bool Owned() override
    {
        char mark = 0;
        const bool abandoned = pread(m_file.Descriptor(), &mark, 1, 0) == 1 && mark == kOwned;
        SetMark(kOwned);
        return abandoned;
    }

    void Left(bool abandoned) override
    {
        if (!abandoned)
            SetMark(0);
        Free();
    }

private:
    static constexpr char kOwned = 1;

    void SetMark(char mark) { [[maybe_unused]] const ssize_t written = pwrite(m_file.Descriptor(), &mark, 1, 0); }

    void Free()
    {
        m_isReserved = false;
        m_file.Disown();
    }

    const std::string m_name;
    SharedFile m_file;
    bool m_isReserved = false;
};

// Those of this process: two handles of one name share the object, so that a
// thread may take it through both.
struct NamedMutexes {
    std::mutex lock;
    std::map<std::string, NamedMutex*> byName;
};

NamedMutexes& Named()
{
    static NamedMutexes* mutexes = new NamedMutexes;
    return *mutexes;
}

NamedMutex::~NamedMutex()
{
    NamedMutexes& mutexes = Named();
    std::lock_guard hold(mutexes.lock);
    const auto own = mutexes.byName.find(m_name);
    if (own != mutexes.byName.end() && own->second == this)
        mutexes.byName.erase(own);
}

ObjectRef<MutexObject> OpenNamedMutex(const std::string& name, bool& existed)
{
    ObjectRef<MutexObject> object; // released after the lock, which its end takes
    NamedMutexes& mutexes = Named();
    std::lock_guard hold(mutexes.lock);
    const auto known = mutexes.byName.find(name);
    existed = known != mutexes.byName.end() && known->second->TryAddRef();
    if (existed)
        return ObjectRef<MutexObject>(known->second);
    object = ObjectRef<MutexObject>(new NamedMutex(name));
    NamedMutex& mutex = static_cast<NamedMutex&>(*object);
    if (!mutex.File().IsOpen())
        return {};
    existed = !mutex.File().IsNew();
    mutex.File().Publish();
    mutexes.byName[name] = &mutex;
    return object;
}

} // namespace

HANDLE WINAPI CreateMutexA(LPSECURITY_ATTRIBUTES, BOOL owned, LPCSTR name)
{
    bool existed = false;
    ObjectRef<MutexObject> object = name ? OpenNamedMutex(name, existed) : ObjectRef(new MutexObject);
    if (!object) {
        SetLastError(ERROR_ACCESS_DENIED);
        return nullptr;
    }
    if (owned && !existed) {
        ThreadState& self = CurrentThreadState();
        std::lock_guard hold(WaitLock());
        if (object->Reserve(self))
            object->Take(self);
    }
    object->AddRef();
    const HANDLE handle = AddHandle(object.Get());
    if (handle)
        SetLastError(existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    return handle;
}

HANDLE WINAPI CreateMutexW(LPSECURITY_ATTRIBUTES security, BOOL owned, LPCWSTR name)
{
    return CreateMutexA(security, owned, name ? ToUtf8(name).c_str() : nullptr);
}

// Asking makes none, which others could notice.
HANDLE WINAPI OpenMutexA(DWORD, BOOL, LPCSTR name)
{
    if (SharedFile("mutex-", name, SharedFile::Open::Existing).IsOpen())
        return CreateMutexA(nullptr, FALSE, name);
    SetLastError(ERROR_FILE_NOT_FOUND);
    return nullptr;
}
