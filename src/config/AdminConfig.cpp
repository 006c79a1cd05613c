#include "config/AdminConfig.h"

#include "config/ConfigHelp.h"
#include "config/ConfigLines.h"
#include "host/runtime/PlayerTrace.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

// ---- Lists of hosts

DomainList::DomainList(const DomainList& other)
{
    *this = other;
}

DomainList& DomainList::operator=(const DomainList& other)
{
    if (this == &other)
        return *this;
    CharString* hosts = other.m_count ? new CharString[size_t(other.m_count)] : nullptr;
    std::copy_n(other.m_hosts, other.m_count, hosts);
    delete[] std::exchange(m_hosts, hosts);
    m_count = other.m_count;
    return *this;
}

static constexpr char kListSeparators[] = ", \t";

void DomainList::Parse(const char* text)
{
    delete[] std::exchange(m_hosts, new CharString[kMaxHosts]);
    m_count = 0;
    while (m_count < kMaxHosts) {
        text += strspn(text, kListSeparators);
        const int length = int(strcspn(text, kListSeparators));
        if (length == 0)
            break;
        m_hosts[m_count++].Assign(text, length);
        text += length;
    }
}

bool IsHostListed(const DomainList& list, const char* host)
{
    for (int i = 0; i < list.Count(); i++) {
        if (CStringsEqualNoCase(list.Host(i).Text(), host))
            return true;
    }
    return false;
}

// ---- Values. Each answers whether the text was one; else the field keeps its value.

static bool ParseInt(const char* text, int& out)
{
    const char* end = text + strlen(text);
    int value = 0;
    const auto [rest, error] = std::from_chars(text, end, value);
    if (error != std::errc() || rest != end)
        return false;
    out = value;
    return true;
}

namespace {

// What a key takes: how it is stored, and which values an administrator is told.
struct ValueKind {
    bool (*store)(AdminConfig& config, const char* text);
    const char* values; // null: the numbers between the limits
    int low = 0;
    int high = 0;
};

template <auto Field> bool StoreBool(AdminConfig& config, const char* text)
{
    return ParseYesOrNo(text, config.*Field);
}

template <auto Field, int Low, int High> bool StoreInt(AdminConfig& config, const char* text)
{
    int value;
    if (!ParseInt(text, value) || value < Low || value > High)
        return false;
    using FieldType = std::remove_reference_t<decltype(config.*Field)>;
    config.*Field = FieldType(value);
    return true;
}

template <auto Field, int Low, int High> bool StoreClamped(AdminConfig& config, const char* text)
{
    int value;
    if (!ParseInt(text, value))
        return false;
    config.*Field = std::clamp(value, Low, High);
    return true;
}

template <auto Field> bool StoreText(AdminConfig& config, const char* text)
{
    config.*Field = text;
    return true;
}

// A relative path would mean another file in each folder that the program starts in.
template <auto Field> bool StorePath(AdminConfig& config, const char* text)
{
    const bool hasDrive = IsAsciiLetter(text[0]) && text[1] == ':';
    const char first = text[hasDrive ? 2 : 0];
    if (first != '\\' && first != '/')
        return false;
    config.*Field = text;
    return true;
}

template <auto Field> bool StoreHosts(AdminConfig& config, const char* text)
{
    (config.*Field).Parse(text);
    return true;
}

bool StoreSlvm1Loading(AdminConfig& config, const char* text)
{
    bool value;
    if (!ParseYesOrNo(text, value))
        return false;
    config.disableSLVM1Loading = value ? 1 : 2;
    return true;
}

bool StoreJitMode(AdminConfig& config, const char* text)
{
    constexpr uint8_t kModes[] = { 2, 0, 1 };
    int value;
    if (!ParseInt(text, value))
        return false;
    const bool isKnown = value >= 0 && value < int(std::size(kModes));
    if (!isKnown)
        PlayerTrace("Assert\n");
    config.sl3JIT = isKnown ? kModes[value] : 0;
    return true;
}

bool StoreRtmfpKey(AdminConfig& config, const char* text)
{
    if (strlen(text) != 32 || strspn(text, "0123456789abcdefABCDEF") != 32)
        return false;
    config.rtmfpStartupKey = text;
    return true;
}

bool StoreHost(AdminConfig& config, const char* text)
{
    if (text[strspn(text, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.-_")])
        return false;
    config.settingsHost = text;
    return true;
}

template <auto Field> constexpr ValueKind kBool = { StoreBool<Field>, "0 or 1" };
template <auto Field, int Low, int High> constexpr ValueKind kInt = { StoreInt<Field, Low, High>, nullptr, Low, High };
template <auto Field, int Low, int High>
constexpr ValueKind kClamped = { StoreClamped<Field, Low, High>, nullptr, Low, High };
template <auto Field> constexpr ValueKind kText = { StoreText<Field>, "text" };
template <auto Field> constexpr ValueKind kPath = { StorePath<Field>, "the whole path of a file" };
template <auto Field> constexpr ValueKind kHosts = { StoreHosts<Field>, "hosts, with commas between them" };

// Who may set a key.
enum KeyAccess {
    kEverybody,
    kNotZeroByUsers, // it would lift a limit
    kAdministrators,
};

struct ConfigKey {
    const char* name;
    ValueKind kind;
    KeyAccess access = kEverybody;
};

constexpr int kNoLimit = 0x7FFFFFFF;
using C = AdminConfig;

constexpr ConfigKey kConfigKeys[] = {
    { "SettingsHost", { StoreHost, "a host" }, kAdministrators },
    { "AVHardwareDisable", kBool<&C::avHardwareDisable> },
    { "LocalFileReadDisable", kBool<&C::localFileReadDisable> },
    { "FileUploadDisable", kBool<&C::fileUploadDisable> },
    { "FileDownloadDisable", kBool<&C::fileDownloadDisable> },
    { "FileUploadEnabledDomain", kHosts<&C::fileUploadEnabledDomain>, kAdministrators },
    { "FileDownloadEnabledDomain", kHosts<&C::fileDownloadEnabledDomain>, kAdministrators },
    { "FullScreenDisable", kBool<&C::fullScreenDisable> },
    { "ScriptStuckTimeout", kInt<&C::scriptStuckTimeout, 0, kNoLimit> },
    { "DisableSLVM1Loading", { StoreSlvm1Loading, "0 or 1" }, kAdministrators },
    { "DisableDeviceFontEnumeration", kBool<&C::disableDeviceFontEnumeration> },
    { "LimitFramerate", kBool<&C::limitFramerate> },
    { "SL3CSE", kInt<&C::sl3CSE, 0, 255> },
    { "SL3Inline", kInt<&C::sl3Inline, 0, 255> },
    { "SL3Hardening", kInt<&C::sl3Hardening, 0, 255>, kAdministrators },
    { "SL3SSE", kInt<&C::sl3SSE, 0, 255> },
    { "CacheSizeBindings", kInt<&C::cacheSizeBindings, 0, 65535> },
    { "CacheSizeMetadata", kInt<&C::cacheSizeMetadata, 0, 65535> },
    { "CacheSizeMethods", kInt<&C::cacheSizeMethods, 0, 65535> },
    { "SL3JIT", { StoreJitMode, nullptr, 0, 2 } },
    { "PlayerLogging", kBool<&C::playerLogging> },
    { "SingleLogFile", kBool<&C::singleLogFile> },
    { "LogSizeLimit", kInt<&C::logSizeLimit, 0, kNoLimit / 1024>, kNotZeroByUsers },
    { "LogKindMask", kInt<&C::logKindMask, 0, kNoLimit> },
    { "CrashLogEnable", kBool<&C::crashLogEnable> },
    { "CodeSignRootCert", kPath<&C::codeSignRootCert>, kAdministrators },
    { "SwfSignRootCert", kPath<&C::swfSignRootCert>, kAdministrators },
    { "CodeSignLogFile", kBool<&C::codeSignLogFile> },
    { "Convert8kAnd16kAudio", kBool<&C::convert8kAnd16kAudio> },
    { "AudioDump", kBool<&C::audioDump>, kAdministrators },
    { "AudioTrace", kInt<&C::audioTrace, -kNoLimit, kNoLimit> },
    { "SS_UseVP6", kBool<&C::ss_UseVP6> },
    { "SS_UseH264", kBool<&C::ss_UseH264> },
    { "SS_FPS", kInt<&C::ss_FPS, 1, 20> },
    { "SS_Quality", kClamped<&C::ss_Quality, 0, 100> },
    { "SS_Performance", kClamped<&C::ss_Performance, 0, 100> },
    { "SS_KeyFrameFrequency", kInt<&C::ss_KeyFrameFrequency, 0, 3600> },
    { "SS_DisplayTimes", kBool<&C::ss_DisplayTimes> },
    { "Camera_UseVP6", kBool<&C::camera_UseVP6> },
    { "Camera_FPS", kInt<&C::camera_FPS, 1, 30> },
    { "Camera_Quality", kClamped<&C::camera_Quality, 0, 100> },
    { "Camera_Performance", kClamped<&C::camera_Performance, 0, 100> },
    { "Camera_KeyFrameFrequency", kInt<&C::camera_KeyFrameFrequency, 0, 3600> },
    { "ScreenShareDisable", kBool<&C::screenShareDisable> },
    { "ScreenShareEnabledDomain", kHosts<&C::screenShareEnabledDomain>, kAdministrators },
    { "disallowP2PUplink", kBool<&C::disallowP2PUplink> },
    { "TelemetryAddress", kText<&C::telemetryAddress>, kAdministrators },
    { "TelemetryFilter", kText<&C::telemetryFilter> },
    { "TelemetryMinSpan", kInt<&C::telemetryMinSpan, 0, kNoLimit> },
    { "TraceOutputFile", kBool<&C::traceOutputFile> },
    { "RtmfpStartupKey", { StoreRtmfpKey, "32 hexadecimal digits" }, kAdministrators },
};

} // namespace

// ---- Text

static bool IsOpenToUsers(const ConfigKey& key, const char* value)
{
    int number;
    const bool isZero = ParseInt(value, number) && number == 0;
    return key.access == kEverybody || (key.access == kNotZeroByUsers && !isZero);
}

void AdminConfig::StorePair(const char* name, const char* value, ConfigTrust trust)
{
    static_assert(std::size(kConfigKeys) <= kMaxKeys);
    const auto* key = std::find_if(std::begin(kConfigKeys), std::end(kConfigKeys),
        [&](const ConfigKey& candidate) { return CStringsEqualNoCase(candidate.name, name); });
    if (key == std::end(kConfigKeys))
        return;
    ConfigTrust& setBy = m_setBy[key - kConfigKeys];
    if (trust >= setBy && (trust != ConfigTrust::user || IsOpenToUsers(*key, value)) && key->kind.store(*this, value))
        setBy = trust;
}

bool AdminConfig::Parse(const char* text, size_t length, ConfigTrust trust)
{
    constexpr size_t kLargest = 64 * 1024;
    if (length > kLargest) {
        PlayerTrace("Configuration: a file above 64 KB was skipped\n");
        return false;
    }
    ConfigLines lines(text, length);
    while (lines.Next()) {
        if (lines.HasPair())
            StorePair(lines.Name(), lines.Value(), trust);
    }
    return true;
}

void DescribeConfigKeys(CharString& out)
{
    for (const ConfigKey& key : kConfigKeys) {
        out.AppendFormat("  %s = ", key.name);
        if (key.kind.values)
            out.Append(key.kind.values);
        else
            out.AppendFormat("%d to %d", key.kind.low, key.kind.high);
        out.Append(key.access == kAdministrators ? " (in an administrator's file only)\n" : "\n");
    }
}
