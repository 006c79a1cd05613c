/*
 * Turns fuzz input into a font and an edit field, defines both through the movie's tag reader, and
 * puts the field through formatting, measuring, sizing, hit testing and painting. One Stage serves
 * many inputs: Try adds definitions under new ids and puts the new field on the same node, until
 * Get builds a fresh Stage.
 */
#include "display/TextHooks.h"
#include "swf/SParser.h"
#include "text/FieldFixture.h"
#include "tools/testkit/Fuzz.h"

#include <memory>
#include <vector>

// Definitions of fields and fonts made of anything at all: each is placed and painted.

namespace {

class Stage {
public:
    static Stage& Get()
    {
        static std::unique_ptr<Stage> stage;
        // An input of two bytes or more adds two tags, so the stage is replaced after 251 of them.
        // The reset destroys the old one before the new one is built.
        if (!stage || stage->m_tags.size() > 500) {
            stage.reset();
            stage = std::make_unique<Stage>();
        }
        return *stage;
    }

    // The first byte says how long the font is, in units of 4 bytes; the field follows it
    // and finds the font by its id.
    void Try(const uint8_t* data, size_t size)
    {
        if (size < 2)
            return;
        // With 10 bytes and a first byte of 3, the font asks for 12 but gets the 8 that are left,
        // and the field gets none.
        const size_t fontSize = std::min<size_t>(size_t(data[0]) * 4, size - 2);
        m_field.edit->SetFlags(RichEdit::kPassword, data[1] & 1);
        const int font = Define(data[1] & 2 ? 48 : 75, data + 2, fontSize);
        const int field = Define(37, data + 2 + fontSize, size - 2 - fontSize);
        ScriptPlayer* movie = (*m_field.shown)->RootMovie();
        if (CharacterDef* character = movie->FindCharacter(uint16_t(field))) {
            m_field.node->character = character;
            m_field.node->CreateEditText();
            auto& edit = static_cast<RichEdit&>(*m_field.node->GetEditText());
            if (CharacterDef* letters = movie->FindCharacter(uint16_t(font))) {
                TextFormatRecord format = edit.currentFormat;
                CharString name;
                name.Assign(reinterpret_cast<const char*>(letters->font.name), letters->font.nameLength);
                format.SetFontName(name.Text(), 10);
                format.flags |= kFormatKerning;
                // Only the first half changes, so that a longer text can have two formats.
                edit.ChangeFormats(
                    0, edit.GetTextLength() / 2, [&](TextFormatRecord& old, ParagraphFormat&) { old = format; });
            }
            edit.CheckTransform();
            edit.SetAutoSize(RichEdit::AutoSize(data[1] >> 2 & 3));
            edit.TextWidth();
            edit.GetCharIndexAtPoint(data[1], 10);
            m_field.node->SetDirty(SObject::kChanged);
            m_field.shown->Update();
        }
        (*m_field.shown)->SetPlayerAbortStatus(false);
    }

private:
    int Define(int code, const uint8_t* data, size_t size)
    {
        const int id = 100 + int(m_tags.size());
        std::vector<uint8_t>& tag = m_tags.emplace_back(data, data + size);
        // The id goes in front, low byte first, before the reader is attached, since inserting can
        // move the bytes.
        tag.insert(tag.begin(), { uint8_t(id), uint8_t(id >> 8) });
        SParser reader;
        reader.Attach(tag.data(), 0, int(tag.size()));
        (*m_field.shown)->RootMovie()->DispatchTag(reader, code, ScriptThread::Pass::definition);
        return id;
    }

    // Declared before m_field and so destroyed after it. Growing the outer vector moves the inner
    // ones but leaves their bytes in place.
    std::vector<std::vector<uint8_t>> m_tags; // outlive the definitions
    ShownField m_field { { .text = "abc" }, { 0, 2000, 0, 1500 } };
};

} // namespace

FUZZ_TARGET(Field)
{
    Stage::Get().Try(data, size);
}
