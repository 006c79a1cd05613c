#pragma once

#include "player/TracedPointer.h"
#include "rtmp/shared/SharedObjectCore.h"

#include <string>

class SecurityContext;
class TCMessage;
struct NativeCallRecord;

// The shared objects of a player: the same name and place give the same object.
class SharedObjects : public CollectorRoot {
public:
    static void Attach(CorePlayer& player); // behind its connections; adds the natives, too
    static void Detach(CorePlayer& player); // writes what is local
    static SharedObjects* Of(const CorePlayer& player);

    // Makes the core of an SL3 object, whose data isn't a script object of SL1 and SL2.
    static inline SharedObjectCore* (*makeForSl3)(CorePlayer* player, ScriptObject* peer, const std::string& name);

    explicit SharedObjects(CorePlayer& player);
    ~SharedObjects() override;

    // What the running code may access, or null. By name alone another site would get
    // the living object with its data.
    SharedObjectCore* FindLocal(const std::string& path);
    SharedObjectCore* FindRemote(const std::string& name, const std::string& uri);
    void Add(SharedObjectCore* object);

    void OnMessage(const NetConnectionCore* connection, const TCMessage& message);
    void OnConnectionEnded(const NetConnectionCore* connection);
    void NoteChange(ScriptObject* owner, const ScriptValue& name);

private:
    static constexpr int kMaxKept = 256;

    static bool ServiceAll(CorePlayer& player);
    static void OnUnload(CorePlayer& player, ScriptThread* movie);
    template <class Visit> void ForEach(Visit visit);
    template <class Matches> SharedObjectCore* Find(Matches matches);
    void NoteChange(ScriptObject* owner, const ScriptValue& name, int depth);
    void WriteAll();

    CorePlayer& m_player;
    TracedList<WeakHandle> m_objects;
    // Scripts change local ones and drop them at once: these are still to be written.
    TracedList<SharedObjectCore> m_kept;
    SharedObjects* m_next; // of another player
};

// The natives of SharedObject:
//   0 connect(connection), 1 send(handler, ...), 2 flush(minDiskSpace), 3 close(),
//   4 getSize(), 5 setFps(fps), 6 clear(), 206 deleteAll(url), 207 getDiskUsage(url)
//   202 finds a local one (name, localPath, secure), 203 a remote one (name, address,
//   persistence, secure); 204 and 205 make them of the object that comes first, 302 and
//   303 for an SL3 object, which comes last
void DispatchSharedObjectNative(NativeCallRecord* call);
