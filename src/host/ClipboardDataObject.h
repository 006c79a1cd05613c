#pragma once

#include "memory/Collector.h"
#include "memory/PlainArray.h"
#include "vm/Lists.h"

#include "DataSource.h"

class FunctionObject;
class ScriptVmHost;

// What a player has put on the clipboard, for programs that ask: forms that lie here as blocks of
// memory, and forms that a function of a script puts here when they are wanted.
//
// Main thread. Counted like any COM object; as long as it lives it keeps the functions.
class ClipboardDataObject final : public CollectorRoot, public DataSource {
public:
    explicit ClipboardDataObject(ScriptVmHost& host);

    // ---- for the clipboard of the player

    void Put(UINT format, HGLOBAL block);              // takes it; null: puts nothing
    void PutLater(UINT format, FunctionObject* maker); // instead of what was there
    void Remove(UINT format);
    void Disconnect(); // the player ends: what isn't made by now never will be
    bool IsMaking() const { return m_making > 0; }

    // ---- for others

    HRESULT GetData(const FORMATETC* format, STGMEDIUM* medium) override;
    HRESULT QueryGetData(const FORMATETC* format) override;
    HRESULT SetData(const FORMATETC* format, STGMEDIUM* medium, BOOL release) override;
    HRESULT EnumFormatEtc(DWORD direction, IEnumFORMATETC** formats) override;

private:
    struct Form {
        FORMATETC format;
        HGLOBAL block; // null: not made yet
    };

    ~ClipboardDataObject() override;
    int Find(const FORMATETC& format) const; // -1: not here
    int FindOrAdd(UINT format);
    void Make(int index);

    ScriptVmHost* m_host; // null once the player has ended
    int m_making = 0;
    PlainArray<Form> m_forms;
    RCList<FunctionObject> m_makers; // of the forms; null for those with data
};
