/*
 * Turns outlines into rows of coverage bytes. Line stores the lines that aren't level, and Cubic
 * flattens curves into such lines; GetBox then gives the pixels they touch, and Render fills that
 * box row by row. A row is cut into strips in which lines keep their order, the winding tells
 * inside from outside, and RowSum gathers signed areas that a sum from the left turns into
 * coverage. Contours have to arrive closed, as nothing here adds a closing line.
 */
#include "textengine/cff/ScanConverter.h"

#include <algorithm>
#include <cmath>

static constexpr int kLargest = 1023;      // pixels of a picture's side
static constexpr int kMostLines = 1000000; // a charstring can go on for long

// ---- Collecting

void tle_scan_converter::Move(tle_point) { }

void tle_scan_converter::Line(tle_point from, tle_point to)
{
    // Piece::At divides by the height, so level lines must stay out.
    if (from.y == to.y)
        return; // changes no row's inside
    if (m_lines.Count() == kMostLines) {
        tle_fail(m_status, kTleTooLarge, kAreaScanConverter, 0x182);
        return;
    }
    // Stored from low to high; turn remembers the true direction for the winding.
    m_lines.Push(from.y < to.y ? Edge { from, to, 1 } : Edge { to, from, -1 });
}

void tle_scan_converter::Cubic(tle_point from, tle_point control1, tle_point control2, tle_point to)
{
    if (!tle_flatten(from, control1, control2, to, [this](tle_point a, tle_point b) { Line(a, b); }))
        tle_fail(m_status, kTleTooComplex, kAreaScanConverter, 0x295);
}

bool tle_scan_converter::GetBox(Box& out)
{
    // No lines means a blank glyph, not an error.
    if (m_lines.Count() == 0)
        return false;
    tle_point low = m_lines[0].low;
    tle_point high = m_lines[0].high;
    for (const Edge& edge : m_lines) {
        low = { std::min({ low.x, edge.low.x, edge.high.x }), std::min(low.y, edge.low.y) };
        high = { std::max({ high.x, edge.low.x, edge.high.x }), std::max(high.y, edge.high.y) };
    }
    // Done in 64 bits, as adding 0xffff to a high value would overflow 32.
    const auto ceiling = [](int32_t value) { return int((int64_t(value) + 0xffff) >> 16); };
    out = { low.x >> 16, low.y >> 16, ceiling(high.x), ceiling(high.y) };
    if (out.right - out.left <= kLargest && out.top - out.bottom <= kLargest)
        return out.right > out.left && out.top > out.bottom;
    tle_fail(m_status, kTleTooLarge, kAreaScanConverter, 0x17c);
    return false;
}

// ---- Coverage of a row

namespace {

// The part of a line in one row, heights from 0 to 1.
struct Piece {
    double y0, x0;
    double y1, x1;
    int turn;

    double At(double y) const { return x0 + (x1 - x0) * (y - y0) / (y1 - y0); }
};

// Adds up what lies to the right of lines; sums from the left then say how much of each
// pixel is covered.
class RowSum {
public:
    RowSum(float* sums, int width)
        : m_sums(sums)
        , m_width(width)
    {
    }

    void Add(double x0, double x1, double height)
    {
        if (x0 > x1)
            std::swap(x0, x1);
        x0 = std::clamp(x0, 0.0, double(m_width));
        x1 = std::clamp(x1, 0.0, double(m_width));
        const int first = int(x0);
        const int last = int(x1);
        // The second test catches a nearly upright line across a pixel border, where the slope
        // would divide by almost nothing.
        if (first == last || x1 - x0 < 1e-12) {
            AddPart(first, height, (x0 + x1) / 2 - first);
            return;
        }
        // Each pixel gets height by the share of the x range it holds. From 0.5 to 2 with height 1
        // the sums become 0.083, 0.583 and 0.333, adding up from the left to 0.083, 0.667 and 1.
        const double slope = height / (x1 - x0);
        for (int i = first; i <= last; i++) {
            const double from = std::max(x0, double(i));
            const double to = std::min(x1, double(i + 1));
            if (to > from)
                AddPart(i, slope * (to - from), (from + to) / 2 - i);
        }
    }

private:
    // A line at this place of a pixel covers the rest of it, and all pixels behind.
    void AddPart(int pixel, double height, double place)
    {
        m_sums[pixel] += float(height * (1 - place));
        m_sums[pixel + 1] += float(height * place);
    }

    float* m_sums;
    int m_width;
};

constexpr int kMostPieces = 128; // of a row that is drawn exactly

// Cuts the row where lines begin, end or cross; between two cuts they have one order.
int FindCuts(const Piece* pieces, int count, double* cuts, int most)
{
    int found = 0;
    const auto add = [&](double y) {
        if (found < most && y > 0 && y < 1)
            cuts[found++] = y;
    };
    // Ends go in first: 128 pieces have at most 256, which fit into the 384 places of SumRow.
    // Crossings that find no place are left out.
    for (int i = 0; i < count; i++) {
        add(pieces[i].y0);
        add(pieces[i].y1);
    }
    for (int i = 0; i < count; i++) {
        for (int k = i + 1; k < count; k++) {
            const double low = std::max(pieces[i].y0, pieces[k].y0);
            const double high = std::min(pieces[i].y1, pieces[k].y1);
            if (low >= high)
                continue;
            const double before = pieces[i].At(low) - pieces[k].At(low);
            const double behind = pieces[i].At(high) - pieces[k].At(high);
            // Different signs mean a crossing; a touch at low or high is at an end and needs no
            // cut. With 0.5 before and -1.5 behind the cut lies a quarter of the way up.
            if (before * behind < 0)
                add(low + (high - low) * before / (before - behind));
        }
    }
    std::sort(cuts, cuts + found);
    return int(std::unique(cuts, cuts + found) - cuts);
}

void SumStrip(const Piece* pieces, int count, double low, double high, RowSum& sum)
{
    struct Crossing {
        double middle;
        const Piece* piece;
    };
    Crossing crossings[kMostPieces];
    int found = 0;
    // FindCuts leaves no start or end inside the strip, and the order at its middle stands for all
    // of it.
    const double middle = (low + high) / 2;
    for (int i = 0; i < count; i++) {
        if (pieces[i].y0 <= middle && pieces[i].y1 > middle)
            crossings[found++] = { pieces[i].At(middle), &pieces[i] };
    }
    std::sort(crossings, crossings + found, [](const Crossing& a, const Crossing& b) { return a.middle < b.middle; });
    int winding = 0;
    for (int i = 0; i < found; i++) {
        const int before = winding;
        winding += crossings[i].piece->turn;
        // Just the steps between zero and other windings count: turns of 1, 1, -1, -1 give 1, 2,
        // 1, 0, so the first and last line are added and an overlap is covered once.
        if ((before == 0) != (winding == 0)) {
            const double height = before == 0 ? high - low : low - high;
            sum.Add(crossings[i].piece->At(low), crossings[i].piece->At(high), height);
        }
    }
}

void SumRow(const Piece* pieces, int count, RowSum& sum)
{
    constexpr int kMostCuts = 2 * kMostPieces + 128;

    double cuts[kMostCuts];
    const int cutCount = FindCuts(pieces, count, cuts, kMostCuts);
    double low = 0;
    for (int i = 0; i <= cutCount; i++) {
        const double high = i < cutCount ? cuts[i] : 1;
        SumStrip(pieces, count, low, high, sum);
        low = high;
    }
}

} // namespace

void tle_scan_converter::Render(const Box& box, uint8_t* pixels)
{
    const int width = box.right - box.left;
    // Lets next walk the lines once; active holds indexes into this order.
    std::sort(m_lines.begin(), m_lines.end(), [](const Edge& a, const Edge& b) { return a.low.y < b.low.y; });
    tle_array<int> active(m_allocator, m_status);
    // Stripes widen a side of 1023 to at most 1029, and RowSum can write two places past the last
    // pixel, which makes 1031.
    float sums[kLargest + 8]; // with what pads stripes
    Piece pieces[kMostPieces];
    int next = 0;
    for (int row = box.bottom; row < box.top; row++, pixels += width) {
        std::fill_n(sums, width + 2, 0.0f);
        RowSum sum(sums, width);
        for (; next < m_lines.Count() && m_lines[next].low.y < int64_t(row + 1) * 65536; next++)
            active.Push(next);
        int kept = 0;
        int pieceCount = 0;
        // With more than 128 lines the signed areas are added without a look at the winding, so
        // overlaps add up and opposite turns cancel.
        const bool isExact = active.Count() <= kMostPieces;
        for (int i = 0; i < active.Count(); i++) {
            const Edge& edge = m_lines[active[i]];
            if (edge.high.y <= int64_t(row) * 65536)
                continue;
            active[kept++] = active[i];
            const auto x = [&](int32_t value) { return value / 65536.0 - box.left; };
            const auto y = [&](int32_t value) { return value / 65536.0 - row; };
            const Piece whole = { y(edge.low.y), x(edge.low.x), y(edge.high.y), x(edge.high.x), edge.turn };
            Piece piece = whole;
            if (whole.y0 < 0) {
                piece.y0 = 0;
                piece.x0 = whole.At(0);
            }
            if (whole.y1 > 1) {
                piece.y1 = 1;
                piece.x1 = whole.At(1);
            }
            if (isExact)
                pieces[pieceCount++] = piece;
            else // no glyph that means something
                sum.Add(piece.x0, piece.x1, piece.turn * (piece.y1 - piece.y0));
        }
        while (active.Count() > kept)
            active.Remove(active.Count() - 1, 1);
        if (isExact && pieceCount > 0)
            SumRow(pieces, pieceCount, sum);
        float covered = 0;
        for (int i = 0; i < width; i++) {
            covered += sums[i];
            const int share = int(std::min(std::fabs(covered), 1.0f) * 65536 + 0.5f);
            // Brings 65536 to 255 and not 256: 65536 - 256 + 128 is 65408, which shifts down to
            // 255. A half gives 128.
            pixels[i] = uint8_t((share - (share >> 8) + 128) >> 8);
        }
    }
}
