#pragma once

#include <algorithm>
#include <iterator>
#include <string>
#include <windows.h>

// How an operation of the locale services went, as scripts hear of it. Errors are above 0,
// warnings below.
enum LocaleStatus : int {
    kLocaleOk = 0,
    kLocaleKeyWithoutValue = 2,
    kLocaleBadPattern = 3,
    kLocaleParseError = 4,
    kLocaleBadValue = 5,
    kLocaleIllegalArgument = 6,
    kLocaleOutOfBounds = 10,
    kLocalePlatformFailed = 11,
    kLocaleUnsupported = 12,
    kLocaleTooLong = 13,
    kLocaleUsesFallback = -127, // what is meant was near enough
    kLocaleUsesDefault = -126,  // the user's locale in place of the one asked for
};

// Errors stay over warnings, and of two alike the higher.
inline void MergeStatus(int& status, int next)
{
    if (next != kLocaleOk && (status == kLocaleOk || status < next))
        status = next;
}

// Of a call of the system that has failed.
inline int SystemLocaleStatus()
{
    const DWORD error = GetLastError();
    return error == ERROR_INVALID_PARAMETER || error == ERROR_INVALID_FLAGS ? kLocaleIllegalArgument
        : error == ERROR_INSUFFICIENT_BUFFER                                ? kLocaleTooLong
                                                                            : kLocaleUnsupported;
}

// Text that a call writes, which answers its length with the closing 0. Empty after a failure.
template <class Call> std::u16string SystemText(const Call& call, int& status)
{
    char16_t usual[128];
    int length = call(usual, int(std::size(usual)));
    if (length > 0)
        return std::u16string(usual, size_t(length) - 1);
    std::u16string text;
    if (GetLastError() == ERROR_INSUFFICIENT_BUFFER && (length = call(nullptr, 0)) > 0) {
        text.resize(size_t(length));
        length = call(text.data(), length);
        text.resize(size_t(std::max(length - 1, 0)));
    }
    if (length <= 0)
        MergeStatus(status, SystemLocaleStatus());
    return text;
}
