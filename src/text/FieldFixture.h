#pragma once

#include "display/ShownMovie.h"
#include "text/RichEdit.h"
#include "text/TextServices.h"

#include <optional>
#include <string>

// One text field on a small stage. Its font has the letters 'a' to 'z' and a few other
// characters, each 500 units wide, so at kHeight a character takes 500 twips. The library
// has a red square as "icon".
struct ShownField {
    static constexpr int kHeight = 1024;
    static constexpr int kWidth = 500;
    static constexpr int kIconSize = 400;

    explicit ShownField(TextField field, const TwipsRect& bounds, int swfVersion = 10, bool embedded = true)
        : movie(swfVersion)
    {
        ShapeMaker block, gap;
        block.Fill(block.Solid(0)).Rectangle(50, -500, 400, 500);
        gap.Fill(gap.Solid(0));
        std::vector<FontGlyph> glyphs;
        for (int code : { ' ', '*', '-' })
            glyphs.push_back({ code, kWidth, code == ' ' ? gap : block });
        for (int code = 'a'; code <= 'z'; code++)
            glyphs.push_back({ code, kWidth, block });
        field.font = movie.Font("Letters", glyphs, 800, 200);
        field.height = kHeight;
        if (embedded)
            field.flags |= RichEdit::kUseOutlines;
        TimelineMaker icon(swfVersion);
        icon.Place(movie.Square(kIconSize, 0xff0000), 1).ShowFrame();
        movie.Export(movie.Sprite(icon), "icon");
        movie.Place(movie.EditText(bounds, field), 1).ShowFrame();
        shown.emplace(movie);
        (*shown)->text = &services;
        node = shown->Child(1);
        node->CreateEditText();
        edit = static_cast<RichEdit*>(node->GetEditText());
        edit->CheckTransform();
    }

    std::string Lines() const
    {
        std::string out;
        for (int i = 0; i < edit->GetLineCount(); i++) {
            out += i ? "|" : "";
            for (int at = edit->GetLineOffset(i), end = at + edit->GetLineLength(i); at < end; at++)
                out += edit->GetCharAt(at) == '\n' ? '/' : char(edit->GetCharAt(at));
        }
        return out;
    }

    TextServices services; // outlives the player
    SmallMovie movie;
    std::optional<ShownMovie> shown;
    SObject* node;
    RichEdit* edit;
};
