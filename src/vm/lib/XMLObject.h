#pragma once

#include "vm/ClassClosure.h"
#include "vm/Toplevel.h"
#include "vm/XMLValue.h"
#include "vm/lib/XMLTree.h"

class ArrayObject;
class FunctionObject;
class XMLListObject;

// A handle on one node of an XML document. Handles come and go: each method that gives a
// node makes a new one, and two handles on one node are the same value.
class XMLObject final : public XMLValue {
public:
    static XMLObject* create(Toplevel* toplevel, XMLTreeNode* node);
    static XMLObject* fromAtom(Atom value) // null for any other value
    {
        return value.isObjectOfBuiltinType(BuiltinType::XML) ? static_cast<XMLObject*>(value.object()) : nullptr;
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void letGo() override;
    XMLTreeNode* node() const { return m_node; }
    Namespace* publicNamespace() const { return m_publicNamespace; } // in which plain names are read

    // --- Properties are lists of nodes. A name is looked up in the default XML namespace, too.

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
    // The only index is 0, which is the object itself.
    Atom getPropertyByIndex(uint32_t index) override { return index == 0 ? Atom::Of(this) : kUndefinedAtom; }
    void setPropertyByIndex(uint32_t index, Atom value) override; // XmlIndexNotAssignable
    bool deletePropertyByIndex(uint32_t) override { return true; }
    bool hasPropertyByIndex(uint32_t index) override { return index == 0; }
    Atom nameAtIndex(int index) override;
    Atom valueAtIndex(int index) override { return index == 1 ? Atom::Of(this) : kUndefinedAtom; }
    int nextIndex(int index) override { return index == 0 ? 1 : 0; }

    Atom toPrimitive() override { return Atom::Of(toString()); }
    String* convertToString() override { return toString(); }
    bool equalsValue(Atom other) override;
    bool isSameValue(XMLValue* other) override;

    // --- Natives

    bool hasOwnProperty(Atom name) { return hasPropertyByName(name); }
    bool propertyIsEnumerable(Atom name);
    XMLObject* addNamespace(Atom ns);
    XMLObject* appendChild(Atom child);
    XMLListObject* attribute(Atom name);
    XMLListObject* attributes();
    XMLListObject* child(Atom name);
    int32_t childIndex();
    XMLListObject* children();
    XMLListObject* comments();
    bool contains(Atom value);
    XMLObject* copy();
    XMLListObject* descendants(Atom name);
    XMLListObject* elements(Atom name);
    bool hasComplexContent();
    bool hasSimpleContent() override;
    ArrayObject* inScopeNamespaces();
    Atom insertChildAfter(Atom after, Atom child);
    Atom insertChildBefore(Atom before, Atom child);
    Atom localName();
    Atom name();
    Atom _namespace(Atom prefix, int32_t count);
    ArrayObject* namespaceDeclarations();
    String* nodeKind();
    XMLObject* normalize();
    Atom parent();
    XMLObject* prependChild(Atom child);
    XMLListObject* processingInstructions(Atom name);
    XMLObject* removeNamespace(Atom ns);
    XMLObject* replace(Atom name, Atom value);
    XMLObject* setChildren(Atom children);
    void setLocalName(Atom name);
    void setName(Atom name);
    void setNamespace(Atom ns);
    XMLListObject* text();
    String* toString();
    String* toXMLString() override;
    FunctionObject* notification();
    Atom setNotification(Atom function); // WrongArgument for what is neither null nor a function

private:
    XMLObject(ScriptVTable* vtable, VMObject* delegate, XMLTreeNode* node);

    XMLListObject* nodesNamed(const Multiname& name); // a normalised one
    void setAttribute(const Multiname& name, Atom value);
    void setChildrenNamed(const Multiname& name, Atom value);
    XMLListObject* childrenOfKind(uint32_t kinds, const Multiname& name);
    Atom insertBeside(Atom sibling, Atom child, bool after);
    Atom preparedChild(Atom value);
    String* requireXMLName(String* name); // WrongXmlName
    void declareWhereUsed(Namespace* ns);

    TracedRef<XMLTreeNode> m_node;
    CountedRef<Namespace> m_publicNamespace;
};

// A name that a method was given, as nodes are compared with it.
Multiname ToXMLPattern(Toplevel* toplevel, Atom name);
// True for the name of an element of a list, such as x["2"].
bool IsXMLIndex(const Multiname& name, uint32_t& index);
// What is written as plain text: everything but elements, comments and the like.
bool IsXMLText(Atom value);

// What a call of that name on XML means: a method of a prototype, or else the property.
Atom FindXMLMethod(XMLValue* xml, const Multiname& name);
bool IsEmptyXMLList(Atom value);
Atom CallXMLMethod(XMLValue* xml, Atom method, const Multiname& name, int argc, Atom* argv); // NotAFunction
