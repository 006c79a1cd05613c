#pragma once

#include "scriptapi/PlayerObjects.h"

class SecurityDomain;

// The origin that content shares with others, as its scripts hold it.
class SecurityDomainObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    SecurityDomain* record() const { return m_record; }
    void setRecord(SecurityDomain* record) { m_record = record; }

private:
    TracedPointer<SecurityDomain> m_record;
};

class SecurityDomainClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMObject* get_currentDomain(); // to one site always the same

private:
    CountedRef<SecurityDomainObject> m_current;
};
