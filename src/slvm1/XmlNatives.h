#pragma once

class ScriptObject;

// The accessors of nodes ("nodeName", "firstChild" and so on) and, besides, of documents.
void AddXmlProperties(ScriptObject* object, bool isDocument);
