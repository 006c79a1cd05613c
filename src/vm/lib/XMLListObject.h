#pragma once

#include "vm/lib/XMLObject.h"

class XMLEdit;

// The items of a list, handles or bare nodes. Lists that grow out of one another by adding
// share them until one changes, so building a list one by one takes linear time.
class XMLItems {
public:
    XMLItems() = default;
    ~XMLItems();
    void trace(Collector* collector) const { m_list.gcTrace(collector); }

    uint32_t length() const { return m_length; }
    Atom at(uint32_t index) const { return m_list.at(index); }
    void setHandle(uint32_t index, Atom handle) { m_list.set(index, handle); } // of the node that is there
    void add(Atom item);
    void addAll(XMLItems& other);
    void splice(uint32_t index, uint32_t removed, const AtomList& inserted);

private:
    void takeOver(uint32_t capacity); // a copy of its own

    AtomList m_list; // may go on behind the length, with items of others
    uint32_t m_length = 0;
    bool m_isShared = false;
};

// A list of XML. It remembers whose property it is, so that assigning through an empty
// list creates what is missing.
class XMLListObject final : public XMLValue {
public:
    // target: whose property the list is; null for none, as for the property.
    static XMLListObject* create(Toplevel* toplevel, XMLValue* target, const Multiname* property = nullptr);
    static XMLListObject* join(XMLValue* first, XMLValue* second);
    static XMLListObject* fromAtom(Atom value) // null for any other value
    {
        return value.isObjectOfBuiltinType(BuiltinType::XMLList) ? static_cast<XMLListObject*>(value.object())
                                                                 : nullptr;
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    int32_t length() { return int32_t(m_items.length()); }
    uint32_t getLength() override { return m_items.length(); }
    bool isSingle() const { return m_items.length() == 1; }
    XMLTreeNode* getNodeAt(uint32_t index) const; // null past the end
    XMLObject* getAt(uint32_t index);             // null past the end
    void append(Atom value);                      // XML, or a list, whose target this one takes over
    void appendNode(XMLTreeNode* node);
    void appendProperty(XMLTreeNode* node, const Multiname& name); // its attributes or children of that name
    // The same for a list that is still empty, and stays as it is. Loops ask for x.row[i]
    // again and again: while the element keeps its children, each list takes the items of the
    // one before.
    void becomeProperty(XMLTreeNode* node, const Multiname& name);
    void appendDescendants(XMLTreeNode* node, const Multiname& name);
    void appendChildren(XMLTreeNode* node, uint32_t kinds, const Multiname& name);
    XMLListObject* resolveValue(); // what an assignment through the list changes; null for nothing

    Atom getDescendants(const Multiname& name) override;
    Atom callProperty(const Multiname& name, int argc, Atom* argv) override;
    Atom getPropertyByName(Atom name) override;
    void setPropertyByName(Atom name, Atom value) override;
    bool deletePropertyByName(Atom name) override;
    bool hasPropertyByName(Atom name) override;
    Atom getPropertyByMultiname(const Multiname& name) override;
    void setPropertyByMultiname(const Multiname& name, Atom value) override;
    bool deletePropertyByMultiname(const Multiname& name) override;
    bool hasPropertyByMultiname(const Multiname& name) override;
    Atom getPropertyByIndex(uint32_t index) override;
    void setPropertyByIndex(uint32_t index, Atom value) override;
    bool deletePropertyByIndex(uint32_t index) override;
    bool hasPropertyByIndex(uint32_t index) override { return index < m_items.length(); }
    Atom nameAtIndex(int index) override;
    Atom valueAtIndex(int index) override;
    int nextIndex(int index) override { return uint32_t(index) < m_items.length() ? index + 1 : 0; }

    Atom toPrimitive() override { return Atom::Of(toString()); }
    String* convertToString() override { return toString(); }
    bool equalsValue(Atom other) override;

    // --- Natives

    bool hasOwnProperty(Atom name) { return hasPropertyByName(name); }
    bool propertyIsEnumerable(Atom name);
    XMLListObject* attribute(Atom name);
    XMLListObject* attributes();
    XMLListObject* child(Atom name);
    XMLListObject* children();
    XMLListObject* comments();
    bool contains(Atom value);
    XMLListObject* copy();
    XMLListObject* descendants(Atom name);
    XMLListObject* elements(Atom name);
    bool hasComplexContent();
    bool hasSimpleContent() override;
    XMLListObject* normalize();
    Atom parent();
    XMLListObject* processingInstructions(Atom name);
    XMLListObject* text();
    String* toString();
    String* toXMLString() override;

    // Those that make sense for one node only; XmlListNotSingle otherwise.
    XMLObject* addNamespace(Atom ns) { return onlyItem()->addNamespace(ns); }
    XMLObject* appendChild(Atom child) { return onlyItem()->appendChild(child); }
    int32_t childIndex() { return onlyItem()->childIndex(); }
    ArrayObject* inScopeNamespaces() { return onlyItem()->inScopeNamespaces(); }
    Atom insertChildAfter(Atom after, Atom child) { return onlyItem()->insertChildAfter(after, child); }
    Atom insertChildBefore(Atom before, Atom child) { return onlyItem()->insertChildBefore(before, child); }
    Atom localName() { return onlyItem()->localName(); }
    Atom name() { return onlyItem()->name(); }
    Atom _namespace(Atom prefix, int32_t count) { return onlyItem()->_namespace(prefix, count); }
    ArrayObject* namespaceDeclarations() { return onlyItem()->namespaceDeclarations(); }
    String* nodeKind() { return onlyItem()->nodeKind(); }
    XMLObject* prependChild(Atom child) { return onlyItem()->prependChild(child); }
    XMLObject* removeNamespace(Atom ns) { return onlyItem()->removeNamespace(ns); }
    XMLObject* replace(Atom name, Atom value) { return onlyItem()->replace(name, value); }
    XMLObject* setChildren(Atom children) { return onlyItem()->setChildren(children); }
    void setLocalName(Atom name) { onlyItem()->setLocalName(name); }
    void setName(Atom name) { onlyItem()->setName(name); }
    void setNamespace(Atom ns) { onlyItem()->setNamespace(ns); }

private:
    XMLListObject(ScriptVTable* vtable, VMObject* delegate, XMLValue* target, const Multiname* property);

    XMLObject* onlyItem();
    void fixTargetObject();
    void setProperty(const Multiname* name);
    void addItem(Atom value); // at the end of list and target
    void replaceItem(uint32_t index, Atom value);
    void removeItem(XMLEdit& edit, uint32_t index);
    void replaceItems(uint32_t index, uint32_t count, const GCList<XMLTreeNode>& nodes);
    // A new list of what the function appends for each item.
    template <class Append> XMLListObject* collect(const Multiname* property, Append append);

    XMLItems m_items;
    CountedRef<XMLValue> m_target;
    MultinameField m_property;
    bool m_hasProperty = false;
    bool m_needsTarget = false; // nodes came since target and property were last right
};
