#pragma once

#include "media/stream/NetStream.h"

class ArrayObject;
class MovieToplevel;
class NetStreamObject;

// The stream behind a NetStream of SL3 content, which hears of everything there.
class ScriptNetStream final : public NetStream {
public:
    // Null for a peer that is something else already, and in a player without streams.
    static ScriptNetStream* Create(NetConnectionCore* connection, ScriptObject* peer, NetStreamObject* target);

    ScriptNetStream(NetConnectionCore* connection, ScriptObject* peer, NetStreamObject* target);

    NetStreamObject* target() const { return m_target; }
    // Of a publisher, or with null those that nobody serves. The connection may be null, too.
    static ArrayObject* SubscribersOf(
        MovieToplevel* toplevel, NetConnectionCore* connection, const NetStream* publisher);

private:
    bool DispatchStatus(const ScriptValue& info) override;
    bool DispatchData(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) override;
    void DispatchMediaData(double seconds, const char* name, const ScriptValue* arguments, int count) override;
    void DispatchComplete() override;
    void DispatchPicture() override;
    void DispatchDecoder(SObject& display, const char* name) override;
    bool UsesAmf3() const override { return true; }
    bool MayTakeBytes() const override { return true; }
    ScriptThread* Movie() const override;
    NetStream* MakeSubscriber() override;
    bool AsksPeerConnect(NetStream& subscriber) override;

    CountedPointer<NetStreamObject> m_target;
};
