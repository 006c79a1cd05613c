/*
 * Emulates named pipes inside one process with pairs of connected sockets. The server creates a
 * PipeObject, which enters itself in a common list, and waits in ConnectNamedPipe; OpenPipe looks
 * for a waiting one of that name, gives it one end of a new pair and returns the other as a
 * handle. One lock guards the list and the state of all pipes, and one condition variable wakes
 * the waiting servers.
 */
#include "platform/kernel/NamedPipes.h"

#include "namedpipeapi.h"
#include "platform/kernel/Files.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <condition_variable>
#include <fcntl.h>
#include <mutex>
#include <string>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::u16string_view kFolder = u"\\\\.\\pipe\\";

class PipeObject;

// The list holds plain pointers and keeps no pipe alive. The constructor enters a pipe and the
// destructor takes it out, both under the lock.
struct Pipes {
    std::mutex lock;
    std::condition_variable changed;
    std::vector<PipeObject*> all;
};

Pipes& AllPipes()
{
    // Never destroyed, so that pipes released late at exit still find the lock and the list.
    static Pipes* pipes = new Pipes;
    return *pipes;
}

int OpenNothing()
{
    return open("/dev/null", O_RDWR | O_CLOEXEC);
}

// The side that waits. Its descriptor stays the same: it leads to the other side while there
// is one, and else nowhere.
class PipeObject : public FileObject {
public:
    explicit PipeObject(std::u16string_view name)
        : FileObject(OpenNothing())
        , name(name)
    {
        const std::lock_guard hold(AllPipes().lock);
        AllPipes().all.push_back(this);
    }
    ~PipeObject() override
    {
        const std::lock_guard hold(AllPipes().lock);
        std::erase(AllPipes().all, this);
    }

    // Under the lock.
    void Lead(int descriptor)
    {
        // Replaces what the descriptor leads to in one step and closes its former target. The
        // number stays, so the handle remains valid. The descriptor passed in is used up.
        dup3(descriptor, Descriptor(), O_CLOEXEC);
        close(descriptor);
    }

    const std::u16string name; // folded
    // Set while ConnectNamedPipe waits; OpenPipe connects only to such a pipe.
    bool isWaiting = false;
    bool isConnected = false;
    bool isCancelled = false;
};

bool Fail(DWORD error)
{
    SetLastError(error);
    return false;
}

// Null, with the last error, for other handles.
PipeObject* FindPipe(const ObjectRef<FileObject>& file)
{
    PipeObject* const pipe = dynamic_cast<PipeObject*>(file.Get());
    if (!pipe)
        SetLastError(ERROR_INVALID_HANDLE);
    return pipe;
}

} // namespace

bool IsPipeName(std::u16string_view path)
{
    return path.starts_with(kFolder);
}

HANDLE OpenPipe(std::u16string_view path)
{
    Pipes& pipes = AllPipes();
    const std::lock_guard hold(pipes.lock);
    const std::u16string name = FoldCase(path);
    const auto has = [&](const PipeObject* each) { return each->name == name; };
    // Several pipes may share a name, one for each client. The first that waits and is still free
    // is taken.
    const auto found = std::ranges::find_if(
        pipes.all, [&](const PipeObject* each) { return has(each) && each->isWaiting && !each->isConnected; });
    int sides[2];
    // Busy tells the client that a later try may succeed, since the name exists; without any pipe
    // of that name the file is not found.
    if (found == pipes.all.end())
        SetLastError(std::ranges::any_of(pipes.all, has) ? ERROR_PIPE_BUSY : ERROR_FILE_NOT_FOUND);
    else if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sides) != 0)
        SetLastError(ERROR_TOO_MANY_OPEN_FILES);
    else {
        (*found)->Lead(sides[0]);
        (*found)->isConnected = true;
        pipes.changed.notify_all();
        const HANDLE handle = AddHandle(new FileObject(sides[1]));
        return handle ? handle : INVALID_HANDLE_VALUE;
    }
    return INVALID_HANDLE_VALUE;
}

HANDLE WINAPI CreateNamedPipeW(LPCWSTR name, DWORD, DWORD, DWORD, DWORD, DWORD, DWORD, LPSECURITY_ATTRIBUTES)
{
    if (!IsPipeName(View(name))) {
        SetLastError(ERROR_INVALID_NAME);
        return INVALID_HANDLE_VALUE;
    }
    // The name is folded here and again in OpenPipe, so the two match regardless of case.
    const HANDLE handle = AddHandle(new PipeObject(FoldCase(View(name))));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

BOOL WINAPI ConnectNamedPipe(HANDLE handle, OVERLAPPED*)
{
    const ObjectRef<FileObject> file = FindObject<FileObject>(handle);
    PipeObject* const pipe = FindPipe(file);
    if (!pipe)
        return FALSE;
    Pipes& pipes = AllPipes();
    std::unique_lock hold(pipes.lock);
    // Set under the lock, which the wait then releases, so a client sees it only once the server
    // can be woken.
    pipe->isWaiting = true;
    // Returns at once if a client is already connected.
    pipes.changed.wait(hold, [=] { return pipe->isConnected || pipe->isCancelled; });
    pipe->isWaiting = pipe->isCancelled = false;
    return pipe->isConnected || Fail(ERROR_OPERATION_ABORTED);
}

BOOL WINAPI DisconnectNamedPipe(HANDLE handle)
{
    const ObjectRef<FileObject> file = FindObject<FileObject>(handle);
    PipeObject* const pipe = FindPipe(file);
    if (!pipe)
        return FALSE;
    Pipes& pipes = AllPipes();
    const std::lock_guard hold(pipes.lock);
    // Without a client, this ends a wait in ConnectNamedPipe, which then fails with
    // ERROR_OPERATION_ABORTED and clears the flag.
    pipe->isCancelled = !pipe->isConnected;
    // Leading the descriptor to /dev/null closes this end of the socket pair, but the pipe object
    // stays and can wait for the next client.
    if (pipe->isConnected)
        pipe->Lead(OpenNothing());
    pipe->isConnected = false;
    pipes.changed.notify_all();
    return TRUE;
}
