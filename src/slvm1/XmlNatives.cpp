// XMLNode, XML and the constructor of LoadVars (SlvmOneClass::kXml).

#include "slvm1/XmlNatives.h"
#include "player/script/ScriptValues.h"

#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"
#include "slvm1/XmlNode.h"

#include <cstring>

namespace {

enum Method : int {
    kNodeConstructor,
    kCloneNode,
    kRemoveNode,
    kInsertBefore,
    kAppendChild,
    kHasChildNodes,
    kToString,
    kGetNamespaceForPrefix,
    kGetPrefixForNamespace,
    kXmlConstructor,
    kCreateElement,
    kCreateTextNode,
    kParseXml,
    kLoadVarsConstructor,
};

// Getters have even numbers, the setters follow them.
constexpr const char kNodeNames[] = "attributes\0childNodes\0firstChild\0lastChild\0nextSibling\0nodeName\0nodeType\0"
                                    "nodeValue\0parentNode\0previousSibling\0prefix\0localName\0namespaceURI\0";
constexpr const char kDocumentNames[] = "contentType\0docTypeDecl\0ignoreWhite\0loaded\0status\0xmlDecl\0";

enum Property : int {
    kAttributes = 0,
    kChildNodes = 2,
    kFirstChild = 4,
    kLastChild = 6,
    kNextSibling = 8,
    kNodeName = 10,
    kNodeType = 12,
    kNodeValue = 14,
    kParentNode = 16,
    kPreviousSibling = 18,
    kPrefix = 20,
    kLocalName = 22,
    kNamespaceUri = 24,
    kContentType = 26,
    kDocTypeDecl = 28,
    kIgnoreWhite = 30,
    kLoaded = 32,
    kStatus = 34,
    kXmlDecl = 36,
};

ScriptValue Null()
{
    return ScriptValue::FromWord(ScriptValue::kNull);
}

// Declarations are no siblings.
bool IsHidden(const XmlNode* node)
{
    return node->type == XmlNode::kDeclaration || node->type == XmlNode::kDocType;
}

ScriptValue Sibling(const XmlNode* node, TracedPointer<XmlNode> XmlNode::*link)
{
    if (IsHidden(node))
        return Null();
    XmlNode* sibling = node->*link;
    while (sibling && IsHidden(sibling))
        sibling = sibling->*link;
    return sibling ? sibling->GetObject() : Null();
}

ScriptValue ObjectOf(XmlNode* node)
{
    return node ? node->GetObject() : Null();
}

ScriptValue NamePart(XmlNode* node, int property)
{
    if (!node->IsElement() || !node->text.IsString())
        return Null();
    CharString name;
    node->player->values.ToStringInto(node->text, name);
    const char* colon = strchr(name.Text(), ':');
    const CharString prefix = colon ? name.Substring(0, int(colon - name.Text()) - 1) : CharString();
    const bool hasPrefix = colon && colon != name.Text();
    if (property == kPrefix)
        return node->player->values.MakeString(hasPrefix ? prefix.Text() : "");
    if (property == kLocalName)
        return node->player->values.MakeString(colon ? colon + 1 : name.Text());
    const ScriptValue uri = node->FindNamespace(hasPrefix ? prefix.Text() : "");
    return uri.IsUndefined() ? node->player->values.MakeString("") : uri;
}

ScriptValue GetContentType(XmlDocument* document, ScriptObject* object)
{
    if (!document->contentType.IsUndefined())
        return document->contentType;
    ScriptObject* prototype = document->player->GetSwfVersion() >= 6 ? object->ProtoObject() : nullptr;
    const ScriptValue* inherited = prototype ? prototype->FindMemberByName("contentType") : nullptr;
    return inherited && !inherited->IsUndefined()
        ? *inherited
        : document->player->values.MakeString("application/x-www-form-urlencoded");
}

ScriptValue GetDocumentProperty(XmlDocument* document, ScriptObject* object, int property)
{
    CorePlayer* player = document->player;
    switch (property) {
    case kContentType:
        return GetContentType(document, object);
    case kDocTypeDecl:
        return document->docType ? player->values.MakeString(document->docType->Text()) : ScriptValue();
    case kXmlDecl:
        return document->declaration ? player->values.MakeString(document->declaration->Text()) : ScriptValue();
    case kIgnoreWhite:
        return ScriptValue::FromBoolean(document->IgnoresWhite());
    case kLoaded:
        return document->loaded;
    case kStatus:
        return player->values.MakeNumberValue(document->status);
    default:
        return ScriptValue();
    }
}

ScriptValue GetProperty(XmlNode* node, ScriptObject* object, int property)
{
    switch (property) {
    case kAttributes:
        return ScriptValue::FromObject(node->GetAttributes());
    case kChildNodes:
        return ScriptValue::FromObject(node->GetChildNodes());
    case kFirstChild:
        return ObjectOf(node->firstChild);
    case kLastChild:
        return ObjectOf(node->lastChild);
    case kNextSibling:
        return Sibling(node, &XmlNode::next);
    case kPreviousSibling:
        return Sibling(node, &XmlNode::previous);
    case kParentNode:
        return ObjectOf(node->parent);
    case kNodeName:
        return node->IsElement() && node->text.IsString() ? node->text : Null();
    case kNodeType:
        return node->player->values.MakeNumberValue(node->type);
    case kNodeValue:
        return node->IsElement() ? Null() : node->GetValue();
    case kPrefix:
    case kLocalName:
    case kNamespaceUri:
        return NamePart(node, property);
    default:
        return node->AsDocument() ? GetDocumentProperty(node->AsDocument(), object, property) : ScriptValue();
    }
}

void SetAttributes(XmlNode* node, const ScriptValue& given)
{
    if (!given.IsObject())
        return;
    ScriptObject* attributes = node->GetAttributes();
    if (given.GetObject() == attributes)
        return;
    ScriptPropertyIterator old(attributes);
    while (const ScriptProperty* property = old.Next())
        attributes->DeleteMember(ScriptValue(property->name));
    ScriptPropertyIterator properties(given.GetObject());
    while (const ScriptProperty* property = properties.Next())
        attributes->SetMember(ScriptValue(property->name), ScriptValue(property->value));
}

void SetProperty(XmlNode* node, int property, const ScriptValue& given)
{
    CorePlayer* player = node->player;
    XmlDocument* document = node->AsDocument();
    if (given.IsUndefined() || (property >= kContentType && !document))
        return;
    switch (property) {
    case kAttributes:
        SetAttributes(node, given);
        break;
    case kNodeName:
        node->BecomeElement(player->values.ToScriptString(given));
        break;
    case kNodeValue:
        node->BecomeText(player->values.ToScriptString(given));
        break;
    case kContentType:
        document->contentType = player->values.ToScriptString(given);
        break;
    case kDocTypeDecl:
    case kXmlDecl: {
        CharString text;
        player->values.ToStringInto(given, text);
        CharString*& kept = property == kXmlDecl ? document->declaration : document->docType;
        if (!kept)
            kept = new CharString;
        *kept = text;
        break;
    }
    case kIgnoreWhite:
        document->ignoreWhite = player->values.ToBoolean(given) ? XmlDocument::kYes : XmlDocument::kNo;
        break;
    case kLoaded:
        document->loaded = ScriptValue::FromBoolean(player->values.ToBoolean(given));
        break;
    case kStatus:
        document->status = TruncateToInt(player->values.ToNumber(given));
        break;
    }
}

void XmlPropertyProc(NativeCallRecord* call)
{
    XmlNode* node = XmlNode::Of(call->thisValue);
    if (!node)
        return;
    if (!(call->method & 1))
        call->result = GetProperty(node, call->thisValue.GetObject(), call->method);
    else if (call->argumentCount > 0)
        SetProperty(node, call->method - 1, call->arguments[0]);
}

// ---- Constructors

void ConstructNode(NativeCallRecord* call)
{
    const ScriptValue type = Argument(call, 0), value = Argument(call, 1);
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    if (!call->constructing || type.IsUndefined() || value.IsUndefined() || !object)
        return;
    CorePlayer* player = call->player;
    const int number = player->values.ToInteger(type);
    XmlNode* node = XmlNode::Create(player, number, player->values.ToScriptString(value));
    if (object->BecomeNative(ScriptObject::kXmlNode, nullptr, nullptr))
        node->SetObject(object);
}

void ConstructDocument(NativeCallRecord* call)
{
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    if (!call->constructing || !object || !object->BecomeNative(ScriptObject::kXml, nullptr, nullptr))
        return;
    XmlDocument* document = XmlDocument::Create(call->player);
    document->SetObject(object);
    if (Argument(call, 0).IsUndefined())
        return;
    CharString text;
    call->player->values.ToStringInto(call->arguments[0], text);
    if (!text.IsEmpty())
        document->Parse(text.Text());
}

// ---- Methods

void InsertBefore(NativeCallRecord* call, XmlNode* node)
{
    XmlNode* child = XmlNode::Of(Argument(call, 0));
    if (!child || call->argumentCount < 2 || call->arguments[1].IsNull())
        return;
    if (XmlNode* before = XmlNode::Of(call->arguments[1]))
        node->InsertBefore(child, before);
    else
        node->Append(child);
}

void FindNamespace(NativeCallRecord* call, XmlNode* node, bool byPrefix)
{
    call->result = Null();
    if (Argument(call, 0).IsUndefined())
        return;
    CharString wanted;
    call->player->values.ToStringInto(call->arguments[0], wanted);
    const ScriptValue found = byPrefix ? node->FindNamespace(wanted.Text()) : node->FindPrefix(wanted.Text());
    const bool isEmptyUri = byPrefix && found.IsString() && found.GetString()->Length() == 0;
    if (!found.IsUndefined() && !isEmptyUri)
        call->result = found;
}

void RunDocumentMethod(NativeCallRecord* call, XmlDocument* document)
{
    const bool hasArgument = !Argument(call, 0).IsUndefined();
    if (call->method == kParseXml) {
        if (!hasArgument)
            return;
        CharString text;
        call->player->values.ToStringInto(call->arguments[0], text);
        document->Parse(text.Text());
        return;
    }
    if (call->method != kCreateElement && call->method != kCreateTextNode)
        return;
    const int type = call->method == kCreateElement ? XmlNode::kElement : XmlNode::kText;
    call->result = hasArgument
        ? XmlNode::Create(call->player, type, call->player->values.ToScriptString(call->arguments[0]))->GetObject()
        : Null();
}

} // namespace

void AddXmlProperties(ScriptObject* object, bool isDocument)
{
    object->AddNativeProperties(kNodeNames, XmlPropertyProc, kAttributes);
    if (isDocument)
        object->AddNativeProperties(kDocumentNames, XmlPropertyProc, kContentType);
}

void XmlDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    switch (call->method) {
    case kNodeConstructor:
        ConstructNode(call);
        return;
    case kXmlConstructor:
        ConstructDocument(call);
        return;
    case kLoadVarsConstructor:
        if (call->constructing && call->thisValue.IsObject())
            call->thisValue.GetObject()->BecomeNative(ScriptObject::kLoadVars, nullptr, nullptr);
        return;
    }
    XmlNode* node = XmlNode::Of(call->thisValue);
    if (!node)
        return;
    switch (call->method) {
    case kCloneNode:
        call->result = node->Clone(player.values.ToBoolean(Argument(call, 0)))->GetObject();
        break;
    case kRemoveNode:
        node->Remove();
        break;
    case kInsertBefore:
        InsertBefore(call, node);
        break;
    case kAppendChild:
        if (XmlNode* child = XmlNode::Of(Argument(call, 0)))
            node->Append(child);
        break;
    case kHasChildNodes:
        call->result = ScriptValue::FromBoolean(node->firstChild != nullptr);
        break;
    case kToString: {
        CharString text;
        node->Serialise(text);
        call->result = player.values.MakeStringForVersion(text.Text(), player.GetSwfVersion());
        break;
    }
    case kGetNamespaceForPrefix:
    case kGetPrefixForNamespace:
        FindNamespace(call, node, call->method == kGetNamespaceForPrefix);
        break;
    default:
        if (XmlDocument* document = node->AsDocument())
            RunDocumentMethod(call, document);
        break;
    }
}
