// How a field follows its place on the stage, sizes itself and is drawn.

#include "text/RichEdit.h"

#include "display/SObject.h"
#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/DrawTransform.h"
#include "textengine/unicode/Characters.h"

namespace {

constexpr int32_t kGutter = 40; // twips between frame and text
// Twips in one pixel, so the gutter of 40 twips is two pixels wide when the field isn't scaled.
constexpr int32_t kPixel = 20;

// Leaves tx and ty out, so that a field that only moves isn't taken for one whose text must be
// measured anew. The values are compared exactly.
bool IsSameScale(const Matrix2D& a, const Matrix2D& b)
{
    return MatrixGetA(a) == MatrixGetA(b) && MatrixGetB(a) == MatrixGetB(b) && MatrixGetC(a) == MatrixGetC(b)
        && MatrixGetD(a) == MatrixGetD(b);
}

} // namespace

// ---- Place and size

bool RichEdit::CheckTransform()
{
    // Brings the device matrix, its inverse and the text area up to date, and tells whether the
    // field moved, was scaled or got another frame. A change of wrapping alone is handled too, but
    // returns false. Without a node nothing is touched, so pending flags wait for a later call.
    if (!m_node)
        return false;
    Matrix2D place;
    // For outlines this identity stays, and the text area is then reckoned in twips.
    MatrixIdentity(place, m_player);
    DrawTransform outer;
    if (!UsesOutlines() && !m_node->GetParentTransform(outer)) {
        // It isn't on the stage yet, but scripts already ask how large its text will be there.
        Matrix2D view = m_node->GetDisplay()->viewMatrix;
        outer.Concat(m_node->matrix, nullptr);
        MatrixConcat(outer.matrix, view, place);
    } else if (!UsesOutlines()) {
        Matrix2D twips;
        m_node->GetConcatenatedMatrixTwips(twips, false);
        // The result leads from the frame's twips to pixels, translation included.
        MatrixSet(place, MatrixGetA(twips) / kPixel, MatrixGetB(twips) / kPixel, MatrixGetC(twips) / kPixel,
            MatrixGetD(twips) / kPixel, twips.tx / kPixel, twips.ty / kPixel);
    }
    const bool moved = place.tx != m_deviceMatrix.tx || place.ty != m_deviceMatrix.ty;
    const bool scaled = m_widthsChanged || !IsSameScale(place, m_deviceMatrix);
    // An empty text area never counts as up to date, so it is worked out again at each call.
    if (!moved && !scaled && !m_frameChanged && !m_textArea.IsEmpty() && !m_wrapChanged)
        return false;
    // m_wrapChanged is left standing here, since SetTextArea reads and clears it.
    const bool resized = std::exchange(m_frameChanged, false);
    m_widthsChanged = false;
    // Comes before SetTextArea, so that wrapping there doesn't use measures of the old scale.
    if (scaled)
        InvalidateMetrics();
    m_deviceMatrix = place;
    m_inverseValid = MatrixInvert(place, m_inverseMatrix, m_player);
    if (!m_inverseValid)
        PlayerTrace("WARNING: Non-invertible matrix in RichEdit::CheckTransform\n");
    IntRect area;
    area.Set(m_frame.xmin + kGutter, m_frame.ymin + kGutter, m_frame.xmax - kGutter, m_frame.ymax - kGutter);
    if (!UsesOutlines()) {
        // The same size wherever it begins between two pixels: else moving would wrap the text anew.
        Matrix2D scale = place;
        scale.tx = scale.ty = 0;
        // A frame from 0 to 2000 twips leaves 40 to 1960 inside the gutters. At a scale of 1/20
        // the width is 1920 / 20 = 96 pixels, whatever tx is.
        const IntRect size = MatrixTransformRect(scale, { 0, area.Width(), 0, area.Height() });
        area = MatrixTransformRect(place, area);
        area.xmax = area.xmin + size.Width();
        area.ymax = area.ymin + size.Height();
    }
    for (int32_t* edge : { &area.xmin, &area.xmax, &area.ymin, &area.ymax })
        *edge = Clamp(*edge);
    SetTextArea(area, scaled);
    return moved || scaled || resized;
}

bool RichEdit::IsOnPaper() const
{
    return m_node && !m_onPaper.IsEmpty() && m_node->GetDisplay()->vectorPrint;
}

void RichEdit::SetTextArea(const IntRect& area, bool scaled)
{
    // The exchange stands first so that || can't skip it and the flag is cleared at each call. An
    // empty old area counts as another width, as no wrapping can be kept from it.
    const bool isOtherWidth
        = std::exchange(m_wrapChanged, false) || scaled || m_textArea.IsEmpty() || area.Width() != m_textArea.Width();
    const bool moved = area.xmin != m_textArea.xmin || area.ymin != m_textArea.ymin;
    if (!isOtherWidth && !moved && area.Height() == m_textArea.Height())
        return;
    // Places along a line hold as long as the left edge and the width do. A new top or height
    // alone doesn't touch them.
    const bool keepsPlaces = !isOtherWidth && area.xmin == m_textArea.xmin;
    m_textArea = area;
    // Up to version 7, and with images, a new position or height is enough to wrap the text anew.
    if (isOtherWidth || GetSwfVersion() <= 7 || HasImages())
        Reflow();
    if (!keepsPlaces)
        ForgetPlaces();
    // On paper the first line comes from m_onPaper, so the scroll position is left alone.
    // std::clamp needs both maxima to be at least 0.
    if (!IsOnPaper())
        m_scroll = std::clamp(m_scroll, 0, CalcMaxScrollV());
    m_hscroll = std::clamp(m_hscroll, 0, CalcMaxScrollH());
}

// The frame isn't fitted here: GetBounds does that through AutoSizeFrame when the size is asked
// for.
void RichEdit::SetAutoSize(AutoSize mode)
{
    m_autoSize = mode;
    InvalidateMetrics();
    LookChanges();
}

// Makes CheckTransform measure and wrap anew though the matrix is the same. If the field has no
// node yet, the flag stays set and takes effect once it has one.
void RichEdit::Relayout()
{
    m_widthsChanged = true;
    CheckTransform();
}

// May change m_frame and raise m_frameChanged, so a caller who goes on to use the text area must
// call CheckTransform afterwards, as BuildShapes and DrawDirect do.
void RichEdit::GetBounds(IntRect& out)
{
    if (m_autoSize != AutoSize::none)
        AutoSizeFrame();
    out = m_frame;
}

// The text area follows at the next CheckTransform. Clearing m_autoSized lets an auto-sized field
// be fitted again, starting from these bounds.
void RichEdit::SetBounds(const IntRect& bounds)
{
    m_frame = bounds;
    for (int32_t* edge : { &m_frame.xmin, &m_frame.xmax, &m_frame.ymin, &m_frame.ymax })
        *edge = Clamp(*edge);
    m_frameChanged = true;
    m_autoSized = false;
}

// Fits the frame to text and images, and keeps the result until m_autoSized is cleared.
// CheckTransform comes first, as the text is measured at the present scale and turned back into
// twips through the inverse matrix.
void RichEdit::AutoSizeFrame()
{
    CheckTransform();
    if (m_autoSized)
        return;
    int64_t width = TextWidth();
    if (GetSwfVersion() >= 8) {
        int64_t margins = 0;
        // Where all text has one format, only an empty last line may have another.
        const int step = m_paraFormats.Count() == 1 ? std::max(m_lines.Count() - 1, 1) : 1;
        for (int i = 0; i < m_lines.Count(); i += step) {
            const ParagraphFormat& paragraph = ParagraphAt(m_lines[i].start);
            // A negative indent can use up the other left margins, but the sum is held at 0 below
            // so that it takes nothing off the right margin.
            const int64_t left = int64_t(ToDevice(paragraph.indent)) + ToDevice(paragraph.leftMargin)
                + ToDevice(paragraph.blockIndent) + (paragraph.bullet ? ToDevice(kBulletIndent) : 0);
            margins = std::max(margins, std::max<int64_t>(left, 0) + ToDevice(paragraph.rightMargin));
        }
        width += margins;
    }
    if (IsEditable()) {
        const TextLock lock(*m_renderer);
        // Must run before averageWidth is read, and needs the renderer locked.
        currentFormat.EnsureMetrics(*m_renderer);
        width += currentFormat.averageWidth / 2;
    }
    IntRect text = { 0, Clamp(width), 0, TextHeight() };
    // Outlines were measured in twips already and need no way back.
    if (!UsesOutlines())
        text = MatrixTransformRect(m_inverseMatrix, text);
    const int64_t newWidth = int64_t(text.Width()) + 2 * kGutter;
    IntRect images = { 0, 0, 0, 0 };
    for (int i = 0; i < m_images.Count(); i++) {
        const InlineImage& image = *m_images.At(i);
        // Images are reckoned in twips: a width of 100 with an hspace of 5 takes (2 * 5 + 100) *
        // 20 = 2200.
        images.xmax = std::max(images.xmax, Clamp((2 * int64_t(image.hspace) + image.width) * 20));
        images.ymax = std::max(images.ymax,
            Clamp(int64_t(image.top * ImageScale() * 20) + (2 * int64_t(image.vspace) + image.height) * 20));
    }

    IntRect fitted = m_frame;
    // A field that wraps keeps its width and changes only at the bottom. Otherwise left holds
    // xmin, right holds xmax and the last case holds the middle: a frame from 0 to 2000 with a new
    // width of 1000 becomes 500 to 1500.
    if (!(m_flags & kWordWrap)) {
        const int64_t middle = (int64_t(m_frame.xmin) + m_frame.xmax) / 2;
        if (m_autoSize == AutoSize::left) {
            fitted.xmax = Clamp(m_frame.xmin + newWidth);
        } else if (m_autoSize == AutoSize::right) {
            fitted.xmin = Clamp(m_frame.xmax - newWidth);
        } else {
            fitted.xmin = Clamp(middle - newWidth / 2);
            fitted.xmax = Clamp(middle + newWidth / 2);
        }
    }
    if (!(m_flags & kWordWrap) && GetSwfVersion() >= 11)
        fitted.xmax = std::max(fitted.xmax, images.xmax);
    fitted.ymax = Clamp(int64_t(m_frame.ymin) + std::max(text.Height() + 2 * kGutter, images.ymax));
    if (fitted != m_frame) {
        m_frame = fitted;
        // The text area lags behind the frame until CheckTransform sees this flag.
        m_frameChanged = true;
    }
    m_hscroll = 0;
    m_scroll = 0;
    m_autoSized = true;
}

// ---- Drawing

struct RichEdit::Paint {
    bool isFocused;
    // Off while text is being composed, which has marks of its own.
    bool showsSelection;
    int from, to; // selected
};

void RichEdit::ReleaseCachedDrawing()
{
    m_boxShapes.Clear();
    m_clipShape.Clear();
}

bool RichEdit::IsFocused() const
{
    return DisplayContext::Of(m_node)->GetFocusNode() == m_node;
}

// For outlines the text goes in with the box, in twips. Otherwise only background and border are
// built here, and the text is left to DrawDirect or AddTextPicture.
void RichEdit::BuildShapes(const DrawTransform& transform)
{
    IntRect frame;
    GetBounds(frame);
    // GetBounds may just have changed the frame, and this call carries that over to the text area.
    CheckTransform();
    {
        const TextLock lock(*m_renderer);
        m_renderer->BeginShapes(transform);
        PaintField(frame, UsesOutlines());
    }
    if (m_hasPlatformFonts && !UsesOutlines())
        AddTextPicture(transform);
}

// Paints box and text straight in pixels. False means that the field uses outlines and nothing was
// drawn. True is also returned where the matrix is more than a positive scale, though nothing is
// drawn then either.
bool RichEdit::DrawDirect(TextRenderTarget* target, LayerList*, const IntRect* clip)
{
    if (UsesOutlines())
        return false;
    IntRect frame;
    GetBounds(frame);
    CheckTransform();
    if (!m_deviceMatrix.IsPositiveScaleOnly())
        return true;
    const TextLock lock(*m_renderer, target);
    if (clip)
        m_renderer->ClipTo(*clip);
    PaintField(MatrixTransformRect(m_deviceMatrix, frame), true);
    return true;
}

// Background, border and text go over one another in this order. The box is in the units of the
// caller's drawing: twips from BuildShapes, pixels from DrawDirect.
void RichEdit::PaintField(const IntRect& box, bool withText)
{
    if (m_flags & kBackground)
        m_renderer->FillRect(box, backgroundColor);
    if (m_flags & kBorder)
        m_renderer->DrawBorder(box, borderColor);
    if (!withText || (m_flags & kNoText) || m_textArea.IsEmpty())
        return;
    if (!UsesOutlines() || CalcMaxScrollH() > 0)
        m_renderer->ClipTo(m_textArea);

    const bool isOnPaper = IsOnPaper();
    // If there are fewer lines than when the scroll was set, the loop below would begin too far
    // down.
    if (!isOnPaper)
        m_scroll = std::min(m_scroll, CalcMaxScrollV());
    const bool isFocused = IsFocused();
    const Paint paint = { isFocused, HasSelection() && m_composition.IsEmpty() && (isFocused || alwaysShowSelection),
        std::min(m_selection.start, m_selection.end), std::max(m_selection.start, m_selection.end) };
    const bool hasCaret = IsEditable() && !(m_flags & kNoCaret) && isFocused && !m_lacksKeyboard && !HasSelection();
    const int caretLine = hasCaret ? CaretLine() : -1;
    int32_t y = m_textArea.ymin;
    const int first = isOnPaper ? LineOf(m_onPaper.start) : m_scroll;
    for (int i = first; i < m_lines.Count() && y < m_textArea.ymax; i++) {
        // Measured comes before the painting calls, which read the same line straight from
        // m_lines.
        const EditLine& line = Measured(i);
        const bool fits = int64_t(y) + line.ascent + line.descent <= m_textArea.ymax;
        // The first line is painted even if it is too tall. In an area 30 high with lines of 20,
        // the second would end at 40, so the loop stops before it. On paper a line that doesn't
        // fit is still painted if it starts within the range.
        if (isOnPaper ? line.start >= m_onPaper.end : i > first && !fits)
            break;
        PaintLine(paint, i, y);
        PaintClauses(i, y);
        if (i == caretLine)
            PaintCaret(i, y);
        y = Clamp(int64_t(y) + line.height);
    }
}

// Cuts the line into runs that PaintRun can treat alike: one format, one direction, wholly inside
// or outside selection and composition, and tabs apart from text. With a, b, tab, c, d in one
// format and 1 to 4 selected, each of the five becomes a run.
void RichEdit::PaintLine(const Paint& paint, int index, int32_t y)
{
    const EditLine& line = m_lines[index];
    const int end = line.start + line.count;
    const ParagraphFormat& paragraph = ParagraphAt(line.start);
    const bool splitsAtSpaces = paragraph.align == TextAlign::justify && GetSwfVersion() >= 8;
    const bool isFirst = line.start == 0 || IsParagraphEnd(line.start - 1);
    // The count is checked because the bullet takes its format from the line's first character.
    if (paragraph.bullet && isFirst && line.count > 0) {
        constexpr int32_t kBulletPlace = 360; // twips before the text
        const TextFormatRecord& format = *m_charFormats.Get(int(m_text[line.start].charFormat));
        constexpr char16_t kBullet = u'\u2022';
        const int32_t x = CharX(index, 0) - m_hscroll - ToDevice(kBulletPlace); // may select other formats
        m_renderer->SelectFormat(format);
        m_renderer->DrawText(x, y + line.ascent, &kBullet, 1, 0, GetSwfVersion() >= 8 ? format.color : 0xff000000);
    }
    const auto isTab = [this](int at) { return m_text[at].character == '\t' && !(m_flags & kPassword); };
    // Each word is drawn at its own place, where the spaces between are stretched.
    const auto isCut = [&](int at) {
        // Looking back is within the line, because the search begins one behind the run's start. A
        // space ends the run it is in, and where text may turn it is a run of its own.
        return splitsAtSpaces && (m_text[at - 1].character == ' ' || (m_mayTurn && m_text[at].character == ' '));
    };
    for (int from = line.start; from < end;) {
        int to = from + 1;
        while (to < end && m_text[to].charFormat == m_text[from].charFormat && isTab(to) == isTab(from)
            && !(paint.showsSelection && (to == paint.from || to == paint.to)) && to != m_composition.start
            && to != m_composition.end && !isCut(to))
            to++;
        // DirectionEnd counts from the line's start, hence the shift both ways. Its result must
        // lie past from, or the loop would stand still.
        to = line.start + DirectionEnd(index, from - line.start, to - line.start);
        PaintRun(paint, index, from, to, y);
        from = to;
    }
}

// Whether a letter reaches into the next one: also when only one is selected, or they look
// different.
bool RichEdit::JoinsAt(int next) const
{
    // next is the index of the second letter, so the start and the end of the text have no pair.
    if (!m_mayTurn || UsesOutlines() || (m_flags & kPassword) || next <= 0 || next >= m_text.Count())
        return false;
    // Left means towards the following letter, as in Unicode, since Arabic runs from right to
    // left. Beh joins on both sides and alef only on the right, so beh before alef joins, but alef
    // before beh doesn't.
    const int before = tle_joining_type(m_text[next - 1].character);
    const int behind = tle_joining_type(m_text[next].character);
    return (before == kJoinsBoth || before == kJoinsLeft) && (behind == kJoinsBoth || behind == kJoinsRight);
}

// The first character's format and state stand for the whole run, which holds only because
// PaintLine cuts wherever they change.
void RichEdit::PaintRun(const Paint& paint, int index, int from, int to, int32_t y)
{
    constexpr uint32_t kBlack = 0xff000000, kGrey = 0xff555555, kWhite = 0xffffffff, kYellow = 0xffe1dd55;
    const EditLine& line = m_lines[index];
    const Span place = PlaceOf(index, from - line.start, to - line.start);
    const int32_t x0 = place.left - m_hscroll;
    const int32_t x1 = place.right - m_hscroll;
    const TextFormatRecord& format = *m_charFormats.Get(int(m_text[from].charFormat));
    const bool isSelected = paint.showsSelection && from >= paint.from && to <= paint.to;
    // An empty composition can't match, as its end equals its start while from is less than to.
    // Where there are clauses, PaintClauses marks them instead.
    const bool isComposed = m_clauses.Count() == 0 && from >= m_composition.start && to <= m_composition.end;
    if (isSelected || isComposed) {
        // Where the selection goes on in the next line, the mark takes the full line height, so
        // that no gap shows between the two.
        const bool goesOn = to == line.start + line.count && to < paint.to;
        const int32_t height = goesOn ? line.height : line.ascent + line.descent;
        const IntRect marked = { std::max(x0, m_textArea.xmin), std::min(x1, m_textArea.xmax), y,
            std::min(Clamp(int64_t(y) + height), m_textArea.ymax) };
        if (marked.xmin < marked.xmax && marked.ymin < marked.ymax)
            m_renderer->FillRect(marked, isComposed ? kYellow : paint.isFocused ? kBlack : kGrey);
    }
    const uint32_t color = isSelected ? kWhite : format.color;
    const bool isPassword = m_flags & kPassword;
    if (isPassword || m_text[from].character != '\t') {
        // Four units are kept free for two turning marks and two joiners, so a part holds at most
        // 252 characters: a run of 600 is drawn as 252, 252 and 96.
        constexpr int kAtOnce = 256, kMostMarks = 4;
        constexpr char16_t kTurnsText = 0x202b, kEndsTurned = 0x200f; // around spaces and brackets, too
        char16_t units[kAtOnce];
        const bool isBackward = IsBackward(index, from - line.start);
        m_renderer->SelectFormat(format);
        for (int at = from, count; at < to; at += count) {
            count = std::min(to - at, kAtOnce - kMostMarks);
            int length = 0;
            if (isBackward)
                units[length++] = kTurnsText;
            // The joiner stands in for a neighbour that is drawn by another call, so that the
            // letter keeps its joined shape at the cut.
            if (JoinsAt(at))
                units[length++] = kJoiner;
            for (int i = at; i < at + count; i++)
                units[length++] = isPassword && !IsParagraphEnd(i) ? u'*' : m_text[i].character;
            if (JoinsAt(at + count))
                units[length++] = kJoiner;
            if (isBackward)
                units[length++] = kEndsTurned;
            // The next character is handed over for kerning only inside the run, since beyond it
            // the format may differ or a tab may follow.
            const bool kernsOn = at + count < to;
            m_renderer->DrawText(PlaceOf(index, at - line.start, at + count - line.start).left - m_hscroll,
                y + line.ascent, units, length, kernsOn ? GetCharAt(at + count) : 0, color);
        }
    }
    // Stands outside the branch above, so that tabs are underlined too. The test keeps a run that
    // begins past the right edge from giving a reversed rectangle.
    if ((format.flags & kFormatUnderline) && x0 < std::min(x1, m_textArea.xmax)) {
        const int32_t under = y + line.ascent + line.descent / 2;
        m_renderer->FillRect({ x0, std::min(x1, m_textArea.xmax), under, under + Pixel() }, color);
    }
}

void RichEdit::PaintClauses(int index, int32_t y)
{
    constexpr uint32_t kBlack = 0xff000000, kGrey = 0xff555555;
    if (m_composition.IsEmpty())
        return;
    const EditLine& line = m_lines[index];
    const int32_t bottom = y + line.ascent + line.descent;
    for (const CompositionClause& clause : m_clauses) {
        // Clauses count from the start of the composition. If that is 10, a clause from 2 to 5
        // covers 12 to 15, and a line starting at 13 underlines its own first two characters. A
        // clause on another line leaves nothing for the loop.
        const int from = std::max(m_composition.start + clause.start, line.start);
        const int to = std::min({ m_composition.start + clause.end, m_composition.end, line.start + line.count });
        const int32_t height = clause.isSelected || !clause.isConverted ? 2 * Pixel() : Pixel();
        // Text of two directions needn't be one stretch on the screen, so each part gets its own
        // underline. The pixel left free at both sides keeps neighbours apart.
        for (int at = from - line.start, end; at < to - line.start; at = end) {
            end = DirectionEnd(index, at, to - line.start);
            const Span place = PlaceOf(index, at, end);
            m_renderer->FillRect(
                { place.left - m_hscroll + Pixel(), place.right - m_hscroll - Pixel(), bottom - height, bottom },
                clause.isConverted ? kBlack : kGrey);
        }
    }
}

void RichEdit::PaintCaret(int index, int32_t y)
{
    const EditLine& line = m_lines[index];
    // The blanks at a wrapped line's end may reach out of the field.
    const int32_t right = std::max(m_textArea.xmax - Pixel(), m_textArea.xmin);
    // right is never less than xmin, as std::clamp requires, even in an area narrower than a
    // pixel.
    const int32_t x = std::clamp(CaretX(index, m_selection.end - line.start) - m_hscroll, m_textArea.xmin, right);
    const TextFormatRecord* last
        = line.count > 0 ? m_charFormats.Get(int(m_text[line.start + line.count - 1].charFormat)) : nullptr;
    // Before version 9 the caret takes the color of the line's last character, wherever in the
    // line it stands. An empty line falls back to the current format.
    const uint32_t color = GetSwfVersion() >= 9 || !last ? currentFormat.color : last->color;
    m_renderer->FillRect({ x, x + Pixel(), y, y + line.ascent + line.descent }, color);
}
