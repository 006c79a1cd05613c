#include "winhttp.h"

#include "winbase.h"

#include <algorithm>
#include <cstdlib>
#include <string>

static std::string Variable(const char* name)
{
    const char* value = getenv(name);
    return value ? value : "";
}

// "http://user:password@host:port/" without scheme and path.
static std::string ProxyAddress(const char* name)
{
    std::string address = Variable(name);
    const size_t scheme = address.find("://");
    if (scheme != std::string::npos)
        address.erase(0, scheme + 3);
    const size_t at = address.rfind('@');
    address.resize(std::min(address.size(), address.find('/', at == std::string::npos ? 0 : at)));
    return address;
}

static LPWSTR ToGlobal(const std::string& text)
{
    if (text.empty())
        return nullptr;
    const LPWSTR copy = static_cast<LPWSTR>(GlobalAlloc(0, (text.size() + 1) * sizeof(WCHAR)));
    for (size_t i = 0; copy && i <= text.size(); i++)
        copy[i] = WCHAR(uint8_t(text.c_str()[i]));
    return copy;
}

BOOL WINAPI WinHttpGetIEProxyConfigForCurrentUser(WINHTTP_CURRENT_USER_IE_PROXY_CONFIG* config)
{
    std::string proxies, bypass;
    for (const char* scheme : { "http", "https" }) {
        const std::string address = ProxyAddress((std::string(scheme) + "_proxy").c_str());
        if (!address.empty())
            proxies += (proxies.empty() ? "" : ";") + std::string(scheme) + "=" + address;
    }
    // "b.org" and ".b.org" there mean the host and all below it.
    std::string hosts = Variable("no_proxy");
    char* rest = nullptr;
    for (char* host = strtok_r(hosts.data(), ", ", &rest); host; host = strtok_r(nullptr, ", ", &rest)) {
        if (*host == '.')
            host++;
        bypass += (bypass.empty() ? "" : ";") + (*host == '*' ? std::string(host) : host + std::string(";*.") + host);
    }
    *config = { FALSE, nullptr, ToGlobal(proxies), ToGlobal(bypass) };
    return TRUE;
}

HINTERNET WINAPI WinHttpOpen(LPCWSTR, DWORD, LPCWSTR, LPCWSTR, DWORD)
{
    static int session;
    return &session;
}

BOOL WINAPI WinHttpCloseHandle(HINTERNET)
{
    return TRUE;
}

BOOL WINAPI WinHttpGetProxyForUrl(HINTERNET, LPCWSTR, WINHTTP_AUTOPROXY_OPTIONS*, WINHTTP_PROXY_INFO* info)
{
    *info = {};
    SetLastError(ERROR_WINHTTP_AUTODETECTION_FAILED);
    return FALSE;
}
