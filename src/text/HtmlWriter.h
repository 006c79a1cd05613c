#pragma once

#include "memory/CharString.h"

class RichEdit;

// The text of a field as HTML, in UTF-8: the tags, attributes and their order that scripts
// compare and store. HtmlReader reads it back.
CharString WriteHtml(RichEdit& field, int start, int end);
