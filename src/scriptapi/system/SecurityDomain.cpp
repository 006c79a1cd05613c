#include "scriptapi/system/SecurityDomain.h"

#include "Player/slots/system.h"
#include "net/SecurityContext.h"

bool SecurityDomainObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(static_cast<SecurityDomain*>(m_record));
    return PlayerScriptObject::gcTrace(collector, cursor);
}

bool SecurityDomainClass::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_current);
    return PlayerClassObject::gcTrace(collector, cursor);
}

VMObject* SecurityDomainClass::get_currentDomain()
{
    if (!m_current) {
        m_current = createSecurityDomain(this);
        m_current->setRecord(toplevel()->getCurrentSecurityContext()->GetSecurityDomain(0));
    }
    return m_current;
}
