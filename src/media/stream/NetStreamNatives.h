#pragma once

class CameraInstance;
class NetStream;
class SObject;
struct NativeCallRecord;

// The native sides of NetStream (SlvmOneClass::kNetStream) and of Video (SlvmOneClass::kVideo).
void DispatchNetStreamNative(NativeCallRecord* call);
void DispatchVideoNative(NativeCallRecord* call);

// What a video node shows from now on: a stream, a camera, or nothing. With replace the
// stream leaves its other nodes.
void AttachVideoSource(SObject* node, NetStream* stream, CameraInstance* camera, bool replace);
void ClearVideo(SObject* node); // the picture of a stream, or the last one of a camera that it no longer shows
