#include "slvm1/XmlNode.h"

#include "memory/CodePoints.h"
#include "memory/Unicode.h"
#include "net/XMLTextParser.h"
#include "player/CorePlayer.h"
#include "player/RequestTexts.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptValues.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/XmlNatives.h"

#include <cstdlib>
#include <cstring>

static constexpr uint32_t kNodeFlags = kGCZeroFill | kGCPointers | kGCFinalize;

// ---- Entities

namespace {

struct Entity {
    const char* name;
    char16_t unit;
};
constexpr Entity kEntities[]
    = { { "amp", '&' }, { "lt", '<' }, { "gt", '>' }, { "quot", '"' }, { "apos", '\'' }, { "nbsp", 0xa0 } };

void AppendCharacter(CharString& out, uint32_t code, int swfVersion)
{
    AppendCodePoint(out, swfVersion < 6 && code < 0x100 ? CharacterOfOldCode(int(code)) : code);
}

// The character that the name between "&" and ";" means; 0 for an unknown one.
uint32_t CharacterOf(const char* name, size_t length, int swfVersion)
{
    if (*name == '#') {
        const bool isHex = name[1] == 'x';
        char* end;
        const unsigned long code = strtoul(name + (isHex ? 2 : 1), &end, isHex ? 16 : 10);
        const unsigned long last = swfVersion < 6 ? 0xffff : 0x10ffff;
        return end == name + length && code <= last ? uint32_t(code) : 0;
    }
    for (const Entity& entity : kEntities) {
        if (strlen(entity.name) == length && strncmp(entity.name, name, length) == 0)
            return entity.unit;
    }
    return 0;
}

// A number names a byte of the system's code page, or two of them.
void AppendCodePageBytes(CharString& out, uint32_t code)
{
    const char bytes[] = { char(code >> 8), char(code) };
    const int count = code > 0xff ? 2 : 1;
    char* text = DecodeToUTF8(bytes + 2 - count, count, kTextSystem);
    out.Append(text);
    FixedFree(text);
}

void DecodeEntities(const char* text, CharString& out, int swfVersion, bool useCodePage)
{
    while (*text) {
        const size_t plain = strcspn(text, "&");
        out.AppendN(text, int(plain));
        text += plain;
        if (!*text)
            break;
        constexpr size_t kLongest = 16;
        const size_t length = strcspn(text + 1, ";&");
        const bool isWhole = length <= kLongest && text[1 + length] == ';';
        const uint32_t character = isWhole ? CharacterOf(text + 1, length, swfVersion) : 0;
        if (character) {
            if (useCodePage && swfVersion >= 6 && text[1] == '#' && character <= 0xffff)
                AppendCodePageBytes(out, character);
            else
                AppendCharacter(out, character, swfVersion);
            text += length + 2;
        } else {
            out.AppendChar(*text++);
        }
    }
}

} // namespace

void AppendXmlEscaped(CharString& out, const char* text)
{
    while (*text) {
        const size_t plain = strcspn(text, "&<>\"'");
        out.AppendN(text, int(plain));
        text += plain;
        for (const Entity& entity : kEntities) {
            if (*text && char16_t(*text) == entity.unit) {
                out.AppendFormat("&%s;", entity.name);
                text++;
                break;
            }
        }
    }
}

// ---- One node

XmlNode* XmlNode::Create(CorePlayer* player, int type, const ScriptValue& text)
{
    XmlNode* node = new (player->collector, kNodeFlags) XmlNode(player);
    node->type = type;
    node->text = text;
    return node;
}

XmlNode* XmlNode::Of(const ScriptValue& value)
{
    const ScriptObject* object = value.IsObject() ? value.GetObject() : nullptr;
    const bool isNode
        = object && (object->GetKind() == ScriptObject::kXml || object->GetKind() == ScriptObject::kXmlNode);
    return isNode ? object->NativeDataAs<XmlNode>() : nullptr;
}

void XmlNode::BecomeElement(const ScriptValue& name)
{
    type = kElement;
    text = name;
    hasReferences = false;
}

void XmlNode::BecomeText(const ScriptValue& value)
{
    type = kText;
    text = value;
    hasReferences = false;
}

ScriptValue XmlNode::GetValue()
{
    if (hasReferences) {
        hasReferences = false;
        CharString source, decoded;
        player->values.ToStringInto(text, source);
        const int version = player->GetSwfVersion();
        DecodeEntities(source.Text(), decoded, version, UsesCodePage(*player, player->CurrentContext()));
        text = player->values.MakeStringForVersion(decoded.Text(), version);
    }
    return text;
}

ScriptObject* XmlNode::GetAttributes()
{
    if (!m_attributes)
        m_attributes = player->classes.NewObject();
    return m_attributes;
}

ScriptValue XmlNode::GetObject()
{
    const bool isHidden = type == kDeclaration || type == kDocType;
    if (isHidden && player->GetSwfVersion() != 5)
        return ScriptValue();
    if (!m_object) {
        ScriptObject* object = ScriptObject::Create(player);
        player->classes.SetObjectClassByName(object, "XMLNode");
        if (object->BecomeNative(ScriptObject::kXmlNode, nullptr, nullptr))
            SetObject(object);
    }
    return ScriptValue::FromObject(m_object);
}

void XmlNode::SetObject(ScriptObject* newObject)
{
    m_object = newObject;
    newObject->SetNativeObject(this);
    AddXmlProperties(newObject, AsDocument() != nullptr);
}

// ---- The tree

ScriptObject* XmlNode::GetChildNodes()
{
    if (!m_childNodes) {
        m_childNodes = player->classes.NewArray();
        RefillChildNodes();
    }
    return m_childNodes;
}

void XmlNode::RefillChildNodes()
{
    if (!m_childNodes)
        return;
    m_childNodes->SetLength(0, true);
    for (XmlNode* child = firstChild; child; child = child->next)
        m_childNodes->PushElement(child->GetObject());
}

bool XmlNode::MayTake(XmlNode* child) const
{
    if (child->parent == this)
        return false;
    if (!child->firstChild) // as all that a parser adds: there may be very many around it
        return child != this;
    for (const XmlNode* node = this; node; node = node->parent) {
        if (node == child)
            return false;
    }
    return true;
}

// Filling a list of children may run script, so the tree is whole by then.
void XmlNode::Link(XmlNode* child, XmlNode* before)
{
    XmlNode* const from = child->Unlink();
    XmlNode* after = before ? static_cast<XmlNode*>(before->previous) : static_cast<XmlNode*>(lastChild);
    child->parent = this;
    child->previous = after;
    child->next = before;
    if (after)
        after->next = child;
    else
        firstChild = child;
    if (before)
        before->previous = child;
    else
        lastChild = child;
    if (from)
        from->RefillChildNodes();
}

void XmlNode::Append(XmlNode* child)
{
    if (!MayTake(child))
        return;
    Link(child, nullptr);
    if (m_childNodes)
        m_childNodes->PushElement(child->GetObject());
}

void XmlNode::InsertBefore(XmlNode* child, XmlNode* before)
{
    if (before->parent != this || !MayTake(child))
        return;
    Link(child, before);
    RefillChildNodes();
}

void XmlNode::Remove()
{
    if (XmlNode* const from = Unlink())
        from->RefillChildNodes();
}

XmlNode* XmlNode::Unlink()
{
    XmlNode* const from = parent;
    if (!from)
        return nullptr;
    if (previous)
        previous->next = next;
    else
        from->firstChild = next;
    if (next)
        next->previous = previous;
    else
        from->lastChild = previous;
    parent = nullptr;
    next = nullptr;
    previous = nullptr;
    return from;
}

void XmlNode::Clear()
{
    for (XmlNode* child = firstChild; child;) {
        XmlNode* following = child->next;
        child->parent = nullptr;
        child->next = nullptr;
        child->previous = nullptr;
        child = following;
    }
    firstChild = nullptr;
    lastChild = nullptr;
    m_attributes = nullptr;
    RefillChildNodes();
}

static XmlNode* CopyOf(XmlNode* node, ScriptObject* attributes)
{
    XmlNode* copy = XmlNode::Create(node->player, node->type, node->text);
    copy->hasReferences = node->hasReferences;
    ScriptPropertyIterator properties(attributes);
    while (const ScriptProperty* property = properties.Next())
        copy->GetAttributes()->DefineMember(property->name, property->value);
    return copy;
}

XmlNode* XmlNode::Clone(bool deep)
{
    XmlNode* const copy = CopyOf(this, m_attributes);
    XmlNode* target = copy;
    XmlNode* node = deep ? static_cast<XmlNode*>(firstChild) : nullptr;
    while (node) {
        XmlNode* made = CopyOf(node, node->m_attributes);
        target->Link(made, nullptr);
        if (node->firstChild) {
            node = node->firstChild;
            target = made;
            continue;
        }
        while (!node->next && node->parent != this) {
            node = node->parent;
            target = target->parent;
        }
        node = node->next;
    }
    return copy;
}

// ---- As text

void XmlNode::Open(CharString& out)
{
    CharString value;
    if (!IsElement()) {
        player->values.ToStringInto(GetValue(), value);
        AppendXmlEscaped(out, value.Text());
        return;
    }
    player->values.ToStringInto(text, value);
    const bool isNamed = text.IsString() && !value.IsEmpty();
    if (isNamed) {
        out.AppendChar('<');
        out.Append(value);
    }
    ScriptPropertyIterator properties(m_attributes);
    while (const ScriptProperty* property = properties.Next()) {
        if (property->attributes & kDontEnum)
            continue;
        const ScriptValue given = property->value;
        player->values.ToStringInto(property->name, value);
        out.AppendChar(' ');
        out.Append(value);
        out.Append("=\"");
        player->values.ToStringInto(given, value);
        AppendXmlEscaped(out, value.Text());
        out.AppendChar('"');
    }
    if (isNamed)
        out.Append(firstChild ? ">" : " />");
}

void XmlNode::Close(CharString& out)
{
    CharString name;
    player->values.ToStringInto(text, name);
    if (!text.IsString() || name.IsEmpty())
        return;
    out.Append("</");
    out.Append(name);
    out.AppendChar('>');
}

void XmlNode::Serialise(CharString& out)
{
    if (const XmlDocument* document = AsDocument()) {
        for (const CharString* declared : { document->declaration, document->docType }) {
            if (declared)
                out.Append(*declared);
        }
    }
    XmlNode* node = this;
    for (;;) {
        const bool isHidden = node->type == kDeclaration || node->type == kDocType;
        if (!isHidden)
            node->Open(out);
        if (node->IsElement() && node->firstChild) {
            node = node->firstChild;
            continue;
        }
        while (node != this && !node->next) {
            node = node->parent;
            if (!node) // toString of an attribute's value has changed the tree
                return;
            node->Close(out);
        }
        if (node == this)
            return;
        node = node->next;
    }
}

// ---- Namespaces

template <class Use> void XmlNode::ForEachNamespace(Use use)
{
    CharString name, uri;
    for (XmlNode* node = this; node; node = node->parent) {
        ScriptPropertyIterator properties(node->m_attributes);
        while (const ScriptProperty* property = properties.Next()) {
            const ScriptValue given = property->value;
            player->values.ToStringInto(property->name, name);
            if (strncmp(name.Text(), "xmlns", 5) != 0)
                continue;
            const bool hasPrefix = name.Length() > 6 && name.Text()[5] == ':';
            player->values.ToStringInto(given, uri);
            if (use(hasPrefix ? name.Text() + 6 : "", uri.Text()))
                return;
        }
    }
}

ScriptValue XmlNode::FindNamespace(const char* prefix)
{
    ScriptValue found;
    ForEachNamespace([&](const char* name, const char* uri) {
        if (strcmp(name, prefix) != 0)
            return false;
        found = player->values.MakeString(uri);
        return true;
    });
    return found;
}

ScriptValue XmlNode::FindPrefix(const char* wanted)
{
    ScriptValue found;
    ForEachNamespace([&](const char* name, const char* uri) {
        if (strcmp(uri, wanted) != 0)
            return false;
        found = player->values.MakeString(name);
        return true;
    });
    return found;
}
