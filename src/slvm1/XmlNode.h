#pragma once

#include "memory/CharString.h"
#include "memory/TracedPointer.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValue.h"

// A node of the XML trees of SL1 and SL2 scripts. The tree lies here; a script object is made for a
// node when a script asks for it. A reference to any node keeps its whole tree.
//
// Trees are as deep as a text says, so everything here goes along the links in loops.
class XmlNode : public CollectedObject {
public:
    enum Type : int {
        kElement = 1,
        kText = 3,
        kDeclaration = 4, // only in content below SWF 6
        kDocType = 5,     // only in content below SWF 6
    };

    static XmlNode* Create(CorePlayer* player, int type, const ScriptValue& text);
    // The node behind an XMLNode or XML object, else null.
    static XmlNode* Of(const ScriptValue& value);

    explicit XmlNode(CorePlayer* player)
        : player(player)
    {
    }
    virtual class XmlDocument* AsDocument() { return nullptr; }

    bool IsElement() const { return type == kElement; }
    void BecomeElement(const ScriptValue& name);
    void BecomeText(const ScriptValue& value);
    ScriptValue GetValue(); // of a text, with its entities decoded

    ScriptObject* GetAttributes();           // made on demand
    ScriptObject* GetChildNodes();           // the same array every time
    ScriptValue GetObject();                 // the script object, made on demand
    void SetObject(ScriptObject* newObject); // gives it the properties of nodes

    // Nothing when the child holds this node, or is one of its children already.
    void Append(XmlNode* child);
    void InsertBefore(XmlNode* child, XmlNode* before);
    void Remove(); // from its parent
    void Clear();  // all children and attributes
    XmlNode* Clone(bool deep);

    void Serialise(CharString& out);
    // Up the tree; undefined without one.
    ScriptValue FindNamespace(const char* prefix);
    ScriptValue FindPrefix(const char* uri);

    CorePlayer* const player;
    int type = kElement;
    ScriptValue text;           // the name of an element, the value of a text
    bool hasReferences = false; // a text that holds its entities as they stand
    TracedPointer<XmlNode> parent;
    TracedPointer<XmlNode> firstChild;
    TracedPointer<XmlNode> lastChild;
    TracedPointer<XmlNode> next;
    TracedPointer<XmlNode> previous;

protected:
    bool MayTake(XmlNode* child) const;
    void Link(XmlNode* child, XmlNode* before);
    XmlNode* Unlink(); // answers where it was
    void RefillChildNodes();
    void Open(CharString& out);
    void Close(CharString& out);
    template <class Use> void ForEachNamespace(Use use);

    CountedPointer<ScriptObject> m_attributes;
    CountedPointer<ScriptObject> m_childNodes;
    CountedPointer<ScriptObject> m_object;
};

class XmlDocument : public XmlNode {
public:
    enum IgnoreWhite : int { kYes, kNo, kInherited };
    // Besides those of the parser.
    enum Status : int { kMissingEndTag = -9, kWrongEndTag = -10 };

    static XmlDocument* Create(CorePlayer* player);
    using XmlNode::XmlNode;
    XmlDocument* AsDocument() override { return this; }

    void Parse(const char* source);
    bool IgnoresWhite();

    int ignoreWhite = kInherited;
    int status = 0;
    ScriptValue contentType;           // undefined until assigned
    ScriptValue loaded;                // undefined until assigned
    CharString* declaration = nullptr; // owned; null: none
    CharString* docType = nullptr;     // owned; null: none
    ~XmlDocument() override;

private:
    void AddDeclaration(XmlNode* current, int nodeType, const char* source);
    void Register(XmlNode* element, const ScriptValue& id);
};

// & < > " ' as entities.
void AppendXmlEscaped(CharString& out, const char* text);
