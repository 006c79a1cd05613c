#pragma once

#include "clipboard.h"
#include "objbase.h"

// Data objects, and the clipboard through them.

constexpr HRESULT DV_E_FORMATETC = HRESULT(0x80040064);
constexpr HRESULT OLE_E_ADVISENOTSUPPORTED = HRESULT(0x80040003);
constexpr HRESULT CLIPBRD_E_CANT_OPEN = HRESULT(0x800401D0);
constexpr HRESULT DRAGDROP_E_NOTREGISTERED = HRESULT(0x80040100);
constexpr HRESULT DRAGDROP_E_ALREADYREGISTERED = HRESULT(0x80040101);

constexpr DWORD DVASPECT_CONTENT = 1;
constexpr DWORD TYMED_NULL = 0;
constexpr DWORD TYMED_HGLOBAL = 1;
constexpr DWORD DATADIR_GET = 1;
constexpr DWORD DATADIR_SET = 2;

struct FORMATETC {
    UINT cfFormat;
    void* ptd; // the device it is meant for
    DWORD dwAspect;
    LONG lindex;
    DWORD tymed;
};

struct STGMEDIUM {
    DWORD tymed;
    HGLOBAL hGlobal;
    IUnknown* pUnkForRelease; // gives the memory back, in place of the receiver
};

struct IEnumFORMATETC : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE Next(ULONG count, FORMATETC* formats, ULONG* fetched) = 0;
    virtual HRESULT STDMETHODCALLTYPE Skip(ULONG count) = 0;
    virtual HRESULT STDMETHODCALLTYPE Reset() = 0;
    virtual HRESULT STDMETHODCALLTYPE Clone(IEnumFORMATETC** other) = 0;

protected:
    ~IEnumFORMATETC() = default;
};

struct IDataObject : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE GetData(const FORMATETC* format, STGMEDIUM* medium) = 0;
    virtual HRESULT STDMETHODCALLTYPE GetDataHere(const FORMATETC* format, STGMEDIUM* medium) = 0;
    virtual HRESULT STDMETHODCALLTYPE QueryGetData(const FORMATETC* format) = 0;
    virtual HRESULT STDMETHODCALLTYPE GetCanonicalFormatEtc(const FORMATETC* in, FORMATETC* out) = 0;
    virtual HRESULT STDMETHODCALLTYPE SetData(const FORMATETC* format, STGMEDIUM* medium, BOOL release) = 0;
    virtual HRESULT STDMETHODCALLTYPE EnumFormatEtc(DWORD direction, IEnumFORMATETC** formats) = 0;
    virtual HRESULT STDMETHODCALLTYPE DAdvise(const FORMATETC* format, DWORD flags, void* sink, DWORD* connection) = 0;
    virtual HRESULT STDMETHODCALLTYPE DUnadvise(DWORD connection) = 0;
    virtual HRESULT STDMETHODCALLTYPE EnumDAdvise(void** connections) = 0;

protected:
    ~IDataObject() = default;
};

inline constexpr IID IID_IEnumFORMATETC { 0x00000103, 0x0000, 0x0000, { 0xC0, 0, 0, 0, 0, 0, 0, 0x46 } };
inline constexpr IID IID_IDataObject { 0x0000010E, 0x0000, 0x0000, { 0xC0, 0, 0, 0, 0, 0, 0, 0x46 } };

HRESULT WINAPI SHCreateStdEnumFmtEtc(UINT count, const FORMATETC* formats, IEnumFORMATETC** enumerator);

// Each one is undone by an OleUninitialize() on the same thread; the last flushes.
HRESULT WINAPI OleInitialize(LPVOID reserved);
void WINAPI OleUninitialize();

// Other programs get the data when they ask for it: GetData() is called on the thread that set
// the object, while that runs messages, and always returns. Null empties the clipboard.
HRESULT WINAPI OleSetClipboard(IDataObject* object);
// The program's own object, or one that asks other programs.
HRESULT WINAPI OleGetClipboard(IDataObject** object);
HRESULT WINAPI OleIsCurrentClipboard(IDataObject* object); // S_FALSE: no longer
HRESULT WINAPI OleFlushClipboard();                        // takes all data, and lets the object go

void WINAPI ReleaseStgMedium(STGMEDIUM* medium);
HRESULT WINAPI CopyStgMedium(const STGMEDIUM* from, STGMEDIUM* to);

// ---- Files that the user drags from other programs

constexpr DWORD DROPEFFECT_COPY = 1;
using POINTL = POINT; // of the screen

struct IDropTarget : IUnknown {
    virtual HRESULT STDMETHODCALLTYPE DragEnter(IDataObject* data, DWORD keys, POINTL point, DWORD* effect) = 0;
    virtual HRESULT STDMETHODCALLTYPE DragOver(DWORD keys, POINTL point, DWORD* effect) = 0;
    virtual HRESULT STDMETHODCALLTYPE DragLeave() = 0;
    virtual HRESULT STDMETHODCALLTYPE Drop(IDataObject* data, DWORD keys, POINTL point, DWORD* effect) = 0;

protected:
    ~IDropTarget() = default;
};

constexpr IID IID_IDropTarget { 0x00000122, 0x0000, 0x0000, { 0xC0, 0, 0, 0, 0, 0, 0, 0x46 } };

// The object hears of files over a top-level window, on the thread that registers it (one for all windows), while that
// runs messages. The data are of CF_HDROP. The other program is told at once that they are copied, whatever the object
// answers, or that they are refused, while the window waits for a dialog.
HRESULT WINAPI RegisterDragDrop(HWND window, IDropTarget* target);
HRESULT WINAPI RevokeDragDrop(HWND window);
