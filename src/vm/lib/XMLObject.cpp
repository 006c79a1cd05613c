#include "vm/lib/XMLObject.h"

#include "vm/VMCore.h"
#include "vm/lib/XMLClass.h"
#include "vm/lib/XMLEdit.h"
#include "vm/lib/XMLMarkup.h"

// The properties of XML, its comparison and its text. The methods that scripts call are in
// XMLMethods.cpp.

XMLObject::XMLObject(ScriptVTable* vtable, VMObject* delegate, XMLTreeNode* node)
    : XMLValue(vtable, delegate)
    , m_node(node)
    , m_publicNamespace(core()->currentPublicNamespace())
{
}

XMLObject* XMLObject::create(Toplevel* toplevel, XMLTreeNode* node)
{
    ClassClosure* const cls = toplevel->getClass(CoreClass::XML);
    ScriptVTable* const vtable = cls->instanceVTable();
    return new (Collector::Of(cls), kGCTracedObject, vtable->traits->extraSize())
        XMLObject(vtable, cls->prototype(), node);
}

bool XMLObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_node);
    collector->TraceObject(m_publicNamespace);
    return VMObject::gcTrace(collector, cursor);
}

void XMLObject::letGo()
{
    VMObject::letGo();
    if (XMLTreeElement* const element = m_node->asElement())
        element->clearChildren();
}

Multiname ToXMLPattern(Toplevel* toplevel, Atom name)
{
    Multiname given;
    Multiname pattern;
    toplevel->toXMLName(name, given);
    toplevel->toXMLMultiname(given, pattern);
    return pattern;
}

bool IsXMLIndex(const Multiname& name, uint32_t& index)
{
    return name.name && !name.isAttribute() && name.name->asArrayIndex(index);
}

// --- Reading

XMLListObject* XMLObject::nodesNamed(const Multiname& name)
{
    XMLListObject* const list = XMLListObject::create(toplevel(), this, &name);
    list->becomeProperty(m_node, name);
    return list;
}

Atom XMLObject::getPropertyByMultiname(const Multiname& name)
{
    Multiname wanted;
    toplevel()->toXMLMultiname(name, wanted);
    uint32_t index;
    return IsXMLIndex(wanted, index) ? getPropertyByIndex(index) : Atom::Of(nodesNamed(wanted));
}

bool XMLObject::hasPropertyByMultiname(const Multiname& name)
{
    Multiname wanted;
    toplevel()->toXMLMultiname(name, wanted);
    uint32_t index;
    if (IsXMLIndex(wanted, index))
        return index == 0;
    for (uint32_t i = 0; wanted.isAttribute() && i < m_node->numAttributes(); i++) {
        if (m_node->getAttributeAt(i)->matches(wanted))
            return true;
    }
    for (uint32_t i = 0; !wanted.isAttribute() && i < m_node->numChildren(); i++) {
        if (m_node->getChildAt(i)->matchesAsChild(wanted))
            return true;
    }
    return false;
}

Atom XMLObject::getDescendants(const Multiname& name)
{
    Multiname wanted;
    toplevel()->toXMLMultiname(name, wanted);
    XMLListObject* const list = XMLListObject::create(toplevel(), nullptr);
    list->appendDescendants(m_node, wanted);
    return Atom::Of(list);
}

Atom XMLObject::getPropertyByName(Atom name)
{
    Multiname wanted;
    toplevel()->toXMLName(name, wanted);
    return getPropertyByMultiname(wanted);
}

bool XMLObject::hasPropertyByName(Atom name)
{
    Multiname wanted;
    toplevel()->toXMLName(name, wanted);
    return hasPropertyByMultiname(wanted);
}

Atom XMLObject::nameAtIndex(int index)
{
    return index == 1 ? Atom::Of(core()->strings.zero) : kNullAtom;
}

// --- Writing

void XMLObject::setPropertyByName(Atom name, Atom value)
{
    Multiname wanted;
    toplevel()->toXMLName(name, wanted);
    setPropertyByMultiname(wanted, value);
}

void XMLObject::setPropertyByIndex(uint32_t, Atom)
{
    toplevel()->throwTypeError(ScriptError::XmlIndexNotAssignable);
}

void XMLObject::setPropertyByMultiname(const Multiname& name, Atom value)
{
    Multiname wanted;
    toplevel()->toXMLMultiname(name, wanted);
    uint32_t index;
    if (IsXMLIndex(wanted, index))
        setPropertyByIndex(index, value);
    if (!m_node->is(kXMLElement))
        return;
    if (wanted.isAttribute())
        setAttribute(wanted, value);
    else if (!wanted.name || core()->isXMLName(Atom::Of(wanted.name)))
        setChildrenNamed(wanted, value);
}

static String* TextOfAttribute(VMCore* core, Atom value)
{
    XMLListObject* const list = XMLListObject::fromAtom(value);
    if (!list)
        return core->toStringValue(value);
    String* text = core->strings.empty;
    for (uint32_t i = 0; i < list->getLength(); i++) {
        if (i > 0)
            text = core->concatStrings(text, core->newStaticStringLatin1(" "));
        text = core->concatStrings(text, list->getAt(i)->toString());
    }
    return text;
}

void XMLObject::setAttribute(const Multiname& name, Atom value)
{
    String* const text = TextOfAttribute(core(), value);
    XMLTreeElement* const element = m_node->asElement();
    XMLEdit edit(toplevel());
    XMLTreeLeaf* found = nullptr;
    for (uint32_t i = 0; i < element->numAttributes(); i++) {
        XMLTreeLeaf* const attribute = element->getAttributeAt(i);
        if (!attribute->matches(name))
            continue;
        if (found) {
            edit.removeAttribute(element, i--);
            continue;
        }
        found = attribute;
        edit.notify(
            element, core()->strings.attributeChanged, Atom::Of(found->localName()), Atom::Of(attribute->value()));
        found->setValue(text);
    }
    if (!found && name.name) {
        found = XMLTreeLeaf::create(core(), kXMLAttribute, text);
        found->setQName(core(), name.name, name.namespaceCount() == 1 ? name.namespaceAt(0) : nullptr);
        element->addAttribute(found);
        edit.notify(element, core()->strings.attributeAdded, Atom::Of(name.name), Atom::Of(text));
    }
    edit.finish();
}

bool IsXMLText(Atom value)
{
    XMLListObject* const list = XMLListObject::fromAtom(value);
    if (list)
        return list->getLength() == 1 && list->getNodeAt(0)->is(kXMLAttribute | kXMLText);
    XMLObject* const xml = XMLObject::fromAtom(value);
    return !xml || xml->node()->is(kXMLAttribute | kXMLText);
}

void XMLObject::setChildrenNamed(const Multiname& name, Atom value)
{
    const bool isText = IsXMLText(value);
    if (isText)
        value = Atom::Of(core()->toStringValue(value));
    else if (XMLListObject* const list = XMLListObject::fromAtom(value))
        value = Atom::Of(list->copy());
    else
        value = Atom::Of(XMLObject::fromAtom(value)->copy());

    XMLTreeElement* const element = m_node->asElement();
    uint32_t index = 0;
    while (index < element->numChildren() && !element->getChildAt(index)->matchesAsChild(name))
        index++;
    const bool isNew = index == element->numChildren();
    XMLEdit edit(toplevel());
    if (!isText || !name.name) {
        edit.take(element, value);
        edit.removeMatchingChildren(element, name, index + 1);
        edit.putTaken(element, index, isNew ? 0 : 1);
        return edit.finish();
    }

    // The text goes into the element of that name.
    edit.removeMatchingChildren(element, name, index + 1);
    if (isNew) {
        XMLTreeElement* const child = XMLTreeElement::create(core());
        const uint32_t count = name.namespaceCount();
        Namespace* const ns = count > 1 ? toplevel()->getDefaultNamespace() : count ? name.namespaceAt(0) : nullptr;
        child->setQName(core(), name.name, ns);
        if (ns)
            child->rirUrScopeNamespace(core(), ns);
        element->appendChild(child);
    }
    XMLTreeElement* const child = element->getChildAt(index)->asElement();
    const bool replacesText
        = !value.string()->isEmpty() && child->numChildren() > 0 && !child->getChildAt(0)->is(kXMLElement);
    edit.removeChildren(child, replacesText, child->numChildren() - replacesText);
    if (!value.string()->isEmpty()) {
        edit.take(child, value);
        edit.putTaken(child, 0, replacesText);
    }
    edit.finish();
}

bool XMLObject::deletePropertyByName(Atom name)
{
    Multiname wanted;
    toplevel()->toXMLName(name, wanted);
    return deletePropertyByMultiname(wanted);
}

bool XMLObject::deletePropertyByMultiname(const Multiname& name)
{
    Multiname wanted;
    toplevel()->toXMLMultiname(name, wanted);
    uint32_t index;
    XMLTreeElement* const element = m_node->asElement();
    if (!element || IsXMLIndex(wanted, index))
        return true;
    XMLEdit edit(toplevel());
    if (!wanted.isAttribute())
        edit.removeMatchingChildren(element, wanted);
    for (uint32_t i = 0; wanted.isAttribute() && i < element->numAttributes(); i++) {
        if (element->getAttributeAt(i)->matches(wanted))
            edit.removeAttribute(element, i--);
    }
    edit.finish();
    return true;
}

// --- Calls

Atom FindXMLMethod(XMLValue* xml, const Multiname& name)
{
    Atom method;
    const bool isPlain = name.name && !name.isAttribute();
    return isPlain && VMObject::findInherited(xml->delegate(), Atom::Of(name.name), method)
        ? method
        : xml->getPropertyByMultiname(name);
}

bool IsEmptyXMLList(Atom value)
{
    XMLListObject* const list = XMLListObject::fromAtom(value);
    return list && list->getLength() == 0;
}

Atom CallXMLMethod(XMLValue* xml, Atom method, const Multiname& name, int argc, Atom* argv)
{
    if (!method.isObject() || XMLValue::fromAtom(method))
        xml->toplevel()->throwTypeError(ScriptError::NotAFunction, xml->core()->errorArgumentText(name));
    argv[0] = Atom::Of(xml);
    return method.object()->call(argc, argv);
}

// The text of simple XML has the methods of strings.
Atom XMLObject::callProperty(const Multiname& name, int argc, Atom* argv)
{
    const Atom method = FindXMLMethod(this, name);
    if (!IsEmptyXMLList(method) || !hasSimpleContent())
        return CallXMLMethod(this, method, name, argc, argv);
    argv[0] = Atom::Of(toString());
    return toplevel()->callProperty(argv[0], name, argc, argv, toplevel()->toVTable(argv[0]));
}

// --- Comparison and text

bool XMLObject::isSameValue(XMLValue* other)
{
    XMLObject* const xml = fromAtom(Atom::Of(other));
    return xml && xml->node() == m_node;
}

bool XMLObject::equalsValue(Atom other)
{
    if (XMLListObject* const list = XMLListObject::fromAtom(other))
        return list->equalsValue(Atom::Of(this));
    if (XMLObject* const xml = fromAtom(other)) {
        const bool isText = m_node->is(kXMLAttribute | kXMLAnyText)
            ? xml->hasSimpleContent()
            : xml->node()->is(kXMLAttribute | kXMLAnyText) && hasSimpleContent();
        return isText ? toString()->equals(xml->toString()) : m_node->deepEquals(toplevel(), xml->node());
    }
    if (other.isNullOrUndefined() || other.isObject())
        return false;
    if (hasSimpleContent())
        return toString()->equals(core()->toStringValue(other));
    return core()->equals(Atom::Of(toString()), other);
}

bool XMLObject::hasSimpleContent()
{
    for (uint32_t i = 0; i < m_node->numChildren(); i++) {
        if (m_node->getChildAt(i)->is(kXMLElement))
            return false;
    }
    return !m_node->is(kXMLComment | kXMLProcessingInstruction);
}

String* XMLObject::toString()
{
    if (m_node->is(kXMLAttribute | kXMLAnyText))
        return m_node->getValue();
    if (!hasSimpleContent())
        return toXMLString();
    StringBuilder builder(core());
    for (uint32_t i = 0; i < m_node->numChildren(); i++) {
        if (const XMLTreeNode* const node = m_node->getChildAt(i); node->is(kXMLAnyText))
            builder.add(node->getValue());
    }
    return builder.toString();
}

String* XMLObject::toXMLString()
{
    StringBuilder builder(core());
    AddXMLMarkup(builder, toplevel(), m_node);
    return builder.toString();
}
