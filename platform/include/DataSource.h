#pragma once

#include "ComObject.h"
#include "ole2.h"

// A data object that hands out what it has. Nobody can put anything there or be told of changes,
// unless an heir sees to it.
class DataSource : public ComObject<IDataObject, IID_IDataObject> {
public:
    HRESULT GetDataHere(const FORMATETC*, STGMEDIUM*) override { return E_NOTIMPL; }
    HRESULT GetCanonicalFormatEtc(const FORMATETC*, FORMATETC* out) override
    {
        if (!out)
            return E_INVALIDARG;
        out->ptd = nullptr;
        return E_NOTIMPL;
    }
    HRESULT SetData(const FORMATETC*, STGMEDIUM*, BOOL) override { return E_NOTIMPL; }
    HRESULT EnumFormatEtc(DWORD, IEnumFORMATETC**) override { return E_NOTIMPL; }
    HRESULT DAdvise(const FORMATETC*, DWORD, void*, DWORD*) override { return OLE_E_ADVISENOTSUPPORTED; }
    HRESULT DUnadvise(DWORD) override { return OLE_E_ADVISENOTSUPPORTED; }
    HRESULT EnumDAdvise(void**) override { return OLE_E_ADVISENOTSUPPORTED; }
};
