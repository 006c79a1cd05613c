#pragma once

#include "scriptapi/PlayerObjects.h"

class DevicesObject;
class IMEObject;
class XMLObject;

// The player's process.
class SystemClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    IMEObject* knownIME() const { return m_ime; }             // null until a script has asked
    DevicesObject* knownDevices() const { return m_devices; } // null until a script has asked

    // --- Natives

    IMEObject* get_ime();
    DevicesObject* get_devices();
    void setClipboard(String* text);
    double get_totalMemoryNumber(); // bytes
    double get_freeMemory();        // bytes
    double get_privateMemory();     // bytes
    double get_processCPUUsage();   // seconds for each processor
    bool get_useCodePage();
    void set_useCodePage(bool on);
    String* get_vmVersion();
    void exit(uint32_t code);
    void pauseForGCIfCollectionImminent(double imminence);
    void disposeXML(XMLObject* document); // takes it apart
    bool get_throttling();
    void set_throttling(bool on);
    String* get_crashHandlingURL() { return m_crashUrl; }
    void set_crashHandlingURL(String* url);

private:
    CountedRef<String> m_crashUrl;
    CountedRef<IMEObject> m_ime;
    CountedRef<DevicesObject> m_devices;
};
