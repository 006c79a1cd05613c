#pragma once

#include "scriptapi/PlayerObjects.h"

class ByteArrayObject;
class ScriptDomainEnv;
class SecurityDomain;

// The definitions that content brings along, as scripts hold them. Many such objects may
// stand for one domain.
class ApplicationDomainObject final : public PlayerScriptObject {
public:
    using PlayerScriptObject::PlayerScriptObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // The owner may be null until it is known: nobody gets anything then.
    static ApplicationDomainObject* wrap(MovieToplevel* toplevel, ScriptDomainEnv* domainEnv, SecurityContext* owner);

    static ScriptDomainEnv* freshEnv(MovieToplevel* toplevel, ScriptDomainEnv* base = nullptr); // null: the player's

    ScriptDomainEnv* domainEnv() const { return m_domainEnv; }
    SecurityContext* owner() const { return m_owner; }
    void bind(SecurityContext* owner) { m_owner = owner; }
    SecurityDomain* securityDomain() const { return m_securityDomain; }

    // --- Natives

    void ctor(ApplicationDomainObject* parent);
    VMObject* get_parentDomain();
    Atom getDefinition(String* name);
    bool hasDefinition(String* name);
    ByteArrayObject* get_domainMemory();
    void set_domainMemory(ByteArrayObject* bytes);

private:
    MovieToplevel* owningToplevel() const;
    bool mayScript(); // without an error
    void requireAccess();

    TracedRef<ScriptDomainEnv> m_domainEnv;
    TracedPointer<SecurityContext> m_owner; // of the content, whose access rules hold
    TracedPointer<SecurityDomain> m_securityDomain;
};

class ApplicationDomainClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    VMObject* get_currentDomain(); // a new object each time
    uint32_t get_MIN_DOMAIN_MEMORY_LENGTH();
};
