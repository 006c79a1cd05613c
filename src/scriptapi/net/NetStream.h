#pragma once

#include "scriptapi/net/PeerDispatcher.h"
#include "swf/SoundRecord.h"

#include <string>

class ArrayObject;
class ByteArrayObject;
class CameraObject;
class MicrophoneObject;
class NetConnectionObject;
class NetStream;
class RtmfpGroup;
class SoundTransformObject;
struct PeerNames;

// Plays and publishes over a connection. Its peer's native side is a ScriptNetStream.
class NetStreamObject final : public PeerDispatcherObject {
public:
    using PeerDispatcherObject::PeerDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    NetStream* stream() const; // null before the constructor
    void dispatchMediaData(double seconds, const char* name, const ScriptValue* arguments, int count);
    bool invokeClientMethod(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) override;

    // --- Natives

    void ctor(NetConnectionObject* connection, String* peerID);
    void onResult(int streamId);
    void dispose();
    void attachCamera(CameraObject* camera, int snapshotMilliseconds);
    void attachAudio(MicrophoneObject* microphone); // null: none
    void play(const Atom* arguments, int count);
    void playOptions(Atom options);
    void appendBytes(ByteArrayObject* bytes);
    void appendBytesAction(String* action);

    Atom get_metaData();
    Atom get_xmpData();
    String* get_uri();
    String* get_resourceName();
    bool get_isLive();

    void sendAs(int codec, String* profile, String* level);
    int get_sentCodec();
    String* get_sentProfile();
    String* get_sentLevel();
    CameraObject* get_sentCamera() { return m_camera; }
    String* get_farID();
    String* get_nearNonce();
    String* get_farNonce();
    ArrayObject* get_peerStreams();
    bool isReliable(int kind);
    void setReliable(int kind, bool on);
    bool get_isInGroup();
    double traffic(int number); // in the order of NetStreamMulticastInfo
    double multicastValue(int number);
    void setMulticastValue(int number, double value);
    bool allowsSamples(int kind);
    void allowSamples(int kind, bool on);

    bool get_useHardwareDecoder();
    void set_useHardwareDecoder(bool value);

    Atom get_client() { return Atom::Of(client()); }
    void set_client(Atom client);
    uint32_t get_objectEncoding();
    bool get_checkPolicyFile();
    void set_checkPolicyFile(bool on);
    SoundTransformObject* get_soundTransform();
    void set_soundTransform(SoundTransformObject* value);

private:
    VMObject* client() { return m_client ? m_client.get() : this; }
    NetStream& requireStream(); // GroupOrStreamNotReady
    Atom facts(int kind);
    String* text(const std::string& utf8); // null for an empty one
    void checkFile(String* name);
    String* peerName(std::string PeerNames::*name);
    RtmfpGroup* group();          // null: none; ConnectionNotOpen
    bool* sampleAccess(int kind); // GroupOrStreamNotReady

    CountedRef<VMObject> m_client; // null: itself
    CountedRef<CameraObject> m_camera;
    CountedRef<VMObject> m_facts[2]; // of that version
    int m_factsVersion = -1;
    bool m_usesHardware = true;
    SoundTransform m_transform;
};
