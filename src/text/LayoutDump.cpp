#include "text/LayoutDump.h"

#include "display/CharacterDef.h"
#include "memory/Unicode.h"
#include "text/TextEngineHost.h"
#include "textengine/font/FontSet.h"
#include "textengine/layout/LineProgram.h"

#include <cstdlib>

LayoutPoint RotatePoint(LayoutPoint origin, int rotation, int32_t dx, int32_t dy)
{
    const int32_t steps[][2] = { { dx, dy }, { -dy, dx }, { -dx, -dy }, { dy, -dx } };
    const int32_t* const step = steps[rotation >= 1 && rotation <= 3 ? rotation : 0];
    return { tle_add(origin.x, step[0]), tle_add(origin.y, step[1]) };
}

void LayoutDumpWriter::Indent(const char* text)
{
    for (int i = 0; i < m_indent; i++)
        m_text.Append("  ");
    m_text.Append(text);
}

void LayoutDumpWriter::Coordinate(const char* name, int32_t value)
{
    constexpr int64_t kLastDigit = 48828125; // 10^11 / 2048
    const int64_t size = std::abs(int64_t(value));
    const auto fraction = static_cast<long long>(size % kTleOne * kLastDigit);
    m_text.AppendFormat(" %s='%s%d.%011lld'", name, value < 0 ? "-" : "", int(size / kTleOne), fraction);
}

void LayoutDumpWriter::Turned(int rotation)
{
    constexpr int kDegrees[] = { 0, 270, 180, 90 };
    m_text.AppendFormat(" rotation='%d'", kDegrees[rotation & 3]);
}

void LayoutDumpWriter::Placed(int32_t dx, int32_t dy)
{
    const LayoutPoint place = RotatePoint(m_origin, m_rotation, dx, dy);
    Coordinate("x", place.x);
    Coordinate("y", tle_saturate(-int64_t(place.y)));
}

void LayoutDumpWriter::FontAttributes(const tle_font& font)
{
    constexpr int kLongestName = 99;

    const bool isDevice = tle_font_is_device(&font);
    const auto* character = static_cast<const CharacterDef*>(font.hostObject);
    tle_font_desc desc;
    CharString name("Builtin-Notdef");
    if (isDevice && m_fonts && tle_font_desc_of(m_fonts, &font, desc)) {
        char* const text = UTF16ToUTF8Dup(desc.name, size_t(desc.length), false);
        name.Assign(text, kLongestName);
        FixedFree(text);
    } else if (!isDevice && character && character->movie) {
        desc.bold = character->font.flags & kFontBold;
        desc.italic = character->font.flags & kFontItalic;
        if (character->font.name)
            name.Assign(reinterpret_cast<const char*>(character->font.name), character->font.nameLength);
    }
    Flag("isEmbedded", !isDevice);
    m_text.AppendFormat(" fontName='%s'", name.Text());
    Flag("isBold", desc.bold);
    Flag("isItalic", desc.italic);
}

void LayoutDumpWriter::Elements(const tle_line_program& line)
{
    tle_line_walker walker(line);
    for (tle_line_event event; walker.Next(event);) {
        const int rotation = tle_add_rotation(m_rotation, event.rotation);
        if (event.kind == tle_line_event::kGlyphEvent) {
            Indent("<glyph");
            FontAttributes(*event.font);
            m_text.AppendFormat(" gid='%d'", int(event.glyph));
            Coordinate("pointSize", event.fontSize);
            Placed(event.x, event.y);
            Turned(rotation);
            m_text.AppendFormat(" color='#%08X'/>\n", event.color);
        } else if (event.kind == tle_line_event::kGraphicEvent) {
            Indent("<graphic");
            m_text.AppendFormat(" child='%d'", m_childIndexOf ? m_childIndexOf(m_user, event.graphic) : -1);
            Placed(event.x, event.y);
            Turned(rotation);
            m_text.Append("/>\n");
        } else if (event.kind == tle_line_event::kLineEvent) {
            Indent("<embeddedRun");
            Placed(event.x, event.y);
            m_text.Append(">\n");
            const LayoutPoint outer = m_origin;
            const int outerRotation = m_rotation;
            m_origin = RotatePoint(outer, outerRotation, event.x, event.y);
            m_indent++;
            const tle_group_box& metrics = event.program->metrics;
            DumpLine(*event.program, metrics.baselines[kAscent], metrics.baselines[kDescent], event.rotation);
            m_indent--;
            m_origin = outer;
            m_rotation = outerRotation;
            Indent("</embeddedRun>\n");
        }
    }
}

void LayoutDumpWriter::Clusters(const tle_line_program& line)
{
    tle_line_walker walker(line);
    for (tle_line_event event; walker.Next(event);) {
        if (event.kind != tle_line_event::kAtomEvent)
            continue;
        Indent("<cluster");
        Coordinate("xLeft", event.x);
        Coordinate("xCenter", event.middle);
        Coordinate("xRight", event.right);
        Flag("cursorOnLeft", true);
        Flag("cursorOnRight", true);
        Flag("wordBoundaryOnLeft", event.wordOnLeft);
        Flag("wordBoundaryOnRight", event.wordOnRight);
        m_text.Append("/>\n");
    }
}

void LayoutDumpWriter::DumpLine(const tle_line_program& line, int32_t ascent, int32_t descent, int rotation)
{
    m_rotation = tle_add_rotation(m_rotation, rotation);
    Indent("<line");
    Coordinate("ascent", ascent);
    Coordinate("descent", tle_saturate(-int64_t(descent)));
    Turned(m_rotation);
    m_text.Append(">\n");
    m_indent++;
    Indent("<elements>\n");
    m_indent++;
    Elements(line);
    m_indent--;
    Indent("</elements>\n");
    Indent("<clusters>\n");
    m_indent++;
    Clusters(line);
    m_indent--;
    Indent("</clusters>\n");
    m_indent--;
    Indent("</line>\n");
}
