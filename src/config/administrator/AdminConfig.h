#pragma once

#include "memory/CharString.h"

#include <cstddef>
#include <cstdint>

// Who can have written a configuration file.
enum class ConfigTrust : uint8_t {
    user = 1, // any download may bear the name of such a file
    oem = 2,  // an administrator's, for what the other files leave open
    administrator = 3,
};

// Hosts of a configuration line.
class DomainList : public FixedObject {
public:
    static constexpr int kMaxHosts = 256;

    DomainList() = default;
    DomainList(const DomainList& other);
    DomainList& operator=(const DomainList& other);
    ~DomainList() { delete[] m_hosts; }

    bool Parse(const char* text); // separated by commas or blanks; false when there are too many
    int Count() const { return m_count; }
    const CharString& Host(int index) const { return m_hosts[index]; }

private:
    CharString* m_hosts = nullptr;
    int m_count = 0;
};

// True when the host equals, but for letter case, an entry; false for null.
bool IsHostListed(const DomainList& list, const char* host);

void DescribeConfigKeys(CharString& out); // each with its values, in a line of its own

// What an administrator or the user has set: one field a key, which has the key's name.
// Written only while the files are read, then read from any thread.
struct AdminConfig {
    // A user's file never replaces what an administrator's has set, and keys that would
    // endanger the user are taken from administrators only. False when the text is null or not
    // usable at all; single bad lines are skipped. Either is noted, with the file's name.
    bool Parse(const char* text, size_t length, ConfigTrust trust, const char* file = "");
    // An administrator's file can't be used. What it may forbid stays closed until it can, whatever other files say:
    // else one wrong letter would lift every restriction.
    void ForbidFor(const char* file);

    // Without a line (0) it is about the whole file.
    void NoteMistake(const char* file, int line, const char* key, const char* what);
    const CharString& Mistakes() const { return m_mistakes; } // a line each, without values: these may be secrets
    const CharString& UnusableFile() const { return m_unusableFile; } // an administrator's; empty: all are well

    // What content may do
    CharString settingsHost; // of the settings page and of product downloads
    bool avHardwareDisable = false;
    bool localFileReadDisable = false;
    bool fileUploadDisable = false;
    bool fileDownloadDisable = false;
    DomainList fileUploadEnabledDomain; // exceptions, by the host of the caller's URL
    DomainList fileDownloadEnabledDomain;
    bool fullScreenDisable = false;
    int scriptStuckTimeout = 0;  // ms; 0: not set
    int disableSLVM1Loading = 0; // 0 absent, 1 true, 2 false
    bool disableDeviceFontEnumeration = false;
    bool limitFramerate = false;
    bool disallowP2PUplink = false;
    CharString rtmfpStartupKey; // 32 hexadecimal digits, or empty

    // The machine of SL3 content
    uint8_t sl3CSE = 1;
    uint8_t sl3Inline = 1;
    uint8_t sl3Hardening = 1;
    uint8_t sl3SSE = 1;
    uint16_t cacheSizeBindings = 32;
    uint16_t cacheSizeMetadata = 1;
    uint16_t cacheSizeMethods = 32;
    uint32_t sl3JIT = 0; // the mode: "0", "1" and "2" in a file give 2, 0 and 1

    // Logs
    bool playerLogging = false;
    bool singleLogFile = false; // its name carries no date
    int logSizeLimit = 10240;   // KB; 0: none
    int logKindMask = 0;        // kinds to write besides
    bool crashLogEnable = false;
    bool codeSignLogFile = false;
    bool traceOutputFile = false; // script traces go to a file of their own too
    int audioTrace = 0;
    CharString telemetryAddress; // host:port, or empty
    CharString telemetryFilter;  // prefixes of names, separated by commas or blanks; empty: all
    int telemetryMinSpan = 100;  // microseconds

    // Signed content: paths of root certificates, empty when not configured
    CharString codeSignRootCert;
    CharString swfSignRootCert;

    // Sound and video. Rates, qualities and frequencies are 0 when not set.
    bool audioDump = false; // the opened movie may have voices written to files
    bool ss_UseVP6 = false; // screen sharing
    bool ss_UseH264 = false;
    int ss_FPS = 0;
    int ss_Quality = 0;
    int ss_Performance = 0;
    int ss_KeyFrameFrequency = 0;
    bool ss_DisplayTimes = false;
    bool camera_UseVP6 = true;
    int camera_FPS = 0;
    int camera_Quality = 0;
    int camera_Performance = 0;
    int camera_KeyFrameFrequency = 0;
    bool screenShareDisable = false;
    DomainList screenShareEnabledDomain;

private:
    static constexpr int kMaxKeys = 64;

    const char* StorePair(const char* name, const char* value, ConfigTrust trust); // answers what is wrong, or null
    void Forbid();

    ConfigTrust m_setBy[kMaxKeys] = {}; // by key; 0: not set
    CharString m_mistakes;
    CharString m_unusableFile;
};
