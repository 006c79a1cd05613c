#include "scriptapi/xml/XMLParser.h"

bool XMLParserObject::gcTrace(Collector* collector, uint32_t cursor)
{
    collector->TraceObject(m_text);
    return PlayerScriptObject::gcTrace(collector, cursor);
}

void XMLParserObject::startParse(String* source, bool ignoreWhite)
{
    toplevel()->checkNullArgument(source, "source");
    m_scanner.emplace(core(), source);
    m_scanner->setIgnoreWhitespace(ignoreWhite);
    m_text = m_scanner->text();
}

int32_t XMLParserObject::getNext(XMLTagObject* tag)
{
    toplevel()->checkNullArgument(tag, "tag");
    if (!m_scanner)
        return XMLScanner::kEnd;
    XMLScanToken token;
    const XMLScanner::Status status = m_scanner->getNext(token);
    if (status != XMLScanner::kToken)
        return status;
    tag->slots.type = uint32_t(token.kind);
    tag->slots.empty = token.isEmptyTag;
    tag->slots.value = token.text;
    tag->slots.attrs = kNullAtom;
    uint32_t index = 0;
    String* name = nullptr;
    String* value = nullptr;
    VMObject* attributes = nullptr;
    while (XMLScanner::nextAttribute(token, index, name, value)) {
        if (!attributes)
            tag->slots.attrs = Atom::Of(attributes = toplevel()->newPlainObject());
        toplevel()->setPublicProperty(attributes, core()->internString(name), Atom::Of(value));
    }
    return status;
}
