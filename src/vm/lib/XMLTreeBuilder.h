#pragma once

#include "vm/lib/XMLTree.h"

// Builds the tree of a text, or raises the error that says what is wrong with it. What the
// text holds side by side are the children of the answer, an element that the text doesn't
// show: it declares the default namespace.
XMLTreeElement* BuildXMLTree(Toplevel* toplevel, String* text, Namespace* defaultNamespace);
