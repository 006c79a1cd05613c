#pragma once

#include "scriptapi/net/PeerDispatcher.h"

// Its peer is an object of System.Product.
class ProductManagerObject final : public PeerDispatcherObject {
public:
    using PeerDispatcherObject::PeerDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // --- Natives

    void ctor(String* name, bool isShared, FunctionObject* onStatus);
    bool get_running() { return ask(0); }
    bool get_installed() { return ask(m_isShared ? 5 : 1); }
    String* get_installedVersion();
    bool launch(String* parameters);
    bool doDownload(String* caption, String* fileName);

private:
    bool ask(uint32_t method, Atom argument = kUndefinedAtom);

    CountedRef<String> m_name;
    bool m_isShared = false; // lies among the add-ins
};
