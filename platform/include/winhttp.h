#pragma once

#include "wininet.h"

// The user's proxy. Here it stands in the environment variables http_proxy, https_proxy
// and no_proxy; configuration scripts are not run.

struct WINHTTP_CURRENT_USER_IE_PROXY_CONFIG {
    BOOL fAutoDetect;
    LPWSTR lpszAutoConfigUrl;
    LPWSTR lpszProxy;       // "http=host:port;https=user:password@host:port"
    LPWSTR lpszProxyBypass; // hosts, "*" stands for anything; separated by ";"
};                          // each text is the caller's, to free with GlobalFree

struct WINHTTP_AUTOPROXY_OPTIONS {
    DWORD dwFlags;
    DWORD dwAutoDetectFlags;
    LPCWSTR lpszAutoConfigUrl;
    LPVOID lpvReserved;
    DWORD dwReserved;
    BOOL fAutoLogonIfChallenged;
};

struct WINHTTP_PROXY_INFO {
    DWORD dwAccessType;
    LPWSTR lpszProxy;
    LPWSTR lpszProxyBypass;
};

constexpr DWORD WINHTTP_ACCESS_TYPE_NO_PROXY = 1;
constexpr DWORD WINHTTP_ACCESS_TYPE_NAMED_PROXY = 3;
constexpr DWORD WINHTTP_AUTOPROXY_AUTO_DETECT = 1;
constexpr DWORD WINHTTP_AUTOPROXY_CONFIG_URL = 2;
constexpr DWORD WINHTTP_AUTO_DETECT_TYPE_DHCP = 1;
constexpr DWORD WINHTTP_AUTO_DETECT_TYPE_DNS_A = 2;
constexpr DWORD ERROR_WINHTTP_AUTODETECTION_FAILED = 12180;

extern "C" {
HINTERNET WINAPI WinHttpOpen(LPCWSTR agent, DWORD accessType, LPCWSTR proxy, LPCWSTR proxyBypass, DWORD flags);
BOOL WINAPI WinHttpCloseHandle(HINTERNET session);
BOOL WINAPI WinHttpGetIEProxyConfigForCurrentUser(WINHTTP_CURRENT_USER_IE_PROXY_CONFIG* config);
BOOL WINAPI WinHttpGetProxyForUrl(
    HINTERNET session, LPCWSTR url, WINHTTP_AUTOPROXY_OPTIONS* options, WINHTTP_PROXY_INFO* info);
}
