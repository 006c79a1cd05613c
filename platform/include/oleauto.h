#pragma once

#include "objbase.h"

// The type library that the program carries, and its registration.

constexpr HRESULT TYPE_E_CANTLOADLIBRARY = HRESULT(0x80029C4A);
constexpr HRESULT TYPE_E_REGISTRYACCESS = HRESULT(0x8002801C);

enum SYSKIND { SYS_WIN16, SYS_WIN32 };

struct TLIBATTR {
    GUID guid;
    LCID lcid;
    SYSKIND syskind;
    WORD wMajorVerNum;
    WORD wMinorVerNum;
    WORD wLibFlags;
};

struct ITypeLib : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetLibAttr(TLIBATTR** attributes) = 0;
    virtual void STDMETHODCALLTYPE ReleaseTLibAttr(TLIBATTR* attributes) = 0;

protected:
    ~ITypeLib() = default;
};

// The file is this program's, followed by "\" and the number of the library in it.
HRESULT WINAPI LoadTypeLib(LPCWSTR file, ITypeLib** library);
HRESULT WINAPI RegisterTypeLib(ITypeLib* library, LPCWSTR path, LPCWSTR helpFolder);
HRESULT WINAPI UnRegisterTypeLib(
    REFGUID libraryId, WORD majorVersion, WORD minorVersion, LCID language, SYSKIND system);
