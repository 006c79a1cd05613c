// Where a field's lines and characters lie, and how large its text is.

#include "text/RichEdit.h"

#include "player/CorePlayer.h"
#include "textengine/engine/HeapAllocator.h"
#include "textengine/layout/Analysis.h"

#include <cmath>
#include <cstdlib>
#include <numeric>

int32_t RichEdit::ToDevice(int32_t twips, bool vertical) const
{
    if (twips == 0 || UsesOutlines())
        return Clamp(twips);
    const double factor = vertical ? MatrixGetD(m_deviceMatrix) : MatrixGetA(m_deviceMatrix);
    constexpr int32_t kShortLength = 65534;
    const bool exact = (m_swfVersion >= 8 && m_player->IsSwf8OrLater()) || twips < 1 || twips > kShortLength;
    if (exact)
        return Clamp(RoundToInt(float(double(twips) * factor)));
    // Matrices of old content end at their 65536ths. Of a 20th that leaves so little less that whole pixels would
    // lose one, also when it is enlarged.
    return Clamp(TruncateToInt(double(twips) * factor * (1 + 20.0 / 65536)));
}

double RichEdit::ToFieldPixels(int32_t length) const
{
    constexpr double kTwips = 20;
    if (UsesOutlines() || !m_inverseValid)
        return std::abs(length) / kTwips;
    return std::hypot(length * MatrixGetA(m_inverseMatrix), length * MatrixGetB(m_inverseMatrix)) / kTwips;
}

void RichEdit::InvalidateMetrics()
{
    for (int i = 0; i < m_charFormats.Count(); i++)
        m_charFormats.Get(i)->InvalidateMetrics();
    currentFormat.InvalidateMetrics();
    for (EditLine& line : m_lines)
        line.isMeasured = false;
    ForgetPlaces();
    m_autoSized = false;
}

void RichEdit::ForgetPlaces()
{
    for (EditLine& line : m_lines)
        line.isPlaced = false;
    m_columns.line = -1;
    m_textWidth = -1;
}

const EditLine& RichEdit::Measured(int index)
{
    EditLine& line = m_lines[index];
    if (!line.isMeasured || line.count == 0) // an empty one is as high as what comes next
        Measure(line);
    return line;
}

void RichEdit::Measure(EditLine& line)
{
    const TextLock lock(*m_renderer);
    line.ascent = line.descent = 0;
    const auto include = [&](TextFormatRecord& format) {
        format.EnsureMetrics(*m_renderer);
        line.ascent = std::max(line.ascent, format.ascent);
        line.descent = std::max(line.descent, format.descent);
    };
    for (int i = line.start; i < line.start + line.count; i++) {
        if (i == line.start || m_text[i].charFormat != m_text[i - 1].charFormat)
            include(*m_charFormats.Get(int(m_text[i].charFormat)));
    }
    if (line.ascent == 0 && line.descent == 0)
        include(currentFormat);
    line.leading = ToDevice(ParagraphAt(line.start).leading, true);
    line.height = line.leading + line.ascent + line.descent;
    if (GetSwfVersion() >= 8)
        line.height = std::max(line.height, 0);
    line.isMeasured = true;
}

// ---- Along a line

// The first characters from there on that share a format, or one tab: where the pen
// stands behind each. At least one.
int RichEdit::MeasureRun(int at, int end, int32_t x, int32_t* ends)
{
    constexpr int kAtOnce = 256;
    const bool isPassword = m_flags & kPassword;
    const auto isTab = [&](int index) { return !isPassword && m_text[index].character == '\t'; };
    if (isTab(at)) {
        ends[0] = NextTab(at, x);
        return 1;
    }
    char16_t units[kAtOnce + 2];
    const uint32_t format = m_text[at].charFormat;
    int count = 0;
    int behind = 0; // one more, for its kerning
    for (int i = at; i < m_text.Count() && i <= end && behind <= kAtOnce; i++, behind++) {
        if (m_text[i].charFormat != format || isTab(i))
            break;
        units[behind] = isPassword ? u'*' : m_text[i].character;
        count = std::min({ behind + 1, end - at, kAtOnce });
    }
    m_renderer->SelectFormat(*m_charFormats.Get(int(format)));
    const bool joinsBefore = JoinsAt(at), joinsBehind = JoinsAt(at + count);
    if (!joinsBefore && !joinsBehind) {
        m_renderer->MeasureText(units, count, behind > count ? units[count] : 0, x, ends);
        return count;
    }
    int32_t places[kAtOnce + 2];
    if (joinsBefore) {
        std::copy_backward(units, units + count, units + count + 1);
        units[0] = kJoiner;
    }
    units[joinsBefore + count] = kJoiner;
    m_renderer->MeasureText(units, joinsBefore + count + joinsBehind, 0, x, places);
    std::copy_n(places + joinsBefore, count, ends);
    return count;
}

int32_t RichEdit::NextTab(int at, int32_t x)
{
    const ParagraphFormat& paragraph = ParagraphAt(at);
    if (paragraph.tabStops.Count() > 0) {
        const int64_t left = int64_t(m_textArea.IsEmpty() ? 0 : m_textArea.xmin) + ToDevice(paragraph.leftMargin);
        for (const int32_t stop : paragraph.tabStops) {
            const int32_t place = Clamp(left + ToDevice(Clamp(int64_t(stop) * 20)));
            if (place > x)
                return place;
        }
        return x;
    }
    constexpr int kCharacters = 4;
    TextFormatRecord& format = *m_charFormats.Get(int(m_text[at].charFormat));
    format.EnsureMetrics(*m_renderer);
    const int64_t step = int64_t(format.averageWidth) * kCharacters;
    if (step <= 0)
        return x;
    const int64_t before = x >= 0 ? x / step : -((-int64_t(x) + step - 1) / step);
    return Clamp((before + 1) * step);
}

// Without alignment; room is what the line has from there on.
int32_t RichEdit::LineStartX(const EditLine& line, int32_t* room) const
{
    const ParagraphFormat& paragraph = ParagraphAt(line.start);
    const bool isFirst = line.start == 0 || IsParagraphEnd(line.start - 1);
    int64_t left = int64_t(isFirst ? ToDevice(paragraph.indent) : 0) + ToDevice(paragraph.blockIndent)
        + ToDevice(std::max(paragraph.leftMargin, line.besideLeft * 20));
    if (paragraph.bullet)
        left += ToDevice(kBulletIndent);
    if (m_swfVersion >= 8)
        left = std::max<int64_t>(left, 0);
    const int32_t xmin = m_textArea.IsEmpty() ? 0 : m_textArea.xmin;
    const int32_t xmax = m_textArea.IsEmpty() ? 0 : m_textArea.xmax;
    const int32_t x = Clamp(std::min<int64_t>(xmin + left, xmax));
    if (room)
        *room = Clamp(
            std::max<int64_t>(int64_t(xmax) - x - ToDevice(std::max(paragraph.rightMargin, line.besideRight * 20)), 0));
    return x;
}

const PlainArray<int32_t>& RichEdit::ColumnsOf(int index)
{
    if (m_columns.line == index && m_lines[index].count > 0) // an empty one lies where the next text will
        return m_columns.x;
    const EditLine& line = m_lines[index];
    const int end = line.start + line.count;
    const int textEnd = IsParagraphEnd(end - 1) && line.count > 0 ? end - 1 : end;
    int32_t room;
    const int32_t start = LineStartX(line, &room);
    PlainArray<int32_t>& x = m_columns.x;
    x.Clear();
    *x.Insert(0, line.count + 1) = start;
    const TextLock lock(*m_renderer);
    for (int at = line.start; at < textEnd;) {
        const int column = at - line.start;
        at += MeasureRun(at, textEnd, x[column], &x[column + 1]);
    }
    if (textEnd < end)
        x[line.count] = x[line.count - 1]; // a paragraph end has no width
    Align(index, x, start, room);
    m_columns.line = index;
    m_columns.levels.Clear();
    if (HasDirections())
        ArrangeColumns(line);
    return x;
}

// ---- Text that is read from the right. Its order follows from the whole paragraph, whatever
// formats and lines part it.

const PlainArray<uint8_t>& RichEdit::DirectionsAt(int index)
{
    Directions& known = m_directions;
    if (index >= known.start && index < known.end)
        return known.levels;
    known.start = GetFirstCharInParagraph(index);
    known.end = known.start + GetParagraphLength(index);
    const int count = known.end - known.start;
    PlainArray<char16_t> units;
    char16_t* const out = units.Insert(0, count);
    for (int i = 0; i < count; i++)
        out[i] = m_text[known.start + i].character;
    known.levels.Clear();
    if (!tle_find_levels(tle_heap_allocator(), out, count, known.levels.Insert(0, count)))
        known.levels.Clear();
    return known.levels;
}

void RichEdit::ArrangeColumns(const EditLine& line)
{
    const PlainArray<uint8_t>& paragraph = DirectionsAt(line.start);
    if (paragraph.Count() == 0 || line.count == 0)
        return;
    Columns& columns = m_columns;
    const uint8_t* const first = paragraph.begin() + (line.start - m_directions.start);
    std::copy_n(first, line.count, columns.levels.Insert(0, line.count));
    for (int i = line.count;
         i > 0 && (m_text[line.start + i - 1].character == ' ' || IsParagraphEnd(line.start + i - 1)); i--)
        columns.levels[i - 1] = 0; // what ends a line stays there

    // From the highest level down, each stretch of at least that level is turned around.
    PlainArray<int32_t> seen; // columns from left to right
    seen.Insert(0, line.count);
    std::iota(seen.begin(), seen.end(), 0);
    for (int level = *std::max_element(columns.levels.begin(), columns.levels.end()); level > 0; level--) {
        for (int i = 0; i < line.count; i++) {
            const int from = i;
            while (i < line.count && columns.levels[i] >= level)
                i++;
            std::reverse(seen.begin() + from, seen.begin() + i);
        }
    }
    columns.left.Clear();
    columns.left.Insert(0, line.count);
    int32_t pen = columns.x[0];
    for (const int32_t column : seen) {
        columns.left[column] = pen;
        pen += columns.x[column + 1] - columns.x[column];
    }
}

bool RichEdit::IsBackward(int line, int column)
{
    ColumnsOf(line);
    return m_columns.levels.Count() > 0 && m_columns.levels[column] % 2;
}

RichEdit::Span RichEdit::PlaceOf(int line, int from, int to)
{
    const PlainArray<int32_t>& x = ColumnsOf(line);
    const int count = m_lines[line].count;
    to = std::min(to, count);
    from = std::min(from, count);
    if (m_columns.levels.Count() == 0 || from >= to)
        return { x[from], x[std::max(from, to)] };
    const int32_t left = std::min(m_columns.left[from], m_columns.left[to - 1]);
    return { left, left + x[to] - x[from] };
}

int RichEdit::DirectionEnd(int line, int from, int to)
{
    ColumnsOf(line);
    const PlainArray<uint8_t>& levels = m_columns.levels;
    const int end = std::min(to, levels.Count());
    int at = from + 1;
    while (at < end && levels[at] == levels[from])
        at++;
    return levels.Count() > 0 ? at : to;
}

int RichEdit::SeenColumnAt(int line, int32_t x)
{
    const PlainArray<int32_t>& places = ColumnsOf(line);
    int nearest = 0;
    int32_t distance = INT32_MAX;
    for (int i = 0; i < m_lines[line].count && distance > 0; i++) {
        const int32_t left = m_columns.left[i];
        const int32_t right = left + places[i + 1] - places[i];
        const int32_t away
            = x <= left ? left - x + 1 : std::max(x - right, 0); // what lies between two is the left one's
        if (left < right && away < distance) {
            nearest = i;
            distance = away;
        }
    }
    return nearest;
}

// Before the character, where one begins to read it; behind the one before at a line's end, and
// where one types.
int32_t RichEdit::CaretX(int line, int column)
{
    const PlainArray<int32_t>& x = ColumnsOf(line);
    const EditLine& shown = m_lines[line];
    column = std::clamp(column, 0, shown.count);
    if (m_columns.levels.Count() == 0)
        return x[column];
    const bool isTyping = m_followsTyping && column > 0 && shown.start + column == m_selection.end;
    const bool isBehind = isTyping || column == shown.count || IsParagraphEnd(shown.start + column);
    if (isBehind && column == 0)
        return x[0];
    const int beside = isBehind ? column - 1 : column;
    const Span place = PlaceOf(line, beside, beside + 1);
    return IsBackward(line, beside) == isBehind ? place.left : place.right;
}

void RichEdit::Align(int index, PlainArray<int32_t>& x, int32_t start, int32_t room)
{
    const EditLine& line = m_lines[index];
    const TextAlign align = ParagraphAt(line.start).align;
    const bool isNew = GetSwfVersion() >= 8;
    if (align == TextAlign::left || (align == TextAlign::justify && !isNew))
        return;

    int count = line.count; // without what isn't seen at its end
    const bool endsParagraph = count > 0 && IsParagraphEnd(line.start + count - 1);
    if (endsParagraph)
        count--;
    constexpr char16_t kNoBreakSpace = 0xa0;
    const auto at = [&](int column) { return m_text[line.start + column].character; };
    while (isNew && count > 0 && (at(count - 1) == ' ' || at(count - 1) == kNoBreakSpace))
        count--;
    int32_t width = x[count] - start;
    if (align != TextAlign::justify) {
        const int32_t spare = room - width;
        const int32_t offset = align == TextAlign::right ? spare - 1 : spare >> 1;
        for (int32_t& place : x)
            place += std::max(offset, 0);
        return;
    }

    if (endsParagraph || index == m_lines.Count() - 1 || (count > 0 && at(count - 1) == '\t'))
        return;
    if (count > 0)
        width -= ToDevice(m_charFormats.Get(int(m_text[line.start + count - 1].charFormat))->letterSpacing);
    int spaces = 0;
    for (int i = 0; i < count; i++)
        spaces += at(i) == ' ';
    const int64_t spare = room - width;
    if (spaces == 0 || spare <= 0)
        return;
    for (int i = 0, before = 0; i <= line.count; i++) {
        x[i] += int32_t(spare * std::min(before, spaces) / spaces);
        before += i < line.count && at(i) == ' ';
    }
}

int32_t RichEdit::CharX(int line, int column)
{
    return ColumnsOf(line)[std::clamp(column, 0, m_lines[line].count)];
}

int RichEdit::ColumnAtX(int line, int32_t x)
{
    const PlainArray<int32_t>& columns = ColumnsOf(line);
    if (m_columns.levels.Count() > 0)
        return SeenColumnAt(line, x) + 1;
    return std::min(int(std::lower_bound(columns.begin(), columns.end(), x) - columns.begin()), m_lines[line].count);
}

// ---- What scripts read

void RichEdit::MeasureWidths()
{
    if (m_textWidth >= 0)
        return;
    int32_t widest = 0;
    m_textRight = 0;
    for (int i = 0; i < m_lines.Count(); i++) {
        EditLine& line = m_lines[i];
        if (!line.isPlaced) {
            const PlainArray<int32_t>& x = ColumnsOf(i);
            const int32_t from = GetSwfVersion() >= 7 ? x[0] : m_textArea.IsEmpty() ? 0 : m_textArea.xmin;
            line.width = x[line.count] - from;
            line.right = x[line.count];
            line.isPlaced = true;
        }
        widest = std::max(widest, line.width);
        m_textRight = std::max(m_textRight, line.right);
    }
    m_textWidth = widest;
}

int32_t RichEdit::TextWidth()
{
    MeasureWidths();
    return m_textWidth;
}

// The empty line that closes a text counts only where one can type in it.
int RichEdit::CountedLines() const
{
    const int count = m_lines.Count();
    return !IsEditable() && m_lines[count - 1].count == 0 ? count - 1 : count;
}

int32_t RichEdit::TextHeight()
{
    const int count = CountedLines();
    int64_t height = 0;
    for (int i = 0; i < count; i++)
        height += Measured(i).height;
    if (GetSwfVersion() >= 8 && count > 1)
        height -= Measured(count - 1).leading;
    return Clamp(height);
}

int RichEdit::CalcMaxScrollV()
{
    if (m_lines.Count() <= 1)
        return 0;
    const int32_t room = m_textArea.Height();
    int64_t below = 0;
    for (int i = CountedLines() - 1; i >= 0; i--) {
        const EditLine& line = Measured(i);
        const int32_t leading = GetSwfVersion() >= 8 ? std::max(line.leading, 0) : 0;
        if (below + line.ascent + line.descent + leading > room)
            return std::min(m_lines.Count() - 1, i + 1);
        below += line.height;
    }
    return 0;
}

int32_t RichEdit::CalcMaxScrollH()
{
    constexpr int32_t kCaretRoom = 16;
    if (m_flags & kWordWrap)
        return 0;
    const int32_t xmin = m_textArea.IsEmpty() ? 0 : m_textArea.xmin;
    const int32_t width = m_textArea.IsEmpty() ? 0 : m_textArea.Width();
    MeasureWidths();
    int64_t farthest = std::max<int64_t>(int64_t(m_textRight) - xmin, 0);
    if (IsEditable())
        farthest += std::max(width / 4, kCaretRoom);
    return Clamp(std::max<int64_t>(farthest - width, 0));
}

int32_t RichEdit::ScrollOffset()
{
    int64_t height = 0;
    for (int i = 0; i < std::min(m_scroll, m_lines.Count()); i++)
        height += Measured(i).height;
    return Clamp(height);
}

int RichEdit::VisibleLineCount()
{
    int64_t y = m_textArea.ymin;
    int line = m_scroll;
    for (; line < m_lines.Count(); line++) {
        const EditLine& measured = Measured(line);
        if (y + measured.ascent + measured.descent > m_textArea.ymax)
            break;
        y += measured.height;
    }
    return std::max(line - m_scroll, 1);
}

void RichEdit::ChooseForPaper()
{
    CheckTransform();
    const int last = std::min(m_scroll + VisibleLineCount(), m_lines.Count()) - 1;
    m_onPaper = last < m_scroll ? Selection()
                                : Selection { m_lines[m_scroll].start, m_lines[last].start + m_lines[last].count };
}

void RichEdit::SetScroll(int line)
{
    line = line > 0 ? std::min(line, CalcMaxScrollV()) : 0;
    if (line != m_scroll) {
        m_scroll = line;
        LookChanges();
    }
}

void RichEdit::SetHScroll(int32_t offset)
{
    const bool isFixed = ((m_flags & kWordWrap) || !IsSelectable()) && !(m_flags & kHScrollByScript);
    offset = offset > 0 && !isFixed ? std::min(offset, CalcMaxScrollH()) : 0;
    if (offset != m_hscroll) {
        m_hscroll = offset;
        LookChanges();
    }
}

bool RichEdit::GetLineMetrics(int index, LineMetrics& out)
{
    if (index < 0 || index >= m_lines.Count())
        return false;
    const EditLine& line = Measured(index);
    const int32_t x = CharX(index, 0);
    const double leading = ToFieldPixels(line.leading);
    // From where the field begins, wherever on the stage that is.
    IntRect start = { x, x, m_textArea.ymin, m_textArea.ymin };
    if (!UsesOutlines())
        start = MatrixTransformRect(m_inverseMatrix, start);
    out = { start.xmin / 20.0, ToFieldPixels(CharX(index, line.count) - x), ToFieldPixels(line.height),
        ToFieldPixels(line.ascent), ToFieldPixels(line.descent),
        line.leading < 0 && GetSwfVersion() >= 10 ? -leading : leading };
    return true;
}

bool RichEdit::GetCharBounds(int index, IntRect& out, bool atEnd)
{
    if (index < 0 || index > m_text.Count() || (index == m_text.Count() && !atEnd))
        return false;
    const int line = atEnd && index == m_selection.end ? CaretLine() : LineOf(index);
    if (line < m_scroll || line > m_scroll + VisibleLineCount())
        return false;
    int64_t y = m_textArea.ymin;
    for (int i = GetSwfVersion() >= 13 ? m_scroll : 0; i < line; i++)
        y += Measured(i).height;
    const int column = index - m_lines[line].start;
    const int32_t caret = CaretX(line, column);
    const Span place = atEnd ? Span { caret, caret } : PlaceOf(line, column, column + 1);
    if (place.left == place.right && !atEnd)
        return false;
    const EditLine& measured = Measured(line);
    out = { place.left, place.right, Clamp(y), Clamp(y + measured.ascent + measured.descent) };
    if (!UsesOutlines())
        out = MatrixTransformRect(m_inverseMatrix, out);
    return true;
}

// ---- From points

bool RichEdit::ToLayout(double x, double y, int32_t& outX, int32_t& outY)
{
    const IntPoint point = ToLayoutPoint(TruncateToInt(x * 20), TruncateToInt(y * 20));
    outX = Clamp(int64_t(point.x) + m_hscroll);
    outY = point.y;
    return !m_textArea.IsEmpty() && m_textArea.ContainsPoint(point);
}

// The visible line there, else the last visible one; top is where it begins.
int RichEdit::FindLineAtY(int32_t y, int32_t& top, bool& isInside)
{
    top = m_textArea.ymin;
    for (int line = m_scroll;; line++) {
        const int32_t bottom = Clamp(int64_t(top) + Measured(line).height);
        isInside = y >= top && y < bottom;
        if (isInside || bottom >= m_textArea.ymax || line + 1 == m_lines.Count())
            return line;
        top = bottom;
    }
}

int RichEdit::GetLineIndexAtPoint(double x, double y)
{
    int32_t layoutX, layoutY, top;
    bool isInside;
    return ToLayout(x, y, layoutX, layoutY) ? FindLineAtY(layoutY, top, isInside) : -1;
}

int RichEdit::GetCharIndexAtPoint(double x, double y)
{
    int32_t layoutX, layoutY, top;
    bool isInside;
    if (!ToLayout(x, y, layoutX, layoutY))
        return -1;
    const int line = FindLineAtY(layoutY, top, isInside);
    if (layoutX < CharX(line, 0) || layoutX > CharX(line, m_lines[line].count))
        return -1;
    return m_lines[line].start + std::max(ColumnAtX(line, layoutX) - 1, 0);
}

int RichEdit::GetCharIndexNearestPoint(double x, double y)
{
    int32_t layoutX, layoutY, top;
    bool isInside;
    ToLayout(x, y, layoutX, layoutY);
    const int line = FindLineAtY(layoutY, top, isInside);
    if (!isInside && layoutY > top)
        return m_lines[line].start + m_lines[line].count;
    return m_lines[line].start + std::max(ColumnAtX(line, layoutX) - 1, 0);
}

void RichEdit::PointToLineColumn(IntPoint point, bool nearest, int& line, int& column)
{
    const int32_t x = std::clamp(point.x, m_textArea.xmin, m_textArea.xmax) + m_hscroll;
    int32_t top;
    bool isInside;
    line = FindLineAtY(std::clamp(point.y, m_textArea.ymin, m_textArea.ymax), top, isInside);
    column = ColumnAtX(line, x);
    const int end = m_lines[line].start + m_lines[line].count;
    const PlainArray<uint8_t>& levels = m_columns.levels;
    if (levels.Count() > 0) {
        // Beside a mixed line one goes on writing, also where what was written last is seen elsewhere.
        const bool isMixed
            = !std::is_partitioned(levels.begin(), levels.end(), [](uint8_t level) { return level > 0; });
        if (nearest && isMixed && x > CharX(line, levels.Count())) {
            column = levels.Count() - IsParagraphEnd(end - 1);
            return;
        }
        const Span place = PlaceOf(line, column - 1, column);
        const bool isLeftHalf = x < place.left + (place.right - place.left) / 2;
        if (!nearest || isLeftHalf != IsBackward(line, column - 1))
            column--;
        return;
    }
    if (column > 0 && column == m_lines[line].count && IsParagraphEnd(end - 1))
        column--; // behind it the next line begins
    if (column == 0 || x > CharX(line, column))
        return;
    const int32_t middle = CharX(line, column - 1) + (CharX(line, column) - CharX(line, column - 1)) / 2;
    if (!nearest || x < middle)
        column--;
}
