#include "memory/PageHeap.h"
#include "text/CssReader.h"
#include "text/FieldFixture.h"
#include "tools/testkit/Fuzz.h"

#include <memory>
#include <string>

// HTML text, read again as the field gives it back, and style sheets.

FUZZ_TARGET(FieldHtml)
{
    static std::unique_ptr<ShownField> s_field;
    if (!s_field) {
        const int flags = RichEdit::kHtml | RichEdit::kMultiline | RichEdit::kWordWrap;
        s_field = std::make_unique<ShownField>(TextField { .flags = flags }, TwipsRect { 0, 4000, 0, 2000 });
    }
    RichEdit& edit = *s_field->edit;
    edit.SetTextOrHtml(std::string(reinterpret_cast<const char*>(data), size).c_str(), true);
    const CharString html = edit.GetHtmlText();
    edit.SetTextOrHtml(html.Text(), true);
}

FUZZ_TARGET(Css)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    CssReader css;
    const std::string text(reinterpret_cast<const char*>(data), size);
    css.Read(text.c_str());
    for (int i = 0; i < css.Count(); i++) {
        if (const char* const value = css.ValueAt(i)) {
            ParseCssColor(value);
            MapFontFamilies(value, i & 1);
        }
    }
}
