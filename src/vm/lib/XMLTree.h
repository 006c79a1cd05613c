#pragma once

#include "vm/Lists.h"
#include "vm/Multiname.h"

class XMLTreeElement;
class XMLTreeLeaf;

// The nodes of an XML document. Scripts never see them: an XMLObject is a handle on one,
// and many handles may lie on the same node.
//
// A node has at most one parent, which names it among its children or attributes. Names
// are interned. No destructor of a node ever runs: what dies with a document goes in the
// same collection.

enum XMLNodeKind : uint32_t { // one bit each, so that a mask tests for several
    kXMLAttribute = 2,
    kXMLText = 4,
    kXMLCData = 8,
    kXMLComment = 16,
    kXMLProcessingInstruction = 32,
    kXMLElement = 64,
};
constexpr uint32_t kXMLAnyText = kXMLText | kXMLCData;

// What the name of a node refers to when its local name alone doesn't say it all.
class XMLNameRecord final : public CollectedObject {
public:
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    TracedRef<String> name;
    CountedRef<Namespace> ns;          // null: none
    CountedRef<VMObject> notification; // the function that hears of changes below the node
};

class XMLTreeNode : public CollectedObject {
public:
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    XMLNodeKind getKind() const { return m_kind; }
    bool is(uint32_t kinds) const { return m_kind & kinds; }
    XMLTreeElement* asElement(); // null for any other node
    const XMLTreeElement* asElement() const { return const_cast<XMLTreeNode*>(this)->asElement(); }
    String* getValue() const; // null for elements

    XMLTreeElement* parent() const { return m_parent; }
    void setParent(XMLTreeElement* parent) { m_parent = parent; }
    bool isWithin(const XMLTreeNode* node) const; // that node or below it

    // --- Name

    bool hasName() const { return localName(); }
    String* localName() const { return record() ? record()->name.get() : FromWord<String>(m_name); }
    Namespace* getNamespace() const { return record() ? record()->ns.get() : nullptr; } // null: none
    bool getQName(Multiname& name, Namespace* publicNamespace) const;                   // false without a name
    void setQName(VMCore* core, String* name, Namespace* ns);
    // A pattern without a name means any; so does one without namespaces.
    bool matches(const Multiname& pattern) const;
    bool matchesAsChild(const Multiname& pattern) const; // only elements offer their names
    bool hasSameName(const XMLTreeNode* other) const;

    VMObject* getNotification() const { return record() ? record()->notification.get() : nullptr; }
    void setNotification(VMObject* function);
    bool isInNotifyingTree() const;

    // --- What only elements have

    uint32_t numChildren() const;
    XMLTreeNode* getChildAt(uint32_t index) const;
    uint32_t numAttributes() const;
    XMLTreeLeaf* getAttributeAt(uint32_t index) const;

    // --- Whole trees

    // Without parent. Leaves out what the settings of the XML class ignore.
    XMLTreeNode* deepCopy(Toplevel* toplevel) const;
    bool deepEquals(Toplevel* toplevel, const XMLTreeNode* other) const;
    // The declarations that hold at the node, innermost first.
    void collectInScopeNamespaces(RCList<Namespace>& list) const;
    void detachTree(Toplevel* toplevel); // takes everything below the node apart

protected:
    XMLTreeNode(XMLNodeKind kind, XMLTreeElement* parent)
        : m_parent(parent)
        , m_kind(kind)
    {
    }

private:
    static constexpr uint32_t kRecordBit = 1;

    XMLNameRecord* record() const { return m_name & kRecordBit ? FromWord<XMLNameRecord>(m_name - 1) : nullptr; }
    XMLNameRecord* makeRecord();
    void setNameWord(uint32_t word);

    TracedRef<XMLTreeElement> m_parent;
    uint32_t m_name = 0; // an interned string, or a record and its bit
    XMLNodeKind m_kind;
};

class XMLTreeLeaf final : public XMLTreeNode {
public:
    static XMLTreeLeaf* create(VMCore* core, XMLNodeKind kind, String* value, XMLTreeElement* parent = nullptr);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    String* value() const { return m_value; }
    void setValue(String* value) { m_value = value; }

private:
    XMLTreeLeaf(XMLNodeKind kind, String* value, XMLTreeElement* parent)
        : XMLTreeNode(kind, parent)
        , m_value(value)
    {
    }

    CountedRef<String> m_value;
};

// The children of an element. Most have one at most, which needs no list.
class XMLChildren {
public:
    XMLChildren()
        : m_word(0)
    {
    }
    ~XMLChildren() { }
    XMLChildren(const XMLChildren&) = delete;

    uint32_t length() const { return isSingle() ? 1 : m_list.length(); }
    XMLTreeNode* at(uint32_t index) const { return isSingle() ? single() : m_list.at(index); }
    void add(XMLTreeNode* node);
    void splice(uint32_t index, uint32_t removed, const GCList<XMLTreeNode>& inserted);
    void reserve(uint32_t count);
    void clear() { m_word = 0; }
    void trace(Collector* collector) const;

private:
    static constexpr uint32_t kSingleBit = 1;

    bool isSingle() const { return m_word & kSingleBit; }
    XMLTreeNode* single() const { return FromWord<XMLTreeNode>(m_word - kSingleBit); }
    void convertToList();

    union {
        uint32_t m_word; // the only child and its bit, or the list's
        GCList<XMLTreeNode> m_list;
    };
};

class XMLTreeElement final : public XMLTreeNode {
public:
    static XMLTreeElement* create(VMCore* core, XMLTreeElement* parent = nullptr);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    const XMLChildren& children() const { return m_children; }
    void appendChild(XMLTreeNode* node);
    void clearChildren();
    // Puts the nodes, which have no parent, in place of some children.
    void replaceChildren(uint32_t index, uint32_t removed, const GCList<XMLTreeNode>& nodes);
    int indexOfChild(const XMLTreeNode* node) const; // -1 when it is none
    // Of one element at a time it is known whether its children and their names are still
    // those that a list was made of.
    void noteListed() const { s_lastListed = this; }
    bool isAsListed() const { return s_lastListed == this; }

    const GCList<XMLTreeLeaf>& attributes() const { return m_attributes; }
    void reserveAttributes(uint32_t count);
    void addAttribute(XMLTreeLeaf* attribute);
    void removeAttribute(uint32_t index);

    const RCList<Namespace>& namespaces() const { return m_namespaces; } // declared here
    void declareNamespace(Namespace* ns);                                // whatever else is declared
    void removeNamespaceAt(uint32_t index) { m_namespaces.removeAt(index); }
    // Declares it in place of an earlier one of its prefix. Names that had the prefix keep
    // their namespace, but no longer say how it is written.
    void rirUrScopeNamespace(VMCore* core, Namespace* ns);
    int findNamespaceByPrefixAndURI(const Namespace* ns) const; // -1 when it isn't declared here

private:
    friend class XMLTreeNode;

    explicit XMLTreeElement(XMLTreeElement* parent)
        : XMLTreeNode(kXMLElement, parent)
    {
    }

    void noteChange() const
    {
        if (s_lastListed == this)
            s_lastListed = nullptr;
    }

    static const XMLTreeElement* s_lastListed; // never followed

    GCList<XMLTreeLeaf> m_attributes;
    RCList<Namespace> m_namespaces;
    XMLChildren m_children;
};

// --- Short ways

inline XMLTreeElement* XMLTreeNode::asElement()
{
    return is(kXMLElement) ? static_cast<XMLTreeElement*>(this) : nullptr;
}
inline String* XMLTreeNode::getValue() const
{
    return is(kXMLElement) ? nullptr : static_cast<const XMLTreeLeaf*>(this)->value();
}
inline uint32_t XMLTreeNode::numChildren() const
{
    return is(kXMLElement) ? asElement()->children().length() : 0;
}
inline XMLTreeNode* XMLTreeNode::getChildAt(uint32_t index) const
{
    return asElement()->children().at(index);
}
inline uint32_t XMLTreeNode::numAttributes() const
{
    return is(kXMLElement) ? asElement()->attributes().length() : 0;
}
inline XMLTreeLeaf* XMLTreeNode::getAttributeAt(uint32_t index) const
{
    return asElement()->attributes().at(index);
}
