#pragma once

#include "raster/DrawTransform.h"
#include "text/GlyphRenderContext.h"

class CharacterDef;

// How much room glyphs take whose shapes are fitted to whole pixels: as on a stage that isn't
// scaled, so lines stay the same when it is.
class FittedAdvances : public FixedObject {
public:
    explicit FittedAdvances(SObject& node);

    bool AreFitted() const;
    void SelectFont(CharacterDef* font, int32_t height); // in twips, as all lengths
    int32_t Fit(char16_t code, int32_t advance);

private:
    static constexpr int kSlots = 128;

    struct Slot {
        char16_t code = 0;
        float ratio = 1;
        float shift = 0;
    };

    DrawTransform m_transform;
    OwnedPtr<GlyphRenderContext> m_context;
    CharacterDef* m_font = nullptr;
    int32_t m_height = 0;
    Slot m_slots[kSlots];
};
