#pragma once

class RichEdit;
struct WrittenHtml;

// The text of a field as HTML, in UTF-8: the tags, attributes and their order that scripts
// compare and store. HtmlReader reads it back. What didn't change stays as it is.
void WriteHtml(RichEdit& field, WrittenHtml& out);
