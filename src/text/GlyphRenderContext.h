#pragma once

#include "display/CsmTables.h"
#include "display/TextHooks.h"
#include "swf/Geometry.h"
#include "text/TextRendererSettings.h"

class GlyphRunList;
class SObject;
struct DrawTransform;
struct GlyphRecord;

// Whether a text is drawn glyph by glyph, by AaRasterizer.h, and not as shapes.
bool UsesAdvancedAntiAliasing(SObject& node);
// The same in any quality: how wide text is doesn't change with it.
bool WantsAdvancedAntiAliasing(SObject& node);

// Lays out the glyphs of one text whose font is embedded. Each is placed here and drawn
// when a paint needs it (RenderAaGlyph); its picture is shared by all texts that show the
// glyph alike.
class GlyphRenderContext final : public FixedObject, public GlyphContextHooks {
public:
    // turns: quarter turns of the glyphs on their places, as tle_add_rotation counts them.
    GlyphRenderContext(SObject& node, const DrawTransform& transform, int turns = 0);

    // A glyph of a static text; x and y on the device, in parts of a pixel.
    bool AddGlyph(CharacterDef* font, uint16_t code, int height, uint32_t color, int x, int y) override;

    // x and y in twips of the node. scale: tells how the fitting changed the glyph. Not
    // drawn when only measured. False when there is no such glyph.
    bool LayoutGlyph(CharacterDef& font, uint16_t code, int height, uint32_t color, float x, float y, bool measureOnly,
        AaGlyphScale* scale = nullptr);

    // A glyph that the text engine draws itself, with its own hinting. skew: how far an em
    // leans, in ems. False when it can't.
    bool AddPicture(
        CharacterDef& font, uint16_t glyph, float height, float skew, bool isHinted, uint32_t color, float x, float y);

    int GridFit() const { return m_gridFit; }

private:
    struct Place {
        float x;
        float y;
    };

    Place OnDevice(float x, float y) const { return { m_a * x + m_c * y + m_tx, m_b * x + m_d * y + m_ty }; }
    Place Snap(const CharacterDef& font, Place pen) const;
    bool LayoutOnDevice(CharacterDef& font, uint16_t code, int height, uint32_t color, Place pen, bool measureOnly,
        AaGlyphScale* scale);
    CsmSettings FindRow(CharacterDef& font, float size, uint32_t color);
    GlyphRunList* GetGlyphList();

    SObject& m_node;
    CorePlayer& m_player;
    const DrawTransform& m_transform;
    TextRendererSettings& m_settings;
    float m_a, m_b, m_c, m_d, m_tx, m_ty; // twips of the node to pixels
    float m_axes[4];                      // the same for those of a glyph
    float m_scaleX;
    float m_scaleY;
    float m_rotation;    // radians, anticlockwise
    bool m_isTurnedOnly; // and scaled: such glyphs have pictures of their own, others are shapes
    int m_gridFit;
    bool m_stripes;
    GlyphRunList* m_list = nullptr;
    CharacterDef* m_font = nullptr; // whose entry was looked up last
    const CsmFontEntry* m_entry = nullptr;
};

// What a paint asks of the text's folder.
void RenderAaGlyph(CorePlayer& player, const CsmSettings& row, GlyphRecord& glyph);
