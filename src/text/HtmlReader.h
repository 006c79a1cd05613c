#pragma once

#include "memory/PlainArray.h"
#include "text/KnownHtml.h"
#include "text/TextFormatRecord.h"

class RichEdit;
class XMLToken;

// Turns the HTML that fields know into formatted text behind what the field has. Tags may
// nest wrongly or never end; the caller lays the text out afterwards.
class HtmlReader {
public:
    explicit HtmlReader(RichEdit& field);
    // From the last of the places on, to which it adds others.
    void Read(const char* html, PlainArray<ReadHtml::Place>& places);

private:
    enum class Tag : uint8_t { none, a, b, font, i, img, li, p, sbr, br, span, tab, textformat, u };

    // What holds again when a tag ends; the formats by their place in the field's tables,
    // since a text may open any number of tags.
    struct OpenTag {
        Tag tag;
        uint32_t charFormat;
        uint32_t paraFormat;
        uint32_t name; // of a tag that only styles know
        TextFormatData::Display display;
        bool isStyled;
    };

    static Tag FindTag(const char* name);
    void Begin(Tag tag, const XMLToken& token);
    void End(Tag tag);
    void BeginUnknown(const char* name);
    void EndUnknown(const char* name);
    bool ApplyStyle(const char* prefix, const char* name); // to what follows in the open tag
    bool ApplyClass(const XMLToken& token);
    bool IsHidden() { return m_open.Count() > 0 && m_open.Last().display == TextFormatData::Display::none; }
    void SetFont(const XMLToken& token);
    void SetParagraph(const XMLToken& token);
    void AddImage(const XMLToken& token);
    ReadHtml::Place PlaceAt(int html) const;
    void Push(Tag tag);
    bool PopIf(Tag tag);
    void Pop();
    void AddText(const char* text);
    void EndParagraph();
    void Add(char16_t unit);
    bool BreaksLines() const; // single lines stay single, in newer content

    RichEdit& m_field;
    PlainArray<OpenTag> m_open;
    TextFormatRecord m_paragraphEnd; // how the ends of paragraphs are written
    bool m_inParagraph = false;
};
