/*
 * Turns glyphs of a movie's font into outlines of 1,024 units an em and adds their hints.
 * BuildGlyphOutline chooses the source: shape records, found by character code, or the text
 * engine, which is asked for a glyph by index under a lock. Either way the commands go through
 * BuiltOutline, which closes contours and tracks bounds, and Finish has to come last. Hints are
 * read or computed once a font and kept in its FontTables, as is the hash that stands for the
 * font's content in cache keys.
 */
#include "text/GlyphOutlines.h"

#include "display/CharacterDef.h"
#include "display/Curve.h"
#include "display/EngineFont.h"
#include "display/GlyphTables.h"
#include "display/ShapeParser.h"
#include "net/Digests.h"
#include "player/CorePlayer.h"
#include "runtime/PlayerTrace.h"
#include "text/FontTables.h"
#include "text/TextEngineHost.h"
#include "text/TextRendererSettings.h"
#include "textengine/aa/AaHints.h"
#include "textengine/cff/Renderer.h"

#include <algorithm>
#include <random>

// ---- Which font it is

// Movies that bring the same font share the pictures of its letters. All that a movie says of the font counts, and
// nobody can foresee the hash: else a guest could bring one that passes for the page's, and change what the page says.
uint32_t FontContentHash(CorePlayer& player, CharacterDef& font)
{
    // Drawn once a run, so a font's hash differs from one run to the next and means nothing
    // outside this process.
    static const uint32_t s_secret[] = { std::random_device()(), std::random_device()(), std::random_device()() };
    FontTables& tables = FontTables::Of(font);
    if (tables.contentHash)
        return tables.contentHash;
    // Nothing is stored for a corrupt font, so each later call checks and reports it again.
    if (GlyphTables(&font).IsCorrupt()) {
        font.ReportCorrupt(player);
        return 0;
    }
    Sha256Context hash;
    hash.Update(s_secret, sizeof s_secret);
    hash.Update(&font.tagCode, sizeof font.tagCode);
    hash.Update(&font.tagLength, sizeof font.tagLength); // else its end could pass for the beginning of the hints
    if (font.tagData) {
        hash.Update(font.tagData, size_t(font.tagLength));
        hash.Update(font.font.alignZones, size_t(font.font.alignZonesLength));
    } else { // the engine's own
        const void* const engineFont = font.GetEngineFont();
        hash.Update(&engineFont, sizeof engineFont);
    }
    uint32_t digest[8];
    hash.Finish(reinterpret_cast<uint8_t*>(digest));
    // Only the first of eight words is kept. A digest of 0 becomes 1, because 0 stands for not
    // known in the tables and for unreadable to callers.
    tables.contentHash = std::max(digest[0], 1u);
    TextRendererSettings::Of(player).AddFont(font, tables.contentHash);
    return tables.contentHash;
}

// ---- Commands

void BuiltOutline::Add(const AaElement& command)
{
    // A curve lies within the triangle of its ends and its control point, so counting the control
    // point gives bounds that may be too wide but not too narrow. The curve's start is in them
    // already, from the command before.
    const float x0 = command.verb == kAaCurve ? std::min(command.x, command.cx) : command.x;
    const float y0 = command.verb == kAaCurve ? std::min(command.y, command.cy) : command.y;
    const float x1 = command.verb == kAaCurve ? std::max(command.x, command.cx) : command.x;
    const float y1 = command.verb == kAaCurve ? std::max(command.y, command.cy) : command.y;
    const bool isFirst = commands.Count() == 0;
    outline.xMin = isFirst ? x0 : std::min(outline.xMin, x0);
    outline.yMin = isFirst ? y0 : std::min(outline.yMin, y0);
    outline.xMax = isFirst ? x1 : std::max(outline.xMax, x1);
    outline.yMax = isFirst ? y1 : std::max(outline.yMax, y1);
    commands.Add(command);
}

// The inside would run out of an open one.
void BuiltOutline::Close()
{
    if (m_start >= commands.Count())
        return;
    // A contour (0,0), (10,0), (10,10) gets a line back to (0,0); one that ends where it began
    // gets nothing.
    const AaElement first = commands[m_start];
    const AaElement& last = commands.Last();
    if (last.x != first.x || last.y != first.y)
        Add({ kAaLine, first.x, first.y, 0, 0 });
}

void BuiltOutline::MoveTo(float x, float y)
{
    Close();
    m_start = commands.Count();
    Add({ kAaMove, x, y, 0, 0 });
}

void BuiltOutline::LineTo(float x, float y)
{
    Add({ kAaLine, x, y, 0, 0 });
}

void BuiltOutline::CurveTo(float cx, float cy, float x, float y)
{
    Add({ kAaCurve, x, y, cx, cy });
}

bool BuiltOutline::Finish(int code)
{
    Close();
    outline.emSize = kOutlineEm;
    outline.charCode = code;
    outline.commandCount = commands.Count();
    // Points into the array, so the outline lasts only as long as this object, and nothing may be
    // added afterwards. A single move makes the result false.
    outline.commands = commands.begin();
    return commands.Count() > 1;
}

// ---- From shapes

int FindGlyphOfCode(CharacterDef& font, int code)
{
    // Codes ascend; where they don't, the first one counts.
    const GlyphTables tables(&font);
    // Ends at the first code not below the wanted one: of 65, 66, 66, 70, code 66 gives index 1. A
    // code above all others leaves low at glyphCount, hence the check before it is read.
    int low = 0;
    int high = font.font.glyphCount;
    while (low < high) {
        const int middle = (low + high) / 2;
        if (tables.Code(middle) < code)
            low = middle + 1;
        else
            high = middle;
    }
    if (low < font.font.glyphCount && tables.Code(low) == code)
        return low;
    for (int glyph = 0; glyph < font.font.glyphCount; glyph++) {
        if (tables.Code(glyph) == code)
            return glyph;
    }
    return -1;
}

static bool BuildFromShapes(CorePlayer& player, CharacterDef& font, int glyph, int code, BuiltOutline& out)
{
    const int offset = GlyphTables(&font).ShapeOffset(glyph);
    if (offset < 0) {
        font.ReportCorrupt(player);
        return false;
    }
    // With an em square of 20,480, a place at 10,240 becomes 512. Shapes count downwards, hence
    // the minus at every y.
    const float unit = kOutlineEm / float(EmSquare(&font));
    Matrix2D identity;
    MatrixIdentity(identity, &player);
    ShapeParser parser(&player, nullptr, font.font.data, offset, font.font.length, identity);
    parser.SetFill(nullptr);
    parser.ReadStyleBits();
    Curve edge;
    Curve unused;
    IntPoint pen;
    for (int change; (change = parser.GetEdge(edge, unused)) != ShapeParser::kEnd;) {
        if (change != ShapeParser::kEdge)
            continue;
        // Only edges are looked at, not moves, so a new contour shows by an edge that doesn't
        // start where the last one ended. A change of style within a contour doesn't split it.
        if (out.commands.Count() == 0 || edge.x0 != pen.x || edge.y0 != pen.y)
            out.MoveTo(float(edge.x0) * unit, -float(edge.y0) * unit);
        if (edge.straight)
            out.LineTo(float(edge.x1) * unit, -float(edge.y1) * unit);
        else
            out.CurveTo(float(edge.cx) * unit, -float(edge.cy) * unit, float(edge.x1) * unit, -float(edge.y1) * unit);
        pen = edge.End();
    }
    // Known only after reading; out then holds part of a glyph, and callers have to drop it.
    if (parser.IsUnsafe()) {
        font.ReportCorrupt(player);
        return false;
    }
    return out.Finish(code);
}

// ---- From the text engine, which hints glyphs of some fonts itself

static bool BuildFromEngine(CharacterDef& font, int glyph, float em, BuiltOutline& out)
{
    Matrix2D size;
    MatrixSetScaleFixed(int32_t(em * 65536), int32_t(em * 65536), size);
    font.LoadGlyphOutline(glyph, size);
    const tle_glyph_outline* const outline = LoadedOutline(font);
    if (!outline)
        return false;
    // The engine gives 16.16 pixels at em pixels an em: with an em of 16, the word 524,288 is 8
    // pixels, and 8 / 16 * 1024 = 512.
    const float unit = kOutlineEm / em / 65536;
    const int32_t* word = outline->words.begin();
    const auto take = [&] { return float(*word++) * unit; };
    while (word < outline->words.end()) {
        const int verb = *word++;
        const float x = take();
        const float y = -take();
        if (verb == kOutlineMove) {
            out.MoveTo(x, y);
        } else if (verb == kOutlineLine) {
            out.LineTo(x, y);
        } else {
            // Taken on its own line because C++ leaves the order of arguments open, and two calls
            // of take in one list could swap x and y.
            const float endX = take();
            out.CurveTo(x, y, endX, -take());
        }
    }
    return out.Finish(glyph);
}

// ---- Hints

// One entry a glyph: how many pairs (two), each a place and a length, and which of them
// count.
static void ReadAlignZones(const FontData& font, PlainArray<GlyphZones>& zones)
{
    enum { kPairs = 2 };

    SParser reader;
    reader.Attach(font.alignZones, 1, font.alignZonesLength);
    for (int glyph = 0; glyph < font.glyphCount; glyph++) {
        GlyphZones zone;
        const int pairs = reader.GetByte();
        for (int i = 0; i < pairs; i++) {
            // Pairs after the second are read and dropped, which keeps the reader at the right
            // place for the next glyph. Places 0x1234 and 0x5678 are packed as 0x56781234.
            const uint32_t place = reader.GetWord();
            const uint32_t length = reader.GetWord();
            if (i < kPairs) {
                zone.a |= place << 16 * i;
                zone.b |= length << 16 * i;
            }
        }
        zone.c = reader.GetByte() & (kAaHasStem | kAaHasHeight);
        // Data that ends early leaves the glyphs from here on without hints; ZonesOf gives them
        // empty ones.
        if (reader.IsUnsafe())
            return;
        zones.Add(zone);
    }
}

namespace {

// Lends the analysis the glyphs of one font, one after the other.
struct FontOutlines {
    CorePlayer& player;
    CharacterDef& font;
    BuiltOutline lent;

    static GlyphOutline* Get(uint32_t, void* data, int code)
    {
        auto& self = *static_cast<FontOutlines*>(data);
        const int glyph = FindGlyphOfCode(self.font, code);
        if (glyph < 0)
            PlayerTrace("WARNING: not enough glyphs in this font to successfully compute all the zones\n");
        // A fresh one, as building appends. The pointer handed out lasts until the next call.
        self.lent = BuiltOutline();
        const bool isThere = glyph >= 0 && BuildFromShapes(self.player, self.font, glyph, code, self.lent);
        return isThere ? &self.lent.outline : nullptr;
    }
};

} // namespace

static void ComputeZones(
    CorePlayer& player, const TextRendererSettings& settings, CharacterDef& font, PlainArray<GlyphZones>& zones)
{
    FontOutlines outlines = { player, font, {} };
    AaFontMetrics* metrics = AaAnalyzeFont(settings.Engine(), &outlines, FontOutlines::Get, nullptr);
    const GlyphTables tables(&font);
    for (int glyph = 0; metrics && glyph < font.font.glyphCount; glyph++) {
        BuiltOutline built;
        if (BuildFromShapes(player, font, glyph, tables.Code(glyph), built))
            AaAnalyzeGlyph(settings.Engine(), metrics, &built.outline);
        // Also for glyphs with nothing to see, since zones are found by glyph index.
        zones.Add({ built.outline.zoneA, built.outline.zoneB, built.outline.zoneC });
    }
    FixedFree(metrics);
}

static GlyphZones ZonesOf(CorePlayer& player, const TextRendererSettings& settings, CharacterDef& font, int glyph)
{
    FontTables& tables = FontTables::Of(font);
    if (!tables.hasZones) {
        // Set before the work, so a font that yields no hints isn't tried again. Whether hints are
        // computed or read is settled by the first call.
        tables.hasZones = true;
        if (settings.autoZones)
            ComputeZones(player, settings, font, tables.zones);
        else if (font.font.alignZones)
            ReadAlignZones(font.font, tables.zones);
    }
    return glyph < tables.zones.Count() ? tables.zones[glyph] : GlyphZones();
}

// ----

bool BuildGlyphOutline(
    CorePlayer& player, const TextRendererSettings& settings, CharacterDef& font, int code, float em, BuiltOutline& out)
{
    if (font.tagCode == kTagDefineFont4) {
        // Covers both loading the outline and reading its words.
        const LockGuard guard(TextEngineHost::Of(*player.globals, nullptr).Gate());
        return BuildFromEngine(font, code, em, out);
    }
    const int glyph = FindGlyphOfCode(font, code);
    if (glyph < 0 || !BuildFromShapes(player, font, glyph, code, out))
        return false;
    const GlyphZones zones = ZonesOf(player, settings, font, glyph);
    out.outline.zoneA = zones.a;
    out.outline.zoneB = zones.b;
    out.outline.zoneC = zones.c;
    return true;
}
