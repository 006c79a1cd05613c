// XML texts as trees of nodes.

#include "slvm1/XmlNode.h"

#include "memory/ScriptString.h"
#include "net/XMLTextParser.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptValues.h"

#include <cstring>
#include <utility>

XmlDocument* XmlDocument::Create(CorePlayer* player)
{
    return new (player->collector, kGCZeroFill | kGCPointers | kGCFinalize) XmlDocument(player);
}

XmlDocument::~XmlDocument()
{
    delete declaration;
    delete docType;
}

bool XmlDocument::IgnoresWhite()
{
    if (ignoreWhite != kInherited)
        return ignoreWhite == kYes;
    ScriptObject* prototype = m_object ? m_object->ProtoObject() : nullptr;
    const ScriptValue* inherited = prototype ? prototype->FindMemberByName("ignoreWhite") : nullptr;
    return inherited && player->values.ToBoolean(*inherited);
}

void XmlDocument::AddDeclaration(XmlNode* current, int nodeType, const char* source)
{
    CharString*& kept = nodeType == kDeclaration ? declaration : docType;
    if (!kept)
        kept = new CharString;
    if (nodeType == kDocType)
        *kept = source;
    else
        kept->Append(source);
    if (player->GetSwfVersion() == 5)
        current->Append(XmlNode::Create(player, nodeType, ScriptValue()));
}

// Elements with an id are found by it.
void XmlDocument::Register(XmlNode* element, const ScriptValue& id)
{
    if (!m_object || id.GetString()->Length() == 0)
        return;
    ScriptObject* owner = m_object;
    if (player->GetSwfVersion() >= 8) {
        const ScriptValue* map = m_object->PeekMember(player->values.MakeName("idMap"));
        owner = map && map->IsObject() ? map->GetObject() : nullptr;
        if (!owner) {
            owner = player->classes.NewObject();
            m_object->SetMemberByName("idMap", ScriptValue::FromObject(owner));
        }
    }
    owner->DefineMember(player->values.ToName(id), element->GetObject());
}

void XmlDocument::Parse(const char* source)
{
    type = kElement;
    text = ScriptValue();
    delete std::exchange(declaration, nullptr);
    delete std::exchange(docType, nullptr);
    Clear();
    status = 0;
    const int version = player->GetSwfVersion();
    const auto make
        = [&](const CharString& string) { return player->values.MakeStringForVersion(string.Text(), version); };
    XMLTextParser parser(source, int(strlen(source)), version, player, IgnoresWhite());
    XMLToken token;
    XmlNode* current = this;
    int result;
    while ((result = parser.GetNext(token)) == XMLTextParser::kToken) {
        if (token.kind == XMLToken::kDeclaration || token.kind == XMLToken::kDocType) {
            AddDeclaration(current, token.kind == XMLToken::kDeclaration ? kDeclaration : kDocType, token.text.Text());
        } else if (token.kind != XMLToken::kElement) {
            XmlNode* node = XmlNode::Create(player, kText, make(token.text));
            node->hasReferences = token.kind == XMLToken::kText && token.hasReferences;
            current->Append(node);
        } else if (token.isEndTag) {
            const auto isNamed = [&](XmlNode* node) {
                CharString name;
                if (node && node->text.IsString())
                    player->values.ToStringInto(node->text, name);
                return node && node != this && name.Equals(token.name);
            };
            if (!isNamed(current)) {
                status = isNamed(current->parent) ? kMissingEndTag : kWrongEndTag;
                return;
            }
            current = current->parent;
            // An id may be the name of a setter of the document, which takes the element away.
            if (!current) {
                status = kWrongEndTag;
                return;
            }
        } else {
            XmlNode* element = XmlNode::Create(player, kElement, make(token.name));
            ScriptValue id;
            for (const XMLToken::Attribute* attribute = token.attributes; attribute; attribute = attribute->next) {
                const ScriptValue value = make(attribute->value);
                element->GetAttributes()->DefineMember(player->values.ToName(make(attribute->name)), value);
                if (attribute->name.Equals("id"))
                    id = value;
            }
            current->Append(element);
            if (id.IsString())
                Register(element, id);
            if (!token.isEmpty)
                current = element;
        }
    }
    status = result == XMLTextParser::kEnd ? 0 : result;
    if (status == 0 && current != this)
        status = kMissingEndTag;
}
