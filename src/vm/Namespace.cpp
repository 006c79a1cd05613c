#include "vm/Multiname.h"
#include "vm/VMCore.h"

// --- Namespace

Namespace::Namespace(Atom prefix, String* uri, NamespaceKind kind, uint32_t apiVersion)
    : m_prefix(prefix)
    , m_uri(0)
    , m_apiVersion(apiVersion)
{
    WriteBarrierCountedSlot(&m_uri, ToWord(uri) | uint32_t(kind));
    MakePermanent(this); // names keep it, which count nothing
}

Namespace::~Namespace()
{
    ReleaseCountedAtom(&m_uri);
}

bool Namespace::gcTrace(Collector* collector, uint32_t)
{
    collector->TraceAtom(prefix().word);
    collector->TraceObject(uri());
    return false;
}

bool Namespace::isEmptyPublic() const
{
    return kind() == NamespaceKind::Public && uri() && uri()->isEmpty();
}
bool Namespace::hasPrefix() const
{
    return prefix().isString() && !prefix().string()->isEmpty();
}

bool Namespace::equals(const Namespace* other) const
{
    if (this == other)
        return true;
    if (!uri() || !other->uri() || isPrivate())
        return false;
    return m_uri == other->m_uri && m_apiVersion == other->m_apiVersion;
}

int Namespace::nextIndex(int index) const
{
    return index < 2 ? index + 1 : 0;
}

Atom Namespace::nameAtIndex(VMCore* core, int index) const
{
    return index == 1 ? Atom::Of(core->strings.uri) : index == 2 ? Atom::Of(core->strings.prefix) : kNullStringAtom;
}

Atom Namespace::valueAtIndex(int index) const
{
    return index == 1 ? Atom::Of(uri()) : index == 2 ? prefix() : kUndefinedAtom;
}

// --- NamespaceSet

NamespaceSet* NamespaceSet::create(Collector* collector, uint32_t count)
{
    return new (collector, kGCRecord, size_t(count) * sizeof(TracedRef<Namespace>)) NamespaceSet(count);
}

void NamespaceSet::set(uint32_t index, Namespace* ns)
{
    m_namespaces[index] = ns;
    if (ns->isEmptyPublic())
        m_countAndPublic |= 1;
}

bool NamespaceSet::gcTrace(Collector* collector, uint32_t)
{
    for (uint32_t i = 0; i < count(); i++)
        collector->TraceObject(at(i));
    return false;
}

// --- Multiname

Namespace* Multiname::namespaceAt(uint32_t index) const
{
    if (!hasSet())
        return ns;
    return set ? set->at(index) : nullptr;
}

bool Multiname::containsPublic() const
{
    return hasNamespace() && (hasSet() ? set->containsPublic() : ns->isEmptyPublic());
}

bool Multiname::isPlainPublic() const
{
    return name && !(flags & (kAttribute | kRuntimeName)) && containsPublic();
}

void Multiname::setNamespace(Namespace* single)
{
    ns = single;
    flags &= ~uint32_t(kNamespaceSet);
}

void Multiname::setNamespaces(NamespaceSet* several)
{
    set = several;
    flags |= kNamespaceSet;
}

// --- MultinameField

MultinameField& MultinameField::operator=(const Multiname& name)
{
    m_name = name.name;
    m_namespace = name.ns; // the same place holds a set
    m_flags = name.flags;
    return *this;
}

MultinameField::operator Multiname() const
{
    Multiname name(m_name, m_namespace);
    name.flags = m_flags;
    return name;
}

void MultinameField::trace(Collector* collector) const
{
    collector->TraceObject(m_name);
    collector->TraceObject(m_namespace);
}
