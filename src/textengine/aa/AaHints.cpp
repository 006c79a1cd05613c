/*
 * Works out hints from a glyph's shape alone: the outline is sampled as a distance field, rows or
 * columns are scored for edges that cross the axis, and the strongest scores become positions.
 * AaAnalyzeFont does this for a few reference characters, baselines first because the heights are
 * measured from them. AaAnalyzeGlyph then looks for the edges that the character's class promises,
 * falls back on the font's values where none turn up, and stores the result in the outline as
 * fractions of the em. Both use the work buffer inside AaFontMetrics as scratch, so one metrics
 * object serves one call at a time.
 */
#include "textengine/aa/AaHints.h"

#include "textengine/aa/AaDistanceField.h"

#include <algorithm>
#include <iterator>

// ---- Characters

namespace {

enum class Script { kLatin, kArabic, kDevanagari, kHebrew, kThai };

struct ScriptRange {
    int first;
    int last;
    Script script;
    AaCharClass shape;
};

// The ranges don't overlap, so their order doesn't matter to the search. Each shape here has
// isUpper set, which keeps these scripts away from the x-height, and no upper edges, so the height
// comes from UsualHeight.
constexpr ScriptRange kScriptRanges[] = {
    { 0x05d0, 0x05f4, Script::kHebrew, { 2, 0, 1 } },
    { 0x0600, 0x06ff, Script::kArabic, { 1, 0, 1 } },
    { 0x0750, 0x077f, Script::kArabic, { 1, 0, 1 } },
    { 0x0900, 0x097f, Script::kDevanagari, { 2, 0, 1 } },
    { 0x0e01, 0x0e30, Script::kThai, { 2, 0, 1 } },
    { 0x0e31, 0x0e31, Script::kThai, { 0, 0, 1 } }, // marks
    { 0x0e32, 0x0e33, Script::kThai, { 2, 0, 1 } },
    { 0x0e34, 0x0e3f, Script::kThai, { 0, 0, 1 } },
    { 0x0e40, 0x0e46, Script::kThai, { 2, 0, 1 } },
    { 0x0e47, 0x0e4e, Script::kThai, { 0, 0, 1 } },
    { 0x0e4f, 0x0e5b, Script::kThai, { 2, 0, 1 } },
    { 0xfb1f, 0xfb4f, Script::kHebrew, { 2, 0, 1 } },
    { 0xfb50, 0xfdff, Script::kArabic, { 1, 0, 1 } },
    { 0xfe70, 0xfeff, Script::kArabic, { 1, 0, 1 } },
};

// Indexed by letter - 'a' + 1: 'c' gives entry 3, which is one left edge, no upper edge and the
// height of capitals.
constexpr AaCharClass kShapes[] = { // '.', then 'a' to 'k'
    { 0, 0, 1 }, { 0, 0, 0 }, { 1, 0, 0 }, { 1, 0, 1 }, { 2, 0, 0 }, { 2, 0, 1 }, { 3, 0, 0 }, { 0, 1, 1 }, { 1, 1, 1 },
    { 2, 1, 1 }, { 0, 2, 1 }, { 1, 2, 1 }
};

// One letter for each character from 33 on.
constexpr int kFirstLetter = 33;
constexpr char kLetters[] = //
    "cijce..ccchcgc.ec..cc....kk.j.cc.ececcceccc.eeecec.ce...c.c.cgghbbbbbbbdbbbafddbbbabdaaaaacccg.."
    "................................cbcecceic..hgcg.k..cdch.c.....c......cccccccccceeeeeee.eeeeecbeb"
    "bbbbbdbbbbbbbbbbddddddhdddddbba.b.b.bcbcbcbcbebebcbcbcbcbcbcbcbcbcbededcbcbcbcbcbedcbcbbcbcbcbcb"
    "cbedededdedededededcbcbcb.a.a.a.acbcbcbedededededed.acac.a.a.ab...............c..b.............e"
    "d.............ed.............................bcbedededededed..............................bcded";

const ScriptRange* FindRange(int code)
{
    const auto found = std::find_if(std::begin(kScriptRanges), std::end(kScriptRanges),
        [code](const auto& range) { return code >= range.first && code <= range.last; });
    return found != std::end(kScriptRanges) ? found : nullptr;
}

// Whatever lies outside the ranges counts as Latin, digits and punctuation included.
Script ScriptOf(int code)
{
    const ScriptRange* range = FindRange(code);
    return range ? range->script : Script::kLatin;
}

} // namespace

AaCharClass AaClassifyChar(int code)
{
    if (const ScriptRange* range = FindRange(code))
        return range->shape;
    // Codes below 33 turn negative and those past the table overshoot; both take the '.' shape.
    // The - 1 in the check leaves out the string's closing zero.
    const int letter = code - kFirstLetter;
    if (letter < 0 || letter >= int(std::size(kLetters)) - 1 || kLetters[letter] == '.')
        return kShapes[0];
    return kShapes[kLetters[letter] - 'a' + 1];
}

// ---- Edges

void AaSampleDistanceField(
    const AaContext* context, const AaNormalizedOutline* outline, float band, float* samples, int columns, int rows)
{
    // Zeros stay behind when there is no outline or flattening fails. ScoreEdges finds no change
    // of sign in them, and so no edge.
    std::fill_n(samples, size_t(columns) * size_t(rows), 0.0f);
    if (!outline)
        return;
    // The unit square covers the whole grid, so the spacing differs by axis. With 220 columns and
    // 100 rows the outline is scaled by 100, columns lie 100 / 220 = 0.45 apart and rows 1.
    const float unit = float(std::min(columns, rows));
    AaPlacement placement;
    placement.a = placement.d = unit;
    AaFlatOutline flat;
    if (!AaFlatten(context, *outline, placement, flat))
        return;
    AaDistanceGrid grid = { columns, rows, unit / float(columns), unit / float(rows), float(columns) / unit,
        float(rows) / unit, samples };
    grid.Clear();
    if (outline->kind != kAaStroked) {
        grid.AddDistances(flat, band);
        grid.SignInside(flat);
        return;
    }
    // Distances are taken from the stroke's centre line. Adding half the width moves the zero out
    // to the stroke's edge, and the wider band lets the field reach as far beyond that edge as for
    // a filled glyph.
    const float half = flat.strokeWidth / 2;
    grid.AddDistances(flat, band + half);
    for (int i = 0; i < columns * rows; i++)
        samples[i] += half;
}

namespace {

// Scores the places where the inside meets the outside.
void ScoreEdges(
    const AaNormalizedOutline& outline, int mode, int columns, int rows, const float* samples, float* scores)
{
    constexpr int kMargin = 2;

    // The bounds are normalised, so the grid's size turns them into samples. The clamping,
    // together with loops that start one in and stop one short, keeps both neighbours of a sample
    // inside the grid.
    const int firstColumn = std::max(AaToInt(outline.xMin * float(columns)) - kMargin, 0);
    const int lastColumn = std::min(AaToInt(outline.xMax * float(columns)) + kMargin, columns - 1);
    const int firstRow = std::max(AaToInt(outline.yMin * float(rows)) - kMargin, 0);
    const int lastRow = std::min(AaToInt(outline.yMax * float(rows)) + kMargin, rows - 1);
    const bool upper = mode == kAaUpperEdges;
    const int step = upper ? columns : 1;
    for (int row = firstRow + 1; row < lastRow; row++) {
        for (int column = firstColumn + 1; column < lastColumn; column++) {
            const float* const sample = samples + row * columns + column;
            const float inner = upper ? sample[-step] : sample[step];
            const float outer = upper ? sample[step] : sample[-step];
            // Positive with opposite signs only if inner is inside and outer outside, so right and
            // lower edges don't count. The middle term favours samples on the edge itself: 1, 0,
            // -1 scores 2, while 0.5, -0.5, -1.5 scores 0.5.
            const float score = inner - 3 * std::fabs(*sample) - outer;
            if (inner * outer < 0 && score > 0)
                scores[upper ? row : column] += score;
        }
    }
    // Dividing by the box's extent across the axis makes a score tell what share of the glyph the
    // edge spans. The factor for the axis makes up for neighbours differing less where samples lie
    // closer.
    const float length = float(upper ? lastColumn - firstColumn + 1 : lastRow - firstRow + 1);
    const float scale = float(upper ? rows : columns) / (2 * length);
    const int first = upper ? firstRow : firstColumn;
    const int last = upper ? lastRow : lastColumn;
    for (int i = first + 1; i < last; i++)
        scores[i] *= scale;
}

// Peaks lie more than 0.13 of the axis apart, so at most 8 are found and arrays of this size
// suffice.
constexpr int kMostPeaks = 32;

// A score above the threshold opens a peak, which moves on to any later score at least as high and
// closes once none has come for 0.13 of the axis. With 220 samples and a peak at 50, a weaker
// score at 70 is swallowed and a stronger one takes the peak over. best is 0 while no peak is
// open.
int FindPeaks(const float* scores, int count, float threshold, int* peaks)
{
    constexpr float kWidth = 0.13f; // of the axis: nearer ones are one peak

    int found = 0;
    float best = 0;
    int at = 0;
    for (int i = 0; i < count; i++) {
        if (best == 0 ? scores[i] > threshold : scores[i] >= best) {
            best = scores[i];
            at = i;
        } else if (best != 0 && float(i - at) > kWidth * float(count)) {
            peaks[found++] = at;
            best = 0;
        }
    }
    if (best != 0)
        peaks[found++] = at;
    return found;
}

} // namespace

void AaFindEdges(const AaContext* context, const AaNormalizedOutline* outline, int mode, int columns, int rows,
    float threshold, float* work, int& count, float* positions)
{
    constexpr float kBand = 4;

    const int wanted = count;
    count = 0;
    if (!outline || (mode != kAaLeftEdges && mode != kAaUpperEdges))
        return;
    AaSampleDistanceField(context, outline, kBand, work, columns, rows);
    // Positions are divided by the longer side, so the axis searched has to be that one: columns
    // for left edges, rows for upper ones.
    const int length = std::max(columns, rows);
    float* const scores = work + columns * rows;
    std::fill_n(scores, length, 0.0f);
    ScoreEdges(*outline, mode, columns, rows, work, scores);

    int peaks[kMostPeaks];
    int found = FindPeaks(scores, length, threshold, peaks);
    // Closing the gap keeps the peaks in ascending order, which callers need to tell the first
    // stem and the topmost edge. With scores 5, 3, 3 and two wanted, the third goes.
    for (; found > wanted; found--) {
        // Of equal ones the later goes.
        int weakest = 0;
        for (int i = 1; i < found; i++) {
            if (scores[peaks[i]] <= scores[peaks[weakest]])
                weakest = i;
        }
        std::copy(peaks + weakest + 1, peaks + found, peaks + weakest);
    }
    count = found;
    for (int i = 0; i < found; i++)
        positions[i] = float(peaks[i]) / float(length);
}

// ---- The font

namespace {

constexpr float kThreshold = 0.04f;

// Measures single characters of one font in outline units. A height or stem of 0 stands for a
// missing character or for edges not found, and each outline fetched is given back before the
// method returns.
class FontAnalysis {
public:
    FontAnalysis(const AaContext* context, void* data, AaOutlineCallback getOutline, AaReleaseCallback release,
        AaFontMetrics& metrics)
        : m_context(context)
        , m_data(data)
        , m_getOutline(getOutline)
        , m_release(release)
        , m_metrics(metrics)
    {
    }

    // A filled glyph stands on the line; a stroked one sinks below it by half its stroke.
    float Baseline(int code)
    {
        GlyphOutline* outline = m_getOutline(AaContextValue(m_context), m_data, code);
        if (!outline)
            return 0;
        const float baseline = outline->kind == kAaStroked ? outline->yMin - outline->strokeWidth / 2 : 0;
        Release(code, outline);
        return baseline;
    }

    // edges is how many upper edges the letter has to show; the topmost is used, as 'Z' has one on
    // each bar. Undoing the offset and scale leads back to outline units: edge 0.85, baseline 0,
    // offY 0.15 and scale 0.001 give 700.
    float Height(int code, int edges, float baseline)
    {
        constexpr float kLeastHeight = 0.7f; // of the glyph's box

        float height = 0;
        Measure(
            code, kAaUpperEdges, edges, [&](const GlyphOutline& outline, const AaNormalizedOutline& unit, float edge) {
                height = (edge - (baseline * unit.scale + unit.offY)) / unit.scale;
                // An edge this low is not the letter's top. In a box 700 high, anything under 490
                // is refused.
                if (height < kLeastHeight * (outline.yMax - outline.yMin))
                    height = 0;
            });
        return height;
    }

    // With one edge wanted, AaFindEdges keeps the strongest, which need not be the leftmost.
    float StemX(int code)
    {
        float x = 0;
        Measure(code, kAaLeftEdges, 1, [&](const GlyphOutline&, const AaNormalizedOutline& unit, float edge) {
            x = (edge - unit.offX) / unit.scale;
        });
        return x;
    }

private:
    void Release(int code, GlyphOutline* outline)
    {
        if (m_release)
            m_release(AaContextValue(m_context), m_data, code, outline);
    }

    // Hands on the last of the wanted edges, when all are there.
    template <typename Use> void Measure(int code, int mode, int edges, Use use)
    {
        // edges must be from 1 to kMostPeaks, since positions[edges - 1] is read.
        GlyphOutline* outline = m_getOutline(AaContextValue(m_context), m_data, code);
        if (!outline)
            return;
        if (AaNormalizedOutline* unit = AaNormalizeOutline(m_context, outline)) {
            const bool upper = mode == kAaUpperEdges;
            float positions[kMostPeaks];
            int found = edges;
            // The grid is turned so that its long side, the finer sampling, runs along the axis
            // measured.
            AaFindEdges(m_context, unit, mode, upper ? AaFontMetrics::kShortSide : AaFontMetrics::kLongSide,
                upper ? AaFontMetrics::kLongSide : AaFontMetrics::kShortSide, kThreshold, m_metrics.work, found,
                positions);
            if (found == edges)
                use(*outline, *unit, positions[edges - 1]);
            FixedFree(unit);
        }
        Release(code, outline);
    }

    const AaContext* m_context;
    void* m_data;
    AaOutlineCallback m_getOutline;
    AaReleaseCallback m_release;
    AaFontMetrics& m_metrics;
};

} // namespace

// Null when memory runs out. Otherwise the caller owns the block, which goes back through
// FixedFree.
AaFontMetrics* AaAnalyzeFont(
    const AaContext* context, void* data, AaOutlineCallback getOutline, AaReleaseCallback release)
{
    AaWork<AaFontMetrics> block(1);
    if (!block)
        return nullptr;
    // Constructing sets the measures to 0 but leaves work unset; AaFindEdges fills it before
    // reading.
    auto* metrics = ::new (static_cast<void*>(block.Take())) AaFontMetrics;
    FontAnalysis font(context, data, getOutline, release, *metrics);
    metrics->latinBaseline = font.Baseline('Z');
    metrics->arabicBaseline = font.Baseline(0x0637);
    metrics->hebrewBaseline = font.Baseline(0x05d1);
    metrics->thaiBaseline = font.Baseline(0x0e1a);
    metrics->capHeight = font.Height('Z', 2, metrics->latinBaseline);
    // devanagariBaseline isn't measured and still has its initial 0 here.
    metrics->devanagariHeight = font.Height(0x0915, 1, metrics->devanagariBaseline);
    metrics->hebrewHeight = font.Height(0x05d3, 1, metrics->hebrewBaseline);
    metrics->thaiHeight = font.Height(0x0e1e, 1, metrics->thaiBaseline);
    metrics->xHeight = font.Height('z', 2, metrics->latinBaseline);
    metrics->upperStemX = font.StemX('L');
    metrics->lowerStemX = font.StemX('l');
    return metrics;
}

// ---- A glyph

namespace {

float BaselineOf(const AaFontMetrics& metrics, Script script)
{
    switch (script) {
    case Script::kArabic:
        return metrics.arabicBaseline;
    case Script::kDevanagari:
        return metrics.devanagariBaseline;
    case Script::kHebrew:
        return metrics.hebrewBaseline;
    case Script::kThai:
        return metrics.thaiBaseline;
    default:
        return metrics.latinBaseline;
    }
}

// Arabic has no height of its own and takes that of the Latin capitals.
float UsualHeight(const AaFontMetrics& metrics, Script script, bool isUpper)
{
    if (!isUpper)
        return metrics.xHeight;
    switch (script) {
    case Script::kDevanagari:
        return metrics.devanagariHeight;
    case Script::kHebrew:
        return metrics.hebrewHeight;
    case Script::kThai:
        return metrics.thaiHeight;
    default:
        return metrics.capHeight;
    }
}

} // namespace

void AaAnalyzeGlyph(const AaContext* context, AaFontMetrics* metrics, GlyphOutline* outline)
{
    constexpr float kTooNear = 0.13f; // normalised units

    if (!outline)
        return;
    // Cleared first, so that AaNormalizeOutline ignores hints from an earlier run and a glyph that
    // can't be analysed counts as unhinted.
    outline->zoneC = 0;
    AaNormalizedOutline* const unit = metrics ? AaNormalizeOutline(context, outline) : nullptr;
    if (!unit)
        return;
    const AaCharClass shape = AaClassifyChar(outline->charCode);
    const Script script = ScriptOf(outline->charCode);
    const float baseline = BaselineOf(*metrics, script);
    float edges[kMostPeaks];

    float stemX = shape.isUpper ? metrics->upperStemX : metrics->lowerStemX;
    float pitch = 0;
    int count = shape.leftEdges;
    if (count > 0) {
        AaFindEdges(context, unit, kAaLeftEdges, AaFontMetrics::kLongSide, AaFontMetrics::kShortSide, kThreshold,
            metrics->work, count, edges);
    }
    if (count > 0)
        stemX = (edges[0] - unit->offX) / unit->scale;
    // Edges this close don't count as two stems, and a pitch of 0 makes Place leave the horizontal
    // scale alone. Of three edges only the first two matter.
    if (count > 1 && edges[1] - edges[0] >= kTooNear)
        pitch = (edges[1] - edges[0]) / unit->scale;

    float height = UsualHeight(*metrics, script, shape.isUpper);
    count = shape.upperEdges;
    if (count > 0) {
        AaFindEdges(context, unit, kAaUpperEdges, AaFontMetrics::kShortSide, AaFontMetrics::kLongSide, kThreshold,
            metrics->work, count, edges);
    }
    if (count > 0) {
        // The absolute value lets an edge below the baseline count as well. A distance under 0.13
        // becomes 0, which turns vertical scaling off, except for '_', which naturally lies near
        // the line.
        const float measured = std::fabs(edges[count - 1] - (baseline * unit->scale + unit->offY));
        height = measured < kTooNear && outline->charCode != '_' ? 0 : measured / unit->scale;
    }

    // Fractions of the em don't depend on the outline's units: 700 in an em of 1000 becomes 0.7,
    // which Place multiplies by the normalised em.
    const float em = outline->emSize != 0 ? outline->emSize : 1;
    unit->stemX = stemX / em;
    unit->baseline = baseline / em;
    unit->stemPitch = pitch / em;
    unit->height = height / em;
    // Both flags are set even where a value is 0; Place tests pitch and height for 0 separately.
    unit->hintFlags = kAaHasStem | kAaHasHeight;
    AaStoreHints(*unit, *outline);
    FixedFree(unit);
}
