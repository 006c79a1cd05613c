#include "scriptapi/text/engine/ElementFormat.h"

#include "scriptapi/text/engine/FontDescription.h"
#include "swf/Geometry.h"
#include "text/TextEngineHost.h"
#include "text/TextParagraph.h"
#include "textengine/font/Font.h"
#include "textengine/layout/Locale.h"
#include "vm/String.h"

#include <algorithm>
#include <iterator>

int32_t ToEngineUnits(double pixels)
{
    return tle_saturate(TruncateToInt(pixels * kTleOne + 0.5));
}

void ElementFormatObject::toEngine(TextEngineHost& engine, ScriptThread* movie, EngineFormat& out)
{
    constexpr int kDominant = 6; // of alignments: whatever the dominant baseline is
    constexpr double kUsualSize = 12;

    const FontDescriptionObject* const description = slots._fontDescription;
    const double size = slots._fontSize == 0 ? kUsualSize : slots._fontSize;
    out.font = slots._fontDescription->findFont(engine, movie);
    out.fontSize = std::min(ToEngineUnits(size), INT32_MAX / 2); // there is room for its sums
    {
        const Utf8StringCopy locale(slots._locale);
        out.locale = tle_locale_lookup(locale.c_str(), locale.length());
    }
    out.color = uint32_t(slots._alpha * 255) << 24 | (slots._color & 0xffffff);
    out.renderSettings = uint16_t(description->slots._renderingMode << 8 | description->slots._cffHinting);
    out.baselineShift = ToEngineUnits(-slots._baselineShift);
    out.dominant = uint8_t(slots._dominantBaseline);
    out.alignment = uint8_t(slots._alignmentBaseline == kDominant ? slots._dominantBaseline : slots._alignmentBaseline);
    out.trackingLeft = ToEngineUnits(slots._trackingLeft / size);
    out.trackingRight = ToEngineUnits(slots._trackingRight / size);
    out.typographicCase = uint8_t(slots._typographicCase);
    out.digitCase = uint8_t(slots._digitCase);
    out.digitWidth = uint8_t(slots._digitWidth);
    out.rotation = uint8_t(slots._textRotation);
    out.ligatureLevel = uint8_t(slots._ligatureLevel);
    out.breakState = uint8_t(slots._breakOpportunity);
    out.kerning = uint8_t(slots._kerning);
}

void ElementFormatObject::measureFont(DoubleVectorObject* out)
{
    TextEngineHost& engine = TextEngineOf(this);
    const tle_font* const font = slots._fontDescription->findFont(engine, toplevel()->getCurrentScriptThread());
    const double em = font->head.unitsPerEm;
    const double size = slots._fontSize / em;
    tle_status status = 0;
    double box[4]; // across and along
    {
        LockGuard guard(engine.Gate());
        for (int i = 0; i < 4; i++)
            box[i] = tle_font_baseline(&status, font, i % 2 ? kIdeographicBottom : kIdeographicTop, i < 2) * size;
    }
    ThrowTextEngineError(status, toplevel());
    const double values[] = { box[1], -box[2], box[0] - box[1], box[2] - box[3], -font->strikeout.position * size,
        font->strikeout.size * size, -font->underline.position * size, font->underline.size * size,
        font->subscript.yOffset / em, font->subscript.ySize / em, -font->superscript.yOffset / em,
        font->superscript.ySize / em, font->line.lineGap * size };
    for (uint32_t i = 0; i < std::size(values) && i < out->getLength(); i++)
        out->writeValue(i, values[i]);
}
